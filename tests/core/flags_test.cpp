/*
 * Checks how flags get their values and which source wins: the command line beats the environment,
 * and that beats the config file. The flags defined at the top register themselves under their
 * names, and the tests then reach them directly through FLAGS or by name through the registry. The
 * registry is shared by the whole process, so tests and loops that need a clean start reset it.
 * The config tests write real files in the working folder and compare the generated text and the
 * messages on stderr word for word.
 */
#include "zub/core/flags.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cmath>
#include <cstdlib>

#include "text_files.h"
#include "zub/core/command_line.h"
#include "zub/core/config_file.h"
#include "zub/core/log_config.h"

ZUB_FLAG_BOOL(t_bool, false, "Test", "A switch");
ZUB_FLAG_INT32(t_int, -5, "Test", "A number");
// The line break in the description and the range reappear in the config text, and the tests for
// refused values use the limits.
ZUB_FLAG_UINT32(t_ranged, 35, "Test/More", "Two\r\nlines").range(1, 1000);
ZUB_FLAG_UINT64(t_large, 0, "Test", "A large number");
ZUB_FLAG_DOUBLE(t_double, 60, "Test", "").range(24, 240);
ZUB_FLAG_STRING(t_text, "", "Test", "A text");
// The quote in an allowed value shows whether the config text escapes it.
ZUB_FLAG_STRING(t_choice, "a", "Test", "A choice").allowed({"a", "b\""}).debug_only();
ZUB_FLAG_INT32(t_restart, 0, "Test", "").lifecycle(zub::cvar::Lifecycle::kRequiresRestart);
ZUB_FLAG_INT32(t_early, 0, "Test", "").lifecycle(zub::cvar::Lifecycle::kInitOnly);
// A command has no value: it refuses a text, runs only through execute and is left out of the
// config.
ZUB_FLAG_COMMAND(
    t_command, [] { FLAGS(t_int) = 99; }, "Test", "An action");

