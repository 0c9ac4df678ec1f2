// For the fuzz targets of fonts: runs a program as a job would, with the data in the string `data`.
#pragma once

#include <cstdlib>

#include "tests/fonts/text_interpreter.h"
#include "tests/platform/test_folder.h"
#include "tests/tools/places.h"

namespace rip {

inline const TestFolder& text_folder() {
  static const TestFolder folder;
  return folder;
}

// `draw` then measures, outlines and shows a string in a font; an error ends only that step.
inline void fuzz_text(std::string_view data, const std::string& program) {
  static constexpr char kDraw[] =
      "/try { mark exch stopped cleartomark } def "
      "/draw { /text exch def 3 scalefont setfont { text stringwidth } try "
      "  { newpath 0 0 moveto text false charpath } try "
      "  { 30 rotate 99 99 moveto text show } try } def "
      "<< /SilentFontFault true >> setuserparams";
  static const bool started = [] {
    for (const char* name : {"fonts", "CMap", "ProcSet"}) {
      std::filesystem::create_directory_symlink(in_build("dv/") + name, text_folder() / name);
    }
    return start_bare_interpreter() && start_text(text_folder().path()) && run_text(kDraw) &&
           run_text("/Identity-H /CMap findresource pop");
  }();
  if (!started || !run_text("save /before exch def") ||
      !define_bytes("data", data.substr(0, 65535)))
    abort();
  run_text(program);
  if (!run_text("clear cleardictstack erasepage before") || !restore_from_stack()) abort();
}

}  // namespace rip
