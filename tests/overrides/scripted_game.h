// A game whose functions do nothing but what a test tells them. It has the sample's list of them,
// each with the title's check at its entry.
#pragma once

#include <gmock/gmock.h>

#include <functional>
#include <map>
#include <string>
#include <vector>

#include "captured_log.h"
#include "game_layout.h"

namespace qx4::test {

struct GameFunction {
  const char* name;
  RecompiledFunction symbol;  // the override, where there is one
  RecompiledFunction body;
};

#define FUNCTION(...)
#define FUNCTION_AT(address, symbol, name, ...)                 \
  extern "C" zub::guest::GuestFunction symbol, __imp__##symbol; \
  inline constexpr GameFunction name = {#name, symbol, __imp__##symbol};
#include "guest/functions.inc"
#undef FUNCTION_AT

class ScriptedGame : public testing::Test {
 public:
  static void RunBody(const char* name, PPCContext& ctx);

 protected:
  // What a function without a script leaves in r3.
  static constexpr uint64_t kBodyResult = 0x100000000;

  ScriptedGame();
  ~ScriptedGame() override;

  static void Set(const char* flag, const std::string& value);

  template <class T>
  game::Ptr<T> New(size_t count = 1) {
    const uint32_t address = next_address_;
    next_address_ += (count * sizeof(T) + 15) & ~15;
    return game::At<T>(base, address);
  }
  uint32_t Text(std::string_view text);

  // Gives r3. The registers that a function has to preserve are checked.
  uint64_t Run(RecompiledFunction function, std::initializer_list<uint64_t> arguments = {},
               std::initializer_list<double> floats = {});
  uint64_t Run(const GameFunction& function, std::initializer_list<uint64_t> arguments = {},
               std::initializer_list<double> floats = {}) {
    return Run(function.symbol, arguments, floats);
  }

  void Script(const GameFunction& function, std::function<uint64_t(PPCContext&)> script) {
    scripts_[function.name] = std::move(script);
  }
  void Answer(const GameFunction& function, uint64_t result) {
    Script(function, [=](PPCContext&) { return result; });
  }

  // Of the last Run: the registers with which the function's own code was last reached, or null.
  const PPCContext* Reached(const GameFunction& function) const;

  uint8_t* base;
  zub::test::CapturedLog log;

 private:
  static inline ScriptedGame* game_;

  uint32_t next_address_ = 0x83000000;
  std::map<std::string, std::function<uint64_t(PPCContext&)>> scripts_;
  std::map<std::string, PPCContext> reached_;
};

}  // namespace qx4::test
