// What a shader exchanges with the stages around it, as registers.
//
// Input and output registers are variables of the module. The entry point fills them, runs the body
// and hands them on, so the body can name them in any order and return from anywhere.
#pragma once

#include <map>
#include <vector>

#include "shader/container.h"
#include "shader/program.h"
#include "shader/spirv_builder.h"

namespace platform::shader {

// Says what the program cannot exchange, or nothing.
std::string CheckInterface(const Container& container, const Program& program);

class StageInterface {
 public:
  StageInterface(SpirvBuilder& builder, const Container& container, const Program& program);

  // The variable of an input, output or special register; an array of them for inputs that are
  // numbered by vertex.
  Id Register(OperandType type, uint32_t number) const;

  void LoadInputs();
  void StoreOutputs();

  bool runs_per_sample() const { return runs_per_sample_; }

 private:
  // A variable of the interface, and the components of a register that it stands for.
  struct Link {
    OperandType register_type;
    uint32_t register_index;
    uint8_t mask;
    ComponentType components;
    spv::BuiltIn built_in;  // Max: none
    Id variable;
    uint32_t first_distance;  // clip and cull distances: a float each in an array
  };
  using Path = std::vector<uint32_t>;  // the indices that lead to a value in a variable

  void DeclareInput(const SignatureElement& element);
  void DeclareOutput(const SignatureElement& element);
  void DeclareSpecialInputs();
  void DeclareSpecialOutputs();
  void DeclareDistances(spv::StorageClass storage, std::vector<Link>& links);
  void Interpolate(Id variable, const SignatureElement& element);
  Id DeclareLink(spv::StorageClass storage, Id type, const Link& link);
  Id NewVariable(spv::StorageClass storage, Id type, spv::BuiltIn built_in);
  void NeedRegister(OperandType type, uint32_t number);

  Id LoadBits(const Link& link, Path path);
  void StoreBits(const Link& link, Id bits);
  Id ComponentVector(ComponentType components, uint32_t count);
  Id At(spv::StorageClass storage, Id variable, Id type, const Path& path);

  SpirvBuilder& b_;
  const Program& program_;
  std::map<std::pair<OperandType, uint32_t>, Id> registers_;
  std::vector<Link> inputs_;
  std::vector<Link> outputs_;
  bool runs_per_sample_ = false;
};

}  // namespace platform::shader
