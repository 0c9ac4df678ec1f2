// Names of page files, and the command that is run after a page.
#include "plugins/tiffout/page_names.h"

#include <gtest/gtest.h>

#include <cstring>
#include <ctime>
#include <filesystem>
#include <set>
#include <vector>

#include "plugins/tiffout/output_numbers.h"
#include "plugins/tiffout/post_command.h"
#include "tests/platform/test_folder.h"

namespace rip::plugin::tiffout {
namespace {

// Holds what PageNames is built from. Each call of name() makes a new PageNames but hands over the
// same counter, so numbering can go on from one call to the next as it does from page to page.
struct Naming {
  Naming() {
    std::strcpy(config.folder, "/out");
    std::strcpy(config.stem, "TIFF");
    std::strcpy(config.suffix, "TIF");
  }
  // The n-th name that a page may take.
  std::string name(int n = 0) {
    PageNames names(config, page, "/dv/", counter);
    for (int i = 0; i <= n; i++) {
      if (!names.next()) return "none left";
    }
    return names.name();
  }
  TiffConfig config = {};
  PageHeader page = {};
  uint32_t counter = 0;
};

// With both flags off just letters and digits are left, so a name of dots becomes empty. The first
// flag drops the leading number with its separator; the second lets spaces and characters beyond
// ASCII stay.
TEST(PageNames, JobNames) {
  EXPECT_EQ(clean_job_name("1. A4 proof (2).ps", false, false), "1A4proof2ps");
  EXPECT_EQ(clean_job_name("12 - Brochure", true, false), "Brochure");
  EXPECT_EQ(clean_job_name("12. Brochure \xC3\xBC", true, true), "Brochure \xC3\xBC");
  EXPECT_EQ(clean_job_name("\xC3\xBC\xC3\xBCx", true, true), "x") << "two characters, not bytes";
  EXPECT_EQ(clean_job_name("...", false, false), "");
}

TEST(PageNames, FreeNumbersAreFoundAtOnceBehindThousandsThatAreTaken) {
  Naming naming;
  std::strcpy(naming.page.job_name, "1. letter");
  std::set<std::string> taken;
  int looks = 0;
  for (int page = 0; page < 5000; page++) {
    PageNames names(naming.config, naming.page, "/dv/", naming.counter);
    ASSERT_TRUE(names.next_free([&](const std::string& path) {
      ++looks;
      return taken.contains(path);
    }));
    const std::string number = (page < 10 ? "0" : "") + std::to_string(page);
    ASSERT_EQ(names.path(), "/out/TIFF" + number + ".TIF");
    taken.insert(names.path());
  }
  // Trying every number from 0 for each page would take about 12.5 million looks; the bound allows
  // 50 a page on average.
  EXPECT_LT(looks, 5000 * 50);
  // A gap far below the highest number has to be found again, not just the next number at the end.
  taken.erase("/out/TIFF07.TIF");
  PageNames names(naming.config, naming.page, "/dv/", naming.counter);
  EXPECT_TRUE(names.next_free([&](const std::string& path) { return taken.contains(path); }));
  EXPECT_EQ(names.name(), "TIFF07.TIF");
}

TEST(PageNames, CountersAndExtensions) {
  Naming naming;
  EXPECT_EQ(naming.name(), "TIFF00.TIF");
  // The call before used 0, so the 101st name from there is 101.
  EXPECT_EQ(naming.name(100), "TIFF101.TIF") << "a page without a job name goes on counting";
  naming.config.reset_counter = 1;
  EXPECT_EQ(naming.name(), "TIFF00.TIF");

  std::strcpy(naming.page.job_name, "Brochure");
  naming.config.jobname_as_stem = 1;
  // Without a suffix the number itself becomes the extension.
  naming.config.suffix[0] = 0;
  EXPECT_EQ(naming.name(1), "Brochure.01");
  EXPECT_EQ(naming.name(1001), "none left");

  std::strcpy(naming.config.suffix, "TIF");
  // Stem and number share eight characters: "Brochu" with 00, but "Broch" with 100. That is the
  // last number here, as the next one finds none left.
  naming.config.use_8dot3 = 1;
  EXPECT_EQ(naming.name(), "Brochu00.TIF");
  EXPECT_EQ(naming.name(100), "Broch100.TIF");
  EXPECT_EQ(naming.name(101), "none left");
}

TEST(PageNames, StayInTheirFolder) {
  Naming naming;
  naming.config.jobname_as_stem = naming.config.keep_jobname = 1;
  std::strcpy(naming.page.job_name, "../../etc/passwd\n");
  // A slash or a control character becomes an underscore, and so does a dot in first place; later
  // dots may stay, since without slashes they can't lead out of the folder.
  EXPECT_EQ(naming.name(), "_._.._etc_passwd_00.TIF");
  // A name starting with a dash could be taken for an option by a command that is given the file.
  std::strcpy(naming.page.job_name, "-rf");
  EXPECT_EQ(naming.name(), "_rf00.TIF");

  std::memset(naming.page.job_name, 'x', 255);
  naming.config.folder[1] = 0;  // the longest name that the folder "/" allows
  EXPECT_LE(naming.name().size(), 255u);
}

// The title is cut in its middle, among the x's, so that the plate's mark, the number and the
// suffix survive. All four names end up equally long. " (2)" is no mark of the plate "Composite",
// so it counts as title and is cut away; without keep_jobname " (K)" shrinks to "K".
TEST(PageNames, ALongTitleMakesWayForThePlate) {
  const struct {
    const char *plate, *mark;
    bool keep;
    const char* ending;
  } kCases[] = {{"Cyan", " (C)", true, "xx (C)00.TIF"},
                {"Black", " (K)", false, "xxK00.TIF"},
                {"Red 1/2 (warm)", " (Red 1/2 (warm))", true, "xx (Red 1_2 (warm))00.TIF"},
                {"Composite", " (2)", true, "xx00.TIF"}};
  for (const auto& [plate, mark, keep, ending] : kCases) {
    Naming naming;
    naming.config.jobname_as_stem = 1;
    naming.config.keep_jobname = keep;
    std::strcpy(naming.config.folder, "/a folder/with/a/name/of/some/length");
    std::strcpy(naming.page.color_name, plate);
    std::strcpy(naming.page.job_name, (std::string(235, 'x') + mark).c_str());
    const std::string name = naming.name();
    EXPECT_TRUE(name.ends_with(ending)) << name;
    EXPECT_EQ(name.size(), 224u);
  }
}

// A file belongs to the set if its title is the same; the leading job number, the plate in
// brackets and the suffix may differ.
TEST(PageNames, KnowOtherFilesOfTheirJob) {
  Naming naming;
  naming.config.jobname_as_stem = naming.config.keep_jobname = 1;
  std::strcpy(naming.page.color_name, "Cyan");
  std::strcpy(naming.page.job_name, "3. flyer 20 (C)");
  const auto number = [&](const char* file) {
    return int(PageNames(naming.config, naming.page, "/dv/", naming.counter)
                   .number_in_set(file)
                   .value_or(-1));
  };
  EXPECT_EQ(number("3. flyer 20 (C)00.TIF"), 0);
  EXPECT_EQ(number("12. flyer 20 (PANTONE 287 C)104.TMP"), 104);
  // The title "flyer 20" is taken off first, so of "2007" the digits 07 remain. "flyer 20.TIF"
  // below has nothing left after the title and therefore no number.
  EXPECT_EQ(number("1. flyer 2007.TIF"), 7);
  for (const char* other : {"3. flyer 2 (C)00.TIF", "3. flyer 20 new (C)00.TIF", "3. flyer 20.TIF",
                            "a flyer 20 (C)00.TIF", "", "7", ".TIF"}) {
    EXPECT_EQ(number(other), -1) << other;
  }

  std::strcpy(naming.page.job_name, (std::string(250, 'x') + " (C)").c_str());
  std::strcpy(naming.page.color_name, "Cyan");
  // A longer plate name leaves less room for the title, so a file with 220 x's still matches a job
  // whose title has 250.
  EXPECT_EQ(number((std::string(220, 'x') + " (PANTONE 287 C)05.TIF").c_str()), 5);
  naming.config.jobname_as_stem = 0;
  EXPECT_EQ(number("TIFF05.TIF"), -1) << "these numbers tell pages apart";
}

TEST(PageNames, Paths) {
  Naming naming;
  naming.config.resolution_in_path = 1;
  naming.page.x_resolution = 1200;
  PageNames names(naming.config, naming.page, "/dv/", naming.counter);
  ASSERT_TRUE(names.next());
  EXPECT_EQ(names.path(), "/out/1200/TIFF00.TIF");
  EXPECT_EQ(names.temporary_path(), "/out/1200/TIFF00.TMP");

  // If finished pages are called TMP themselves, the temporary file takes TEM, as otherwise both
  // would have one path. The empty folder makes "/dv/" step in, and the number is 01 because the
  // counter has moved on.
  std::strcpy(naming.config.suffix, "TMP");
  naming.config.folder[0] = 0;
  PageNames others(naming.config, naming.page, "/dv/", naming.counter);
  ASSERT_TRUE(others.next());
  EXPECT_EQ(others.temporary_path(), "/dv/1200/TIFF01.TEM");

  std::memset(naming.config.folder, 'x', 256);
  EXPECT_TRUE(PageNames(naming.config, naming.page, "/dv/", naming.counter).folder_too_long());
}

TEST(PostCommand, PlaceholdersStayWithinTheirArgument) {
  // The expected time digits hold just for UTC.
  setenv("TZ", "UTC0", 1);
  PageHeader page = {};
  std::strcpy(page.job_name, "007 Cover (proof); rm -rf \"x\"");
  std::strcpy(page.color_name, "Cyan");
  page.exposure = 5;
  page.job_number = 31;
  page.page_number = 2;
  page.x_resolution = 1200;
  const CommandValues values = {.page = &page,
                                .file_name = "TIFF00.tif",
                                .stem = "TIFF00",
                                .folder = "/out folder/",
                                .suffix = "tif",
                                .time = 1010205305};  // 5 January 2002, 04:35:05
  const auto expand = [&](const char* command) { return expand_command(command, values); };
  using Arguments = std::vector<std::string>;

  // Arguments are split before the values go in, so the spaces, quotes and semicolon of the job
  // name stay in one argument. Quotes in the command don't stop placeholders from being replaced.
  EXPECT_EQ(expand("print %j  '%o%f'"),
            (Arguments{"print", page.job_name, "/out folder/TIFF00.tif"}));
  // A number in a placeholder limits its length: %4c gives "Cyan" where %c gives "C".
  EXPECT_EQ(expand("%c %4c %C %n-%p-%e @%r %u %x %X %Z"),
            (Arguments{"C", "Cyan", "C", "31-2-5", "@1200", "0", "tif", "TIF", "TIFF00"}));
  // Date and time lose their leading zero: 02-01-05 becomes 20105 and 04:35:05 becomes 43505. An
  // unknown letter stands for itself, and a lone percent sign at the end gives an empty argument.
  EXPECT_EQ(expand("%3j_%d%% %t %q %"), (Arguments{"007_20105%", "43505", "q", ""}));
  // Quoted and bare parts that touch form one argument, and a pair of quotes with nothing inside
  // is still an argument.
  EXPECT_EQ(expand(R"("" a"b c"'d e')"), (Arguments{"", "ab cd e"}));
  EXPECT_EQ(expand(""), Arguments{});
  EXPECT_EQ(expand(std::string(1024, 'x').c_str()), Arguments{}) << "too long";

  // The number, a part before a dash and a remark in brackets are dropped, but "(proof)" keeps its
  // word because nothing else would be left.
  for (const auto& [job, name] : {std::pair{"007 Cover (proof)", "Cover"},
                                  {"1. Word - Report.doc", "Reportdoc"},
                                  {"(proof)", "proof"},
                                  {"Brochure", "Brochure"}}) {
    std::strcpy(page.job_name, job);
    EXPECT_EQ(expand("%s"), Arguments{name}) << job;
  }
}

// A full disk lets hundreds of jobs pass before the rest of a title finds room.
TEST(OutputNumbers, AJobKeepsItsOwnAsLongAsItsPagesAreTried) {
  const TestFolder first("/dev/shm"), second("/dev/shm");  // each number is synced
  std::filesystem::create_directory(first / "Config");
  using Numbers = std::vector<uint32_t>;
  const Numbers kOwn = {7};
  const std::string data_folder = first.path() + "/";
  note_number_of_job(data_folder, 1, "/out/. book", 7);
  for (int job = 2; job < 1200; ++job) {
    note_number_of_job(data_folder, job, "/out/. card", 0);
    // Asking at jobs 300, 600 and 900 is what keeps the number of job 1; the 299 jobs after the
    // last asking don't push it out. Job 2 is not asked for in the loop and is gone at the end.
    if (job % 300 == 0) {
      EXPECT_EQ(numbers_of_job(data_folder, 1, "/out/. book"), kOwn);
    }
  }
  // Looking into another data folder in between makes the next call read the first one's numbers
  // from its file again.
  EXPECT_EQ(numbers_of_job(second.path() + "/", 1, "/out/. book"), Numbers());
  EXPECT_EQ(numbers_of_job(data_folder, 1, "/out/. book"), kOwn) << "as the next start reads it";
  EXPECT_EQ(numbers_of_job(data_folder, 2, "/out/. card"), Numbers()) << "it grows without end";

  // An output folder inside the data folder has to be found after the whole data folder has moved,
  // so the number can't hang on the full old path.
  note_number_of_job(data_folder, 1, data_folder + "Output/. book", 7);
  const std::string moved = second / "DV/";
  std::filesystem::rename(data_folder, moved);
  std::filesystem::create_directory(data_folder);
  EXPECT_EQ(numbers_of_job(moved, 1, moved + "Output/. book"), kOwn);
}

}  // namespace
}  // namespace rip::plugin::tiffout
