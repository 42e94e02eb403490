// Runs each test process in a temporary folder of its own, which goes when the process ends well,
// and away from the desktop, where message boxes would wait for somebody, and its speakers.

#include <gtest/gtest.h>

#include <cstdlib>
#include <filesystem>
#include <string>

// The validation layer does not free all that it notes about the order of commands, nor the
// software driver the last shader that it has compiled, nor D-Bus all that it has read. Objects of
// ours that remain are found by the layer.
extern "C" const char* __lsan_default_suppressions() {
  return "leak:libVkLayer_khronos_validation.so\nleak:libvulkan_lvp.so\nleak:libLLVM\n"
         "leak:libdbus-1.so\n";
}

int main(int argc, char** argv) {
  testing::InitGoogleTest(&argc, argv);
  if (testing::GTEST_FLAG(list_tests)) return RUN_ALL_TESTS();

  unsetenv("DISPLAY");
  unsetenv("WAYLAND_DISPLAY");
  setenv("SDL_AUDIO_DRIVER", "dummy", 1);
  std::string folder = (std::filesystem::temp_directory_path() / "zub_test_XXXXXX").string();
  if (!mkdtemp(folder.data())) {
    perror("mkdtemp");
    return 1;
  }
  std::filesystem::current_path(folder);
  const int result = RUN_ALL_TESTS();
  std::filesystem::current_path("/");
  std::error_code ignored;
  std::filesystem::remove_all(folder, ignored);
  return result;
}
