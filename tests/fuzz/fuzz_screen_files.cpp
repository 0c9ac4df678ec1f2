// Hostile files in the folder of screens. The first byte chooses which one the data is. Setting the
// screens must succeed, and painting with them too.
#include <filesystem>

#include "tests/halftone/fixture.h"

namespace {

using namespace rip;

constexpr const char* kFiles[] = {"Screens/SCREENCACHESTRUCTS",
                                  "Screens/Round/Default/03030303.001",
                                  "Screens/Mine/Gray/02000200.001"};

class Session : public ScreensTest {
 public:
  Session() {
    use_device(64, 8, 300);
    run("<< /AccurateScreens true /MaxScreenTable 4000 >> setsystemparams"
        "/halftone << /HalftoneType 5"
        "  /Default << /HalftoneType 1 /Frequency 70 /Angle 45 /SpotFunction /Round >>"
        "  /Gray << /HalftoneType 6 /HalftoneName /Mine /Width 2 /Height 2"
        "           /Thresholds () /ASCIIHexDecode filter dup closefile >> >> def");
  }
  void TestBody() override {}

  void try_file(const char* name, const std::string& bytes) {
    forget_screens_in_memory();
    std::filesystem::remove_all(folder_ / "Screens");
    std::filesystem::create_directories(std::filesystem::path(folder_ / name).parent_path());
    folder_.write(name, bytes);
    const std::string paint = " sethalftone .4 setgray clippath fill showpage } stopped";
    if (run("{ << /HalftoneType 5 /Default halftone /Default get >>" + paint) != "false") abort();
    run("{ halftone" + paint);  // without its file there are no thresholds
    kept_pages.clear();
  }
};

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  static Session& session = *new Session;
  if (size)
    session.try_file(kFiles[data[0] % std::size(kFiles)], std::string(data + 1, data + size));
  return 0;
}
