# cmake -DINPUT=<file> -DOUTPUT=<source> -DNAME=<name> -P Embed.cmake: a source file that defines
# `const std::string_view <name>`, the bytes of the input.
file(READ ${INPUT} bytes HEX)
string(REGEX REPLACE "(..)" "\\\\x\\1" bytes "${bytes}")
file(WRITE ${OUTPUT} "#include <string_view>\n"
  "static constexpr char kBytes[] = \"${bytes}\";\n"
  "extern constexpr std::string_view ${NAME}(kBytes, sizeof(kBytes) - 1);\n")
