/*
 * Keeps the registry of log categories and gives each an spdlog logger. Registration adds a
 * category under the state's mutex; once logging has started, its logger receives sinks and levels
 * and is published in category_loggers, where it can be read without that mutex. A request for a
 * logger before then starts early logging, which does the same for the categories registered so
 * far. Functions whose names end in Locked rely on the caller holding the state's mutex, while a
 * separate mutex in each logger guards its sinks.
 */
#include "zub/core/log.h"

#include <spdlog/sinks/stdout_sinks.h>
#include <spdlog/spdlog.h>

#include <algorithm>
#include <cstdio>
#include <cstdlib>

#include "log_state.h"

namespace zub {
namespace {

using StateLock = std::lock_guard<std::mutex>;

constexpr size_t kMostEarlyMessages = 256;

// A disk that is full would otherwise be reported for every message.
void ReportFirstFailure(const std::string& reason) {
  // Goes straight to stderr, since a report through the log could meet the same failure.
  static std::once_flag reported;
  std::call_once(reported, [&] {
    std::fprintf(stderr, "Messages are missing from the log: %s\n", reason.c_str());
  });
}

LogSink MakeTerminalSink() {
  const auto sink = std::make_shared<spdlog::sinks::stderr_sink_mt>();
  sink->set_pattern("[%l] [%n] %v");
  // The sink has a level of its own: less than a warning stays off the terminal, even if the
  // category's level lets it through.
  sink->set_level(spdlog::level::warn);
  return sink;
}

std::vector<LogSink> SinksOf(const LogState& state, const std::string& category) {
  std::vector<LogSink> sinks;
  const auto own = state.config.category_sinks.find(category);
  const bool has_own = own != state.config.category_sinks.end();
  // category_sinks_only affects just the categories that have sinks of their own. The others still
  // get the shared ones, or they would have nowhere to write.
  if (!has_own || !state.config.category_sinks_only) {
    for (const LogSink& sink : {state.terminal_sink, LogSink(state.early_messages),
                                state.console_sink, state.file_sink}) {
      if (sink) sinks.push_back(sink);
    }
    sinks.insert(sinks.end(), state.extra_sinks.begin(), state.extra_sinks.end());
  }
  if (has_own) sinks.insert(sinks.end(), own->second.begin(), own->second.end());
  return sinks;
}

LogCategoryId FindOrAdd(LogState& state, LogCategory&& category) {
  const auto found =
      std::find_if(state.categories.begin(), state.categories.end(),
                   [&](const LogCategory& existing) { return existing.name == category.name; });
  // Registering a name again returns the first id and discards the new entry, including its
  // parent.
  if (found != state.categories.end()) return found - state.categories.begin();

  // An id is also an index into category_loggers, whose size is fixed, so the registry must not
  // outgrow it.
  if (state.categories.size() == category_loggers.size()) {
    AbortWithFatalError("There are too many log categories");
  }
  const LogCategoryId id = state.categories.size();
  category.logger = std::make_shared<CategoryLogger>(category.name);
  state.categories.push_back(std::move(category));
  // Before logging starts the category is only recorded, and EnsureEarlyLogging starts its logger
  // later.
  if (state.early || state.initialised) StartLoggerLocked(state, id);
  return id;
}

}  // namespace

// Indexed by category id; null until that category's logger has started. The pointers are borrowed
// from the categories, which hold the loggers by shared pointer.
std::array<std::atomic<spdlog::logger*>, 0x10000> category_loggers;

CategoryLogger::CategoryLogger(const std::string& name) : logger(name) {
  set_error_handler(ReportFirstFailure);
}

void CategoryLogger::SetSinks(std::vector<LogSink> sinks) {
  std::lock_guard lock(mutex_);
  sinks_ = std::move(sinks);
}

void CategoryLogger::AddSink(const LogSink& sink) {
  std::lock_guard lock(mutex_);
  sinks_.push_back(sink);
}

void CategoryLogger::RemoveSink(const LogSink& sink) {
  std::lock_guard lock(mutex_);
  std::erase(sinks_, sink);
}

// The base class walks sinks_ without a lock. Holding the mutex here keeps SetSinks, AddSink and
// RemoveSink from changing the list in the middle of a message.
void CategoryLogger::sink_it_(const spdlog::details::log_msg& message) {
  std::lock_guard lock(mutex_);
  logger::sink_it_(message);
}

// logger::sink_it_ calls this for a message that reaches the flush level, while the same thread
// already holds mutex_, so that mutex has to be recursive.
void CategoryLogger::flush_() {
  std::lock_guard lock(mutex_);
  logger::flush_();
}

LogState& GetLogState() {
  // Never destroyed, so destructors of static objects can still log at exit.
  static LogState& state = *new LogState{.terminal_sink = MakeTerminalSink()};
  return state;
}

void ApplyLevelsLocked(LogState& state, LogCategory& category) {
  const auto own = state.config.category_levels.find(category.name);
  // Remembered for SetCategoryTreeLevel, which leaves subcategories with a configured level alone.
  category.has_explicit_level = own != state.config.category_levels.end();
  category.logger->set_level(category.has_explicit_level ? own->second : state.config.level);
  category.logger->flush_on(state.config.flush_level);
}

void StartLoggerLocked(LogState& state, LogCategoryId id) {
  LogCategory& category = state.categories[id];
  state.LoggerOf(category)->SetSinks(SinksOf(state, category.name));
  ApplyLevelsLocked(state, category);
  // register_logger throws if the name is already taken.
  if (!spdlog::get(category.name)) spdlog::register_logger(category.logger);
  if (category.name == "core") spdlog::set_default_logger(category.logger);
  // Comes last: the release store pairs with the acquire load in StartCategoryLogger, so a thread
  // that sees the pointer also sees the sinks and levels set above.
  category_loggers[id].store(category.logger.get(), std::memory_order_release);
}

LogCategoryId RegisterLogCategory(const char* name) {
  LogState& state = GetLogState();
  StateLock lock(state.mutex);
  return FindOrAdd(state, {.name = name});
}

LogCategoryId RegisterLogSubcategory(LogCategoryId parent, const char* name) {
  LogState& state = GetLogState();
  StateLock lock(state.mutex);
  const std::string prefix =
      parent < state.categories.size() ? state.categories[parent].name : std::string();
  // Parent "core" and name "files" give "core.files", the full name that FindLogCategory expects.
  return FindOrAdd(state, {.name = prefix + "." + name, .parent = parent, .is_subcategory = true});
}

std::optional<LogCategoryId> FindLogCategory(std::string_view name) {
  LogState& state = GetLogState();
  StateLock lock(state.mutex);
  for (size_t id = 0; id < state.categories.size(); ++id) {
    if (state.categories[id].name == name) return id;
  }
  return std::nullopt;
}

std::vector<const LogCategory*> GetLogCategories() {
  LogState& state = GetLogState();
  StateLock lock(state.mutex);
  std::vector<const LogCategory*> categories;
  for (const LogCategory& category : state.categories) categories.push_back(&category);
  return categories;
}

spdlog::logger* StartCategoryLogger(LogCategoryId id) {
  EnsureEarlyLogging();
  return category_loggers[id].load(std::memory_order_acquire);
}

std::shared_ptr<spdlog::logger> GetCategoryLoggerShared(LogCategoryId id) {
  // Must come before the lock below, because it takes the same std::mutex, which a thread cannot
  // lock twice.
  EnsureEarlyLogging();
  LogState& state = GetLogState();
  StateLock lock(state.mutex);
  return id < state.categories.size() ? state.categories[id].logger : nullptr;
}

std::shared_ptr<spdlog::logger> GetCoreLogger() {
  return GetCategoryLoggerShared(CoreLogCategory());
}

void SetCategoryLevel(LogCategoryId id, LogLevel level) {
  LogState& state = GetLogState();
  StateLock lock(state.mutex);
  if (id < state.categories.size()) state.categories[id].logger->set_level(level);
}

// Overrides configured levels too, unlike SetCategoryTreeLevel.
void SetAllCategoryLevels(LogLevel level) {
  LogState& state = GetLogState();
  StateLock lock(state.mutex);
  for (LogCategory& category : state.categories) category.logger->set_level(level);
}

void SetCategoryTreeLevel(LogCategoryId id, LogLevel level) {
  LogState& state = GetLogState();
  StateLock lock(state.mutex);
  if (id >= state.categories.size()) return;
  state.categories[id].logger->set_level(level);
  for (LogCategory& category : state.categories) {
    // Reaches direct children only: a subcategory of a subcategory has a different parent id and
    // keeps its level.
    if (category.is_subcategory && category.parent == id && !category.has_explicit_level) {
      category.logger->set_level(level);
    }
  }
}

void EnsureEarlyLogging() {
  LogState& state = GetLogState();
  StateLock lock(state.mutex);
  // Early logging starts at most once, and not after the log has been initialised.
  if (state.early || state.initialised) return;
  state.config.level = spdlog::level::info;
  state.early = true;
  state.early_messages = std::make_shared<EarlyMessages>(kMostEarlyMessages);
  // Covers the categories registered so far; FindOrAdd starts later ones itself, now that early is
  // set.
  for (size_t id = 0; id < state.categories.size(); ++id) StartLoggerLocked(state, id);
}

// Bypasses the log, because FindOrAdd calls this with the state's mutex held.
void AbortWithFatalError(const char* message) {
  std::fprintf(stderr, "FATAL ERROR: %s\n", message);
  std::fflush(stderr);
  std::abort();
}

void LogFormatted(spdlog::logger& logger, spdlog::source_loc location, LogLevel level,
                  fmt::string_view format, fmt::format_args arguments) {
  fmt::memory_buffer text;
  fmt::vformat_to(fmt::appender(text), format, arguments);
  // Passed as finished text, so braces that came from an argument are not read as a format again.
  logger.log(location, level, spdlog::string_view_t(text.data(), text.size()));
}

}  // namespace zub
