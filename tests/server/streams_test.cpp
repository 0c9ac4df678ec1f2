// Files with several jobs, as they were captured on the way to a printer.
#include <gtest/gtest.h>

#include <map>

#include "framework/format.h"
#include "tests/plugins/tiff_reader.h"
#include "tests/server/server.h"

namespace rip {
namespace {

using Bytes = std::vector<uint8_t>;

// Puts several jobs into one file, or a damaged or foreign one among them, runs a server on it and
// compares the pages with those that the same jobs give in files of their own. `pages` collects
// the picture data of a job's TIFF files by their numbers, and nearly all the tests rest on it.
// Most tests drop every file first, run the server once and look at the output afterwards. The
// later ones turn to separated documents, whose plates are to print in their inks or to be joined
// into pages again.
std::vector<Bytes> pages(const Server& server, const std::string& job) {
  std::vector<Bytes> found;
  for (int page = 1;; ++page) {
    const std::string file =
        server.dv / ("Output/Proof/" + std::to_string(page) + ". " + job + "00.TIF");
    // The first missing number ends the list. A job without output gives an empty one, and two of
    // those are equal, so tests also check the size.
    if (!fs::exists(file)) return found;
    found.push_back(TiffFile(file).data());
  }
}

TEST(Streams, EachJobPrintsAsInAFileOfItsOwn) {
  // It ends with an end-of-file mark of its own, which must not end the job in which it is placed.
  const std::string ad = "%!PS-Adobe-3.0 EPSF-3.0\n9 9 9 9 rectfill showpage\n%%EOF\4\n";
  // Each job prints exactly one page, and no two marks are alike, so a lost, doubled or misplaced
  // page shows. Many try to leave something behind: a transfer function, a number of copies, a
  // redefined showpage, unread text. In "data" the five bytes behind readstring are \4, %, !, a
  // line end and \4, so that number 1 is 37, the percent sign.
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
      {"asked", "\24 5 5 60 20 rectfill\n\24\nshowpage\n\3\33%-12345X"},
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
    // The length so far decides between a bare mark and one between line ends, so both kinds
    // occur. As the next job begins with a mark too, some stand in pairs.
    stream += "\4%!\n" + job + (stream.size() % 2 ? "\4" : "\n\4\n");
  }
  server.drop("stream", stream);
  // Shows whether the stream leaves anything to the next file.
  server.drop("next", "%!\n" + jobs.at("plain"));
  const std::string said = server.run();
  const std::vector<Bytes> together = pages(server, "stream");
  ASSERT_EQ(together.size(), jobs.size()) << said;
  // The map runs in the same order here as when the stream was built, so the pages can be paired
  // by counting.
  size_t at = 0;
  for (const auto& [name, job] : jobs) {
    const std::vector<Bytes> alone = pages(server, name);
    ASSERT_EQ(alone.size(), 1u) << name << '\n' << said;
    EXPECT_TRUE(together[at++] == alone[0]) << name;
  }
  EXPECT_TRUE(pages(server, "next") == pages(server, "plain"));
  // Jobs such as "error" fail by intent. Their failure must be recorded for the file, though the
  // jobs behind them print.
  EXPECT_EQ(server.files("ERROR", "stream").size(), 1u) << "some of it has failed\n" << said;
}

TEST(Streams, AJobInAPrinterLanguageEndsBeforeTheNext) {
  // The marks within these jobs are text or data. In "letter" the row has 5 bytes: \4, %, !, a
  // line end and \4. Who doesn't count them sees the end of a job and the start of a program.
  const std::pair<std::string, std::string> jobs[] = {
      {"letter", "\33ELetter \4 one\r\n\33*r1A\33*b5W\4%!\n\4\33*rB\f\33E"},
      {"plot", "\33%-1BIN;SP1;PU0,0;PD2000,2000;PU;SP0;\33%0A\33E\33.Z"},
      {"plan",
       "\33E\33%0BIN;SP1;PU0,0;\33%1A\33*r1A\33*b5W\4%!\n\4\33*b1W\4\33*rC\33%0BPD2000,900;\33%0A"},
      {"invoice", "\33EInvoice\33%0BIN;SP1;\33%0A\33%0BPU0,0;PD2000,0;PD0,0;\33%0ATotal\f\33E"},
      {"list", "\33@List \4 two\r\n\f"},
  };
  const std::string program = "%!\n5 5 20 20 rectfill showpage";
  Server server;
  server.drop("program", program);
  std::string stream;
  for (const auto& [name, job] : jobs) {
    server.drop(name, job);
    // A program behind each job shows at once if the job has swallowed its end or has ended too
    // soon.
    stream += job + "\4" + program + "\4";
  }
  server.drop("stream", stream);
  const std::string said = server.run();
  std::vector<Bytes> wanted;
  for (const auto& [name, job] : jobs) {
    const std::vector<Bytes> alone = pages(server, name);
    ASSERT_EQ(alone.size(), 1u) << name << '\n' << said;
    // The stream has to give the job's page and the program's in turn.
    wanted.insert(wanted.end(), {alone[0], pages(server, "program").at(0)});
  }
  EXPECT_TRUE(pages(server, "stream") == wanted) << said;
  for (const std::string warning : {"The plot lacks its pictures", "The page lacks its lines"}) {
    // Each warning has to come exactly twice, once for the job alone and once in the stream. If it
    // is missing, `alone` is npos, the second search starts at 0 and finds nothing either, and the
    // comparison fails.
    const size_t alone = said.find(warning), in_stream = said.find(warning, alone + 1);
    EXPECT_TRUE(alone < in_stream && in_stream == said.rfind(warning)) << said;
  }
}

TEST(Streams, DocumentsInAnyLanguagePrintHoweverASpoolerHasJoinedThem) {
  // The order matters, for a way joins only the first so many. Up to the eighth they can stand
  // directly behind each other, the next two still have a language to name in job control, and the
  // last five have none.
  const struct {
    std::string name, language, text;
  } documents[] = {
      {"program", "POSTSCRIPT", "%!PS-Adobe-3.0\n5 5 20 20 rectfill showpage\n%%EOF\n"},
      {"quits", "POSTSCRIPT", "%!\n5 5 30 20 rectfill showpage quit\n"},
      {"stops", "POSTSCRIPT", "%!PS-Adobe-3.0\n5 5 40 20 rectfill showpage stop\n%%EOF\n"},
      {"letter", "PCL", "\33E\33*c90a90b0P\33E"},
      {"saves", "POSTSCRIPT", "%!PS\nsave 5 5 20 30 rectfill showpage\n"},
      {"letter 2", "PCL", "\33E\33&l0O\33*c90a150b0P\33E"},
      {"letter 3", "PCL", "\33E\33*c90a50b0P\f\33E"},
      {"last", "POSTSCRIPT", "%!PS\n5 5 20 40 rectfill showpage\n"},
      {"plot", "HPGL2", "IN;SP1;PU0,0;PD900,900;PU;SP0;"},
      {"plot 2", "HPGL2", "\33%-1BIN;SP1;PU0,0;PD900,400;PU;SP0;\33%0A\33E"},
      {"list", "", "\33@List\r\n\f"},
      {"list 2", "", "\33@Another\r\n\f"},
      {"tagged", "", "\1M%!PS\n5 5 20 60 rectfill showpage quit\n"},
      {"tagged 2", "", "\1M%!PS\n5 5 20 50 rectfill showpage\n"},
      {"list 3", "", "\33@One more\r\n\f"},
  };
  // `leave` is the sequence that ends a printer language and returns to job control.
  const std::string leave = "\33%-12345X",
                    control = leave + "@PJL JOB NAME=\"a\"\r\n@PJL COMMENT \"a letter\"\r\n";
  // Both make the job control long before the language is named. The 300 comments of `account`
  // alone are 300 times 51, or 15300 bytes.
  std::string questions, account = control;
  for (int i = 0; i < 300; ++i) {
    questions += leave + "@PJL INFO STATUS\r\n" + leave;
    account += "@PJL COMMENT \"who pays for this, and by how much\"\r\n";
  }
  // Zeros as padding: a block of 512, and a run longer than 64 KB.
  const std::string block(512, '\0'), blocks(70000, '\0');
  std::string lines;
  for (int i = 0; i < 100; ++i) lines += "\r\n";
  // What stands before and behind each document. A question mark in `before` is the place for the
  // document's language.
  const struct {
    std::string before, behind;
    size_t count;  // of the documents that are joined so
  } ways[] = {
      {"", "\4", 15},
      {"", "\n\4\4\n", 15},
      {"", "\32\4\32", 15},
      {"", "\4" + block.substr(0, 62), 15},
      {"", block + "\4" + blocks, 15},
      {"", "\4" + lines, 15},
      {"", std::string(9000, '\4') + std::string(99, ' '), 15},
      {control + "@PJL ENTER LANGUAGE=?\n", leave + blocks, 10},
      {control + "@PJL enter language = ? \r\n", leave + "@PJL EOJ\n" + leave, 10},
      {control + "@PJL ENTER LANGUAGE=?\n", "\4", 10},
      {control + "@PJL ENTER LANGUAGE=?\r", leave + "@PJL EOJ" + leave, 10},
      {leave + "@PJL JOB NAME=\"\33$B7n\33(B\"\r\n@PJL ENTER LANGUAGE=?\n", leave, 6},
      {control + "!R! SCRN 0; exit;" + leave + "@PJL ENTER LANGUAGE=?\n", leave, 10},
      {questions + control + "@PJL ENTER LANGUAGE=?\n", leave, 10},
      {account + "@PJL ENTER LANGUAGE=?\n", leave + "@PJL EOJ\n" + leave, 10},
      {control + "!R!SCRN0;RGBL0,0;EXIT;" + leave + "@PJL ENTER LANGUAGE=?\n", leave, 10},
      {leave, "", 10},
      {"", leave + lines, 10},
      {"\33E", "", 8},
      {"", "", 8},
  };
  Server server;
  for (const auto& [name, language, text] : documents) server.drop(name, text);
  for (const auto& [before, behind, count] : ways) {
    std::string stream;
    for (size_t i = 0; i < count; ++i) {
      std::string start = before;
      // Ways without a question mark are left as they are.
      if (const size_t at = start.find('?'); at != start.npos)
        start.replace(at, 1, documents[i].language);
      stream += start + documents[i].text + behind;
    }
    server.drop("way " + std::to_string(&before - &ways[0].before), stream);
  }
  // The row says 9999 bytes and has one. What follows belongs to the next document, though the
  // count would take it in.
  const std::string cut = documents[3].text + "\33*r1A\33*b9999W\1";
  server.drop("cut", cut + leave + documents[0].text + "\4" + cut + "\4" + documents[5].text);
  // Only its job control tells the language of this one.
  const std::string text = "@PJL ENTER LANGUAGE=PCL\nA\33*c90a70b0P" + leave;
  server.drop("text", control + text);
  // The second and third documents look like a letter only by the job control before them, the
  // last time behind more than 15000 bytes of it.
  server.drop("text behind others",
              documents[0].text + leave + blocks + control + text + account + text);
  server.drop("tagged behind blanks",
              "\n" + documents[12].text + "\4" + control + "@PJL ENTER LANGUAGE=POSTSCRIPT\n\n" +
                  documents[13].text + "\4" + leave + block.substr(0, 2) + documents[12].text);
  // The figure behind the mark is a document of its own here and not part of the first, so both
  // pages come out.
  server.drop("tagged before a figure",
              "\1M%!PS\nsave 5 5 20 50 rectfill showpage restore\n\4%!PS-Adobe-3.0 EPSF-3.0\n"
              "5 5 20 60 rectfill showpage\n");
  const std::string said = server.run();
  std::vector<Bytes> wanted;
  for (const auto& document : documents) {
    const std::vector<Bytes> alone = pages(server, document.name);
    ASSERT_EQ(alone.size(), 1u) << document.name << '\n' << said;
    // The pages must all differ, or the comparisons below couldn't tell a wrong order from the
    // right one.
    EXPECT_EQ(std::ranges::count(wanted, alone[0]), 0) << document.name;
    wanted.push_back(alone[0]);
  }
  for (const auto& [before, behind, count] : ways) {
    const std::string name = "way " + std::to_string(&before - &ways[0].before);
    EXPECT_TRUE(std::ranges::equal(pages(server, name), std::span(wanted).first(count))) << name;
  }
  // The broken rows give no page. The letters before them and the documents behind them do.
  EXPECT_TRUE(pages(server, "cut") ==
              std::vector<Bytes>({wanted[3], wanted[0], wanted[3], wanted[5]}))
      << said;
  const Bytes alone = pages(server, "text").at(0);
  EXPECT_TRUE(pages(server, "text behind others") == std::vector<Bytes>({wanted[0], alone, alone}))
      << said;
  EXPECT_TRUE(pages(server, "tagged behind blanks") ==
              std::vector<Bytes>({wanted[12], wanted[13], wanted[12]}))
      << said;
  EXPECT_TRUE(pages(server, "tagged before a figure") ==
              std::vector<Bytes>({wanted[13], wanted[12]}))
      << said;
  EXPECT_EQ(server.files("Spool").size(), 1u) << "it has failed\n" << said;
}

// White is zero bytes, as padding is, and what ends a document may stand before it.
TEST(Streams, ALetterWhosePictureEndsInWhiteIsWhole) {
  using namespace std::string_literals;
  const std::string white(90, '\0'), program = "%!PS-Adobe-3.0\n5 5 20 20 rectfill showpage\n";
  // The bytes match the counts: in "row" 92 is \xff, \4 and 90 zeros, and in "short row" 12 is the
  // same two and 10 zeros. In "width" the \4 is the high byte of the number of columns, 4 times
  // 256, at 3 bytes each: 3072 zeros. Whoever takes that \4 for an end cuts the picture.
  const std::pair<std::string, std::string> letters[] = {
      {"row", "\33E\33*c90a90b0P\33*r1A\33*b92W\xff\4" + white},
      {"short row", "\33E\33*c90a50b0P\33*r1A\33*b12W\xff\4" + white.substr(0, 10)},
      {"dots", "\33@Dots\r\n\33K\x5c\0\xff\4"s + white},
      {"width", "\33@Width\r\n\33*\x27\0\4"s + std::string(3072, '\0')},
      {"packed", "\33@Packed\r\n\33.\1\x14\x14\1\xa0\0\xed\4"s},
      {"feed", "\33@Feed\33J\4"},
  };
  Server server;
  server.drop("program", program);
  for (const auto& [name, letter] : letters) {
    server.drop(name, letter + "\r\n\f");
    // Here a real mark ends the letter, so the program's page has to follow the letter's own.
    server.drop(name + " in a stream", letter + "\r\n\f\4" + program);
  }
  const std::string said = server.run();
  for (const auto& [name, letter] : letters) {
    std::vector<Bytes> wanted = pages(server, name);
    ASSERT_EQ(wanted.size(), 1u) << name << said;
    // The letter unharmed, then the program.
    wanted.push_back(pages(server, "program").at(0));
    EXPECT_TRUE(pages(server, name + " in a stream") == wanted) << name << said;
  }
}

TEST(Streams, PicturesHoldNoOtherJobUnlessTheyAreCut) {
  // The picture takes 64 by 64 bytes from the file itself. The second page in `end` comes out
  // right only if exactly 4096 bytes were read.
  const std::string head =
                        "%!PS\n/DeviceGray setcolorspace 64 64 scale << /ImageType 1 /Width 64 "
                        "/Height 64 /BitsPerComponent 8 /ImageMatrix [ 64 0 0 64 0 0 ] "
                        "/Decode [ 0 1 ] /DataSource currentfile >> image\n",
                    end = "\nshowpage 5 5 20 20 rectfill showpage\n";
  // One byte and 49 times two make 99, the size by which the picture is named.
  std::string smooth = "\4";  // as the same few bits again and again in a photograph
  while (smooth.size() < 99) smooth += "\33E";
  Server server;
  for (const std::string& data :
       {smooth, std::string("\4\33@Wf#+x1!k"), std::string("\4\33E\33&l1\xf0\7")}) {
    std::string picture(64 * 64, '\x1c');
    // Replaces as many bytes as it puts in, so the picture keeps its 4096 bytes and stays whole.
    picture.replace(2000, data.size(), data);
    server.drop("picture " + std::to_string(data.size()), head + picture + end);
  }
  // One that was cancelled, and what a spooler has put behind it.
  const std::string next = "%!PS-Adobe-3.0\n5 5 20 20 rectfill showpage\n", block(512, '\0');
  // Only 99 of the 4096 bytes are there, so this time the mark does end the job. Two programs
  // follow, the second behind padding.
  server.drop("cut", head + smooth + "\4\r\n" + next + "\4" + block + next);
  // The row has 40 of its 100 bytes. By count alone it would run over the mark and 59 zeros of the
  // padding.
  const std::string row = "\33E\33*r1A\33*b100W" + smooth.substr(1, 40);
  server.drop("cut row", row + "\4" + block + next + "\4" + next);
  // A dark one, in files that can't be printed.
  std::string dark;
  // The values run from 5 to 64, so the data hold no end mark of their own; the one in `marks` is
  // put there on purpose.
  for (int i = 0; i < 999; ++i) dark += char(5 + i * i % 60);
  const std::string marks = dark + "\n\33@\33;1+(5 " + dark + "\4%!\r1 1 moveto showpage ";
  server.drop("failed", "%!PS\nnonsense " + marks);
  server.drop("tiff", "II*" + std::string(1, '\0') + marks);
  const std::string said = server.run();
  for (const char* name : {"picture 99", "picture 11", "picture 9", "cut", "cut row"})
    EXPECT_EQ(pages(server, name).size(), 2u) << name << said;
  // Neither a program's failure nor an unknown format may turn the marks in the rest into jobs.
  for (const char* name : {"failed", "tiff"}) EXPECT_TRUE(pages(server, name).empty()) << said;
}

TEST(Streams, WhatAProgramLeavesUnreadIsNoOther) {
  // `font` begins like a program and has a showpage, but it is a font that was sent along.
  const std::string page = "%!PS-Adobe-3.0\n5 5 20 20 rectfill showpage\n",
                    font = "%!PS-TrueTypeFont-65536-65536-2\nshowpage\n";
  const std::pair<std::string, std::string> files[] = {
      {"range", "%!\n<< /PageRange [ 1 ] >> setpagedevice\n" + page + page + font},
      {"closed", page + "currentfile closefile\n" + page + font},
      {"flushed", page + "currentfile flushfile\n" + page + font},
      {"quit", page + "quit\n" + font},
      {"failed", page + "nonsense\n" + font},
  };
  Server server;
  // One page comes from the program itself and one from behind the mark. A third would be from
  // what the program had left unread.
  for (const auto& [name, text] : files) server.drop(name, text + "\4" + page);
  const std::string said = server.run();
  for (const auto& [name, text] : files) EXPECT_EQ(pages(server, name).size(), 2u) << name << said;
}

TEST(Streams, ALetterThatIsCutWithinAFigureLeavesTheNextAlone) {
  // `frame` opens a placed figure with showpage switched off. A letter that were taken for part of
  // the figure would give no page.
  const std::string letter = "%!PS-Adobe-3.0\n5 5 20 20 rectfill showpage\n",
                    frame =
                        "%!PS-Adobe-3.0\n9 9 9 9 rectfill save /showpage {} def .2 .2 scale\n"
                        "%%BeginDocument: logo\n",
                    driver = "\4" + letter + "%%EOF\n\4";
  Server server;
  server.drop("letter", letter);
  // In this and the other cut files the figure lacks its end, so the letter behind the mark is a
  // new job.
  server.drop("cut", frame + "%!PS-Adobe-3.0 EPSF-3.0\n9 9 9 9 rectfill\n\4" + letter);
  server.drop("cut in a procedure", frame + "%!PS\n/box {\n0 0\n\4" + letter);
  server.drop("cut in a driver's file", frame + "\4" + letter + "\4" + letter);
  const std::string plain = "%!PS\n5 5 20 20 rectfill showpage\n";
  server.drop("cut before a plain one",
              frame + "%!PS-Adobe-3.0 EPSF-3.0\n9 9 9 9 rectfill\n\4" + plain);
  // The image wants more digits than the four that are there, and must not take them from the next
  // program.
  server.drop("cut in data", frame +
                                 "%!PS-Adobe-3.0 EPSF-3.0\n9 9 8 [9 0 0 9 0 0] "
                                 "{ currentfile 9 string readhexstring pop } image\n0123\n\4" +
                                 plain);
  // `driver` has a mark before and behind it, yet the figure's end comment follows, so the frame
  // goes on and prints its own page before the last letter.
  const std::string rest = driver + "\n%%EndDocument\nrestore showpage\n\4" + letter;
  server.drop("whole", frame + rest);
  server.drop("whole behind a comment", frame + "%%+ of the firm\n% placed\n\n" + rest);
  server.drop("whole in a filter",
              "%!PS\n9 9 9 9 rectfill save /showpage {} def .2 .2 scale\n"
              "currentfile 0 (%%EndDocument) /SubFileDecode filter cvx exec\n" +
                  rest);
  // The filter gets the figure's exact length, with the leading mark in it.
  const std::string logo = "\4%!PS-Adobe-3.0 EPSF-3.0\n9 9 9 9 rectfill\n";
  server.drop("whole, and kept", "%!PS\ncurrentfile " + std::to_string(logo.size()) +
                                     " () /SubFileDecode filter /ReusableStreamDecode filter\n" +
                                     logo + "cvx exec showpage\n\4" + letter);
  // The program reads the figure line by line and throws it away up to the end comment, so the
  // marks reach no interpreter but are still inside one job.
  server.drop("whole, but left out",
              "%!PS\n9 9 9 9 rectfill save /text 99 string def\n"
              "{ currentfile text readline not { exit } if (%%EndDocument) eq { exit } if } loop\n"
              "%%BeginDocument: logo\n" +
                  rest);
  const std::string said = server.run();
  const std::vector<Bytes> alone = pages(server, "letter");
  for (const std::string name :
       {"cut", "cut in a procedure", "cut in a driver's file", "cut before a plain one",
        "cut in data", "whole", "whole behind a comment", "whole in a filter", "whole, and kept",
        "whole, but left out"}) {
    const std::vector<Bytes> got = pages(server, name);
    ASSERT_FALSE(got.empty()) << name << said;
    // The last page has to be the letter at its full size, not scaled to .2 as within the frame.
    EXPECT_TRUE(got.back() == alone.at(0)) << name << said;
    // A whole frame prints a page of its own before the letter's, a cut one doesn't.
    EXPECT_EQ(got.size(), name.starts_with("whole") ? 2u : 1u) << name << said;
  }
}

TEST(Streams, ALetterBehindAProgramThatFailsOrLeavesASaveIsPrinted) {
  const std::string letter = "\33E\33&l0OLetter\f\33E";
  Server server;
  server.drop("letter", letter);
  // One program stops at an error, the other leaves a save without its restore. Neither has a
  // page, so only the letters' two may come.
  server.drop("stream", "%!\nnonsense\n\4" + letter + "\4%!\nsave pop\n\4" + letter);
  // Here no mark stands between the failed program and the letter; only the printer's reset shows
  // where it begins.
  server.drop("directly", "%!\nnonsense (M\374ller)\n\33@\33MM\201ller\r\n\f\4\33@Invoice\f");
  const std::string said = server.run();
  const std::vector<Bytes> alone = pages(server, "letter"), together = pages(server, "stream");
  ASSERT_EQ(alone.size(), 1u) << said;
  EXPECT_TRUE(together == std::vector<Bytes>({alone[0], alone[0]})) << said;
  EXPECT_EQ(pages(server, "directly").size(), 2u) << said;
}

// Office systems send their forms and fonts once. Those of one letter alone go with it.
TEST(Streams, LettersKeepWhatWasLoadedForGoodBehindOtherDocuments) {
  using namespace std::string_literals;
  // The counts fit the data: 13, 5 and 46 bytes make the 64 of the font's header, 4, 7 and 7 the
  // 18 of its character, 10 and 2 the 12 of the pattern. Font 7, macros 1 and 2 and the pattern
  // are made permanent. Font 8 and macro 3 aren't, and the reset at the end of `forms` drops them.
  const std::string leave = "\33%-12345X",
                    font = "\33)s64W" + std::string(13, 0) + "\1\1\x15\0\x28"s +
                           std::string(46, 0) + "\33*c32E\33(s18W\4\0\x0e\1"s + std::string(7, 0) +
                           "\1\0\2\0\x50\xff\xff"s,
                    forms = "\33E\33*c7D" + font + "\33*c5F\33*c8D" + font +
                            "\33&f1y0X\33*p300x900Y\33*c400a9b0P\33&f1X\33&f10X"
                            "\33&f2y0x\33*p300x990Y\33&f1y2X\33*p0X\33&f1x10X"
                            "\33&f3y0XFor one letter\33&f1X\33*c5G\33*c12W"s +
                            std::string("\0\0\1\0\0\2\0\10\xf0\xf0", 10) + "\x0f\x0f\33*c5Q\33E",
                    letter = "\33E\33*c99a99b5g4P\33&f2y3X\33&f3y3XLetter\33(7X \33(8X \f\33E",
                    sheet = "%!PS\n9 9 9 9 rectfill showpage\n", cut = "\33E\33*r1A\33*b50Wabc";
  Server server;
  server.drop("apart", leave + forms + letter);
  // The pages are a sheet, a letter, a letter, a sheet and a letter. The cut letter between the
  // first two gives none.
  server.drop("stream", leave + forms + leave + sheet + leave + letter + leave + cut + leave +
                            letter + leave + sheet + leave + letter);
  server.drop("next", letter);
  server.drop("next behind a sheet", sheet + leave + letter);
  const std::string said = server.run();
  const std::vector<Bytes> alone = pages(server, "apart"), all = pages(server, "stream"),
                           next = pages(server, "next");
  ASSERT_EQ(alone.size(), 1u) << said;
  ASSERT_EQ(all.size(), 5u) << said;
  // These are the letters. They must look as they do directly behind the forms, whatever has come
  // in between.
  for (size_t i : {1, 2, 4}) EXPECT_TRUE(all[i] == alone[0]) << i << said;
  ASSERT_EQ(next.size(), 1u) << said;
  // The same letter without the forms has to look different, or the comparisons above would prove
  // nothing.
  EXPECT_FALSE(next[0] == alone[0]) << "another file has forms of its own";
  EXPECT_TRUE(pages(server, "next behind a sheet").at(1) == next[0]) << said;
}

// The other letters are of other customers.
TEST(Streams, ALetterThatIsCutWithinItsTextTakesNoOtherWithIt) {
  const std::string picture =
      " 9 9 scale 9 9 8 [ 9 0 0 9 0 0 ] { currentfile 9 string readhexstring pop } image ";
  // Each one stops within a string, a picture or encoded data, or in the last case has marks
  // inside a whole string. None has a showpage.
  const std::string letters[] = {
      "(is cut",
      "<abcd",
      "<~87cUR",
      picture + "0123456789\n012",
      " currentfile /ASCII85Decode filter 99 string readstring 87cUR",
      "\n%%BeginDocument: ad\n(is cut",
      "\n%%BeginDocument: ad\n<1234",
      "9 9 scale 99 99 8 [9 0 0 9 0 0] { currentfile 99 string readstring pop } image 12",
      "currentfile eexec 0123456789ABCDEF01234567",
      "(\4 and \4%! are text) pop"};
  // Its mark belongs to it, so the stream can be put together without more.
  const std::string whole = "%!PS-Adobe-3.0\n0 0 9 9 rectfill showpage\n\4";
  Server server;
  std::string stream = whole;
  for (const std::string& letter : letters) stream += "%!PS\n" + letter + "\4" + whole;
  server.drop("stream", stream);
  // Some programs begin with a bare line, and some lists with the printer's reset.
  const std::string plain = "%!\n0 0 9 9 rectfill showpage\n\4", list = "\33@A list of names\r\n\f";
  const std::string cut[] = {
      "(is cut", "{ currentfile 99 string readline { pop } { pop exit } ifelse } loop\nText",
      "currentfile 99 string readhexstring 0123"};
  std::string lists;
  // Each cut comes twice, once before a program that starts with a bare line and once before a
  // list that starts with a reset.
  for (const std::string& letter : cut)
    lists += "%!\n" + letter + "\n\4" + plain + "%!\n" + letter + "\4" + list + '\4';
  server.drop("lists", lists);
  const std::string said = server.run();
  // The pages are those of the whole letters alone: one at the front and one behind each of the
  // ten.
  EXPECT_EQ(pages(server, "stream").size(), 1 + std::size(letters)) << said;
  EXPECT_EQ(pages(server, "lists").size(), 2 * std::size(cut)) << said;
}

// Every way to read a file has to stop there, whatever the bytes behind it would mean to it.
TEST(Streams, ALetterThatIsCutWithinItsDataTakesNoOtherWithIt) {
  using namespace std::string_literals;
  const std::string picture =
      "<< /ImageType 1 /Width 800 /Height 800 /BitsPerComponent 8 /Decode [0 1] /ImageMatrix "
      "[9 0 0 9 0 0] /DataSource currentfile /";
  // One bit is a code in both tables, so that anything can be decoded.
  const std::string table = "\2"s + std::string(15, 0) + "\0\1"s;
  // The sizes match those of the dictionary: \3\x20 is 800. The 99 zeros behind it are 792 bits.
  // At the least 2 bits for each of the 100 by 100 blocks they serve 396 of 10000, so the decoder
  // is sure to want more.
  const std::string photo = "\xff\xd8\xff\xdb\0\x43\0"s + std::string(64, 1) +
                            "\xff\xc0\0\x0b\x8\3\x20\3\x20\1\1\x11\0\xff\xc4\0\x15\0"s + table +
                            "\xff\xc4\0\x15\x10"s + table + "\xff\xda\0\x8\1\1\0\0\x3f\0"s;
  // Each takes another way to the file's bytes: filters, a string of a set length, eexec, reading
  // by line or byte, and the scanner. The run in the third is complete with its 128 bytes, but the
  // picture is not, and the binary string promises 255 bytes where 12 follow.
  const std::string cuts[] = {
      picture + "DCTDecode filter >> image\n" + photo + std::string(99, 0),
      picture + "FlateDecode filter >> image\n\x78\1\x4b\x4c\x4a\x4e\x49\x4d\x4b",
      picture + "RunLengthDecode filter >> image\n\x7f" + std::string(128, 'a'),
      "currentfile 999 () /SubFileDecode filter 999 string readstring " + std::string(400, 'a'),
      "currentfile eexec \x80\x81\x82\x83\x84\x85",
      "{ currentfile 99 string readline { pop } { exit } ifelse } loop\nsome\nlines",
      "{ currentfile read { pop } { exit } ifelse } loop\nsome\nlines",
      "\x8e\xff is a string",
      "(\\",
      "<~87cUR~",
      ">",
  };
  Server server;
  const std::string marks[] = {"\4", "\33%-12345X"};
  std::string stream;
  // The number comes from the address of `cut`, so it has to be a reference into the array; a copy
  // would give nonsense.
  const auto name = [&](const std::string& cut, const std::string& mark) {
    return "Behind " + std::to_string(&cut - cuts) + (mark == marks[0] ? "a" : "b");
  };
  // Behind each cut a job prints its own name, with the same mark behind both.
  for (const std::string& mark : marks) {
    for (const std::string& cut : cuts)
      stream +=
          "%!PS\n" + cut + mark + "%!PS-Adobe-3.0\n(" + name(cut, mark) + ") = showpage\n" + mark;
  }
  server.drop("stream", stream);
  const std::string said = server.run();
  for (const std::string& mark : marks) {
    // Exactly once: no witness is swallowed, and none is run again. The letter at the end of a
    // name keeps "Behind 1a" from being found in "Behind 10a".
    for (const std::string& cut : cuts)
      EXPECT_EQ(count_of(said, name(cut, mark) + "\n"), 1) << cut.substr(0, 200);
  }
  EXPECT_EQ(pages(server, "stream").size(), 2 * std::size(cuts)) << said;
}

TEST(Streams, JobsBehindAnEpsFileWithAPreviewPrint) {
  const std::string eps = "%!PS-Adobe-3.0 EPSF-3.0\n0 0 9 9 rectfill\n%%EOF\n",
                    job = "%!PS\n0 0 9 9 rectfill showpage\n\4";
  // The header of an EPS file with a screen preview, 30 bytes long. The two question marks are
  // places for numbers that are only known below.
  std::string header("\xC5\xD0\xD3\xC6\x1E\0\0\0?\0\0\0\0\0\0\0\0\0\0\0?\0\0\0\4\0\0\0\xFF\xFF",
                     30);
  // The length of the program, 47, and the place of the preview, 30 + 47 = 77. Both fit into one
  // byte.
  header[8] = char(eps.size());
  header[20] = char(header.size() + eps.size());
  Server server;
  // The first \4 is the last of the preview's 4 bytes and the second one ends the job. The figure
  // has no showpage, yet counts as one of the four pages.
  server.drop("stream", job + header + eps + "II*\4" + "\4" + job + job);
  const std::string said = server.run();
  EXPECT_EQ(pages(server, "stream").size(), 4u) << said;
}

// They come first in old streams, and theirs alone is to last.
TEST(Streams, OnlyWhatAHeaderDefinesLasts) {
  Server server;
  // The first job leaves the server loop, so `box` is to last. The second changes the transfer
  // function and `rectfill` as an ordinary job, and these must go with it.
  server.drop("stream",
              "%!PS-Adobe-1.0\nserverdict begin 0 exitserver /box { 9 9 30 30 rectfill } def\n"
              "\4%!PS-Adobe-1.0\n{ 1 exch sub } settransfer erasepage "
              "/rectfill { 4 { pop } repeat } def box showpage\4");
  server.drop("next", "%!\nbox showpage");
  server.drop("plain", "%!\n9 9 30 30 rectfill showpage");
  const std::string said = server.run();
  EXPECT_EQ(pages(server, "stream").size(), 1u) << said;
  EXPECT_EQ(pages(server, "next").size(), 1u) << said;
  // `box` looks up `rectfill` when it runs. A redefinition that had lasted would leave the page
  // blank, and a transfer function would turn it over.
  EXPECT_TRUE(pages(server, "next") == pages(server, "plain"));
  EXPECT_TRUE(server.files("ERROR").empty()) << said;
}

// As the drivers of one system write it into each job.
TEST(Streams, AnErrorHandlerThatQuitsEndsItsJobAlone) {
  Server server;
  // `box` has to last beyond this file, since two of the later jobs draw with it.
  server.drop("1 header", "serverdict begin 0 exitserver userdict /box { 9 9 30 30 rectfill } put");
  server.drop(
      "2 error",
      "errordict /handleerror { systemdict /showpage get exec quit } put 0 0 9 9 rectfill foo");
  server.drop("3 letter", "box showpage");
  server.drop("4 no error", "errordict /handleerror { quit } put box showpage quit");
  const std::string said = server.run();
  // A handler that is only defined, and a quit at the end, are no failure.
  EXPECT_FALSE(fs::exists(server.dv / "ERROR/4 no error")) << said;
  EXPECT_EQ(pages(server, "3 letter").size(), 1u) << said;
}

TEST(Streams, AJobThatClosesItsOutputTakesNoOtherWithIt) {
  Server server;
  server.drop("a header", "serverdict begin 0 exitserver /box { 9 9 30 30 rectfill } def");
  const std::string page = " (said) = box showpage\n\4";
  for (const char* name : {"%stdout", "%stderr"}) {
    // The name in the file system leaves out the percent sign. The two jobs behind write to the
    // standard output, which has to be open for them again.
    server.drop(std::string("closes ") + (name + 1),
                "%!PS\n(" + std::string(name) + ") (w) file closefile box showpage\n\4%!PS\n" +
                    page + "%!PS\n" + page);
  }
  const std::string said = server.run();
  for (const char* name : {"closes stdout", "closes stderr"})
    EXPECT_EQ(pages(server, name).size(), 3u) << name << said;
}

TEST(Streams, JobsBehindAFileOfAnotherKindPrint) {
  // Most of these hold marks or resets inside their own data. Only the GIF file is a kind that
  // prints.
  const std::string
      page = "%!PS\n9 9 9 9 rectfill showpage\n\4",
      leave = "\33%-12345X",  // Its picture's data look like the end of a letter.
      letter = leave + "\33Eletter\33*r1A\33*b2W\33E\33*b2W\33E\33*rB\f\33E" + leave,
      sheet = "\33E\33%0A\33*r1A\33*b2Wab\33*rC\f\33E",  // as in a letter, though it is none
      plan =
          leave + "@PJL ENTER LANGUAGE=PCL3GUI\r\n" + sheet + "\n" + sheet + leave + "@PJL EOJ\r\n",
      xl = ") HP-PCL XL;2;0\n\xc1\4\33\n",
      pdf =
          "%PDF-1.4\n%\xe2\xe3\xcf\xd3\n1 0 obj <</Length 9>> stream\n\4\33\4 ()<> endobj\n%%EOF\n",
      gif("GIF87a\1\0\1\0\x80\0\0\0\0\0\xff\xff\xff,\0\0\0\0\1\0\1\0\0\2\2D\1\0;", 35);
  Server server;
  server.drop("pdf", page + pdf + "\4" + page);
  server.drop("tiff", page + std::string("II*\0", 4) + "\4" + page);
  server.drop("gif", page + gif + "\4" + page);
  server.drop("between letters", letter + pdf + letter);
  server.drop("plan between letters", letter + plan + letter);
  server.drop("XL without an end", page + xl + "\4\n" + page);
  // Packed data have any bytes.
  std::string packed;
  // Every tenth byte is 1 and the others lie from 0xb0 to 0xef, so what looks like a command comes
  // only from the pieces between.
  for (int i = 0; i < 999; ++i) packed += char(i % 10 ? 0xb0 + i % 64 : 1);
  server.drop("archive", "PK\3\4" + packed + "\n\33E\33\x9c" + "f\f" + packed + "\n\33@\33x\xe5\f" +
                             packed + "\n%!\xb1\n1 showpage ");
  server.drop("photograph between letters", letter + gif + letter);
  const std::string said = server.run();
  // Two pages are those around the foreign file, which prints nothing itself.
  for (const char* name :
       {"pdf", "tiff", "between letters", "plan between letters", "XL without an end"})
    EXPECT_EQ(pages(server, name).size(), 2u) << name << said;
  // The third page is the GIF picture.
  for (const char* name : {"gif", "photograph between letters"})
    EXPECT_EQ(pages(server, name).size(), 3u) << name << said;
  EXPECT_TRUE(pages(server, "archive").empty()) << said;
  // In the five files of the first list the second document is the one that can't be printed, and
  // the message has to name it by that number.
  EXPECT_EQ(count_of(said, "%%[ In document 2 of this file: ]%%\n"), 5) << said;
  EXPECT_EQ(count_of(said, " in document 2; it "), 5) << said;
  EXPECT_EQ(server.files("Spool").size(), 3u) << said;
}

// An EPS file may have its plates behind what the screen shows, each with its place in the header.
// As layout programs leave it there.
TEST(Streams, OfAColourPictureAPlateHasItsOwnInk) {
  // The magenta byte of the colour picture is 66, or 0.4 of the ink. The gray one is 99, which is
  // 0.6 of white and so 0.4 of ink as well. That makes the two files equal.
  const std::string plate = "%!PS-Adobe-3.0\n%%PlateColor: Magenta\n.2 setgray 0 0 9 9 rectfill ",
                    picture =
                        " << /ImageType 1 /Width 1 /Height 1 /BitsPerComponent 8 /DataSource ",
                    rest = " /ImageMatrix [.02 0 0 .02 0 0] >> image showpage",
                    black =
                        "\n%%BeginDocument: ad\nsave /showpage { } def 0 0 0 1 setcmykcolor "
                        "0 20 9 9 rectfill 0 0 0 setrgbcolor 20 20 9 9 rectfill restore\n"
                        "%%EndDocument\n";
  Server server;
  server.set("Page Setups/Plates", "/HWResolution [72 72]");
  server.drop("gray", plate + "/DeviceGray setcolorspace" + picture + "<99> /Decode [0 1]" + rest,
              "Plates");
  // The placed black marks have no magenta in them and must not show on this plate.
  server.drop("colour",
              plate + black + "/DeviceCMYK setcolorspace" + picture +
                  "<336680cc> /Decode [0 1 0 1 0 1 0 1]" + rest,
              "Plates");
  const std::string said = server.run();
  const std::vector<std::string> files = {"1. colour (M)00.TIF", "1. gray (M)00.TIF"};
  ASSERT_EQ(server.files("Output/Plates"), files) << said;
  const std::string folder = server.dv / "Output/Plates/";
  EXPECT_TRUE(TiffFile(folder + files[0]).data() == TiffFile(folder + files[1]).data());
}

TEST(Streams, PlatesBehindAnEpsFilePrintEachInItsInk) {
  const std::string inks[] = {"Cyan", "Black", "PANTONE 021 C"};
  const std::string plate = "%!PS-Adobe-3.0 EPSF-3.0\n0 setgray 9 9 9 9 rectfill clear\n%%EOF\n";
  const std::string start =
      "%!PS-Adobe-3.0 EPSF-3.0\n%%CMYKCustomColor: 0 .5 1 0 (PANTONE 021 C)\n";
  const std::string shown = "%%EndComments\n0 0 50 50 rectfill\n";
  auto line = [&](const std::string& ink, size_t place) {
    // The place has a fixed width of 8 digits, so the length of a line doesn't depend on its
    // number.
    return FwFormat(FormatMode::plain, "%%%%PlateFile: (%s) EPS #%08d %d\n", ink, int32_t(place),
                    int32_t(plate.size()));
  };
  // The places count from the start of the file, so the header's own length must be known before
  // it is written. The lines are measured with a 0 first. Here the plates start at 222, 285 and
  // 348.
  size_t place = start.size() + shown.size();
  for (const std::string& ink : inks) place += line(ink, 0).size();
  std::string header, plates;
  for (const std::string& ink : inks) {
    header += line(ink, place + plates.size());
    plates += plate;
  }
  Server server;
  server.set("Page Setups/Plates", "/HWResolution [72 72]");
  // The first setup prints the plates as pages, and the second shows in its file names which ink
  // each has.
  for (const char* channel : {"Proof", "Plates"})
    server.drop("plates", start + header + shown + plates, channel);
  // Before it a program on a PC puts a header of 30 bytes, from which some count the places.
  server.drop("preview", std::string("\xC5\xD0\xD3\xC6\x1E\0\0\0\xFF\xFF", 10) +
                             std::string(20, 0) + start + header + shown + plates);
  server.drop("plain", "%!\n" + plate + "showpage");
  // Placed on a page, it is what the screen shows.
  const std::string placed =
      "%%BeginDocument: ad\n" + start + header + shown + "showpage %%EndDocument\n";
  // Placed in another document, only the part for the screen may print, and the plates' places
  // lead to nothing there.
  server.drop("page", "%!PS-Adobe-3.0\n%%Title: page\n%%EndComments\n" + placed);
  server.drop("short", "%!PS-Adobe-3.0\n0 setgray\n" + placed);
  server.drop("shown", "%!\n" + shown + "showpage");
  const std::string whole = start + header + shown + plates;
  // A plate is 63 bytes long, so 70 fewer take the last one and the end of the second. Incomplete
  // plates are not to be printed in part.
  server.drop("cut", whole.substr(0, whole.size() - 70) + " ");
  // The header puts the start at 0x4E20, which is 20000, so zeros fill up to there.
  server.drop("large", std::string("\xC5\xD0\xD3\xC6\x20\x4E\0\0\xFF\xFF", 10) +
                           std::string(0x4E20 - 10, 0) + whole);
  // A MacBinary header of 128 bytes, with the file's length high byte first: 411 is 1 and 155.
  // Behind the data stands a resource part that isn't PostScript.
  std::string mac = std::string("\0\6plates", 8) + std::string(120, 0);
  mac[85] = char(whole.size() >> 8), mac[86] = char(whole.size());
  server.drop("wrapped", mac + whole + std::string("\0\1icon)", 7));
  server.drop("tagged", "\1M" + whole);
  const std::string end = "\033%-12345X";
  server.drop("stream", end + whole + end + "%!\n" + plate + "showpage" + end);
  const std::string said = server.run();
  ASSERT_EQ(pages(server, "plates").size(), std::size(inks)) << said;
  EXPECT_EQ(pages(server, "cut").size(), 0u) << said;
  for (const char* name : {"large", "wrapped", "tagged"})
    EXPECT_TRUE(pages(server, name) == pages(server, "plates")) << name << said;
  EXPECT_EQ(pages(server, "stream").size(), std::size(inks) + 1) << said;
  // The first plate looks like the same marks printed as a plain page.
  EXPECT_TRUE(pages(server, "plates")[0] == pages(server, "plain")[0]);
  EXPECT_TRUE(pages(server, "preview") == pages(server, "plates")) << said;
  ASSERT_EQ(pages(server, "shown").size(), 1u) << said;
  EXPECT_TRUE(pages(server, "page") == pages(server, "shown")) << said;
  EXPECT_TRUE(pages(server, "short") == pages(server, "shown")) << said;
  EXPECT_EQ(server.files("Output/Plates"),
            (std::vector<std::string>{"1. plates (C)00.TIF", "2. plates (K)00.TIF",
                                      "3. plates (PANTONE 021 C)00.TIF"}))
      << said;
  // The same plates again, on a server that joins them into one page.
  Server joining;
  joining.set("Devices/DevCSS/TIFF", "/RecombineSeparations true");
  joining.drop("plates", start + header + shown + plates);
  // Sections that begin with black pages: programs call plates by their page's folio, or count
  // them.
  const char* const kProcess[] = {"Cyan", "Magenta", "Yellow", "Black"};
  // Each string in `inks` is a page and each letter in it a plate. The label is the folio, the
  // same for all plates of a page, or a number that counts the plates.
  const auto section = [&](const std::vector<std::string>& inks, bool by_folio) {
    std::string text = "%!PS-Adobe-3.0\n";
    for (size_t page = 0, plate = 0; page < inks.size(); ++page) {
      for (char ink : inks[page]) {
        ++plate;
        text += "%%Page: " + std::to_string(by_folio ? page + 1 : plate) + " " +
                std::to_string(plate) +
                "\n%%PlateColor: " + kProcess[std::string_view("cmyk").find(ink)] +
                "\n0 0 9 9 rectfill showpage\n";
      }
    }
    return text;
  };
  // The labels are 1, then four times 2, then 3, 4 and three times 5. Black pages stand alone
  // here, and cyan on page 4 mustn't join page 5.
  joining.drop("folios", section({"k", "cmyk", "k", "c", "myk"}, true));
  // The labels run from 1 to 8 and tell nothing of pages, so only the inks' return to black does.
  joining.drop("counted", section({"kcmy", "kcmy"}, false));
  // Documents that were put together have whole pages each, or a plate.
  std::string pages_together, plates_together;
  // Both documents call their first page 1, so the label alone would put the black page and the
  // plates together.
  for (const char* page : {"k", "cmyk"}) pages_together += section({page}, true) + "%%EOF\n";
  // Here one plate makes a whole document, and the three are one page.
  for (const char* ink : {"c", "m", "k"}) plates_together += section({ink}, true) + "%%EOF\n";
  joining.drop("pages", pages_together);
  joining.drop("single", plates_together);
  // Black may come first, and have a picture in colour on it.
  std::string on_black = section({"kcmy"}, true);
  // The step of 60 passes the 47 inserted characters and the 7 that were found, or the search
  // would find the same place for ever.
  for (size_t at = 0; (at = on_black.find("0 0 9 9", at)) != on_black.npos; at += 60)
    on_black.insert(at, "1 0 0 setrgbcolor 20 20 9 9 rectfill 0 setgray ");
  joining.drop("ads", on_black);
  const std::string joined = joining.run();
  EXPECT_EQ(pages(joining, "plates").size(), 1u) << joined;
  EXPECT_EQ(pages(joining, "folios").size(), 5u) << joined;
  EXPECT_EQ(pages(joining, "counted").size(), 2u) << joined;
  EXPECT_EQ(pages(joining, "pages").size(), 2u) << joined;
  EXPECT_EQ(pages(joining, "ads").size(), 1u) << joined;
  EXPECT_EQ(pages(joining, "single").size(), 1u) << joined;
}

// Small letters are plates, capitals the inks of a composite page, and a bar ends a document. Every
// page has a mark for each ink at a place of its own. In labels F is the folio, I the ink, _ and J
// the ink without blanks, and N counts plates; without one only the figures on the plates tell of
// pages. Behind the first document process inks are called so.
TEST(Streams, JoinedPlatesStayOnTheirPages) {
  // With `separated` small letters become plates with a showpage each. Without it the same inks
  // are painted on one page, which gives the result to compare with.
  const auto file = [](std::string_view documents, std::string_view label, bool separated) {
    // The order of the keys, c, h, k, m, p, y, also gives the mark's column below.
    const std::map<char, std::pair<std::string, std::string>> inks = {
        {'c', {"Cyan", "1 0 0 0"}},      {'m', {"Magenta", "0 1 0 0"}},
        {'y', {"Yellow", "0 0 1 0"}},    {'k', {"Black", "0 0 0 1"}},
        {'h', {"HKS 13 K", "0 1 .9 0"}}, {'p', {"PANTONE 485 C", "0 .9 1 0"}}};
    const std::string figure =
        "save /showpage { } def\n%!PS-Adobe-3.0 EPSF-3.0\n%%Page: 1 1\nshowpage\n%%EOF\nrestore\n";
    const std::string header =
        "%!PS-Adobe-3.0\n%%CMYKCustomColor: 0 1 .9 0 (HKS 13 K)\n%%+ 0 .9 1 0 (PANTONE 485 C)\n";
    std::string text;
    int folio = 1, plate = 0, place = 0;
    for (size_t i = 0; i < documents.size(); ++i) {
      const auto ink = inks.find(char(std::tolower(documents[i])));
      // Each document counts its folios and plates from the start. `place` goes on, so pages of
      // later documents differ from earlier ones.
      if (i == 0 || documents[i - 1] == '|') text += header, folio = 1, plate = 0;
      if (ink == inks.end()) {
        // A blank or a bar ends a page. It needs a showpage only where the inks share one, since
        // plates bring their own. The text may not begin with such a separator, for this looks at
        // the letter before it.
        if (!separated || std::isupper(documents[i - 1])) text += "showpage\n";
        if (documents[i] == '|') text += "%%EOF\n";
        ++folio, ++place;
        continue;
      }
      const auto& [name, color] = ink->second;
      const bool is_plate = separated && std::islower(documents[i]);
      if (is_plate) {
        std::string underscored = name, joined = name;
        std::ranges::replace(underscored, ' ', '_');
        std::erase(joined, ' ');
        // The count of plates goes up here for every plate, also where the label doesn't show it.
        const std::map<char, std::string> parts = {{'F', std::to_string(folio)},
                                                   {'I', name},
                                                   {'_', underscored},
                                                   {'J', joined},
                                                   {'N', std::to_string(++plate)}};
        text += label.empty() ? "" : "%%Page: ";
        for (char part : label)
          text += parts.contains(part) ? parts.at(part) : std::string(1, part);
        // True from the second document on, and only for names without a blank, which are the
        // process inks.
        const bool says_process = documents.find('|') < i && name.find(' ') == name.npos;
        text += "\n%%PlateColor: " + std::string(says_process ? "Process " : "") + name + "\n";
      }
      text += is_plate ? "0 setgray " : color + " setcmykcolor ";
      // The column is the ink's rank modulo 4, the row the page: magenta is number 3, so on the
      // third page its mark is at 24 16.
      text += std::to_string(8 * (std::distance(inks.begin(), ink) % 4)) + " " +
              std::to_string(8 * place) + " 6 6 rectfill\n" + (label.empty() ? figure : "") +
              (is_plate ? "showpage\n" : "");
    }
    return text;
  };
  // For "F N" with "k cmyk" the plates are labelled 1 1, then 2 2, 2 3, 2 4 and 2 5. Each text
  // ends with a bar, which closes its last page.
  const struct {
    const char *name, *label, *documents;
  } kFiles[] = {{"folios", "F N", "k cmyk k cm cmyk|"},
                {"inks", "(F I) N", "k cmyk k cm cmyk|"},
                {"other orders", "F N", "kc kc ck ck kc|"},
                {"orders", "N N", "kcmy kcmy k|cmyk cmyk|ykcm ykcm|"},
                {"figures", "", "cmyk|kcmy kcmy|"},
                {"covers", "F (I) N", "CMYK cmyk K|cmyk k|KC MY cmyk|"},
                {"dividers", "(F) N", "k k c k k ck ck k c ck|k k c kcmy c kcmy|"},
                {"corrected", "5F(I) N", "k c|c k k|k k c|k c m k|"},
                {"extracted", "5N N", "kc kc kc|cmyk cmyk|kcmy|"},
                {"apart", "F-I N", "kc kc|kcmy kcmy|"},
                {"chapters", "(Kap. 1F S. 1) N", "kh kh kh kh|"},
                {"words of inks", "(C F) N", "k pk|"},
                {"inks and commas", "(I, F) N", "k hk k|"},
                {"escaped", "(F\\(I\\)) N", "k hk k|"},
                {"loose leaves", "12/F N", "k k h k|k k k h h h|"},
                {"apart on leaves", "12/F-I N", "kc k kc c kc|"},
                {"no ordinals", "12/F", "k kc k c k|"},
                {"underscores", "F(_) N", "hpk hpk|hk kh|"},
                {"no blanks", "F(J) N", "hpk hpk|hk kh|"},
                {"ink in a title", "(HKS-13-K-F) N", "hcmk hcmk|"},
                {"inks and a title", "(Black-week F I) N", "cmyk cmyk|hk kh|"}};
  // Two pages go side by side, the even count at 0 and the odd at 36. The sheet is put out after
  // an odd count, and at the end of the job if one page is still waiting.
  const std::string two_up =
      "/Imposition true /BeginPage { 2 mod 36 mul 0 translate 0 0 36 144 rectclip } "
      "/EndPage { 2 eq { 2 mod 0 ne } { 2 mod 1 eq } ifelse }";
  // Joining has to keep the count of pages right for these procedures and for a page range, which
  // would go wrong if each plate counted.
  for (const std::string& device : {std::string(), two_up, two_up + "/PageRange [2 [4 6]]"}) {
    Server joining, plain;
    joining.set("Devices/DevCSS/TIFF", "/RecombineSeparations true");
    for (Server* server : {&joining, &plain}) {
      server->dv.write("PrepFiles/prep", "%!PS\n<< " + device + " >> setpagedevice");
      server->set(Server::kProof, "/CSSID 4 /JobPrepFlag true /JobPrepFile (prep)");
      // The joining server gets the plates and the other one the composite pages.
      for (const auto& [name, label, documents] : kFiles)
        server->drop(name, file(documents, label, server == &joining));
    }
    const std::string said = joining.run() + plain.run();
    for (const auto& [name, label, documents] : kFiles) {
      // Two empty results would be equal, so the composite file must have printed something.
      EXPECT_FALSE(pages(plain, name).empty()) << said;
      EXPECT_TRUE(pages(joining, name) == pages(plain, name)) << name << ": " << device << said;
    }
  }
}

// Bands for wool, each in the ink of its own colour number.
TEST(Streams, MoreInksThanAPageHoldsArePagesOfTheirOwn) {
  Server server;
  server.set("Devices/DevCSS/TIFF", "/RecombineSeparations true");
  server.set(Server::kProof, "/CSSID 4");
  std::string job = "%!PS-Adobe-3.0\n";
  // Each page has a single plate with an ink of its own, and its mark lies one unit higher than
  // the one before.
  for (int page = 1; page <= 70; ++page) {
    const std::string number = std::to_string(page), ink = "(Wool " + number + ")";
    job += "%%CMYKCustomColor: 0 1 0 0 " + ink + "\n%%Page: " + number + " " + number +
           "\n%%PlateColor: " + ink + "\n0 " + number + " 9 9 rectfill showpage\n";
  }
  server.drop("bands", job);
  const std::string said = server.run();
  // Nothing may be joined, and no page lost when the inks run out.
  EXPECT_EQ(pages(server, "bands").size(), 70u) << said;
}

// A joined page ends where the next one begins, and by then its job has redefined operators.
TEST(Streams, EachJoinedPageHasWhatThePageSetupStampsOnIt) {
  Server server;
  server.set("Devices/DevCSS/TIFF", "/RecombineSeparations true");
  // The procedure stamps a square with `setcmykcolor` on every page that isn't merely ending with
  // the device.
  server.dv.write("PrepFiles/prep",
                  "%!PS\n<< /PageSize [60 20] /Override 1 /EndPage { exch pop 2 ne dup { gsave "
                  "0 0 0 1 setcmykcolor 40 5 9 9 rectfill grestore } if } >> setpagedevice");
  server.set(Server::kProof, "/CSSID 4 /JobPrepFlag true /JobPrepFile (prep)");
  std::string job = "%!PS-Adobe-3.0\n";
  for (const char* page : {"1", "2"}) {
    for (const char* ink : {"Cyan", "Black"}) {
      // The job's own `setcmykcolor` would paint the stamp in gray instead. It is within a save,
      // which is open when the plate is painted.
      job += std::string("%%Page: ") + page + " " + page + "\n%%PlateColor: " + ink +
             "\nsave /setcmykcolor { pop pop pop 1 exch sub setgray } def "
             "0.5 setgray 5 5 9 9 rectfill restore showpage\n";
    }
  }
  server.drop("job", job);
  const std::string said = server.run();
  const TiffFile first(server.dv / "Output/Proof/1. job00.TIF"),
      second(server.dv / "Output/Proof/2. job00.TIF");
  // The first page is ended by the second one, and the second by the end of the job. Their marks
  // are the same, so the stamps must be too.
  EXPECT_TRUE(first.data() == second.data()) << said;
}

}  // namespace
}  // namespace rip
