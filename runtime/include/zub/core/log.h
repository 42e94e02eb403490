// Log statements, categories and their loggers.
//
//   ZUB_INFO(Sys, "Module '{}' registered {} functions", name, count);
//
// The first argument names the category through its accessor (Sys: zub::SysLogCategory). A
// statement whose level is off formats nothing.
//
// What has no caller here is there for other titles and tools: docs/rooms.md lists it.
#pragma once

#include <fmt/format.h>
#include <spdlog/logger.h>

#include <array>
#include <atomic>
#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "zub/core/flags.h"

ZUB_DECLARE_BOOL(log_noisy);

namespace zub {

using LogLevel = spdlog::level::level_enum;

// Index into the category table. Ids stay valid to the end of the process.
using LogCategoryId = uint16_t;

struct LogCategory {
  std::string name;
  std::shared_ptr<spdlog::logger> logger;
  LogCategoryId parent = 0;
  bool is_subcategory = false;
  // The category has a level of its own and does not follow `log_level`.
  bool has_explicit_level = false;
};

LogCategoryId RegisterLogCategory(const char* name);
LogCategoryId RegisterLogSubcategory(LogCategoryId parent, const char* name);
std::optional<LogCategoryId> FindLogCategory(std::string_view name);
std::vector<const LogCategory*> GetLogCategories();

// The loggers by category, null until logging has started.
extern std::array<std::atomic<spdlog::logger*>, 0x10000> category_loggers;

spdlog::logger* StartCategoryLogger(LogCategoryId id);

// Null for an id that no category has. Logging starts by itself with the first lookup.
inline spdlog::logger* GetCategoryLogger(LogCategoryId id) {
  spdlog::logger* logger = category_loggers[id].load(std::memory_order_acquire);
  return logger ? logger : StartCategoryLogger(id);
}

std::shared_ptr<spdlog::logger> GetCategoryLoggerShared(LogCategoryId id);
std::shared_ptr<spdlog::logger> GetCoreLogger();

void SetCategoryLevel(LogCategoryId id, LogLevel level);
void SetAllCategoryLevels(LogLevel level);
void SetCategoryTreeLevel(LogCategoryId id, LogLevel level);

// Until InitLogging runs, warnings and errors go to the standard error stream.
void EnsureEarlyLogging();

[[noreturn]] void AbortWithFatalError(const char* message);

#define ZUB_LOG_CATEGORY(accessor, name)                                     \
  inline ::zub::LogCategoryId accessor##LogCategory() {                      \
    static const ::zub::LogCategoryId id = ::zub::RegisterLogCategory(name); \
    return id;                                                               \
  }

ZUB_LOG_CATEGORY(Core, "core")
ZUB_LOG_CATEGORY(Cpu, "cpu")
ZUB_LOG_CATEGORY(Gpu, "gpu")
ZUB_LOG_CATEGORY(Sys, "sys")
ZUB_LOG_CATEGORY(Krnl, "krnl")
ZUB_LOG_CATEGORY(Fs, "fs")
ZUB_LOG_CATEGORY(Apu, "apu")

void LogFormatted(spdlog::logger& logger, spdlog::source_loc location, LogLevel level,
                  fmt::string_view format, fmt::format_args arguments);

template <class... Args>
void LogMessage(spdlog::logger& logger, spdlog::source_loc location, LogLevel level,
                fmt::format_string<Args...> format, Args&&... arguments) {
  LogFormatted(logger, location, level, format, fmt::make_format_args(arguments...));
}

}  // namespace zub

#define ZUB_LOG(category, level, ...)                                                   \
  do {                                                                                  \
    if (::spdlog::logger* zub_logger_ = ::zub::GetCategoryLogger(category);             \
        zub_logger_ && zub_logger_->should_log(level)) {                                \
      ::zub::LogMessage(*zub_logger_, {__FILE__, __LINE__, __PRETTY_FUNCTION__}, level, \
                        __VA_ARGS__);                                                   \
    }                                                                                   \
  } while (false)

#define ZUB_TRACE(category, ...) \
  ZUB_LOG(::zub::category##LogCategory(), ::spdlog::level::trace, __VA_ARGS__)
#define ZUB_DEBUG(category, ...) \
  ZUB_LOG(::zub::category##LogCategory(), ::spdlog::level::debug, __VA_ARGS__)
#define ZUB_INFO(category, ...) \
  ZUB_LOG(::zub::category##LogCategory(), ::spdlog::level::info, __VA_ARGS__)
#define ZUB_WARN(category, ...) \
  ZUB_LOG(::zub::category##LogCategory(), ::spdlog::level::warn, __VA_ARGS__)
#define ZUB_ERROR(category, ...) \
  ZUB_LOG(::zub::category##LogCategory(), ::spdlog::level::err, __VA_ARGS__)
#define ZUB_CRITICAL(category, ...) \
  ZUB_LOG(::zub::category##LogCategory(), ::spdlog::level::critical, __VA_ARGS__)

// For statements that can repeat at high frequency: silent unless `log_noisy` is set.
#define ZUB_NOISY(category, ...)                            \
  do {                                                      \
    if (FLAGS(log_noisy)) ZUB_TRACE(category, __VA_ARGS__); \
  } while (false)
