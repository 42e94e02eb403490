/*
 * Sets up, changes and takes down the sinks and levels of the category loggers. InitLogging opens
 * the console and file sinks, starts the loggers and then replays what was logged before the sinks
 * were there. After that the sink functions change the running loggers, and ShutdownLogging
 * detaches their sinks and puts the state back to its start. They share one LogState, guarded by
 * its mutex, so InitLogging puts off its own messages until it has released that mutex.
 */
#include "zub/core/log_config.h"

#include <spdlog/sinks/rotating_file_sink.h>
#include <spdlog/sinks/stdout_color_sinks.h>
#include <spdlog/spdlog.h>

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <utility>

#include "log_state.h"
#include "zub/core/flags.h"
#include "zub/core/text.h"

ZUB_FLAG_STRING(log_level, "info", "Log",
                "Global log level: trace, debug, info, warn, error, critical, off")
    .allowed({"trace", "debug", "info", "warn", "error", "critical", "off"});
ZUB_FLAG_STRING(log_file, "", "Log", "Log file path (empty = auto sequential naming)")
    .lifecycle(zub::cvar::Lifecycle::kRequiresRestart);
ZUB_FLAG_BOOL(log_verbose, false, "Log", "Enable verbose logging (sets level to trace)")
    .debug_only()
    .lifecycle(zub::cvar::Lifecycle::kRequiresRestart);
ZUB_FLAG_BOOL(log_noisy, false, "Log", "Enable noisy/high-frequency log macros");
ZUB_FLAG_INT32(log_flush_interval, 0, "Log", "Periodic flush interval in seconds (0 = off)")
    .range(0, 60)
    .lifecycle(zub::cvar::Lifecycle::kInitOnly);
ZUB_FLAG_INT32(log_max_file_size_mb, 5, "Log", "Max log file size in MB before rotation")
    .range(1, 100)
    .lifecycle(zub::cvar::Lifecycle::kInitOnly);
ZUB_FLAG_INT32(log_max_files, 20, "Log", "Max number of rotated log files to keep")
    .range(1, 100)
    .lifecycle(zub::cvar::Lifecycle::kInitOnly);

