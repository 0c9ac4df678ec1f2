/*
 * Checks the translation of messages by files that pair US texts with local ones. A text is looked
 * up among the fixed strings or matched against the US templates, and the values recovered from it
 * are put into the local template. The files stay loaded outside the fixture and a later one may
 * override an earlier one, so every test has to unload its own. Complaints about wrong files
 * arrive through the warning hook and are gathered in one string.
 */
#include "framework/messages.h"

#include <gtest/gtest.h>

#include "framework/control.h"
#include "framework/format.h"
#include "tests/platform/test_folder.h"

namespace rip {
namespace {

std::string warnings;

class Messages : public testing::Test {
 protected:
  Messages() {
    warnings.clear();
    FcControlParams params;
    params.warning = [](const std::string& text) { warnings += text; };
    FpControlInit(params);
  }
  // Unloading needs the paths, so it is done here, while the folder member still exists. Files
  // that never loaded make the call fail, which doesn't matter.
  ~Messages() override {
    for (const auto& file : std::filesystem::recursive_directory_iterator(folder.path())) {
      fwError ignored;
      FwMessageFileUnload(ignored, file.path());
    }
    FpControlInit({});
  }

  // The name matters beyond the path: its last part must agree with the Locale in the header.
  bool load(const std::string& name, const std::string& text) {
    folder.write(name, text);
    FwErrorClear(error);
    return FwMessageFileLoad(error, folder / name);
  }
  // Extra fields go in before the "end" that closes the header. Its lines end in CR LF while the
  // sections added by the tests use LF, so both are read.
  static std::string header(const std::string& more = "") {
    return "; a comment\r\n[Header]\r\nLocale=DEU\r\nUS Text=US:\r\nLocal Text=DE:\r\n" + more +
           "end\r\n";
  }
  // The "not: " prefix records a false result. The text is still filled in then, with its \b
  // markers removed.
  static std::string translated(std::string_view text) {
    std::string out;
    bool done = FwMessageTranslate(text, out);
    return (done ? "" : "not: ") + out;
  }

