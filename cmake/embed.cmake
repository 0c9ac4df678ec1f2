# Writes OUTPUT, a C++ source that holds each of SOURCES as bytes. It defines FUNCTION of HEADER, which
# gives a RECORD of name and bytes for each.
set(arrays "")
set(rows "")
set(index 0)
foreach(source ${SOURCES})
  get_filename_component(name ${source} NAME)
  file(READ ${source} hex HEX)
  string(REGEX REPLACE "(..)" "0x\\1," bytes "${hex}")
  string(APPEND arrays "const unsigned char file_${index}[] = {${bytes}0};\n")
  string(APPEND rows "    {\"${name}\", {reinterpret_cast<const char*>(file_${index}), sizeof(file_${index}) - 1}},\n")
  math(EXPR index "${index} + 1")
endforeach()
file(WRITE ${OUTPUT}
"#include \"${HEADER}\"

namespace rip {
namespace {
${arrays}const ${RECORD} files[] = {
${rows}    {{}, {}}};
}  // namespace

std::span<const ${RECORD}> ${FUNCTION}() { return {files, ${index}}; }

}  // namespace rip
")