namespace zub {
namespace {

using StateLock = std::lock_guard<std::mutex>;

// The log file of this run: numbered one above the highest number in the folder.
std::filesystem::path NextLogFile(const LogConfig& config) {
  const std::filesystem::path folder = config.log_dir.empty() ? "logs" : config.log_dir;
  std::filesystem::create_directories(folder);

  const std::string prefix = config.app_name + "_";
  int64_t highest = 0;
  for (const auto& entry : std::filesystem::directory_iterator(folder)) {
    const std::string stem = entry.path().stem().string();
    if (!stem.starts_with(prefix) || !entry.is_regular_file()) continue;
    // A suffix that is not a number counts as 0. With game_001.log and game_007.log in the folder,
    // highest ends at 7 and the loop below tries game_008.log first.
    highest =
        std::max<int64_t>(highest, ParseNumber<int32_t>(stem.substr(prefix.size())).value_or(0));
  }
  // Created at once, so that another instance takes the next number.
  std::filesystem::path path;
  FILE* file = nullptr;
  do {
    path = folder / fmt::format("{}{:03d}.log", prefix, ++highest);
    // The x makes fopen fail with EEXIST when the file is there already, which moves the loop on
    // to the next number. Another error ends the loop too, and the path is returned without a file
    // behind it; opening the sink then meets the same trouble and throws.
    file = std::fopen(path.c_str(), "wx");
  } while (!file && errno == EEXIST);
  if (file) std::fclose(file);
  return path;
}

LogSink OpenLogFile(const LogConfig& config) {
  // With neither a path nor an application name to build one from, no file is wanted. Null is then
  // a normal answer, not a failure.
  if (!config.file_path && config.app_name.empty()) return nullptr;
  const std::string path = config.file_path ? *config.file_path : NextLogFile(config).string();
  // The command line can set what the flags' ranges forbid.
  const size_t max_size = size_t(std::clamp(FLAGS(log_max_file_size_mb), 1, 100)) << 20;
  const size_t max_files = std::clamp(FLAGS(log_max_files), 1, 100);
  auto sink = std::make_shared<spdlog::sinks::rotating_file_sink_mt>(path, max_size, max_files);
  sink->set_pattern(config.file_pattern);
  return sink;
}

// Replays the buffered messages, oldest first, into sinks that were not there when they were
// logged. They go through a logger of their own, so the sinks that the real loggers had from the
// start do not get them twice.
void HandOn(EarlyMessages& messages, std::vector<LogSink> sinks) {
  CategoryLogger later("later");  // reports the failures of these sinks
  later.SetSinks(std::move(sinks));
  for (const spdlog::details::log_msg_buffer& message : messages.last_raw()) {
    const auto logger =
        spdlog::get(std::string(message.logger_name.data(), message.logger_name.size()));
    // The level is checked now because InitLogging may have changed it since the message was
    // buffered. A message whose logger is no longer registered is dropped. Calling sink_it_
    // directly passes by the level of the temporary logger.
    if (logger && logger->should_log(message.level)) later.sink_it_(message);
  }
  later.flush();
}

// Spreads a new flag value over the category trees. An unknown word changes nothing, a top
// category with an explicit level keeps it, and subcategories are left to the call for their tree.
// The index in the list serves as the category's id.
void FollowLogLevelFlag(std::string_view, std::string_view value) {
  const std::optional<LogLevel> level = ParseLogLevel(value);
  if (!level) return;
  const std::vector<const LogCategory*> categories = GetLogCategories();
  for (size_t id = 0; id < categories.size(); ++id) {
    if (!categories[id]->is_subcategory && !categories[id]->has_explicit_level) {
      SetCategoryTreeLevel(id, *level);
    }
  }
}

}  // namespace

std::optional<LogLevel> ParseLogLevel(std::string_view text) {
  static const std::map<std::string, LogLevel, std::less<>> levels = {
      {"trace", spdlog::level::trace},  {"debug", spdlog::level::debug},
      {"info", spdlog::level::info},    {"warn", spdlog::level::warn},
      {"warning", spdlog::level::warn}, {"error", spdlog::level::err},
      {"err", spdlog::level::err},      {"critical", spdlog::level::critical},
      {"off", spdlog::level::off},
  };
  std::string word(text);
  // The keys are in lower case, so Warn matches warn. Spaces are not trimmed, so a word with one
  // in front is unknown.
  std::ranges::transform(word, word.begin(), LowerAscii);
  const auto found = levels.find(word);
  return found == levels.end() ? std::nullopt : std::optional(found->second);
}

LogLevel ParseLogLevelOr(std::string_view text, LogLevel fallback) {
  return ParseLogLevel(text).value_or(fallback);
}

// Later sources win: first the default of LogConfig, then the environment, then level_word. A word
// that does not parse leaves the level as it was, so ZUB_LOG_LEVEL=debug with a misspelt
// level_word gives debug. SPDLOG_LEVEL counts only while ZUB_LOG_LEVEL is unset, even if the
// latter holds an unknown word.
LogConfig MakeLogConfig(std::optional<std::string> file_path, std::string_view level_word,
                        const std::map<std::string, std::string>& category_words) {
  LogConfig config;
  config.file_path = std::move(file_path);
  const char* environment = std::getenv("ZUB_LOG_LEVEL");
  if (!environment) environment = std::getenv("SPDLOG_LEVEL");
  if (environment) config.level = ParseLogLevelOr(environment, config.level);
  config.level = ParseLogLevelOr(level_word, config.level);
  for (const auto& [category, word] : category_words) {
    // A category with an unknown word gets no entry, rather than a default that would look like a
    // chosen level.
    if (const auto level = ParseLogLevel(word)) config.category_levels[category] = *level;
  }
  return config;
}

// The first call builds the sinks. A further call before ShutdownLogging stores the new config and
// applies its levels to the categories, but opens no sinks and sets no patterns.
void InitLogging(const LogConfig& config) {
  LogState& state = GetLogState();
  std::shared_ptr<EarlyMessages> early_messages;
  std::vector<LogSink> later_sinks = config.sinks;
  std::string problem;
  {
    StateLock lock(state.mutex);
    state.config = config;
    if (state.initialised) {
      for (LogCategory& category : state.categories) ApplyLevelsLocked(state, category);
      return;
    }
    if (config.console) {
      state.console_sink = std::make_shared<spdlog::sinks::stdout_color_sink_mt>();
      state.console_sink->set_pattern(config.console_pattern);
    }
    try {
      state.file_sink = OpenLogFile(config);
    } catch (const std::exception& error) {
      // A missing log file must not stop the program. The reason is kept as text, because logging
      // it here would break the rule that nothing logs under the state's mutex.
      problem = error.what();
    }
    if (state.file_sink) state.terminal_sink->set_level(spdlog::level::err);
    state.extra_sinks = config.sinks;
    // Taking the buffer out of the state means that a later start cannot replay it again.
    early_messages = std::exchange(state.early_messages, nullptr);
    for (const LogSink& sink : {state.console_sink, state.file_sink}) {
      if (sink) later_sinks.push_back(sink);
    }
    state.initialised = true;
    for (size_t id = 0; id < state.categories.size(); ++id) StartLoggerLocked(state, id);
    if (FLAGS(log_flush_interval) > 0) {
      // spdlog does this on a thread of its own, which spdlog::shutdown stops.
      spdlog::flush_every(std::chrono::seconds(FLAGS(log_flush_interval)));
    }
  }
  // Waits for the unlock, since the sinks written to here may log failures of their own.
  if (early_messages) HandOn(*early_messages, std::move(later_sinks));
  if (!problem.empty()) ZUB_ERROR(Core, "There is no log file in this run: {}", problem);
}

// Takes the level as given: the environment is read in MakeLogConfig, not here.
void InitLogging(std::optional<std::string> file_path, LogLevel level) {
  LogConfig config;
  config.file_path = std::move(file_path);
  config.level = level;
  InitLogging(config);
}

std::optional<std::filesystem::path> LogFilePath() {
  LogState& state = GetLogState();
  StateLock lock(state.mutex);
  if (!state.file_sink) return std::nullopt;
  // OpenLogFile makes the file sink with just this type, so the cast holds. The name is asked of
  // the sink, since NextLogFile may have chosen it.
  return static_cast<spdlog::sinks::rotating_file_sink_mt&>(*state.file_sink).filename();
}

void ShutdownLogging() {
  LogState& state = GetLogState();
  StateLock lock(state.mutex);
  // A second call ends here, because the first one clears both flags.
  if (!state.early && !state.initialised) return;
  for (size_t id = 0; id < state.categories.size(); ++id) {
    // The pointer is cleared before the logger loses its sinks, so code that reads it from now on
    // finds null. A thread that read it earlier still holds a live logger, which the category
    // keeps.
    category_loggers[id] = nullptr;
    state.categories[id].logger->flush();
    state.LoggerOf(state.categories[id])->SetSinks({});
  }
  // Empties spdlog's registry. The loggers live on, since the categories hold them too.
  spdlog::shutdown();
  state.terminal_sink->set_level(spdlog::level::warn);
  state.early_messages = nullptr;
  state.console_sink = nullptr;
  state.file_sink = nullptr;
  state.extra_sinks.clear();
  state.early = state.initialised = false;
}

// quick_exit runs no destructors of static objects and does not flush the C streams, so the log
// and stdout are brought to an end first.
void LeaveProcess(int exit_code) {
  ShutdownLogging();
  std::fflush(stdout);
  std::quick_exit(exit_code);
}

void FlushLogAndAbort() {
  // abort flushes nothing, so without this the last messages could stay in the sinks' buffers.
  if (const auto logger = GetCoreLogger()) logger->flush();
  std::abort();
}

void AddLogSink(const LogSink& sink) {
  LogState& state = GetLogState();
  StateLock lock(state.mutex);
  state.extra_sinks.push_back(sink);
  for (LogCategory& category : state.categories) state.LoggerOf(category)->AddSink(sink);
}

void RemoveLogSink(const LogSink& sink) {
  LogState& state = GetLogState();
  StateLock lock(state.mutex);
  std::erase(state.extra_sinks, sink);
  for (LogCategory& category : state.categories) state.LoggerOf(category)->RemoveSink(sink);
}

// An unknown id is ignored. The sink is not entered in extra_sinks, so it belongs to this one
// logger, and ShutdownLogging drops it with the others.
void AddCategorySink(LogCategoryId id, const LogSink& sink) {
  LogState& state = GetLogState();
  StateLock lock(state.mutex);
  if (id < state.categories.size()) state.LoggerOf(state.categories[id])->AddSink(sink);
}

void RemoveCategorySink(LogCategoryId id, const LogSink& sink) {
  LogState& state = GetLogState();
  StateLock lock(state.mutex);
  if (id < state.categories.size()) state.LoggerOf(state.categories[id])->RemoveSink(sink);
}

// Null takes the console away. On each logger the old sink goes before the new one comes, so
// passing the present sink again does not double it.
void SetConsoleSink(const LogSink& sink) {
  LogState& state = GetLogState();
  StateLock lock(state.mutex);
  for (LogCategory& category : state.categories) {
    CategoryLogger* logger = state.LoggerOf(category);
    if (state.console_sink) logger->RemoveSink(state.console_sink);
    if (sink) logger->AddSink(sink);
  }
  state.console_sink = sink;
}

void SetConsolePattern(const std::string& pattern) {
  LogState& state = GetLogState();
  StateLock lock(state.mutex);
  // Without a console sink the pattern is dropped, not kept for a later one.
  if (state.console_sink) state.console_sink->set_pattern(pattern);
}

void SetFilePattern(const std::string& pattern) {
  LogState& state = GetLogState();
  StateLock lock(state.mutex);
  if (state.file_sink) state.file_sink->set_pattern(pattern);
}

void RegisterLogLevelCallback() { cvar::AddFlagChangeCallback("log_level", FollowLogLevelFlag); }

}  // namespace zub
