// What a job stands on: all that its page setup has made, whatever the job takes back. And how it
// leaves that.
#include <gtest/gtest.h>

#include <map>
#include <sstream>

#include "tests/plugins/tiff_reader.h"
#include "tests/server/server.h"
#include "tests/tools/places.h"

namespace rip {
namespace {

// Tints, a picture, thin lines and text: what screens, curves, black and places show in.
constexpr const char* kPage = R"(
  0 .25 1 { dup 70 mul 5 moveto .5 exch .2 .1 setcmykcolor 0 15 rlineto 15 0 rlineto 0 -15 rlineto fill } for
  0 .25 1 { dup 70 mul 25 15 10 rectfill dup .5 .3 setrgbcolor } for clear
  gsave 5 40 translate 40 20 scale 4 1 8 [ 4 0 0 1 0 0 ] { <204080c0> } image grestore
  0 setgray .3 setlinewidth 5 65 moveto 80 70 lineto stroke
  /Helvetica 18 selectfont 5 75 moveto (Ink) show showpage)";

// Small pages, one in gray and one in plates of dots. Both have a prolog with curves.
class Shop : public Server {
 public:
  Shop() {
    // Cyan is raised in the middle, from .5 to .7, and the default lowered, to .3. On top of that
    // comes the squaring, so a job that loses one of these gives other tints than the plain page.
    dv.write("PrepFiles/curves",
             "<< /CalibrationType 5 /Default << /CalibrationType 1 /DeviceCurve [0 0 .5 .3 1 1] >> "
             "/Cyan << /CalibrationType 1 /DeviceCurve [0 0 .5 .7 1 1] >> >> setcalibration "
             "{ dup mul } settransfer");
    for (const char* channel : {"Proof", "Plates"}) {
      set("Page Setups/" + std::string(channel),
          "/PageSize [1.25 1.4] /TiffCompress (None) /JobPrepFlag true /JobPrepFile (curves)");
    }
    set("Page Setups/Plates", "/HWResolution [600 600] /MirrorPrint true");
  }
  void drop_both(const std::string& name, const std::string& job) {
    for (const char* channel : {"Proof", "Plates"}) drop(name, "%!\n" + job, channel);
  }
  // All that has come out for the job, by the names of its files without its own.
  std::map<std::string, std::vector<uint8_t>> pages(const std::string& channel,
                                                    const std::string& job) const {
    std::map<std::string, std::vector<uint8_t>> found;
    for (const std::string& file : files("Output/" + channel)) {
      // A name is like "1. plain00.TIF", or it has " (" behind the job. What follows the job's
      // name is part of the search, so grestore does not find the files of grestoreall. For the
      // form that is absent find gives npos, the largest value, and min takes the other.
      const size_t at = file.find(". " + job + " ("), plain = file.find(". " + job + "00.");
      if (std::min(at, plain) == file.npos) continue;
      // From "1. plain00.TIF" this leaves "1" and "00.TIF", so the maps of two jobs have the same
      // keys if the same files came out.
      found[file.substr(0, std::min(at, plain)) +
            file.substr(std::min(at, plain) + 2 + job.size())] =
          TiffFile(dv / ("Output/" + channel + "/" + file)).data();
    }
    return found;
  }
};

// A job here first changes the graphics state or the device, or takes something back, and then
// draws the common page. Its files must hold the same bytes as those of the job that does nothing
// before.
TEST(Ground, StaysWhateverAJobTakesOrGivesBack) {
  std::map<std::string, std::string> jobs = {
      {"grestore", "grestore grestore"},
      {"grestoreall", "gsave gsave 9 9 translate grestoreall"},
      {"grestoreall in a save", "save grestoreall restore"},
      {"a save that stays open", "save pop"},
      {"initgraphics", "9 9 translate .5 setgray initgraphics"},
      {"initclip", "0 0 9 9 rectclip initclip"},
      {"erasepage", "0 0 99 99 rectfill erasepage"},
      {"null device", "nulldevice grestoreall"},
      {"null device in a gsave", "gsave nulldevice grestore"},
      {"another page", "gsave << /PageSize [50 50] >> setpagedevice grestore"},
      {"another page in a save", "save << /PageSize [50 50] >> setpagedevice restore"},
      {"no request", "<< >> setpagedevice"},
      {"another screen", "gsave 9 9 /Line setscreen { } settransfer grestore"},
      {"error", "{ gsave 9 9 translate nosuchname } stopped clear grestoreall"},
      {"another job", "false 0 startjob pop"},
  };
  // Every parameter that can be read and set is set to what it is.
  std::istringstream names(output_of(
      "cd /tmp && echo 'systemdict { pop 99 string cvs (current) anchorsearch { pop dup length 3 "
      "add "
      "string dup 0 (set) putinterval dup 3 4 -1 roll putinterval systemdict 1 index known "
      "{ = } { pop } ifelse } { pop } ifelse } forall' >/tmp/pairs.$$ && " +
      in_build("bin/runjob") + " /tmp/pairs.$$; rm /tmp/pairs.$$"));
  for (std::string set; names >> set;) {
    // For setgray this gives "mark { currentgray setgray } stopped cleartomark". Operators that
    // want more operands, or fail, are caught by stopped, and cleartomark drops what they leave.
    jobs[set] = "mark { current" + set.substr(3) + " " + set + " } stopped cleartomark";
  }
  // Only 15 jobs are listed by hand, so this fails when the listing from runjob is empty or too
  // short.
  EXPECT_GT(jobs.size(), 50u);
  Shop server;
  server.drop_both("plain", kPage);
  for (const auto& [name, job] : jobs) server.drop_both(name, job + kPage);
  const std::string said = server.run();
  for (const char* channel : {"Proof", "Plates"}) {
    const auto wanted = server.pages(channel, "plain");
    // The second letter tells Proof, with one file, from Plates, with four. Without this check a
    // plain page that did not come out would equal other empty results.
    EXPECT_EQ(wanted.size(), channel[1] == 'r' ? 1u : 4u) << said;
    for (const auto& [name, job] : jobs) {
      EXPECT_TRUE(server.pages(channel, name) == wanted) << channel << ": " << job;
    }
  }
}

// EndPage is asked for the last time, and what nobody has shown is no page by that.
TEST(Ground, SheetsThatAreHalfFullComeOutHoweverAJobEnds) {
  // EndPage gets the number of pages shown before and a reason. Of the three pages, 0 gives false,
  // 1 gives true and 2 gives false. At the end the reason is 2 and the count 3, so the half-full
  // sheet comes out too. BeginPage moves every second page 40 points to the right.
  const std::string two_on_one =
      "%!\n<< /BeginPage { 2 mod 0 ne { 40 0 translate } if }"
      " /EndPage { 2 eq { 2 mod 0 ne } { 2 mod 1 eq } ifelse } >> setpagedevice "
      "3 { 5 5 20 20 rectfill showpage } repeat ";
  const std::map<std::string, std::string> ends = {{"file", ""},
                                                   {"stop", "stop"},
                                                   {"error", "nosuchname"},
                                                   {"quit", "quit"},
                                                   {"save", "save"},
                                                   {"null", "nulldevice"},
                                                   {"all", "grestoreall"},
                                                   {"next", "false 0 startjob pop"}};
  Server server;
  server.set(Server::kProof, "/PageSize [1.25 1] /AutoShowpage true");
  server.drop("lasts", "%!\ntrue 0 startjob pop 0 0 9 9 rectfill showpage");
  for (const auto& [name, end] : ends) server.drop(name, two_on_one + end);
  server.drop("torn", "%!\n0 0 9 9 rectfill nosuchname");
  server.drop("rest", "%!\n0 0 9 9 rectfill showpage 0 0 9 9 rectfill");
  const std::string said = server.run();
  const std::vector<std::string> files = server.files("Output");
  for (const auto& [name, end] : ends) {
    EXPECT_EQ(std::ranges::count_if(
                  files, [&](auto& file) { return file.ends_with(". " + name + "00.TIF"); }),
              2)
        << end << said;
  }
  // Eight endings with two sheets are 16 files. The other two are the pages that lasts and rest
  // have shown, so neither torn nor the marks behind the showpage of rest may give one.
  EXPECT_EQ(files.size(), 2 * ends.size() + 2) << said;
}

// Behind a stamp that answers true to everything, also when a page has only been begun.
TEST(Ground, APageThatNobodyHasShownComesOutOnceUnlessItsJobHasFailed) {
  const struct {
    std::string name, job;
    int pages;
  } kJobs[] = {{"file", "0 0 9 9 rectfill", 1},
               {"stop", "%%Pages: 2\n0 0 9 9 rectfill stop", 1},
               {"paper", "<< /PageSize [50 50] >> setpagedevice 0 0 9 9 rectfill showpage", 1},
               {"rest", "0 0 9 9 rectfill showpage 0 0 9 9 rectfill", 1},
               {"error", "0 0 9 9 rectfill nosuchname", 0},
               {"overflow", "0 0 9 9 rectfill /f { f 1 pop } def f", 0},
               {"quit", "0 0 9 9 rectfill quit", 1}};
  Server server;
  server.set(Server::kProof, "/AutoShowpage true");
  // By exitserver the job's changes outlast it, so its EndPage holds for the jobs that follow, and
  // it has to be dropped first. The procedure throws away count and reason and answers true even
  // when the device is only being changed or closed.
  server.drop("lasts",
              "%!\nserverdict begin 0 exitserver << /EndPage { pop pop true } >> setpagedevice");
  for (const auto& [name, job, pages] : kJobs) server.drop(name, "%!\n" + job);
  const std::string said = server.run();
  for (const auto& [name, job, pages] : kJobs)
    EXPECT_EQ(int(server.files("Output", ". " + name + "00.TIF").size()), pages) << job << said;
}

TEST(Ground, ParametersLastWhenTheyAreSetInTheLastingPart) {
  Server server;
  const std::string tell =
      " (set ) print currentsystemparams /TotalMemoryImages get 20 string cvs print "
      "(%jobicc%) currentdevparams /JobLocal get { ( for the job) } { ( for all) } ifelse = ";
  auto set = [](const char* size, const char* local) {
    return "<< /TotalMemoryImages " + std::string(size) + " >> setsystemparams (%jobicc%) " +
           "<< /JobLocal " + local + " >> setdevparams ";
  };
  // The first part is undone when startjob begins the lasting one, and the last part when the job
  // ends, so of the three sizes 22000000 is left. The second job's 44000000 must likewise be gone
  // when the third one asks.
  server.drop("a", "%!\n" + set("11000000", "true") + "true 0 startjob pop " +
                       set("22000000", "false") + "false 0 startjob pop " +
                       set("33000000", "true"));
  server.drop("b", "%!\n" + tell + set("44000000", "true"));
  server.drop("c", "%!\n" + tell);
  EXPECT_EQ(lines_after(server.run(), "set "), "22000000 for all; 22000000 for all");
}

}  // namespace
}  // namespace rip
