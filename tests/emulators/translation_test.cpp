// The text that each emulator writes.
#include "tests/emulators/emulation.h"

namespace rip {
namespace {

using namespace std::string_literals;

// Runs byte strings of printer languages through the filters and compares the PostScript text that
// comes out. A table of cases goes to check, which has body call translate of the base class and
// cut off the prolog and the closing END, so that a case holds only what lies between. Short cases
// run a second time from a source procedure. A filter that ends in an I/O error is shown by
// ioerror after whatever text it had written. The last tests build long inputs out of combined
// commands and leave the judgement to must_be_harmless.
struct Case {
  std::string bytes;
  std::string text;  // between the first lines and the last; with "ioerror" in its place
};

std::string times(int count, const std::string& text) {
  std::string all;
  while (count-- > 0) all += text;
  return all;
}

class Translating : public Emulation {
 protected:
  std::string body(const std::string& language, const std::string& bytes,
                   const std::string& source = "") {
    const auto [text, failed] = translate(language, bytes, source);
    // Seven characters are skipped: BEGIN and two line breaks.
    const std::string rest = text.substr(text.find("BEGIN\n\n") + 7);
    // Apart from HPGL, the languages have a line break more before END, also after no text at all.
    const std::string end = language == "HPGL" ? "END\n" : "\nEND\n";
    // This comes before the search for the end, as a filter that failed writes none.
    if (failed) return rest + "ioerror";
    // A missing end goes into the answer, so that the comparison fails and shows it.
    return rest.ends_with(end) ? rest.substr(0, rest.size() - end.size()) : "no end: " + rest;
  }

