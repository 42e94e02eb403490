// Runs one invocation of a guest shader on the CPU, to learn what it exports.
//
// Textures are not sampled and nothing is killed: fetches give zeros, kills only their results.
#pragma once

#include <array>
#include <cstdint>
#include <span>

#include "zub/graphics/guest_memory_reader.h"
#include "zub/graphics/pipeline/shader/ucode.h"
#include "zub/graphics/register_file.h"

namespace zub::graphics {

class ShaderInterpreter {
 public:
  using Vector = std::array<float, 4>;

  class ExportSink {
   public:
    virtual ~ExportSink() = default;
    virtual void AllocateExport(AllocType /*type*/, uint32_t /*size*/) {}
    virtual void Export(uint32_t export_register, const Vector& value, uint32_t component_mask) = 0;
  };

  ShaderInterpreter(const RegisterFile& register_file, const GuestMemoryReader& memory_reader)
      : register_file_(register_file), memory_reader_(memory_reader) {}

  // The microcode is in host order, and stays the caller's.
  void SetShader(xenos::ShaderType type, std::span<const uint32_t> microcode) {
    shader_type_ = type;
    microcode_ = microcode;
  }
  void SetExportSink(ExportSink* sink) { export_sink_ = sink; }

  // The shader's inputs. They keep their values from one run to the next.
  std::array<Vector, kUcodeTempRegisterCount>& registers() { return registers_; }

  // False when the shader does not end: it leaves its microcode, or loops for too long.
  bool Execute();

 private:
  class Invocation;

  const RegisterFile& register_file_;
  const GuestMemoryReader memory_reader_;
  ExportSink* export_sink_ = nullptr;
  xenos::ShaderType shader_type_ = xenos::ShaderType::kVertex;
  std::span<const uint32_t> microcode_;
  std::array<Vector, kUcodeTempRegisterCount> registers_{};
};

}  // namespace zub::graphics
