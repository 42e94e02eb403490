// Stands in for the graphics debugger's library. RENDERDOC_ANSWER says what it hands out.

#include <cstdlib>
#include <string_view>

extern "C" int RENDERDOC_GetAPI(int version, void** functions) {
  static int table;
  const std::string_view answer = std::getenv("RENDERDOC_ANSWER");
  if (answer != "no table") *functions = &table;
  return version == 10000 && answer != "refusal";
}
