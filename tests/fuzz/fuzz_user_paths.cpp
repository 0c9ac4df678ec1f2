// Encoded user paths, painted and tested. The first byte says how many of the rest are operators.
#include <algorithm>
#include <cstdlib>

#include "core/graphics/user_paths/user_path_cache.h"
#include "core/interp/vm.h"
#include "tests/images/fixture.h"

namespace {

using namespace rip;

class Session : public ImagesTest {
 public:
  Session() {
    upath_cache_init();
    system_params.MaxFontCache = system_params.MaxUPathCache = vm->user.MaxUPathItem = 1 << 16;
    run("<< /PageSize [64 64] >> setpagedevice");
  }
  void TestBody() override {}

  void paint(std::string_view operands, std::string_view operators) {
    run_and_keep("save");
    // Operands go first, so that astore puts them at index 0 and the operators at index 1. The
    // save object stays beneath both and becomes s.
    for (std::string_view bytes : {operands, operators}) {
      ps_object string;
      if (!make_string(bytes.data(), bytes.size(), string) || !push_operand(string)) abort();
    }
    // The clear comes before the restore because a string or array newer than the save, if still
    // on the stack, would make it fail with invalidrestore.
    run("2 array astore /u exch def /s exch def "
        "{ u ufill u ustroke u u inueofill u uappend true upath ueofill } stopped clear "
        "showpage s restore");
    kept_pages.clear();
  }
};

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  static Session& session = *new Session;
  if (size == 0 || size > 4096) return 0;
  std::string_view rest(reinterpret_cast<const char*>(data + 1), size - 1);
  // A count beyond the end takes all there is: 200 with 50 bytes left means 50 operators and no
  // operands.
  size_t operators = std::min<size_t>(data[0], rest.size());
  session.paint(rest.substr(operators), rest.substr(0, operators));
  return 0;
}
