/*
 * Checks that configuration text survives the way into a tree of nodes and back, and that C++
 * structs pass through such trees unchanged. The text tests parse a string and compare the
 * formatted tree or the number of the error. The record tests describe structs by tables of keys
 * and offsets, which the same descriptor uses for writing, reading and updating, so offsets and
 * sizes there must match the structs. The last tests work on real files and check that a write
 * that fails or is killed leaves a whole file behind.
 */
#include <gtest/gtest.h>
#include <signal.h>
#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cfloat>
#include <cmath>
#include <cstring>

#include "framework/config/config_records.h"
#include "tests/platform/test_folder.h"

namespace rip {
namespace {

using Type = FwCfgNode::Type;

// The text as the store writes it back, or the number of what is wrong.
std::string round_trip(std::string_view text) {
  FwCfgNode root;
  FwCfgError error;
  FwCfgResult result = FwCfgParse(text, root, error);
  if (result != FwCfgResult::ok) return std::to_string(static_cast<int>(error.cause));
  return FwCfgFormat(root);
}

TEST(ConfigText, AFilterSeesEveryNodeAndChoosesWhatStays) {
  std::string seen;
  auto filter = [&](const FwCfgNode& node, bool ended) {
    seen += ended ? "end " : node.is_container() ? "open " : node.text + " ";
    if (node.text == "Stop") return FwCfgVerdict::fail;
    // A skipped key takes its value along and a skipped value its key, but the filter still sees
    // what is inside: for "/No [(a)]" it gets No, open, a and end. Only /C with /d is left.
    return node.text == "No" ? FwCfgVerdict::skip : FwCfgVerdict::keep;
  };
  FwCfgNode root;
  FwCfgError error;
  ASSERT_EQ(FwCfgParse("/No [(a)] %No\n/B /No /C [/No /d]", root, error, filter), FwCfgResult::ok);
  EXPECT_EQ(seen, "No open a end No B No C open No d end ");
  EXPECT_EQ(FwCfgFormat(root), round_trip("/C [/d]"));
  EXPECT_EQ(FwCfgParse("/A [\n/Stop]", root, error, filter), FwCfgResult::parse_failed);
  EXPECT_EQ(error.cause, FwCfgResult::refused);
  EXPECT_EQ(error.line, 2);
}

TEST(ConfigText, DeferredValuesAreAskedForAndADirectWriteKeepsTheFile) {
  FwCfgNode root;
  for (int32_t i = 0; i < 3; ++i) root.members.emplace_back(Type::deferred).integer = i;
  // Node 0 becomes the key, node 1 is refused and left out, node 2 becomes the value. The number
  // is read first because the assignment overwrites the node that holds it.
  auto supply = [](FwCfgNode& node) {
    const int32_t number = node.integer;
    node = number == 0 ? FwCfgNode(Type::name, "Size") : FwCfgNode(0.5f);
    node.is_key = number == 0;
    return number != 1;
  };
  TestFolder folder;
  folder.write("file", "what was there before, and longer");
  // The second link shows how the file was written: a new file moved into its place would leave
  // the old text under `same`. The old text is also longer, so its rest must be cut off.
  ASSERT_EQ(link((folder / "file").c_str(), (folder / "same").c_str()), 0);
  fwError error;
  ASSERT_EQ(FwCfgWriteFile(error, folder / "file", root, {true, false, supply}), FwCfgResult::ok);
  EXPECT_EQ(folder.read("same"), "/Size 0.5\r\n");
}

TEST(ConfigText, Tokens) {
  // What is written is the value, not its spelling: 16#FF comes back as 255, -8#17 as -15, and an
  // integer that is too large as the largest one. A stray >> ends the text without an error, so
  // the nonsense after it is not read. Where a bare negative number is expected, it is the cause
  // of the failure.
  struct {
    const char *text, *written;
  } cases[] = {
      {"", ""},
      {"/a 5", "/a 5\r\n"},
      {"\xEF\xBB\xBF/a 5", "/a 5\r\n"},
      {"/a +05 /b -3", "/a 5\r\n/b -3\r\n"},
      {"/a 99999999999", "/a 2147483647\r\n"},
      {"/a 0.5", "/a 0.5\r\n"},
      {"/a 1.", "/a 1.0\r\n"},
      {"/a 1e20/b .5e1", "/a 1e+20\r\n/b 5.0\r\n"},
      {"/a 16#FF /b -8#17", "/a 255\r\n/b -15\r\n"},
      {"/a true/b false", "/a true\r\n/b false\r\n"},
      {"/a /b", "/a /b\r\n"},
      {"/ 1", "/ 1\r\n"},
      {"5 (x) (k) 1.5", "5 (x)\r\n(k) 1.5\r\n"},
      {"%c\n/a %d\r\n1%e", "%c\r\n%d\r\n/a 1\r\n%e\r\n"},
      {"/a (a(b)c\\)\\\\\\q\\101)", "/a (a\\(b\\)c\\)\\\\\\\\q\\\\101)\r\n"},
      {"/a (1\r\n2\\\r\n3\\n4\r5)", "/a (1\r\n23\r\n4\\r5)\r\n"},
      {"/a 1 >> /b nonsense", "/a 1\r\n"},
      {"/a [1 %c\n[]]", "/a \r\n[\r\n\t1\r\n\t%c\r\n\t[\r\n\t]\r\n\r\n]\r\n\r\n"},
      {"/a .5", "-29"},
      {"/a +", "-29"},
      {"/a 1e", "-29"},
      {"/a 1e5x", "-29"},
      {"/a 37#1", "-29"},
      {"/a 16#-1", "-29"},
      {"/a 16#0x1", "-29"},
      {"/a 8#8", "-29"},
      {"/a 1#", "-29"},
      {"/a inf", "-29"},
      {"/a )", "-29"},
      {"/a < 1", "-29"},
      {"/a <41>", "-32"},
      {"/a {}", "-32"},
      {"<< /a 1 >>", "-10"},
      {"/a", "-30"},
      {"/a ]", "-30"},
      {"/a (open", "-30"},
      {"/a << /b 1", "-30"},
      {"/a [ >>", "-30"},
      {"/a [ } ]", "-30"},
      {"/a << /b >>", "-33"},
  };
  for (const auto& c : cases) EXPECT_EQ(round_trip(c.text), c.written) << c.text;
  EXPECT_EQ(round_trip("/" + std::string(4097, 'n') + " 1"), "-31");
  std::string deep = "/a ";
  for (int i = 0; i < 100000; ++i) deep += "[";
  // The number is the one for a name that is too long, not the -30 of a bracket left open: the
  // depth is refused before the end of the text is reached.
  EXPECT_EQ(round_trip(deep), "-31");
}

TEST(ConfigText, ErrorsHaveTheirLine) {
  FwCfgNode root;
  FwCfgError error;
  EXPECT_EQ(FwCfgParse("/a 1\r\n/b (\n)\n\r/c oops\n/d 1", root, error), FwCfgResult::parse_failed);
  EXPECT_EQ(error.line, 4);
  EXPECT_NE(FwCfgNodeFind(root, "b"), nullptr);
}

TEST(ConfigText, EveryStringComesBack) {
  std::string every;
  for (int c = 1; c < 256; ++c) every += static_cast<char>(c);
  every += "\r\n\n\r\\";
  FwCfgNode root, read;
  FwCfgNodeAdd(root, "text", FwCfgNode(Type::string, every));
  // The text has no form for these two values. NaN is stored as 0 and infinity as the largest
  // float of its sign, so that the file can be read again.
  FwCfgNodeAdd(root, "wrong", FwCfgNode(NAN));
  FwCfgNodeAdd(root, "huge", FwCfgNode(-HUGE_VALF));
  FwCfgError error;
  ASSERT_EQ(FwCfgParse(FwCfgFormat(root), read, error), FwCfgResult::ok);
  EXPECT_EQ(FwCfgNodeFind(read, "text")->text, every);
  EXPECT_EQ(FwCfgNodeFind(read, "wrong")->real, 0);
  EXPECT_EQ(FwCfgNodeFind(read, "huge")->real, -FLT_MAX);
}

TEST(ConfigText, Sections) {
  std::string text = "ab%%EOFcd%%EOFef";
  // Marks count from 0, and the result is the text before the mark of that number, with the
  // earlier marks still in it. With too few marks it is the whole text.
  EXPECT_EQ(FwCfgSection(text, "%%EOF", 0), "ab");
  EXPECT_EQ(FwCfgSection(text, "%%EOF", 1), "ab%%EOF");
  EXPECT_EQ(FwCfgSection(text, "%%EOF", 2), "ab%%EOFcd%%EOF");
  EXPECT_EQ(FwCfgSection(text, "%%EOF", 3), text);
}

TEST(ConfigText, Conversions) {
  FwCfgNode root;
  FwCfgError error;
  ASSERT_EQ(FwCfgParse("/n 3 /l [1 %c\n2.5] /t [[/a (b)] []] /e []", root, error), FwCfgResult::ok);
  float number;
  EXPECT_TRUE(FwCfgGenericFind(root, "n", number));
  EXPECT_EQ(number, 3);
  std::vector<float> numbers;
  EXPECT_TRUE(FwCfgGenericFind(root, "l", numbers));
  EXPECT_EQ(numbers, (std::vector<float>{1, 2.5}));
  std::vector<std::vector<std::string>> texts;
  EXPECT_TRUE(FwCfgGenericFind(root, "t", texts));
  EXPECT_EQ(texts, (std::vector<std::vector<std::string>>{{"a", "b"}, {}}));
  std::vector<int32_t> integers;
  EXPECT_TRUE(FwCfgGenericFind(root, "e", integers));
  // An integer can become a float, as above, but not the other way round, so the 2.5 in this list
  // makes the call fail. A single number is not taken for a list either.
  EXPECT_FALSE(FwCfgGenericFind(root, "l", integers));
  EXPECT_FALSE(FwCfgGenericFind(root, "n", integers));
  EXPECT_FALSE(FwCfgGenericFind(root, "none", number));
}

// A record with everything that one can have.
struct Window {
  // The chain is linked by this member. Windows that a read creates belong to the caller, who
  // deletes them one by one, the next before the one that points to it.
  Window* next;
  char name[8];
  int32_t x;
};
struct Page {
  int32_t copies;
  float width;
  int32_t centred;
  float margins[2];
  int32_t trays[2];
  int32_t flags[2];
  char paper[8];
  int32_t later;
};
struct Settings {
  Page page;
  std::vector<Page> pages;
  Window* windows = nullptr;
  int32_t own = 0;
};

// Keys are written in this order. The last number is the count of elements or, for text, the size
// of the field with its final zero, so 8 leaves room for 7 characters.
constexpr ConfigKey kPageKeys[] = {
    {ConfigKind::integer, "/Copies", offsetof(Page, copies)},
    {ConfigKind::real, "/Width", offsetof(Page, width)},
    {ConfigKind::boolean, "/Centred", offsetof(Page, centred)},
    {ConfigKind::reals, "/Margins", offsetof(Page, margins), 2},
    {ConfigKind::integers, "/Trays", offsetof(Page, trays), 2},
    {ConfigKind::booleans, "/Flags", offsetof(Page, flags), 2},
    {ConfigKind::text, "/Paper", offsetof(Page, paper), 8},
    {.kind = ConfigKind::integer,
     .key = "/Later",
     .offset = offsetof(Page, later),
     .optional = true},
};
constexpr ConfigKey kWindowKeys[] = {
    {ConfigKind::text, "/Name", offsetof(Window, name), 8},
    {ConfigKind::integer, "/x", offsetof(Window, x)},
};
constexpr FwCfgRecordDescriptor kPage = {"Page", kPageKeys};
constexpr FwCfgRecordDescriptor kPages = {"Pages", kPageKeys};
constexpr FwCfgRecordDescriptor kWindows = {"Windows", kWindowKeys};
constexpr FwCfgSubRecord kSettingsRecords[] = {
    {.offset = offsetof(Settings, page), .record = &kPage},
    {.offset = offsetof(Settings, pages), .record = &kPages, .list = &kCfgVector<Page>},
    {.offset = offsetof(Settings, windows), .record = &kWindows, .list = &kCfgChain<Window>},
    {.offset = offsetof(Settings, own),
     .read =
         [](const FwCfgNode& members, void* data) {
           // The offset has been applied by now: `data` points at `own`, not at the Settings
           // around it.
           return FwCfgGenericFind(members, "Own", *static_cast<int32_t*>(data))
                      ? FwCfgResult::ok
                      : FwCfgResult::key_missing;
         },
     .write =
         [](FwCfgNode& members, const void* data) {
           FwCfgNodeAdd(members, "Own", FwCfgNode(*static_cast<const int32_t*>(data)));
         }},
};
constexpr FwCfgRecordDescriptor kSettings = {"Settings", {}, kSettingsRecords};

// 0.1f is not exactly a tenth, and the brackets in the paper's name need escaping, so equal bytes
// after a round trip show that both come through unharmed.
constexpr Page kExample = {3, 595.25f, 1, {1, 0.1f}, {-1, 2}, {0, 1}, "A4 (x)", 9};

// Comparing bytes works because Page has no padding: its members are four bytes wide or, for the
// name, eight characters. A member of another size could bring in bytes that nobody sets and make
// equal pages differ.
bool equal(const Page& a, const Page& b) {
  return std::memcmp(&a, &b, sizeof a) == 0;
}

TEST(ConfigRecords, ComeBackFromTheirFile) {
  TestFolder folder;
  Window second = {nullptr, "two", 2}, first = {&second, "one", 1};
  Settings settings = {kExample, {kExample, kExample, kExample}, &first, 7};
  settings.pages[1].copies = 4;
  fwError error;
  EXPECT_TRUE(FwCfgWrite(error, kSettings, folder / "settings", &settings));
  Settings read = {};
  EXPECT_TRUE(FwCfgRead(error, kSettings, folder / "settings", &read)) << FwErrorPrint(error);
  EXPECT_TRUE(equal(read.page, kExample));
  ASSERT_EQ(read.pages.size(), 3u);
  EXPECT_EQ(read.pages[1].copies, 4);
  EXPECT_EQ(read.own, 7);
  ASSERT_TRUE(read.windows && read.windows->next);
  EXPECT_STREQ(read.windows->next->name, "two");
  EXPECT_EQ(read.windows->next->next, nullptr);
  delete read.windows->next;
  delete read.windows;
}

TEST(ConfigRecords, AnEmptyListReplacesAFullOne) {
  FwCfgNode root;
  const Settings none = {};
  FwCfgWriteRecord(root, kSettings, &none);
  // This window is on the stack, so the read may only drop the pointer to it, not free it. A
  // caller that reads over a chain from the heap has to free the old one itself.
  Window window = {nullptr, "one", 1};
  Settings read = {kExample, {kExample, kExample}, &window, 7};
  EXPECT_EQ(FwCfgReadRecord(root, kSettings, &read), FwCfgResult::ok);
  EXPECT_TRUE(read.pages.empty());
  EXPECT_EQ(read.windows, nullptr);
}

// Pages share a sheet only when their settings are the same bytes.
TEST(ConfigRecords, NothingStaysOfALongerText) {
  const Page page = {3, 595.25f, 1, {1, 0.1f}, {-1, 2}, {0, 1}, "A4", 9};
  Page read = kExample;
  FwCfgNode keys;
  FwCfgWriteKeys(keys, kPageKeys, &page);
  EXPECT_EQ(FwCfgReadKeys(keys, kPageKeys, &read), FwCfgResult::ok);
  EXPECT_TRUE(equal(read, page));
}

TEST(ConfigRecords, KeysWithoutANameAreNotStored) {
  constexpr ConfigKey keys[] = {{ConfigKind::text, "", offsetof(Page, paper), 8},
                                {ConfigKind::integer, "/Copies", offsetof(Page, copies)}};
  const FwCfgRecordDescriptor descriptor = {"Page", keys};
  FwCfgNode root;
  FwCfgWriteRecord(root, descriptor, &kExample);
  EXPECT_EQ(FwCfgUpdateRecord(root, descriptor, &kExample), FwCfgResult::ok);
  EXPECT_EQ(FwCfgFormat(root, false), "/Page \r\n<<\r\n/Copies 3\r\n>>\r\n\r\n");
  Page page = {};
  EXPECT_EQ(FwCfgReadRecord(root, descriptor, &page), FwCfgResult::ok);
  EXPECT_EQ(page.copies, 3);
}

TEST(ConfigRecords, TheTextIsExact) {
  FwCfgNode root;
  constexpr ConfigKey keys[] = {{ConfigKind::real, "/MediaWidth", offsetof(Page, width)},
                                {ConfigKind::reals, "/Margins", offsetof(Page, margins), 2}};
  FwCfgRecordDescriptor layout = {"PageLayout", keys};
  Page page = kExample;
  // A whole number in a real field is written as 595.0, because a read refuses an integer there,
  // as the change from "1.0" to "1" in the next test shows.
  page.width = 595;
  FwCfgWriteRecord(root, layout, &page);
  EXPECT_EQ(
      FwCfgFormat(root),
      "/PageLayout \r\n<<\r\n\t/MediaWidth 595.0\r\n\t/Margins \r\n\t[\r\n\t\t1.0\r\n\t\t0.1\r\n"
      "\t]\r\n\r\n>>\r\n\r\n");
}

TEST(ConfigRecords, WrongValuesHaveTheirNumbers) {
  const std::string good =
      "/Copies 1 /Width 1.0 /Centred true /Margins [1.0 2.0] /Trays [1 2] /Flags [true false] "
      "/Paper (1234567) /Unknown 5 ";
  auto read = [](const std::string& members, Page& page) {
    FwCfgNode root;
    FwCfgError error;
    EXPECT_EQ(FwCfgParse("/Page <<" + members + ">>", root, error), FwCfgResult::ok) << members;
    return static_cast<int>(FwCfgReadRecord(root, kPage, &page));
  };
  Page page = {};
  page.later = 77;
  EXPECT_EQ(read(good, page), 1);
  EXPECT_EQ(page.later, 77);
  EXPECT_STREQ(page.paper, "1234567");
  // Each change hits the first match in the text: "1.0" is the width and "true" belongs to
  // /Centred. Too few elements give -13, too many -14, a wrong type -9. Seven characters and their
  // zero fill the field of 8; an eighth is one too many.
  for (auto [from, to, result] : {std::tuple{"1.0", "1", -9},
                                  {"/Copies", "/Other", -15},
                                  {"[1 2]", "[1]", -13},
                                  {"[1 2]", "[1 2 3]", -14},
                                  {"[1 2]", "[1 2.0]", -9},
                                  {"[1 2]", "5", -9},
                                  {"(1234567)", "(12345678)", -14},
                                  {"(1234567)", "/name", -9},
                                  {"true", "1", -9}}) {
    std::string bad = good;
    bad.replace(bad.find(from), std::string(from).size(), to);
    EXPECT_EQ(read(bad, page), result) << bad;
  }
  EXPECT_EQ(read("", page), -3);
  FwCfgNode empty;
  EXPECT_EQ(FwCfgReadRecord(empty, kPage, &page), FwCfgResult::key_missing);
}

TEST(ConfigRecords, UpdatesKeepWhatTheyDontKnow) {
  FwCfgNode root;
  FwCfgError error;
  constexpr ConfigKey keys[] = {{ConfigKind::integer, "/Copies", offsetof(Page, copies)},
                                {ConfigKind::integers, "/Trays", offsetof(Page, trays), 2}};
  FwCfgRecordDescriptor page = {"Page", keys};
  // The update changes values where they stand: the unknown key, the comments and the order stay,
  // and the list grows from one element to two behind its comment.
  ASSERT_EQ(FwCfgParse("/Page << %why\n/Trays [%t\n5] /Else (x) /Copies 1 >>", root, error),
            FwCfgResult::ok);
  EXPECT_EQ(FwCfgUpdateRecord(root, page, &kExample), FwCfgResult::ok);
  EXPECT_EQ(FwCfgFormat(root, false),
            "/Page \r\n<<\r\n%why\r\n/Trays \r\n[\r\n%t\r\n-1\r\n2\r\n]\r\n\r\n/Else (x)\r\n"
            "/Copies 3\r\n>>\r\n\r\n");
}

TEST(ConfigRecords, FilesThatFailSayWhy) {
  TestFolder folder;
  fwError error;
  Page page = {};
  EXPECT_FALSE(FwCfgRead(error, kPage, folder / "none", &page));
  EXPECT_TRUE(error.is(fwErrorNonExistent));
  folder.write("bad", "/Page << /Copies");
  FwErrorClear(error);
  EXPECT_FALSE(FwCfgRead(error, kPage, folder / "bad", &page));
  EXPECT_TRUE(error.is(fwErrorOperationFailed));
  FwErrorClear(error);
  EXPECT_FALSE(FwCfgWrite(error, kPage, folder / "none/file", &page));
  EXPECT_TRUE(error.is(fwErrorNonExistent));
  // A directory with something in it can't be replaced by a file, so this write fails. Only `bad`
  // and `taken` may be there afterwards; a temporary file left behind would make the count 3.
  std::filesystem::create_directory(folder / "taken");
  folder.write("taken/x", "");
  FwErrorClear(error);
  EXPECT_FALSE(FwCfgWrite(error, kPage, folder / "taken", &page));
  EXPECT_TRUE(error);
  // Nothing is left of what could not take its place.
  size_t entries = 0;
  for (auto& entry : std::filesystem::directory_iterator(folder.path())) entries += entry.exists();
  EXPECT_EQ(entries, 2u);
}

TEST(ConfigRecords, AFullDiskKeepsTheOldFile) {
  TestFolder folder;
  folder.write("file", "/a 1\r\n");
  FwCfgNode root;
  FwCfgNodeAdd(root, "a", FwCfgNode(Type::string, std::string(1000, 'x')));
  rlimit before;
  ASSERT_EQ(getrlimit(RLIMIT_FSIZE, &before), 0);
  // A limit of 100 bytes plays the full disk. Going past it raises a signal that would end the
  // process; with the signal ignored, the write fails with an error instead. Only the soft limit
  // is lowered, so it can be raised again.
  signal(SIGXFSZ, SIG_IGN);
  rlimit small = {100, before.rlim_max};
  ASSERT_EQ(setrlimit(RLIMIT_FSIZE, &small), 0);
  fwError error;
  FwCfgResult result = FwCfgWriteFile(error, folder / "file", root);
  setrlimit(RLIMIT_FSIZE, &before);
  EXPECT_EQ(result, FwCfgResult::file_failed);
  EXPECT_TRUE(error.is(fwErrorDeviceFull));
  EXPECT_EQ(folder.read("file"), "/a 1\r\n");
}

// A writer that is killed at any moment leaves the old or the new file, whole.
TEST(ConfigRecords, SurviveACrash) {
  TestFolder folder;
  // No offset is given, so it is 0 and the data of the record is the vector itself, not a struct
  // around it.
  const FwCfgSubRecord list = {.record = &kPages, .list = &kCfgVector<Page>};
  const FwCfgRecordDescriptor book = {"Book", {}, {&list, 1}};
  std::string texts[2];
  for (size_t size : {1, 300}) {
    std::vector<Page> pages(size, kExample);
    FwCfgNode root;
    FwCfgWriteRecord(root, book, &pages);
    texts[size == 1] = FwCfgFormat(root);
  }
  fwError error;
  ASSERT_EQ(FwCfgWriteText(error, folder / "book", texts[0]), FwCfgResult::ok);
  size_t changes = 0, last = 300;
  unsigned most_time = 2000;
  for (int i = 0; i < 200; ++i) {
    pid_t writer = fork();
    if (writer == 0) {
      // The child never leaves this loop, so it runs none of the checks below and only the kill
      // ends it.
      for (int next = i;; ++next) FwCfgWriteText(error, folder / "book", texts[next % 2]);
    }
    // The large factor scatters the moments of the kill: with 2000 as the limit the first waits
    // are 0, 1983 and 1966 microseconds.
    usleep(static_cast<unsigned>(i) * 999'983 % most_time);
    kill(writer, SIGKILL);
    waitpid(writer, nullptr, 0);
    std::vector<Page> pages;
    ASSERT_TRUE(FwCfgRead(error, book, folder / "book", &pages)) << FwErrorPrint(error);
    ASSERT_TRUE(pages.size() == 1 || pages.size() == 300) << pages.size();
    // Counts how often the file differs from the one found before. If writers were killed before
    // they finished anything, the old file would stay and the test would prove nothing; so the
    // wait grows by a tenth until there are more than 5 changes.
    changes += pages.size() != last;
    last = pages.size();
    if (changes <= 5) most_time += most_time / 10;  // a busy machine needs longer
  }
  EXPECT_GT(changes, 5u);
}

}  // namespace
}  // namespace rip
