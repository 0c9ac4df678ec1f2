// A whole RIP on the delivered data folder, and an operator who works it through its windows.
#pragma once

#include <gmock/gmock.h>

#include <map>

#include "app/managers/windows/commands.h"
#include "tests/server/server.h"
#include "tests/tools/driver.h"

namespace rip {

using testing::Contains;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;
using testing::StartsWith;

// A TIFF file in shades of gray.
struct Film {
  // The share of ink in a rectangle that is given in shares of the film, from its top left corner.
  double ink(double x0 = 0, double y0 = 0, double x1 = 1, double y1 = 1) const;
  // How strongly it repeats at this ruling and angle, of either hand; 1 would be a pure wave.
  double strength_of_screen(double lines_a_pixel, double degrees) const;

  std::string name, info;  // what tiffinfo says
  int width = 0, height = 0;
  std::string pixels = {};
};

class Office : public testing::Test {
 protected:
  Office();

  // From the program's start to a kill, in a process of its own.
  void work(const std::function<void()>& script);

  // ---- For the scripts ----

  // Each step is "button", "choice=entry" or "#row".
  void follow(const Texts& steps);
  // By its first cell.
  void select(const std::string& name, const std::string& list = "list");
  void open_page_setup(const std::string& name);
  // In the dialog of a new page setup or colour setup.
  void save_as(const std::string& name);
  // Of these inches.
  void choose_small_pages(const std::string& width = "1", const std::string& height = "2");
  void finish_jobs();
  void print(const std::string& job, const std::string& page_setup);
  // Those that have come since the last call, in their order.
  std::vector<Film> take_films();
  std::string said() { return std::exchange(monitor_, {}); }
  // Checks the window's layout. With SHOTS=FOLDER it leaves a picture there.
  void look_at(const std::string& name);

  // What the files of the settings hold, by their names.
  std::map<std::string, std::string> settings() const;

  Server server_;
  Driver* op = nullptr;

 private:
  [[noreturn]] void be_the_rip(const std::function<void()>& script) noexcept;

  std::string monitor_, all_;
  int idle_turns_ = 0;
};

}  // namespace rip
