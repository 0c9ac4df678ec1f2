// What the program keeps between two starts is damaged or missing one day. Whichever file it is: no
// page is printed again or in another way, none is deleted, and once the file is mended all come
// out.
#include <gtest/gtest.h>

#include <map>
#include <regex>

#include "tests/server/server.h"

namespace rip {
namespace {

using Files = std::map<std::string, std::string>;

// A shop that has its own device, styles, page setup and folder. One page is out and kept, and one
// waits.
class House : public Server {
 public:
  // The order matters. The first run writes the configuration that the next lines edit, and the
  // second makes the Film styles from which the page setup takes its number. Only then can the
  // input be pointed to the House setup and jobs be dropped.
  House() {
    dv.write("PageBuffers/CNTL", "/ThroughPut << /DeleteMode 0 >>");
    run();
    const std::string device = "<< /DeviceType (TIFF) /DeviceAddress () /DeviceName ";
    dv.write("Config/Devices/DevSetup/" + files("Config/Devices/DevSetup").at(0),
             "/DeviceManagerEntry [ " + device + "(Film) >> " + device + "(TIFF) >> ]");
    run();  // which makes the styles of the new device
    const std::string styles = "Config/Devices/DevCSS/Film";
    std::string rulings;
    for (int i = 0; i < 32; ++i) rulings += "15.0 ";
    dv.write(styles, changed(dv.read(styles), "/Frequency [" + rulings + "]"));
    dv.write("Config/Page Setups/House",
             changed(dv.read("Config/Page Setups/Proof"),
                     "/PageBufferType (Film) /CSSID " + screened_style(dv.read(styles)) +
                         " /HWResolution [150 150] /TiffFolder (Output/House/)"));
    dv.write("Config/Inputs",
             std::regex_replace(dv.read("Config/Inputs"), std::regex(R"(/PageSetup \(Proof\))"),
                                "/PageSetup (House)"));
    drop_page("kept");
    run_until_quiet();
    // The page of the first job has been printed by now. With its file gone, a file of that name
    // in a later Output could only come from printing it again.
    fs::remove_all(dv / "Output");
    // The job turns its output off before it paints, so its page stays behind in the page buffers.
    // An empty spool shows that the job has been taken in, and the server is stopped after that.
    drop_page("waits", "true 0 startjob pop (%pagefiles%) << /OutputState (Off) >> setdevparams");
    start();
    wait_until([&] { return files("Spool").empty(); });
    stop();
  }

  void drop_page(const std::string& name, const std::string& before = "") {
    drop(name, before + " 0.4 setgray clippath fill showpage");
  }
  // Until it has told what it does with its channels, and has no more to say.
  void run_until_quiet() {
    // The text is looked at every 20 ms, and whatever is new sets the count back to zero. The
    // server is stopped once about 300 ms have passed without a word.
    constexpr int kQuiet = 300, kStep = 20;
    start();
    wait_for("channel");
    std::string text;
    for (int quiet = 0; quiet < kQuiet; quiet += kStep) {
      platform::sleep_milliseconds(kStep);
      if (text != said()) quiet = 0;
      text = said();
    }
    stop();
  }
  Files output() const {
    Files found;
    for (const std::string& name : files("Output")) found[name] = dv.read("Output/House/" + name);
    return found;
  }

