// Any bytes as an EPS file with a binary header, as line work, and as a program whose comments have
// actions. The first byte says which.
#include <cstdlib>

#include "tests/pagedev/fixture.h"

namespace {

using namespace rip;

// Each program expects data to be an open file. In the third, the names are made with cvn from
// strings, because a percent sign outside a string would begin a comment.
constexpr const char* kReaders[] = {
    "data << /Encapsulated false >> epsexec",
    "<< /fromhere { data } >> begin << /sizex 40.0 /sizey 20.0 >> ROZedadDCSExport",
    "userdict (%%dict) cvn << (%%actions) cvn << /Page: { pop } /Close { currentfile closefile } "
    "/Data: { pop currentfile 3 string readstring } /Restore { before restore } >> >> put "
    "userdict (%dict) cvn << (%actions) cvn << /Page: { length } >> >> put "
    "<< /ParseComments true >> setsystemparams data cvx exec",
};

class Session : public PagesTest {
 public:
  Session() { run("<< /PageSize [40 20] >> setpagedevice"); }
  void TestBody() override {}

  // Runs one reader on the data. Errors are caught by stopped, after which both the operand and
  // the dictionary stack are cleared, as the data may have left anything on them.
  void read(const char* reader, std::string_view data) {
    kept_pages.clear();
    folder_.write("data", std::string(data));
    // The save is made before the name is defined, so restoring also removes the name.
    run("/before save def");
    run(std::string("/data (data) (r) file def { ") + reader + " } stopped clear cleardictstack");
    // The data may already have restored through its own action, and then before is no longer
    // known and must not be restored again. ParseComments is a system parameter, which restore
    // does not reset, so it is switched off by hand.
    run("<< /ParseComments false >> setsystemparams userdict /before known { before restore } if");
  }
};

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  static Session& session = *new Session;
  if (size == 0 || size > 2000) return 0;
  session.read(kReaders[data[0] % std::size(kReaders)],
               {reinterpret_cast<const char*>(data) + 1, size - 1});
  return 0;
}
