/*
 * Looks up export handlers by name and calls them directly on a register file filled with a known
 * pattern, so that each register a handler writes can be told from those it leaves alone. Call
 * makes one such call and keeps the registers from before and after, while KrnlLog collects what
 * is logged meanwhile. The handlers get a null memory base, so this way of calling suits only
 * exports that do not touch guest memory.
 */
#include <gtest/gtest.h>
#include <spdlog/sinks/ostream_sink.h>

#include <cstring>
#include <memory>
#include <set>
#include <sstream>
#include <string>
#include <string_view>

#include "zub/core/log_config.h"
#include "zub/kernel/export_registry.h"

namespace {

using zub::kernel::ExportRegistryEntry;
using zub::kernel::GetExportRegistry;

// What the exports write to the log while the object lives: "level message" lines.
class KrnlLog {
 public:
  KrnlLog() {
    zub::InitLogging({});
    // Level and message only: a time or thread number would make exact comparison impossible.
    sink_->set_pattern("%l %v");
    zub::AddCategorySink(zub::KrnlLogCategory(), sink_);
  }
  // The sink writes into text_, so it must leave the category before the members are destroyed.
  ~KrnlLog() { zub::RemoveCategorySink(zub::KrnlLogCategory(), sink_); }
  KrnlLog(const KrnlLog&) = delete;

  // Empties the text as well, so each call returns only what was logged since the last one.
  std::string Take() {
    std::string taken = text_.str();
    text_.str("");
    return taken;
  }

 private:
  // Must stand before sink_, which is constructed with a reference to it.
  std::ostringstream text_;
  zub::LogSink sink_ = std::make_shared<spdlog::sinks::ostream_sink_mt>(text_);
};

// The fill byte 0x5A eight times over: what a 64-bit register reads when a handler has not written
// it.
constexpr uint64_t kUntouched = 0x5A5A5A5A5A5A5A5A;

// The registers before and after a call whose arguments point nowhere.
struct Call {
  explicit Call(std::string_view name) {
    std::memset(static_cast<void*>(&before), 0x5A, sizeof(before));
    after = before;
    const RecompiledFunction handler = GetExportRegistry().Find(name);
    // A constructor cannot use ASSERT, so the check below it keeps a missing handler from being
    // called. The registers then stay as filled.
    EXPECT_TRUE(handler) << name;
    if (handler) handler(after, nullptr);
  }
  // Takes r3 over from the result before comparing bytes, so that a change anywhere else makes it
  // false.
  bool LeftAllButR3() const {
    PPCContext expected = before;
    expected.r3 = after.r3;
    return !std::memcmp(&expected, &after, sizeof(PPCContext));
  }

  PPCContext before;
  PPCContext after;
};

TEST(ExportRegistry, HasEveryExportOnceWithAHandlerOfItsOwn) {
  std::set<std::string_view> names;
  std::set<RecompiledFunction> handlers;
  for (const ExportRegistryEntry& entry : GetExportRegistry().entries()) {
    EXPECT_TRUE(std::string_view(entry.name).starts_with("__imp__")) << entry.name;
    names.insert(entry.name);
    // Entries without a handler are let through. For the others, insert reports false when a
    // handler is already in the set.
    EXPECT_TRUE(!entry.handler || handlers.insert(entry.handler).second) << entry.name;
  }
  // Equal counts of entries and distinct names mean that no name occurs twice. Both numbers change
  // when an export is added.
  EXPECT_EQ(GetExportRegistry().entries().size(), 1489u);
  EXPECT_EQ(names.size(), 1489u);
}

TEST(ExportRegistry, FindsHandlersByTheirWholeName) {
  const auto& registry = GetExportRegistry();
  EXPECT_TRUE(registry.Find("__imp__NtCreateFile"));
  // Case counts, and so does the prefix in the next look-up.
  EXPECT_FALSE(registry.Find("__imp__ntcreatefile"));
  EXPECT_FALSE(registry.Find("NtCreateFile"));
  EXPECT_FALSE(registry.Find("__imp__DbgPrint"));
  EXPECT_NE(registry.Find("__imp__KiApcNormalRoutineNop"),
            registry.Find("__imp__KiApcNormalRoutineNop_"));
}

TEST(ExportRegistry, AnswersConstants) {
  const struct {
    const char* name;
    uint64_t result;
  } kCases[] = {
      {"__imp__KeLockL2", 0},
      {"__imp__FscGetCacheElementCount", 0},
      {"__imp__VdInitializeEngines", 1},
      {"__imp__VdGetGraphicsAsicID", 0x11},
      {"__imp__XGetLanguage", 1},
      {"__imp__XGetGameRegion", 0xFFFF},
      {"__imp__XamQueryLiveHiveW", 0xC00000EF},
      {"__imp__XamShowPartyUI", 1627},
      {"__imp__XamContentOpenFile", 2},
      {"__imp__XamCreateEnumeratorHandle", 87},
      {"__imp__NetDll_XNetGetEthernetLinkStatus", 0xB},
      {"__imp__DmSetXboxName", 0x02DA0000},
      {"__imp__KeUnlockL2", kUntouched},
      {"__imp__XNotifyPositionUI", kUntouched},
  };
  for (const auto& expected : kCases) {
    const Call call(expected.name);
    // Compares all 64 bits, so 0xC00000EF must arrive with a clear upper half, not sign-extended.
    // kUntouched marks exports that return nothing.
    EXPECT_EQ(call.after.r3.u64, expected.result) << expected.name;
    EXPECT_TRUE(call.LeftAllButR3()) << expected.name;
  }
}

TEST(ExportRegistry, StubsOnlyLog) {
  KrnlLog log;
  const Call call("__imp__HalGetCurrentAVPack");
  // This kind of stub leaves even r3 alone, while the next one sets it to 0 and says so in its
  // message.
  EXPECT_EQ(call.after.r3.u64, kUntouched);
  EXPECT_TRUE(call.LeftAllButR3());
  EXPECT_EQ(log.Take(), "warning __imp__HalGetCurrentAVPack STUB\n");

  EXPECT_EQ(Call("__imp__DmRegisterCommandProcessorEx").after.r3.u64, 0u);
  EXPECT_EQ(log.Take(), "warning __imp__DmRegisterCommandProcessorEx STUB - returning 0x0\n");

  // Stub messages are warnings, so this level silences them. The return values must not depend on
  // that.
  zub::SetCategoryLevel(zub::KrnlLogCategory(), spdlog::level::err);
  EXPECT_EQ(Call("__imp__DmRegisterCommandProcessorEx").after.r3.u64, 0u);
  EXPECT_EQ(Call("__imp__XeCryptMd5").after.r3.u64, kUntouched);
  EXPECT_EQ(log.Take(), "");
}

}  // namespace