 private:
  // The three keys must follow one another with no ">" between them, which keeps the match within
  // one dictionary. The first style that fits gives its number, and none gives an empty string.
  static std::string screened_style(const std::string& styles) {
    std::smatch found;
    const std::regex one(R"(/InternalID (\d+)[^>]*?/SeparationStyle 0[^>]*?/Screened true)");
    return std::regex_search(styles, found, one) ? found[1].str() : "";
  }
};

struct Damage {
  const char* name;
  void (*act)(const fs::path& file, std::string text);
};

void write(const fs::path& file, const std::string& text) {
  std::ofstream(file, std::ios::binary) << text;
}

const Damage kDamages[] = {
    {"Typo",
     [](const fs::path& file, std::string text) {
       // A file with a real number loses the ".0" of the first one, so 15.0 becomes 15. Otherwise
       // the first whole number or boolean after a space becomes the word "always". Nothing else
       // in the file changes.
       const std::regex real(R"((\d)\.0\b)"), word(R"( (\d+|true|false)\b)");
       const bool has_real = std::regex_search(text, real);
       write(file, std::regex_replace(text, has_real ? real : word, has_real ? "$1" : " always",
                                      std::regex_constants::format_first_only));
     }},
    {"Cut",
     [](const fs::path& file, std::string text) { write(file, text.substr(0, text.size() / 2)); }},
    {"LostRight",
     [](const fs::path& file, std::string) { fs::permissions(file, fs::perms::none); }},
};

class Mornings : public testing::TestWithParam<Damage> {};

TEST_P(Mornings, BringBackEveryPageAsItWas) {
  House house;
  TestFolder evening;
  const auto kCopying = fs::copy_options::recursive | fs::copy_options::overwrite_existing;
  const char* const kKept[] = {"Config", "PageBuffers"};
  for (const char* folder : kKept) fs::copy(house.dv / folder, evening / folder, kCopying);
  // Each morning starts from the same evening: settings and page buffers are copied back, and what
  // earlier mornings printed or left in the spool is removed. The input folder has to be made
  // again before the new job can go into it.
  auto begin_morning = [&] {
    for (const char* folder : kKept) {
      fs::remove_all(house.dv / folder);
      fs::copy(evening / folder, house.dv / folder, kCopying);
    }
    for (const char* folder : {"Output", "ERROR", "Spool"}) fs::remove_all(house.dv / folder);
    fs::create_directories(house.dv / "Spool/Proof");
    house.drop_page("new");
  };
  begin_morning();
  house.run_until_quiet();
  const Files all = house.output();
  // The waiting page and the new one, but not the kept one, which was printed before the evening.
  ASSERT_EQ(all.size(), 2u) << house.said();

  int damaged = 0;
  for (const auto& entry : fs::recursive_directory_iterator(evening.path())) {
    const std::string name = fs::relative(entry, evening.path());
    if (!entry.is_regular_file() || name.find("Factory") != name.npos || name.ends_with(".PGB"))
      continue;
    SCOPED_TRACE(name);
    begin_morning();
    // The text is read before the damage is done, since LostRight leaves a file that cannot be
    // read, and it is needed again for the mending.
    const std::string text = house.dv.read(name);
    GetParam().act(house.dv / name, text);
    ++damaged;
    house.run_until_quiet();
    // While a file is damaged a page may be missing, but one that does come out must be among the
    // expected ones and equal to them byte for byte.
    for (const auto& [page, contents] : house.output())
      EXPECT_TRUE(all.contains(page) && all.at(page) == contents) << page << house.said();
    if (house.output() == all) continue;

    // The file is removed first because one without rights could not be opened for writing. The
    // new one gets ordinary rights along with the old text.
    fs::remove(house.dv / name);
    write(house.dv / name, text);
    // Jobs that failed on account of the damage go back to the input folder, as a user would send
    // them again. After that the full set must appear.
    for (const std::string& failed : house.files("ERROR"))
      fs::rename(house.dv / ("ERROR/" + failed), house.dv / ("Spool/Proof/" + failed));
    house.start();
    house.wait_until([&] { return house.output() == all; });
    house.stop();
  }
  // If the folders were empty or the filter passed over too much, the loop would prove nothing, so
  // a least number of files is asked for.
  EXPECT_GT(damaged, 20);
}

INSTANTIATE_TEST_SUITE_P(, Mornings, testing::ValuesIn(kDamages),
                         [](const auto& info) { return std::string(info.param.name); });

}  // namespace
}  // namespace rip
