// Logging set-up: levels, the numbered log file, extra sinks.
//
// What has no caller here is there for other titles and tools: docs/rooms.md lists it.
#pragma once

#include <spdlog/sinks/sink.h>

#include <filesystem>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "zub/core/log.h"

namespace zub {

using LogSink = std::shared_ptr<spdlog::sinks::sink>;

struct LogConfig {
  LogLevel level = spdlog::level::info;
  bool console = false;
  std::optional<std::string> file_path;
  std::string console_pattern = "[%^%l%$] [%n] [t%t] %v";
  std::string file_pattern = "[%Y-%m-%d %H:%M:%S.%e] [%l] [%n] [t%t] %v";
  LogLevel flush_level = spdlog::level::info;
  std::map<std::string, LogLevel> category_levels;
  std::vector<LogSink> sinks;
  std::map<std::string, std::vector<LogSink>> category_sinks;
  bool category_sinks_only = false;
  std::string app_name;
  std::filesystem::path log_dir;
};

std::optional<LogLevel> ParseLogLevel(std::string_view text);
LogLevel ParseLogLevelOr(std::string_view text, LogLevel fallback);
LogConfig MakeLogConfig(std::optional<std::string> file_path, std::string_view level_word,
                        const std::map<std::string, std::string>& category_words);
std::map<std::string, std::string> ReadLogCategoryLevels(const std::filesystem::path& path);

void InitLogging(const LogConfig& config);
void InitLogging(std::optional<std::string> file_path, LogLevel level);
void ShutdownLogging();
// Nothing in a run without a log file.
std::optional<std::filesystem::path> LogFilePath();

// Ends the process at once and keeps its log. Nothing is destroyed, since other threads still run.
[[noreturn]] void LeaveProcess(int exit_code);
// Keeps the log, and ends the process with a crash, which a debugger stops at.
[[noreturn]] void FlushLogAndAbort();

void AddLogSink(const LogSink& sink);
void RemoveLogSink(const LogSink& sink);
void AddCategorySink(LogCategoryId id, const LogSink& sink);
void RemoveCategorySink(LogCategoryId id, const LogSink& sink);
void SetConsoleSink(const LogSink& sink);
void SetConsolePattern(const std::string& pattern);
void SetFilePattern(const std::string& pattern);
void RegisterLogLevelCallback();

}  // namespace zub
