// The older software driver does not free some of the large vertex shaders that it compiles here,
// such as those that export memory. The device's own tests watch over its objects.
extern "C" const char* __lsan_default_suppressions() {
  return "leak:libvulkan_lvp.so\nleak:libLLVM\n";
}
