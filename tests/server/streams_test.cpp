// Files with several jobs, as they were captured on the way to a printer.
#include <gtest/gtest.h>

#include <map>

#include "tests/plugins/tiff_reader.h"
#include "tests/server/server.h"

namespace rip {
namespace {

using Bytes = std::vector<uint8_t>;

std::vector<Bytes> pages(const Server& server, const std::string& job) {
  std::vector<Bytes> found;
  for (int page = 1;; ++page) {
    const std::string file =
        server.dv / ("Output/Proof/" + std::to_string(page) + ". " + job + "00.TIF");
    if (!fs::exists(file)) return found;
    found.push_back(TiffFile(file).data());
  }
}

TEST(Streams, EachJobPrintsAsInAFileOfItsOwn) {
  const std::string ad = "%!PS-Adobe-3.0 EPSF-3.0\n9 9 9 9 rectfill showpage\n%%EOF\4\n";
  const std::map<std::string, std::string> jobs = {
      {"plain", "5 5 20 20 rectfill showpage"},
      {"negative", "{ 1 exch sub } settransfer 5 5 30 20 rectfill showpage"},
      {"copies", "5 5 20 30 rectfill showpage /#copies 3 def a5"},
      {"left", "5 5 20 40 rectfill showpage 0 0 50 50 rectfill"},
      {"page", "5 5 20 50 rectfill showpage /showpage { } def save"},
      {"stop", "5 5 20 60 rectfill showpage stop showpage"},
      {"quit", "5 5 20 70 rectfill showpage quit showpage"},
      {"closed", "5 5 20 80 rectfill showpage currentfile closefile showpage"},
      {"error", "5 5 20 90 rectfill showpage nonsense showpage"},
      {"flushed",
       "5 5 30 10 rectfill showpage { nonsense } stopped { currentfile flushfile } if )}>"},
      {"cut", "5 5 30 30 rectfill showpage { showpage"},
      {"data",
       "5 5 40 20 rectfill currentfile 5 string readstring\n\4%!\n\4 pop 1 get 37 eq "
       "(\4%!\n) length 4 eq and { showpage } if"},
      {"placed", "save /showpage { } def 20 20 translate\n\4" + ad + "restore showpage"},
      {"named", "/showpage { } def\n%%BeginDocument: ad\n\4" + ad + "%%EndDocument\n" +
                    "systemdict /showpage get exec"},
      {"late", "5 5 50 20 rectfill showpage nonsense\n%%BeginDocument: ad\n\4" + ad +
                   "%%EndDocument\nshowpage"},
  };
  Server server;
  std::string stream;
  for (const auto& [name, job] : jobs) {
    server.drop(name, "%!\n" + job);
    stream += "\4%!\n" + job + (stream.size() % 2 ? "\4" : "\n\4\n");
  }
  server.drop("stream", stream);
  server.drop("next", "%!\n" + jobs.at("plain"));
  const std::string said = server.run();
  const std::vector<Bytes> together = pages(server, "stream");
  ASSERT_EQ(together.size(), jobs.size()) << said;
  size_t at = 0;
  for (const auto& [name, job] : jobs) {
    const std::vector<Bytes> alone = pages(server, name);
    ASSERT_EQ(alone.size(), 1u) << name << '\n' << said;
    EXPECT_TRUE(together[at++] == alone[0]) << name;
  }
  EXPECT_TRUE(pages(server, "next") == pages(server, "plain"));
  EXPECT_EQ(server.files("ERROR", "stream").size(), 1u) << "some of it has failed\n" << said;
}

// They come first in old streams, and theirs alone is to last.
TEST(Streams, OnlyWhatAHeaderDefinesLasts) {
  Server server;
  server.drop("stream",
              "%!PS-Adobe-1.0\nserverdict begin 0 exitserver /box { 9 9 30 30 rectfill } def\n"
              "\4%!PS-Adobe-1.0\n{ 1 exch sub } settransfer erasepage "
              "/rectfill { 4 { pop } repeat } def box showpage\4");
  server.drop("next", "%!\nbox showpage");
  server.drop("plain", "%!\n9 9 30 30 rectfill showpage");
  const std::string said = server.run();
  EXPECT_EQ(pages(server, "stream").size(), 1u) << said;
  EXPECT_EQ(pages(server, "next").size(), 1u) << said;
  EXPECT_TRUE(pages(server, "next") == pages(server, "plain"));
  EXPECT_TRUE(server.files("ERROR").empty()) << said;
}

}  // namespace
}  // namespace rip