  // Also from a source that brings one byte at a time.
  void check(const std::string& language, const std::vector<Case>& cases) {
    for (const auto& [bytes, text] : cases) {
      const bool small = bytes.size() < 1000;
      // EXPECT_EQ would print both strings whole, and some are hundreds of thousands of characters
      // long.
      EXPECT_TRUE(body(language, bytes) == text)
          << (small ? body(language, bytes) : text.substr(0, 40));
      if (small) {
        // The pop drops the file that translate has pushed; the procedure then reads it by its
        // name, job. At the end of the file readstring leaves an empty string, which tells the
        // filter that its source is done.
        EXPECT_EQ(body(language, bytes, "pop { job ( ) readstring pop }"), text);
      }
    }
  }
};

// The first lines are compared only here, since body cuts them off.
TEST_F(Translating, AnEmptyFileHasTheProlog) {
  EXPECT_EQ(translate("HPGL", "").text,
            "%!\n%%BeginProcSet: HPGL Emulator 2.0 0\n\n/TsnHPGL /ProcSet findresource begin\n"
            "BEGIN\n\nEND\n");
  EXPECT_EQ(translate("PCL", "").text,
            "%!\n%%BeginProcSet: PCL Emulator 2.0 0\n\n/TsnPCL /ProcSet findresource begin\n"
            "BEGIN\n\n\nEND\n");
}

TEST_F(Translating, ASourceThatFailsIsNoEnd) {
  for (const auto& [language, text] :
       {std::pair("HPGL", "1 SP\n"), {"ESCP", "(SP1;) s\n"}, {"PCL", "(SP1;) s\n"}}) {
    // The digits decode to SP1; and the x is no hex digit, so the source breaks after four good
    // bytes. What they gave must be kept, without an END.
    EXPECT_EQ(body(language, "5350313b x", "/ASCIIHexDecode filter"), text + "ioerror"s);
  }
}

TEST_F(Translating, Hpgl) {
  // Data is skipped by its count: the three bytes after *v3W are themselves an escape sequence and
  // must not switch the language, while *b4W with three bytes left is an error. DT# makes # the
  // end of a label, and a bare DT brings back \3. Long operands are split, 30002 numbers into
  // 30000 and 2, a label of 65533 characters into 65532 and 1.
  check(
      "HPGL",
      {{"IN;SP1;PU0,0;pa PD100,0", " IN\n1 SP\n0 0 PU\n100 0 PD\n"},
       {"PR1-2+3.5,-4PA10,2x;", "1 -2 +3.5 -4 PR\n10 2! PA\n"},
       {"LBa(b\\'\r\n\3DT#;LBc#IN;LB#\3", "(a\\(b\\\\\\'\\r\n)  LB\n DT\n(c)  LB\n IN\n(#)  LB\n"},
       {"DT#;DT;LBa;#\3", " DT\n DT\n(a;#)  LB\n"},
       {"SM);SM;", "(\\))  SM\n SM\n"},
       {"PE7Ge b\r\nb_<=GeGe:c>cbc;PE\xc7\xbf<\xbf\xc2;PE;",
        "100 -1 -1 0 0 0 PE\n100 100 1 1 PE\n2 SP\n-0.2500 0.5000 0 0 PE\n4 0 0 0 PE\n0 -1 0 1 "
        "PE\n"},
       {"\033.YIN;\033.(;\033.I81;;17:\033.B;\033.RPU\033.Z junk\033.x\4\32",
        "cY\n IN\ncY\ncI\ncB\ncR\n PU\ncZ\ncd\ncz\n"},
       {"\033E\033%-1BIN;PU;\033%0A\033E\033%-12345X@PJL PU\033%0BPD;\033%1A", " IN\n PU\n PD\n"},
       {"PU;\033%1A\033*v3W\033%B\033*t300R\033*b2m4v\033E\4;3WPD1\033*b0W\033*rC\033%1BPD;",
        " PU\n PD\n"},
       {"PU;\033%0A\033*b4WPD;", " PU\nioerror"},
       {"PA" + times(60, "9") + "," + times(60, "0") + "7;", "9999999999 00000000007 PA\n"},
       {"PD" + times(30002, "1,") + ";", times(30000, "1 ") + " PD\n1 1  PD\n"},
       {"LB" + times(65533, "a") + "\3", "(" + times(65532, "a") + ")  LB\n(a)  LB\n"},
       {"SP1;Pa;SP2;", "1 SP\nioerror"},
       {"SP1;LBcut", "1 SP\n(cut) ioerror"},
       {"BP1,\"Scope PG; 7\"2;CO\"\"SP1;", "1 2 BP\n CO\n1 SP\n"},
       {"SP1;CO\"cut;PU;", "1 SP\nioerror"},
       {"MG 36\" roll\nPU;", " 36 !!!!  MG\n PU\n"},
       {"PD1,2\n", "1 2  PD\n"},
       {"SP1;PD1,2,", "1 SP\n1 2 ioerror"},
       {"SP1;PD1,2,3", "1 SP\n1 2 3ioerror"}});
}

TEST_F(Translating, Escp) {
  // Two-byte numbers have their low byte first: \1\2 is 1 + 2 * 256 = 513. The long raster has
  // 0x7530 = 30000 columns of 48 dots, or 6 bytes, thus 180000 bytes, in strings of at most 65532.
  // In the packed one \x80\7 stands for 257 - 128 = 129 sevens and \2 for three plain bytes,
  // together the 132 bytes of a row of 1056 dots; the ! after them is text again.
  check("ESCP",
        {{"He(llo\r\n\177\1", "(He\\(llo) s\ncr\nlf\n"},
         {"\033C\0\13\033CB\033$\1\2\034S\1\2"s, "11 spli\n66 spll\n513 sahp\n1 2 fscsvs\n"},
         {"\033K\3\0\1\xab\3"s, "3 3.6 9.6 8 3\n<01ab03>\ns60dpi\n"},
         {"\033*\5\1\0a\033*\x27\1\0abc\033*\x09\0\0"s,
          "5 1 1 9.6 8 1\n<61>\nsbi\n39 1 0.4 9.6 24 1\n<616263>\nsbi\n9 0 0 9.6 8 0\n<>\nsbi\n"},
         {"\033^\7\1\0\xff\xff"s, "7 1 0.5 9 16 1\n<ff80>\ns9p\n"},
         {"\033?K\x27\033K\1\0abc"s, "75 39 rbim\n1 0.4 9.6 24 1\n<616263>\ns60dpi\n"},
         {"\033*\x48\x30\x75"s + times(180000, "\1"),
          "72 30000 6000 9.6 48 30000\n<" + times(2, times(65532, "01") + ">\n<") +
              times(180000 - 2 * 65532, "01") + ">\nsbi\n"},
         {"\033.\0\12\12\2\11\0abcd\033.\1\12\12\1\x20\4\x80\7\2xyz!"s,
          "0 10 10 2 9 <61626364>\nprg\n1 10 10 1 1056 <810700070278797a>\nprg\n(!) s\n"},
         {"\033D\10\20\0\033b\1\5\0"s, "[ 8 16 0 ] sht\n1 [ 5 0 ] sVFUt\n"},
         {"\033(^\5\0)\0x\r(!"s, "5 (\\)\0x\\r\\() pd\n(!) s\n"s},
         {"\033>a\r\033#a\033=\xe1\033@\xe1",
          "MSB1\n(\xe1) s\ncr\ncMSB\n(a) s\nMSB0\n(a) s\nip\n(\xe1) s\n"},
         {"\x8d\0337\x8d\0336\x84", "(\x8d) s\neucc\ncr\neuccp\n(\x84) s\n"},
         {"\033(x\3\0abc\033(U\3\0\12abd"s, "3 10 su\n(d) s\n"},
         {"\033&\0AB\0\1\0abc\0\2\0abcdef\0342ab"s + times(72, "k") + "!",
          "0 65 66 0 1 0 dudc\n97 98 ecd\n(!) s\n"},
         {"\033\1@EJL 1284.4\n@EJL  \na\033(R\10\0\0REMOTE1PM\2\0abSN\0\0\033\0\0\0b"s,
          "(a) s\n(b) s\n"},
         {"\033i1a\033(G\1\0\1\033i\2\1\1\2\0\2\0\375x\033@\033i1"s,
          "49 sipm\n(a) s\n1 1 sgm\n2 1 1 2 2 <fd78>\npir\nip\n49 sipm\n"},
         // What follows may be a raster, in a form that nobody knows.
         {"a\033(R\6\0\0ESCPRab"s, "(a) s\nioerror"},
         {"\033.\2\12\12\1\0\0ab"s, "2 10 10 1 0 ioerror"},
         {"\033(G\1\0\1\033i\0\1\2\1\0\1\0ab"s, "1 1 sgm\n0 1 2 1 1 ioerror"},
         {"\033(G\1\0\1\033{ab"s, "1 1 sgm\nioerror"},
         {"a\033", "(a) s\n"},
         {"a\033K\3\0\1"s, "(a) s\n3 3.6 9.6 8 3\n<01>\nioerror"}});
}

TEST_F(Translating, Pcl) {
  // A small letter goes on with the same sequence and a capital ends it. A sign before a position
  // makes it relative, hence Rxdp. Font numbers are the code of the small letter times 65536 plus
  // the value: (8U gives 117 * 65536 + 8 = 7667720. Units become 300ths of an inch, so at 600 to
  // the inch 1200 is 600, and a unit set within a macro ends with it. Names of macros get numbers
  // from 32767 down.
  check(
      "PCL",
      {{"\033Ea b\033&l1o2A\033z", "dv\n(a) s\nsp\n(b) s\n1 orient\n2 psz\n"},
       {"\033&a+10h10h-1.25V\033&d@\033(s.5V\033&l-1X",
        "10 Rxdp\n10 xdp\n-1.25 Rydp\n0 uldis\n0.5 pfht\n-1 ncopies\n"},
       {"\033(s 9.5v 9.5V", "9.5 pfht\n9.5 pfht\n"},
       {"\033&t83Pa\033&t0Pb", "(a) s\n(b) s\n"},
       {"\033(8U\033)3@\033*p" + times(30, "9") + "X",
        "7667720 pfid\n4194307 sfid\n2147483647 xdt\n"},
       {"\033&u600D\033*p+300x1200Y\033*c60a3b0P\033&a9H\033E\033*p9X",
        "150 Rxdt\n600 ydt\n30 hrsdt\n1.5 vrsdt\n0 fra\n9 xdp\ndv\n9 xdt\n"},
       // Forms by their names, also one that has a number.
       {"\033&n3W\004AB\033&f0X\033&f1X\033&n2W\004C\033&f7y3X\033&n2W\005D\033&n3W\004AB\033&n2W\004D"s,
        "32767 macid\n0 macc\n1 macc\n32766 macid\n7 macid\n3 macc\n32767 macid\n7 macid\n"},
       {"\033&f0X\033&u600D\033*p600X\033&f1X\033*p600X\033&f1X\033&u1200D\033*p600X",
        "0 macc\n300 xdt\n1 macc\n600 xdt\n1 macc\n150 xdt\n"},
       {"\033(Xa\033)U\033&l\033Eb\033*p3\033E",
        "7864320 pfid\n(a) s\n7667712 sfid\ndv\n(b) s\ndv\n"},
       {"\033*b2m3w\1\xab\0330W"s, "2 scm\n<01ab1b> 3 trd\n<> 0 trd\n"},
       {"\033*b65W" + times(65, "a"), "<" + times(64, "61") + "\n61> 65 trd\n"},
       // Rows in colour would be noise.
       {"\033*v6W\0\3\0\10\10\10\033*b3Wabc\033*v3W\0\0\1\033*b1Wa"s, "<61> 1 trd\n"},
       {"\033*r-4U\033*b1Va\033*b1Wb\033*r1U\033*b1Wa", "<61> 1 trd\n"},
       {"\033*g8W\2\1\1\54\1\54\0\2\033*b1Wa"s, "300 rgr\n<61> 1 trd\n"},
       {"\033*g14W\2\2\1\54\1\54\0\2abcdef\033*b1Va\033*b1Wb"s, "300 rgr\nioerror"},
       {"\033*v3Wabc\033&x1Y\033&k1Wd", "(d) s\n"},
       {"\033%1BIN;\033&l1OPD;\033%0Aa", "1 hpglent\n0 pclent\n(a) s\n"},
       {"\033%-12345X@PJL A\r\n@PJL B\n@Pa\033%-12345X@P", "dv\n(@Pa) s\ndv\n(@P) s\n"},
       {"\033\1a\033&\1b\033&l1\1c\033&l1.\1d", "(abcd) s\n"},
       {times(65533, "a"), "(" + times(65532, "a") + ") s\n(a) s\n"},
       {"a\033*b3W\1", "(a) s\n<01> ioerror"},
       {"a\033&l1", "(a) s\nioerror"}});
}

TEST_F(Translating, RowsOfPclThatOverrunOrAreCutShort) {
  // The lead-in sets rows of four bytes and the row "seed" to start from, which is not put out
  // itself.
  const auto rows = [&](const std::string& records) {
    return translate("PCLRowDecode", "\0\4\0\0\4seed"s + records).text;
  };
  // Method 3 changes the row before: \1 keeps one byte and replaces the next, so seed becomes
  // sXed. An empty record repeats that row, and a short plain one is filled up with zeros.
  EXPECT_EQ(rows("\3\0\2\1X\3\0\0\0\0\1a"s), "sXedsXeda\0\0\0"s);
  // The run of 256 is cut at four bytes. In the second record \x80 does nothing, \xff gives two a,
  // and \x7f asks for 128 bytes but finds one. The literals are split because a hex escape would
  // take in the letters after it.
  EXPECT_EQ(rows("\1\0\3\xff"
                 "ab\2\0\5\x80\xff"
                 "a\x7f"
                 "b"s),
            "aaaaaab\0"s);
  // An offset beyond the row changes nothing, \xe3 asks for eight bytes at offset 3 and has room
  // for one, and a record with fewer bytes than it announces gives no row.
  EXPECT_EQ(rows("\3\0\3\x1f\xff\xff\3\0\2\xe3Z\3\0\7cut"s), "seedseeZ");
}

// Every command of each language, with whatever follows it.
TEST_F(Translating, EveryNameOfEscpIsDefined) {
  std::string all;
  for (const char* start : {"", "\033", "\033(", "\034"}) {
    // Each code has 80 zero bytes behind it to take as its parameters.
    for (int code = 0; code < 128; ++code) all += start + (char(code) + std::string(80, 0));
  }
  must_be_harmless("ESCP", "TsnEPSON", all);
}

TEST_F(Translating, EveryNameOfPclIsDefined) {
  std::string all;
  // The bound stays below 127: a signed char can't get past that value, and the loop would not
  // end.
  for (char code = 0; code < 127; ++code) all += {code, '\033', code, '0', 'A'};
  // A std::string, unlike a plain literal, doesn't bring its closing zero into the loop.
  for (const char parameter : "&()*%"s) {
    for (char group = 'a'; group <= 'z'; ++group) {
      for (char letter = '@'; letter <= 'Z'; ++letter) {
        all += {'\033', parameter, group, '+', '0', letter, '\033', parameter, group, letter};
      }
    }
  }
  must_be_harmless("PCL", "TsnPCL", all + "\033(8U\033)8U\033%0B\033%0A");
}

TEST_F(Translating, EveryNameOfHpglIsDefined) {
  std::string all = "\4\32";
  for (char first = 'A'; first <= 'Z'; ++first) {
    // \3 ends a label and the semicolon other commands; without them the text of LB would run on
    // over the pairs that follow.
    for (char second = 'A'; second <= 'Z'; ++second) all += {first, second, '\3', ';'};
    all += {'\033', '.', first, ':', ';', '\033', '.', '@', ':'};
  }
  must_be_harmless("HPGL", "TsnHPGL", all);
}

}  // namespace
}  // namespace rip
