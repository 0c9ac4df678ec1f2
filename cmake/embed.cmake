# Writes OUTPUT, a C++ source that holds each of SOURCES as bytes.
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
"#include \"core/system/boot_files.h\"

namespace rip {
namespace {
${arrays}const BootFile files[] = {
${rows}    {{}, {}}};
}  // namespace

std::span<const BootFile> boot_files() { return {files, ${index}}; }

}  // namespace rip
")
