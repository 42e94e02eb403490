// Assembles a shader into a header with an array of its tokens:
//
//   assemble_model3 <header> <name of the array> <shader>

#include <fmt/format.h>
#include <fmt/ranges.h>

#include <cstdio>
#include <fstream>
#include <iterator>

#include "model3_assembler/model3_assembler.h"

int main(int argc, char** argv) {
  if (argc != 4) {
    fmt::print(stderr, "usage: {} <header> <name of the array> <shader>\n", argv[0]);
    return 2;
  }
  std::ifstream shader(argv[3]);
  const std::string text(std::istreambuf_iterator<char>(shader), {});
  try {
    std::ofstream header(argv[1]);
    header << fmt::format(
        "#pragma once\n\n#include <cstdint>\n\ninline constexpr uint32_t {}[] = {{{:#010x}}};\n",
        argv[2], fmt::join(model3::Assemble(text), ", "));
    if (header.flush()) return 0;
    fmt::print(stderr, "{} cannot be written\n", argv[1]);
  } catch (const model3::Error& error) {
    fmt::print(stderr, "{}: {}\n", argv[3], error.what());
  }
  return 1;
}
