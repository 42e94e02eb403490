/*
 * Turns a register's index into its type and name, out of one table that is built at the first
 * lookup and kept from then on. The table takes the named registers from a list, computes the
 * names of the shader constants, and owns the text of the names it computes.
 */
#include "zub/graphics/register_file.h"

#include <fmt/format.h>

#include <deque>
#include <string>

namespace zub::graphics {
namespace {

using enum RegisterInfo::Type;

struct NamedRegister {
  uint32_t index;
  RegisterInfo info;
};

constexpr NamedRegister kNamedRegisters[] = {
#define ZUB_GPU_REGISTER(index, type, name) {index, {type, #name}},
#include "zub/graphics/register_names.inc"
#undef ZUB_GPU_REGISTER
};

// By index. The constants' names follow rules, and are made here.
class RegisterTable {
 public:
  RegisterTable() {
    // Indices that neither this list nor AddConstants fills keep a null name, by which Find tells
    // an unknown register from a known one.
    for (const NamedRegister& named : kNamedRegisters) infos_[named.index] = named.info;
    // Float constant 5 becomes SHADER_CONSTANT_001_Y: 5 / 4 = 1, and 5 % 4 = 1 picks the Y.
    AddConstants(reg::SHADER_CONSTANT_000_X, 4 * xenos::kFloatConstantCount, kFloat,
                 [](uint32_t i) { return fmt::format("{:03}_{}", i / 4, "XYZW"[i % 4]); });
    AddConstants(reg::SHADER_CONSTANT_FETCH_00_0, xenos::kFetchRegisterCount, kDword,
                 [](uint32_t i) { return fmt::format("FETCH_{:02}_{}", i / 6, i % 6); });
    AddConstants(reg::SHADER_CONSTANT_BOOL_000_031, xenos::kBoolConstantCount / 32, kDword,
                 [](uint32_t i) { return fmt::format("BOOL_{:03}_{:03}", 32 * i, 32 * i + 31); });
    AddConstants(reg::SHADER_CONSTANT_LOOP_00, xenos::kLoopConstantCount, kDword,
                 [](uint32_t i) { return fmt::format("LOOP_{:02}", i); });
    AddConstants(reg::SHADER_CONSTANT_FLUSH_FETCH_0, 3, kDword,
                 [](uint32_t i) { return fmt::format("FLUSH_FETCH_{}", i); });
  }

  const RegisterInfo* Find(uint32_t index) const {
    return index < infos_.size() && infos_[index].name ? &infos_[index] : nullptr;
  }

 private:
  void AddConstants(uint32_t first, uint32_t count, RegisterInfo::Type type,
                    std::string (*suffix)(uint32_t)) {
    for (uint32_t i = 0; i < count; ++i) {
      infos_[first + i] = {type, names_.emplace_back("SHADER_CONSTANT_" + suffix(i)).c_str()};
    }
  }

  std::array<RegisterInfo, kGpuRegisterCount> infos_{};
  // A deque, since emplace_back leaves its earlier elements where they are. A growing vector would
  // move the strings and leave the name pointers in infos_ dangling.
  std::deque<std::string> names_;
};

}  // namespace

const RegisterInfo* RegisterFile::GetRegisterInfo(uint32_t index) {
  static const RegisterTable table;
  return table.Find(index);
}

}  // namespace zub::graphics
