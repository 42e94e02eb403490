// The buffers, textures and samplers that a shader declares, as variables of its module.
#pragma once

#include <vector>

#include "shader/program.h"
#include "shader/spirv_builder.h"

namespace platform::shader {

struct Texture {
  const ResourceDeclaration* declaration;
  Id image_type;
  Id image;  // loaded
};

// Ordered views of integers are taken for views of one word, which every driver can read.
constexpr bool HoldsWords(const ResourceDeclaration& declaration) {
  return declaration.is_ordered && declaration.components == ComponentType::kUint;
}

class Resources {
 public:
  Resources(SpirvBuilder& builder, const Program& program, const Options& options,
            std::vector<Binding>& bindings);

  // `row`: an unsigned integer. What lies behind the declared size reads as 0.
  Id LoadConstant(const Operand& operand, Id row);

  // `number`: of the register, which chooses within a range.
  Texture LoadTexture(const Operand& operand, Id number);
  Id LoadSampler(const Operand& operand, Id number);

  // Raw buffers are used by words. The address of one that is out of range must not be used.
  struct Word {
    Id in_range;  // a bool
    Id address;   // always readable
  };
  Word RawWord(const Operand& operand, Id index);

 private:
  struct Resource {
    const ResourceDeclaration* declaration;
    BindingType binding;
    Id variable;
    Id type;          // of an image or a sampler
    uint32_t member;  // the first that it has of the push constants
  };

  void DeclareConstantBuffer(Resource& resource);
  void DeclareDescriptor(Resource& resource, uint32_t place);
  Id ImageType(const ResourceDeclaration& declaration);
  void DeclarePushConstants(uint32_t offset, std::vector<Binding>& bindings);
  Id WordsPointer();
  BindingType TypeOf(const ResourceDeclaration& declaration) const;
  const Resource& Find(const Operand& operand) const;
  Id LoadPushed(const Resource& resource, uint32_t field, Id type);
  Id LoadDescriptor(const Resource& resource, Id number);

  SpirvBuilder& b_;
  const Program& program_;
  std::vector<Resource> resources_;  // in the order of the program's
  Id push_constants_ = 0;
  Id words_pointer_ = 0;  // to the words of any raw buffer
};

}  // namespace platform::shader
