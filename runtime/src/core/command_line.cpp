#include "zub/core/command_line.h"

#include <CLI/CLI.hpp>
#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <map>

#include "flag_registry.h"
#include "zub/core/log.h"

namespace zub::cvar {
namespace {

using Arguments = std::vector<std::string>;

// Sets a flag at the start and remembers the value, to be put over the configuration file's. The
// first start writes that file, so it takes no value either that a later one would refuse.
bool SetAtStart(FlagEntry& flag, const std::string& value, OverrideMap& overrides) {
  if (!MeetsConstraints(flag, value) || !flag.parse(value)) return false;
  overrides[flag.name] = value;
  return true;
}

void SetFromCommandLine(const std::string& name, const std::string& value) {
  if (!SetAtStart(*FindFlag(name), value, GetFlagRegistry().command_line)) {
    ZUB_WARN(Core, "Command line: failed to parse --{}={}", name, value);
  }
}

void DeclareOptions(CLI::App& app) {
  app.allow_extras();
  app.set_help_flag();
  for (const FlagEntry& flag : AllFlags()) {
    const std::string name = flag.name;
    if (flag.type == FlagType::kBool) {
      app.add_flag_function(
             fmt::format("--{0},!--no-{0}", name),
             [name](int64_t count) { SetFromCommandLine(name, count >= 1 ? "true" : "false"); },
             flag.description)
          ->check(CLI::TypeValidator<bool>());
    } else {
      app.add_option_function<std::string>(
             "--" + name, [name](const std::string& value) { SetFromCommandLine(name, value); },
             flag.description)
          ->take_last();
    }
  }
}

// The library would take the next argument for the value of "--name=".
Arguments SeparateEmptyValues(const Arguments& arguments) {
  Arguments separated;
  for (const std::string& argument : arguments) {
    const bool is_empty = argument.starts_with("--") && argument.ends_with('=');
    const FlagEntry* flag = is_empty ? FindFlag(argument.substr(2, argument.size() - 3)) : nullptr;
    if (flag && flag->type != FlagType::kBool) {
      separated.insert(separated.end(), {"--" + flag->name, ""});
    } else {
      separated.push_back(argument);
    }
  }
  return separated;
}

// False when the arguments are malformed. Nothing, or not everything, has been applied then.
bool Parse(CLI::App& app, Arguments arguments, Arguments& leftovers, std::string& error) {
  std::reverse(arguments.begin(), arguments.end());  // the order that the library takes
  try {
    app.parse(std::move(arguments));
  } catch (const std::exception& problem) {
    error = problem.what();
    return false;
  }
  const Arguments rest = app.remaining();
  leftovers.insert(leftovers.end(), rest.begin(), rest.end());
  return true;
}

// So that one malformed option does not take the others with it.
void ParseOneByOne(CLI::App& app, const Arguments& arguments, Arguments& leftovers) {
  std::string ignored;
  for (auto argument = arguments.begin(); argument != arguments.end(); ++argument) {
    if (Parse(app, {*argument}, leftovers, ignored) || argument + 1 == arguments.end()) continue;
    if (Parse(app, {*argument, argument[1]}, leftovers, ignored)) ++argument;
  }
}

void PrintHelp(std::string_view program) {
  std::map<std::string_view, std::map<std::string_view, const FlagEntry*>> categories;
  for (const FlagEntry& flag : AllFlags()) {
    if (flag.type != FlagType::kCommand) categories[flag.category][flag.name] = &flag;
  }
  fmt::print("Usage: {} [--<flag>=<value> ...]\n", program);
  for (const auto& [category, flags] : categories) {
    fmt::print("\n{}:\n", category);
    for (const auto& [name, flag] : flags) {
      fmt::print("  --{}={}\n      {}\n", name, flag->default_value, flag->description);
    }
  }
}

std::string EnvironmentName(const std::string& flag) {
  std::string name = "ZUB_" + flag;
  for (char& letter : name) {
    if (letter >= 'a' && letter <= 'z') letter -= 'a' - 'A';
  }
  return name;
}

}  // namespace

std::optional<std::vector<std::string>> Init(int argc, char** argv) {
  const Arguments arguments = SeparateEmptyValues({argv + std::min(argc, 1), argv + argc});
  if (std::ranges::any_of(arguments, [](auto& each) { return each == "--help" || each == "-h"; })) {
    PrintHelp(argv[0]);
    return std::nullopt;
  }
  CLI::App app;
  DeclareOptions(app);

  Arguments leftovers;
  std::string error;
  const bool well_formed = Parse(app, arguments, leftovers, error);
  if (!error.empty()) std::fprintf(stderr, "cvar: CLI11  parse error: %s\n", error.c_str());
  if (!well_formed) ParseOneByOne(app, arguments, leftovers);
  return leftovers;
}

void ApplyEnvironment() {
  FlagRegistry& registry = GetFlagRegistry();
  int count = 0;
  for (FlagEntry& flag : registry.flags) {
    const std::string variable = EnvironmentName(flag.name);
    const char* value = std::getenv(variable.c_str());
    if (!value) continue;
    if (!SetAtStart(flag, value, registry.environment)) {
      ZUB_WARN(Core, "Env: failed to parse {} = {}", variable, value);
      continue;
    }
    ZUB_DEBUG(Core, "Env: {} = {} (from {})", flag.name, value, variable);
    ++count;

    // The command line has the last word.
    const auto option = registry.command_line.find(flag.name);
    if (option != registry.command_line.end()) flag.parse(option->second);
  }
  if (count) ZUB_INFO(Core, "Applied {} environment variable override(s)", count);
}

bool IsSetAtStart(std::string_view name) {
  const FlagRegistry& registry = GetFlagRegistry();
  return registry.command_line.contains(name) || registry.environment.contains(name);
}

void ApplyStoredOverrides(const OverrideMap& overrides, std::string_view source) {
  int count = 0;
  for (const auto& [name, value] : overrides) {
    if (!SetFlagByName(name, value)) {
      ZUB_WARN(Core, "{} override: failed to parse {} = {}", source, name, value);
      continue;
    }
    ZUB_DEBUG(Core, "{} override: {} = {}", source, name, value);
    ++count;
  }
  if (count) ZUB_INFO(Core, "Re-applied {} {} override(s)", count, source);
}

}  // namespace zub::cvar