namespace {

using namespace zub::cvar;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::internal::CaptureStderr;
using testing::internal::GetCapturedStderr;
using zub::test::ReadText;
using zub::test::WriteText;

// Runs Init as main would and returns the arguments that are no flags. Init gives no list when
// help was asked for, which becomes the single word "help". The program's name is inserted before
// the pointers are taken, since inserting moves the strings they point to.
std::vector<std::string> Start(std::vector<std::string> arguments) {
  arguments.insert(arguments.begin(), "program");
  std::vector<char*> argv;
  for (std::string& argument : arguments) argv.push_back(argument.data());
  return Init(argv.size(), argv.data()).value_or(std::vector<std::string>{"help"});
}

// The cases build on each other: a refused text must leave the value of the case before, so "+1"
// keeps the 12 that "12abc" set. An integer takes the digits at the start of a text, while a
// double refuses anything behind its number. "TRUE" is accepted but means false.
TEST(Flags, TextsSetThemByTheRulesOfTheirTypes) {
  const struct {
    const char* name;
    const char* text;
    const char* value;  // null: refused
  } cases[] = {
      {"t_bool", "yes", "true"},
      {"t_bool", "TRUE", "false"},
      {"t_int", "12abc", "12"},
      {"t_int", "+1", nullptr},
      {"t_int", "2147483648", nullptr},
      {"t_int", "-2147483648", "-2147483648"},
      {"t_large", "18446744073709551615", "18446744073709551615"},
      {"t_large", "-1", nullptr},
      {"t_ranged", "1000", "1000"},
      {"t_ranged", "1001", nullptr},
      {"t_ranged", "0", nullptr},
      {"t_ranged", "none", nullptr},
      {"t_double", "6e1", "60.000000"},
      {"t_double", "60x", nullptr},
      {"t_double", "nan", nullptr},
      {"t_choice", "b\"", "b\""},
      {"t_choice", "A", nullptr},
      {"t_command", "x", nullptr},
      {"t_missing", "x", nullptr},
  };
  for (const auto& c : cases) {
    // Taken before the attempt, to show that a refusal changes nothing. For unknown names both
    // readings must agree as well.
    const std::string before = GetFlagValue(c.name);
    EXPECT_EQ(SetFlagByName(c.name, c.text), c.value != nullptr) << c.name << " " << c.text;
    EXPECT_EQ(GetFlagValue(c.name), c.value ? c.value : before) << c.name << " " << c.text;
  }
  // "6e1" has been set, but 60 is the default: the values are compared, not whether somebody set
  // one.
  EXPECT_FALSE(IsFlagNonDefault("t_double"));
  FindFlag("t_command")->execute();
  EXPECT_EQ(GetFlagInt32("t_int"), 99);
  ResetAllFlags();
  EXPECT_EQ(FLAGS(t_int), -5);
}

TEST(Flags, RegistrationsComeAndGo) {
  auto first = std::make_unique<FlagRegistrar>(FlagEntry{.name = "x_first"});
  const FlagRegistrar second(FlagEntry{.name = "x_second", .category = "X"});
  {
    // A second registration under a name in use does nothing. It changes neither category nor
    // debug_only of the first, and its end does not remove the first one's entry.
    FlagRegistrar again(FlagEntry{.name = "x_second"});
    std::move(again).debug_only();
  }
  first.reset();
  EXPECT_EQ(FindFlag("x_first"), nullptr);
  ASSERT_NE(FindFlag("x_second"), nullptr);
  EXPECT_EQ(FindFlag("x_second")->category, "X");
  EXPECT_FALSE(FindFlag("x_second")->debug_only);
}

TEST(Flags, ChangesAreReportedAndRemembered) {
  std::vector<std::string> seen;
  // The callback gets the text as it was given, "1x" and not the 1 read from it. Inside it the
  // registry can be asked and even given another callback for the same flag, so the list of
  // callbacks may grow while it is being run.
  AddFlagChangeCallback("t_restart", [&](std::string_view name, std::string_view value) {
    seen.push_back(std::string(name) + "=" + std::string(value) + GetFlagValue("t_int"));
    AddFlagChangeCallback("t_restart", [](std::string_view, std::string_view) {});
  });
  SetFlagByName("t_restart", "1x");
  SetFlagByName("t_restart", "2");
  // A refused text is no change and calls nobody.
  SetFlagByName("t_restart", "x");
  EXPECT_THAT(seen, ElementsAre("t_restart=1x-5", "t_restart=2-5"));
  // Two changes leave one entry.
  EXPECT_THAT(GetPendingRestartFlags(), ElementsAre("t_restart"));
  EXPECT_THAT(ListNonDefaultFlags(), ElementsAre("t_restart"));
  EXPECT_THAT(ListFlagsWithLifecycle(Lifecycle::kRequiresRestart), testing::Contains("t_restart"));
  EXPECT_THAT(ListFlagsInCategory("Test/More"), ElementsAre("t_ranged"));

  FinalizeInit();
  // From FinalizeInit on, flags of the kind kInitOnly are refused, except while a
  // ScopedInitOverride lives.
  EXPECT_FALSE(SetFlagByName("t_early", "1"));
  {
    const ScopedInitOverride allowed;
    EXPECT_TRUE(SetFlagByName("t_early", "1"));
  }
  // Forgets both the end of the initialization and the flags waiting for a restart.
  ResetRegistryState();
  EXPECT_TRUE(SetFlagByName("t_early", "2"));
  EXPECT_THAT(GetPendingRestartFlags(), testing::IsEmpty());
}

TEST(CommandLine, SetsFlagsAndReturnsTheRest) {
  // A switch does not take the word after it, so "game" is left over, while a text takes "[a,b]"
  // as it stands. An unknown option stays in the rest in its place.
  EXPECT_THAT(Start({"--t_bool", "game", "--t_text", "[a,b]", "--t_int=7", "--other", "x"}),
              ElementsAre("game", "--other", "x"));
  EXPECT_TRUE(FLAGS(t_bool));
  EXPECT_EQ(FLAGS(t_text), "[a,b]");
  EXPECT_EQ(FLAGS(t_int), 7);
  // The later of two options for one flag counts.
  Start({"--t_bool", "--no-t_bool"});
  EXPECT_FALSE(FLAGS(t_bool));
}

TEST(CommandLine, AnEmptyValueClearsWhatTheFileSays) {
  WriteText("config.toml", "t_text = 'file'\n");
  // An empty value counts as given, so the file must not fill it in. That has to hold whether it
  // comes first or last, and also when another option cannot be parsed.
  for (const std::vector<std::string>& arguments :
       {std::vector<std::string>{"--t_text=", "--t_int=7"},
        {"--t_int=7", "--t_text="},
        {"--t_text=", "--t_bool=perhaps", "--t_int=7"}}) {
    ResetRegistryState();
    EXPECT_THAT(Start(arguments), testing::IsEmpty());
    LoadConfig("config.toml");
    EXPECT_EQ(FLAGS(t_text), "");
    EXPECT_EQ(FLAGS(t_int), 7);
  }
}

// In the first two cases the parser itself complains, about a missing value and a bad switch; in
// the others the flag refuses its text. Either way the good options still count and "file" is
// still returned.
TEST(CommandLine, OneBadOptionDoesNotTakeTheOthersWithIt) {
  const struct {
    std::vector<std::string> arguments;
    std::string_view complaint;
  } cases[] = {
      {{"--t_int", "7", "file", "--t_text"}, "cvar: CLI11  parse error: "},
      {{"--t_int=7", "--t_bool=perhaps", "file"}, "cvar: CLI11  parse error: "},
      {{"--t_large=many", "--t_int=7", "file"},
       "[warning] [core] Command line: failed to parse --t_large=many"},
      {{"--t_ranged=5000", "--t_int=7", "file"},
       "[warning] [core] Flag 't_ranged': value 5000 exceeds max (1000)\n"
       "[warning] [core] Command line: failed to parse --t_ranged=5000"},
  };
  for (const auto& c : cases) {
    ResetRegistryState();
    CaptureStderr();
    EXPECT_THAT(Start(c.arguments), ElementsAre("file"));
    const std::string output = GetCapturedStderr();
    EXPECT_THAT(output, testing::StartsWith(std::string(c.complaint)));
    // Nothing may follow the expected complaint: one line, or two where the range is reported
    // before the parse failure.
    EXPECT_EQ(std::ranges::count(output, '\n'), 1 + std::ranges::count(c.complaint, '\n'));
    EXPECT_EQ(FLAGS(t_int), 7);
    EXPECT_EQ(FLAGS(t_ranged), 35u) << "the first start would store it";
  }
}

TEST(CommandLine, ListsTheFlagsForWhoAsks) {
  testing::internal::CaptureStdout();
  // Help ends the start even when other options are given with it.
  EXPECT_THAT(Start({"--t_int=7", "--help"}), ElementsAre("help"));
  EXPECT_THAT(testing::internal::GetCapturedStdout(),
              testing::HasSubstr("  --t_ranged=35\n      "));
}

TEST(CommandLine, BeatsTheEnvironmentAndThatTheFile) {
  setenv("ZUB_T_INT", "1", 1);
  setenv("ZUB_T_TEXT", "environment", 1);
  // An empty text is a valid false for a switch but no number, so only t_large is complained
  // about.
  setenv("ZUB_T_BOOL", "", 1);
  setenv("ZUB_T_LARGE", "", 1);
  // Set to true first, as otherwise the false expected below would be just the default.
  FLAGS(t_bool) = true;
  Start({"--t_int=2"});
  CaptureStderr();
  ApplyEnvironment();
  EXPECT_EQ(GetCapturedStderr(), "[warning] [core] Env: failed to parse ZUB_T_LARGE = \n");
  EXPECT_EQ(FLAGS(t_int), 2);
  EXPECT_FALSE(FLAGS(t_bool));

  WriteText("config.toml", "t_int = 3\nt_text = 'file'\nt_ranged = 7\n");
  // The file is read last and still loses to both others. Only t_ranged, which neither of them
  // names, takes its value.
  LoadConfig("config.toml");
  EXPECT_EQ(FLAGS(t_int), 2);
  EXPECT_EQ(FLAGS(t_text), "environment");
  EXPECT_EQ(FLAGS(t_ranged), 7u);
}

TEST(ConfigFile, ShowsEveryFlagWithItsComments) {
  // A quote, a backslash, a line break, two control characters and a byte that is not UTF-8. The
  // last cannot be written in TOML and comes out as U+FFFD.
  FLAGS(t_text) = "a\"\\\n\x01\x7F\xFF";
  // Too large for TOML's signed 64-bit integers, so it is written as a quoted text.
  FLAGS(t_large) = ~uint64_t(0);
  const std::string text = GenerateConfigText();
  EXPECT_THAT(
      text, HasSubstr("\n\n# " + std::string(77, '=') + "\n# Test/More\n# " + std::string(77, '=') +
                      "\n\n"
                      "# Two\n"
                      "# lines\n"
                      "# Type: uint32; Default: 35; Lifecycle: hot-reload\n"
                      "# Range: 1..1000\n"
                      "t_ranged = 35\n"
                      "\n"));
  EXPECT_THAT(text, HasSubstr("# A choice\n"
                              "# Type: string; Default: \"a\"; Lifecycle: hot-reload\n"
                              "# Allowed: \"a\", \"b\\\"\"\n"
                              "# Debug-only: true\n"
                              "t_choice = \"a\"\n"));
  EXPECT_THAT(text, HasSubstr("\nt_double = 60.000000\n"));
  EXPECT_THAT(text, Not(HasSubstr("t_command")));
  EXPECT_EQ(DumpNonDefaultFlags(),
            "t_large = \"18446744073709551615\"\n"
            "t_text = \"a\\\"\\\\\\n\\u0001\\u007F\uFFFD\"\n");
}

TEST(ConfigFile, ReadsBackWhatItWrote) {
  // All of this is valid UTF-8, so unlike the stray byte in the test above it must come back
  // unchanged.
  FLAGS(t_text) = "quote \" slash \\ tab \t line \r\n escape \x1B \u20AC";
  FLAGS(t_large) = ~uint64_t(0);
  FLAGS(t_double) = 100.5;
  // The folders do not exist yet and have to be created.
  EXPECT_TRUE(SaveConfig("new/folder/config.toml"));
  const std::string all = GenerateConfigText();
  ResetAllFlags();
  // LoadConfig returns the fault, so false means that there was none.
  EXPECT_FALSE(LoadConfig("new/folder/config.toml"));
  EXPECT_EQ(GenerateConfigText(), all);
}

TEST(ConfigFile, KeepsTheUsersValuesUnderTheTitles) {
  FLAGS(t_int) = 7;
  // The second call must still remember the user's 7 and not take the 8 of the first for it.
  for (const char* value : {"8", "9"}) EXPECT_TRUE(SetFlagForThisRun("t_int", value));
  EXPECT_FALSE(SetFlagForThisRun("t_ranged", "5000"));
  EXPECT_EQ(FLAGS(t_int), 9);
  EXPECT_THAT(GenerateConfigText(), HasSubstr("\nt_int = 7\n"));
  // The flag is 9 already, but set this way it becomes the user's own value and is saved.
  SetFlagByName("t_int", "9");
  EXPECT_THAT(GenerateConfigText(), HasSubstr("\nt_int = 9\n"));
}

TEST(ConfigFile, OneBadLineDoesNotTakeTheOthersWithIt) {
  // 5.0 is whole and goes into an integer flag. The keys of a table are joined to its name with
  // "_", so double under [t] is t_double. The log levels are no flags and raise no warning.
  WriteText("config.toml",
            "t_int = 5.0\nt_ranged = 5000\nunknown = 1\nt_text = [1]\n"
            "[t]\ndouble = 30\nlarge = 8\n[log.levels]\ngpu = \"debug\"\n");
  CaptureStderr();
  LoadConfig("config.toml");
  // The warnings follow the order of the keys, not of the lines: unknown stands before t_text in
  // the file but is reported after it.
  EXPECT_EQ(GetCapturedStderr(),
            "[warning] [core] Flag 't_ranged': value 5000 exceeds max (1000)\n"
            "[warning] [core] Config: '5000' is no value for 't_ranged'\n"
            "[warning] [core] Config: unsupported type for key 't_text'\n"
            "[warning] [core] Config: unknown cvar 'unknown'\n");
  EXPECT_EQ(FLAGS(t_int), 5);
  EXPECT_EQ(FLAGS(t_ranged), 35u);
  EXPECT_EQ(FLAGS(t_double), 30);
  EXPECT_EQ(FLAGS(t_large), 8u);
}

TEST(ConfigFile, SavingLosesNothingOfTheUsers) {
  WriteText("config.toml", "[log.levels]\ngpu = 'debug'\nnumber = 1\n'a b' = \"trace\"\n");
  // Writes the file anew from the flags, which know nothing of the log levels; these must be taken
  // over from the old file. The number is no level and is left out when they are read.
  SaveConfig("config.toml");
  EXPECT_THAT(zub::ReadLogCategoryLevels("config.toml"),
              ElementsAre(testing::Pair("a b", "trace"), testing::Pair("gpu", "debug")));

  // The first line is good, but a file that cannot be parsed sets nothing at all.
  const std::string broken = "t_int = 5\nt_text = \"no end\n";
  WriteText("config.toml", broken);
  CaptureStderr();
  const auto fault = LoadConfig("config.toml");
  ASSERT_TRUE(fault);
  EXPECT_THAT(*fault, testing::StartsWith("Failed to parse config config.toml: "));
  EXPECT_THAT(*fault, HasSubstr("(line 2, column "));
  EXPECT_EQ(GetCapturedStderr(), "[error] [core] " + *fault + "\n");
  EXPECT_TRUE(zub::ReadLogCategoryLevels("config.toml").empty());
  // Saving over a broken file would lose what the user typed, so that is kept beside it first. The
  // new file holds the default -5, not the 5 of the broken one.
  SaveConfig("config.toml");
  EXPECT_EQ(ReadText("config.toml.broken"), broken);
  EXPECT_THAT(ReadText("config.toml"), HasSubstr("t_int = -5\n"));

  std::filesystem::permissions("config.toml", std::filesystem::perms::owner_read);
  CaptureStderr();
  EXPECT_FALSE(SaveConfig("config.toml"));
  EXPECT_EQ(GetCapturedStderr(), "[error] [core] SaveConfig: failed to open config.toml\n");

  // A plain file stands where the folder would have to be created.
  WriteText("file", "not a folder");
  CaptureStderr();
  EXPECT_FALSE(SaveConfig("file/config.toml"));
  EXPECT_THAT(GetCapturedStderr(), testing::StartsWith("[error] [core] SaveConfig: "));
}

}  // namespace
