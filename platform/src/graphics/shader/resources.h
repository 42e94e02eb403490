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

class Resources {
 public:
  Resources(SpirvBuilder& builder, const Program& program, const Options& options,
            std::vector<Binding>& bindings);

  // `row`: an unsigned integer. What lies behind the declared size reads as 0.
  Id LoadConstant(const Operand& operand, Id row);

  Texture LoadTexture(const Operand& operand);
  Id LoadSampler(const Operand& operand);

  // Raw buffers are used by words. The address of one that is out of range must not be used.
  struct Word {
    Id in_range;  // a bool
    Id address;   // always readable
  };
  Word RawWord(const Operand& operand, Id index);

 private:
  struct Resource {
    const ResourceDeclaration* declaration;
    Id variable;
    Id type;          // of an image or a sampler
    uint32_t member;  // of the push constants, for a raw buffer
  };

  void DeclareConstantBuffer(Resource& resource);
  void DeclareTexture(Resource& resource);
  void DeclareRawBuffers(const std::vector<uint32_t>& offsets);
  BindingType TypeOf(const ResourceDeclaration& declaration) const;
  const Resource& Find(const Operand& operand) const;
  Id LoadRange(const Resource& resource, uint32_t field, Id type);

  SpirvBuilder& b_;
  const Program& program_;
  std::vector<Resource> resources_;  // in the order of the program's
  Id push_constants_ = 0;
  Id words_pointer_ = 0;  // to the words of any raw buffer
};

}  // namespace platform::shader