  TestFolder folder;
  fwError error;
};

TEST_F(Messages, FixedStringsAndTemplates) {
  ASSERT_TRUE(load(
      "DEU", header() + "[Fixed Strings]\nUS:\nFile\nDE:\nDatei\nUS:\nTwo\n;comment\n\nlines\nDE:\n"
                        "Zwei\n\nZeilen\n\nUS:\nend\n"
                        "[Message Templates]\nCould not call %[0]t %[1]s\nDE:\n"
                        "%[1]s (%[0]t) nicht aufrufbar\nUS:\n"
                        "Printed %d page%{s%} in %.1f s\nDE:\n%[1]d Seite%(%|n%) in %[2].2f s\n"
                        "US:\nUnused %s,%d%%\nDE:\n%[1]d%%: %[0]s\nUS:\nend\n"))
      << FwErrorPrint(error) << warnings;
  EXPECT_EQ(warnings, "");
  EXPECT_EQ(translated("File"), "Datei");
  // The line ends around the text are set aside for the lookup and put back. Inside the entry the
  // comment line is dropped and the blank line kept.
  EXPECT_EQ(translated("\nTwo\n\nlines\r\n"), "\nZwei\n\nZeilen\r\n");
  // A %t value is looked up itself, so File becomes Datei; Nothing has no entry and stays as it
  // is.
  EXPECT_EQ(translated("Could not call File foo bar"), "foo bar (Datei) nicht aufrufbar");
  EXPECT_EQ(translated("Could not call Nothing foo\n"), "foo (Nothing) nicht aufrufbar\n");
  // The first comma can't end %s, because "b" is no number for %d. So %s takes "a,b" and %d takes
  // 7.
  EXPECT_EQ(translated("Unused a,b,7%"), "7%: a,b");
  EXPECT_EQ(translated("Unused a,b,7"), "not: Unused a,b,7");
  EXPECT_EQ(translated("\n"), "not: \n");
  EXPECT_EQ(translated("No\b such\b text"), "not: No such text");
  // The markers tell where texts end that nothing else would.
  std::string marked =
      FwFormat(FormatMode::translate, "Could not call %[0]t %[1]s", "My File", "x y");
  // Without markers the first value would end at the first blank, giving "My" and "File x y".
  EXPECT_EQ(translated(marked), "x y (My File) nicht aufrufbar");
}

TEST_F(Messages, SeveralAtOnceAreTranslatedEach) {
  ASSERT_TRUE(load("DEU", header() + "[Fixed Strings]\nUS:\nend\n[Message Templates]\n"
                                     "%%%%[ Error: %s%{; Command: %s%} ]%%%%\nDE:\n"
                                     "%%%%[ Fehler: %s%{; Befehl: %s%} ]%%%%\nUS:\n"
                                     "Created %s\nDE:\n%s angelegt\nUS:\n"
                                     "Files exist \nin %s\nDE:\nDateien \nin %s\nUS:\n"
                                     "Before %s after\nDE:\nVor %s nach\nUS:\nend\n"));
  // A line that matches nothing, such as "other", is passed through and the search goes on behind
  // it. One template spans two lines and is still found in between.
  EXPECT_EQ(translated("Created a\nother\n\nCreated b\nFiles exist \nin c\nCreated d\n"),
            "a angelegt\nother\n\nb angelegt\nDateien \nin c\nd angelegt\n");
  EXPECT_EQ(translated("%%[ Error: x; Command: y ]%%\n%%[ Error: z ]%%\n"),
            "%%[ Fehler: x; Befehl: y ]%%\n%%[ Fehler: z ]%%\n");
  // A value may itself contain a line end when the text after it is needed for the match.
  EXPECT_EQ(translated("Before two\nlines after"), "Vor two\nlines nach");
}

TEST_F(Messages, PercentSignsAndMarkersAtTheStart) {
  ASSERT_TRUE(load("DEU", header() + "[Message Templates]\n%%%%[ Error: %s ]%%%%\nDE:\n"
                                     "%%%%[ Fehler: %s ]%%%%\nUS:\nend\n"));
  EXPECT_EQ(warnings, "");
  EXPECT_EQ(translated("%%[ Error: undefined ]%%\n"), "%%[ Fehler: undefined ]%%\n");
  EXPECT_EQ(translated("\b%%[ Error: undefined\b ]%%"), "%%[ Fehler: undefined ]%%");
}

TEST_F(Messages, TemplatesAreReadBackwards) {
  // Each case gives a message, the US template it came from, the local template and the expected
  // result; null means that the match must fail. For "3 files" the "s" reveals alternative 1 and
  // %d gives 3, so the local side prints its second alternative. The ".*" gets its precision from
  // the digits found: "2.50" means 2.
  struct {
    const char *text, *us, *local, *result;
  } cases[] = {
      {"3 files", "%d file%(%|s%)", "%(eine%|%d%) Datei", "3 Datei"},
      {"1 file", "%d file%(%|s%)", "%(%d Datei%|%d Dateien%)", "1 Datei"},
      {"3 files", "%d file%(%|s%)", "%(%d Datei%|%d Dateien%)", "3 Dateien"},
      {"done: a b", "done%{: %s%}", "fertig%{ (%s)%}", "fertig (a b)"},
      {"done", "done%{: %s%}", "fertig%{ (%s)%}", "fertig"},
      {"x=0x1F, 2.50", "x=%#x, %.*f", "%#x; %.*f", "0x1f; 2.50"},
      {"   7|a%", "%4d|%c%%", "%d %c", "7 a"},
      {"ab12", "%s%d", "%[1]d %[0]s", "12 ab"},
      {"ab12", "%s%d", "%s %d", "ab 12"},
      {"A or C", "%(A%|B%) or %(C%|D%|%(E%|F%)%)", "%(a%|b%)%(c%|d%|%(e%|f%)%)", "ac"},
      {"B or F", "%(A%|B%) or %(C%|D%|%(E%|F%)%)", "%(a%|b%)%(c%|d%|%(e%|f%)%)", "bf"},
      {"B or G", "%(A%|B%) or %(C%|D%|%(E%|F%)%)", "", nullptr},
      {"same", "same%", "x", nullptr},
  };
  for (const auto& c : cases) {
    std::string out;
    bool done = FwStrTranslateByTemplate(c.text, c.us, c.local, out);
    EXPECT_EQ(done, c.result != nullptr) << c.text << " | " << c.us << " | " << c.local;
    if (c.result) {
      EXPECT_EQ(out, c.result);
    }
  }
  // A text made to keep the matcher busy is given up.
  std::string out, text(5000, 'a'), pattern;
  // The text has no "b", so no match exists, yet 5000 letters can be shared out among twenty %s in
  // a vast number of ways. The matcher has to stop instead of trying them all.
  for (int i = 0; i < 20; ++i) pattern += "%sa";
  EXPECT_FALSE(FwStrTranslateByTemplate(text, pattern + "b", "", out));
}

TEST_F(Messages, WrongFilesSayWhy) {
  std::string path = folder / "DEU";
  EXPECT_FALSE(load("DEU", "nothing"));
  EXPECT_EQ(warnings, "ERROR: In file '" + path + "': Unable to find header section\n");
  warnings.clear();
  // The line without "=" costs just a warning and reading goes on; the missing tag is what makes
  // the load fail.
  EXPECT_FALSE(load("DEU", "[Header]\nLocale=DEU\nFont\nUS Text=US:\nend\n"));
  EXPECT_EQ(warnings, "WARNING: In file '" + path +
                          "': Ignoring invalid line in header (not 'tag=value'): \"Font\"\n"
                          "ERROR: In file '" +
                          path + "': Required header tag \"Local Text\" not found\n");
  EXPECT_EQ(FwErrorPrint(error), "Error: Header tag\b Local Text\b Does not exist");
  warnings.clear();
  // The header says DEU but the file is called FRA.
  EXPECT_FALSE(load("FRA", header()));
  EXPECT_TRUE(error.is(fwErrorOperationFailed));
  EXPECT_NE(warnings.find("The header field \"Locale\" has an invalid value."), std::string::npos);
  EXPECT_FALSE(FwMessageFileCheck(folder / "FRA"));
  warnings.clear();
  EXPECT_FALSE(load("DEU", header() + "[Fixed Strings]\nUS:\nFile\nDE:\nDatei\n"));
  EXPECT_EQ(warnings, "ERROR: In file '" + path + "': Unexpected EOF when reading Local text\n");
  // The pair had been read in full before the file broke off, yet nothing of a failed load is
  // used.
  EXPECT_EQ(translated("File"), "not: File");
  // The check passes although loading failed: the header is right, and the fault lies in the
  // strings after it.
  EXPECT_TRUE(FwMessageFileCheck(path));
}

TEST_F(Messages, LaterFilesOverrideAsOftenAsTheyMay) {
  std::filesystem::create_directory(folder / "more");
  // A appears twice in the file, and its first entry is the one that counts; "second" must never
  // show up.
  auto strings = [](const char* a, const char* b) {
    return std::string("[Fixed Strings]\nUS:\nA\nDE:\n") + a + "\nUS:\nB\nDE:\n" + b +
           "\nUS:\nA\nDE:\nsecond\nUS:\nend\n";
  };
  EXPECT_TRUE(
      load("DEU", header("MaxOverrides=1\nFont Name=Sans\nFont Size=9\n") + strings("a1", "b1")));
  EXPECT_EQ(translated("A"), "a1");
  EXPECT_TRUE(load("more/DEU", header() + strings("a2", "b2")));
  // One override is allowed, and A uses it up, so B keeps the text of the first file.
  EXPECT_EQ(translated("A") + translated("B"), "a2b1");
  // The second header names no font, so the one from the first file remains.
  EXPECT_EQ(FwMessageFont().name, "Sans");
  EXPECT_EQ(FwMessageFont().size, 9);
  fwError refusal;
  // Holding a text keeps its file in use, so a plain unload is refused. A forced one succeeds, and
  // the held text stays readable.
  FwHeldText held = FwMessageLookupFixed("A");
  EXPECT_FALSE(FwMessageFileUnload(refusal, folder / "more/DEU"));
  EXPECT_TRUE(refusal.is(fwErrorInUse));
  EXPECT_TRUE(FwMessageFileUnload(refusal, folder / "more/DEU", true));
  EXPECT_EQ(*held, "a2");
  // With the overriding file gone, the text it had covered is back.
  EXPECT_EQ(translated("A") + translated("B"), "a1b1");
  EXPECT_TRUE(load("more/DEU", header() + strings("a3", "b3")));
  EXPECT_EQ(translated("A"), "a3");
  EXPECT_TRUE(FwMessageFileUnload(refusal, folder / "DEU"));
  // B has no translation now: b3 was turned away when its file was loaded, and unloading the first
  // file doesn't bring it in.
  EXPECT_EQ(translated("A") + translated("B"), "a3not: B");
}

}  // namespace
}  // namespace rip
