// The emulators as filters of the bare interpreter, for tests, fuzz targets and the bench.
#pragma once

#include <cstdlib>

#include "core/interp/operators.h"
#include "core/interp/run.h"
#include "tests/devices/fixture.h"
#include "tests/tools/places.h"

namespace rip {

class Emulation : public DevicesTest {
 public:
  Emulation() {
    run("<< /HPGL 1000 /ESCP 1001 /PCL 1002 >> "
        "{ << /FilterType (d) /FilterNumber 5 -1 roll >> externalfilter clear } forall");
  }
  void TestBody() override {}

  struct Translation {
    std::string text;
    bool failed;
  };

  // `source` is PostScript that makes the filter's source of the file.
  Translation translate(const std::string& language, const std::string& bytes,
                        const std::string& source = "") {
    folder_.write("job", bytes);
    run_and_keep("/job (%os%job) (r&) file def job " + source + " /" + language + " filter");
    file_record* filter = operand(0).file;
    Translation result;
    uint8_t* first;
    for (int32_t count; file_get_bytes(filter, INT32_MAX, first, count);) {
      result.text.append(reinterpret_cast<const char*>(first), static_cast<size_t>(count));
    }
    result.failed = filter->flags & kFileIoError;
    run("closefile job closefile");
    return result;
  }

  // What a fuzz target asks: the text scans, and has no name but the procedure set's own, or one
  // that is a number gone wrong.
  void must_be_harmless(const std::string& language, const std::string& procedure_set,
                        const std::string& bytes) {
    if (procedure_set != loaded_) load(procedure_set);
    const std::string text = translate(language, bytes).text;
    folder_.write("text", text.substr(text.find("BEGIN")));
    const std::string strangers = run("check");
    if (strangers.empty()) return;
    std::fprintf(stderr, "%s\n", strangers.c_str());
    std::abort();
  }

 private:
  // Of resources only these two are needed, and of the procedures only their names.
  void load(const std::string& name) {
    const std::string place = in_build("dv/ProcSet/");
    std::filesystem::copy(place + "TsnEmulation", folder_ / "TsnEmulation");
    std::filesystem::copy(place + name, folder_ / name);
    const std::string outcome =
        run("true setglobal /ISOLatin1Encoding [ 256 { /space } repeat ] def false setglobal "
            "/defineresource { pop userdict 3 1 roll put 0 } def /findresource { pop load } def "
            "(%os%TsnEmulation) run (%os%" +
            name + ") run /names " + name +
            " def "
            "/numeric { true exch 99 string cvs { (0123456789.+-![]) exch ( ) dup 0 4 -1 roll put "
            "  search { pop pop pop } { pop pop false } ifelse } forall } bind def "
            "/check { save (%os%text) (r) file { dup token not { exit } if "
            "  dup type /nametype eq { names 1 index known "
            "    1 index numeric or { pop } { 3 1 roll } ifelse } { pop } ifelse } loop pop "
            "  count 1 eq { restore } if } def");
    if (!outcome.empty()) throw std::runtime_error(outcome);
    loaded_ = name;
  }

  std::string loaded_;
};

}  // namespace rip
