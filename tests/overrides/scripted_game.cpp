/*
 * Stands in for the game's code. Each listed function first asks the entry check, which may end
 * the call, and otherwise lands in RunBody, which records the registers and plays the test's
 * script. Run makes the call from a known register state and verifies afterwards that the calling
 * convention was kept.
 */
#include "scripted_game.h"

#include <sys/mman.h>

#include <cstring>

#include "instrumentation/instrumentation.h"

#define FUNCTION_AT(address, symbol, name, ...)                               \
  ZUB_GUEST_FUNCTION(symbol) {                                                \
    if (qx4::EntryCheckAt(address)(ctx, base) == qx4::Entry::kReturn) return; \
    qx4::test::ScriptedGame::RunBody(#name, ctx);                             \
  }
#include "guest/functions.inc"

namespace qx4::test {
namespace {

// The whole 32-bit address range and one page more. It is only reserved, and reads as zero until
// written, so fields a test does not set are 0.
constexpr size_t kMemorySize = 0x100001000;
constexpr uint32_t kStack = 0x70000000;

}  // namespace

ScriptedGame::ScriptedGame()
    : base(static_cast<uint8_t*>(mmap(nullptr, kMemorySize, PROT_READ | PROT_WRITE,
                                      MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE, -1, 0))) {
  game_ = this;
}

ScriptedGame::~ScriptedGame() { munmap(base, kMemorySize); }

void ScriptedGame::Set(const char* flag, const std::string& value) {
  EXPECT_TRUE(zub::cvar::SetFlagByName(flag, value)) << flag;
}

uint32_t ScriptedGame::Text(std::string_view text) {
  const auto copy = New<char>(text.size() + 1);
  text.copy(copy.get(), text.size());
  return copy.guest_address();
}

uint64_t ScriptedGame::Run(RecompiledFunction function, std::initializer_list<uint64_t> arguments,
                           std::initializer_list<double> floats) {
  PPCContext ctx;
  // A pattern in all registers shows up when a hook uses one that was not set; the unused argument
  // registers are then cleared.
  std::memset(&ctx, 0x5A, sizeof(ctx));
  ctx.r1.u64 = kStack;
  ctx.mxcsr = _mm_getcsr();
  for (const auto argument : kArgumentRegisters) (ctx.*argument).u64 = 0;
  for (size_t i = 0; const uint64_t value : arguments) (ctx.*kArgumentRegisters[i++]).u64 = value;
  for (size_t i = 1; const double value : floats) ctx.f[i++].f64 = value;
  const PPCContext before = ctx;
  reached_.clear();
  function(ctx, base);
  EXPECT_EQ(ctx.r1.u64, kStack);
  EXPECT_EQ(std::memcmp(&ctx.r13, &before.r13, 19 * sizeof(PPCRegister)), 0);
  EXPECT_EQ(std::memcmp(&ctx.f[14], &before.f[14], 18 * sizeof(PPCRegister)), 0);
  // The low six bits are sticky exception flags, which ordinary arithmetic sets, so they are left
  // out.
  EXPECT_EQ(ctx.mxcsr & ~0x3Fu, _mm_getcsr() & ~0x3Fu);
  return ctx.r3.u64;
}

// It spoils the arguments, as real code does.
void ScriptedGame::RunBody(const char* name, PPCContext& ctx) {
  // Copied before the script runs, so Reached shows the registers on entry; a later call in the
  // same Run replaces it.
  game_->reached_[name] = ctx;
  const auto script = game_->scripts_.find(name);
  const uint64_t result = script == game_->scripts_.end() ? kBodyResult : script->second(ctx);
  for (const auto argument : kArgumentRegisters) (ctx.*argument).u64 = 0xDEAD0000;
  for (int i = 1; i <= 13; ++i) ctx.f[i].f64 = -1;
  ctx.r3.u64 = result;
}

const PPCContext* ScriptedGame::Reached(const GameFunction& function) const {
  const auto found = reached_.find(function.name);
  return found == reached_.end() ? nullptr : &found->second;
}

}  // namespace qx4::test
