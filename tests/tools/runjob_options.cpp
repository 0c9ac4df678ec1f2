// Every option in one table, which is also the help.
#include "tests/tools/runjob_options.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <fstream>
#include <sstream>

namespace rip {
namespace {

// Ends the program while the line is still being read, before main has made a data folder, so
// there is nothing to clean up. As it does not return, the code behind a call may take the value
// as good.
[[noreturn]] void refuse(const std::string& problem) {
  std::fprintf(stderr, "runjob: %s; see --help\n", problem.c_str());
  std::exit(2);
}

// The whole text has to be a number: for "12x" strtod stops at the x and *end is not zero. Empty
// text passes that test but gives 0, which the range refuses. The range is written as a negated
// condition so that NaN, for which both comparisons are false, is refused too.
double positive(const char* text) {
  char* end = nullptr;
  double value = std::strtod(text, &end);
  if (*end || !(value > 0 && value < 1e9)) refuse(std::string(text) + " is no number above 0");
  return value;
}

struct Option {
  const char* name;
  std::string_view values;  // a word for each
  const char* meaning;
  // `values` points at the argument behind the option's name. read_options has checked that
  // value_count() of them are there, so an entry may index that many and no more.
  void (*take)(RunOptions& options, char** values);

  // Counts the spaces and adds one: "W H" gives 2, "mono|gray|rgb|cmyk" gives 1, and empty text
  // gives 0. Two spaces in a row would ask for a value too many.
  int value_count() const { return values.empty() ? 0 : 1 + int(std::ranges::count(values, ' ')); }
};

// read_options searches this table by name and help() prints it in this order. The defaults in
// brackets are mere text; those that count are set in RunOptions and PageOptions, so a change has
// to be made in both places.
constexpr Option kOptions[] = {
    {"--raster", "mono|gray|rgb|cmyk", "the colours of the page (gray)",
     [](RunOptions& options, char** values) {
       options.pages.raster = values[0];
       if (!known_raster(values[0])) refuse("a raster is mono, gray, rgb or cmyk");
     }},
    {"--run-length", "", "pages are run lines; not for mono",
     [](RunOptions& options, char**) { options.pages.run_length = true; }},
    {"--dpi", "N", "pixels an inch (72)",
     [](RunOptions& options, char** values) { options.pages.dpi = positive(values[0]); }},
    {"--size", "W H", "the page in points, unless the job says (612 792)",
     [](RunOptions& options, char** values) {
       options.pages.width = positive(values[0]);
       options.pages.height = positive(values[1]);
     }},
    {"--out", "DIR", "where the pictures go (.)",
     [](RunOptions& options, char** values) { options.pages.folder = values[0]; }},
    {"--png", "", "pictures to look at, named as they come",
     [](RunOptions& options, char**) { options.pages.format = PictureFormat::png; }},
    {"--digest", "", "a hash of each page, and no picture",
     [](RunOptions& options, char**) { options.pages.format = PictureFormat::digest; }},
    {"--discard", "", "page buffers are made, and none is read",
     [](RunOptions& options, char**) { options.pages.discard = true; }},
    {"--stored", "FILE", "gets a hash of each page buffer, from the end of its header on",
     [](RunOptions& options, char** values) { options.pages.stored = values[0]; }},
    {"--smooth", "", "painted four times as fine and reduced",
     [](RunOptions& options, char**) { options.pages.smooth = true; }},
    {"--join", "", "plates of a preseparated job become colour pages",
     [](RunOptions& options, char**) { options.pages.join = true; }},
    {"--auto-showpage", "", "what a job leaves without showpage is a page too",
     [](RunOptions& options, char**) { options.pages.auto_showpage = true; }},
    {"--prep", "FILE", "PostScript that sets up each job behind its page",
     [](RunOptions& options, char** values) {
       std::ostringstream text;
       // Inserting a stream buffer fails when not one character comes out of it, so an empty file
       // is refused just as a missing one is.
       if (!(text << std::ifstream(values[0]).rdbuf()))
         refuse(values[0] + std::string(" is no text"));
       options.pages.prep = text.str();
     }},
    {"--flats", "W H", "pages are ganged on sheets of that size in points",
     [](RunOptions& options, char** values) {
       options.pages.flat_width = positive(values[0]);
       options.pages.flat_height = positive(values[1]);
     }},
    {"--flat-margin", "PT", "between the pages of a flat (0)",
     [](RunOptions& options, char** values) {
       // positive() takes no zero, so the plain text "0" is picked out first. Other spellings such
       // as "0.0" go to positive() and are refused.
       options.pages.flat_margin = std::string_view(values[0]) == "0" ? 0 : positive(values[0]);
     }},
    {"--flat-order", "N", "0 none, 1 by separation, 2 and page position, 3 and job (0)",
     [](RunOptions& options, char** values) {
       const std::string_view order = values[0];
       // With the length fixed at one, the two comparisons of text leave just the digits 0 to 3,
       // which the subtraction below turns into a number. "10" fails by its length.
       if (order.size() != 1 || order < "0" || order > "3") refuse("an order is 0, 1, 2 or 3");
       options.pages.flat_order = order[0] - '0';
     }},
    {"--device", "NAME", "pages also go to that plug-in, whose files go where the pictures do",
     [](RunOptions& options, char** values) { options.device = values[0]; }},
    {"--set", "KEY VALUE", "changes a key of the plug-in's configuration",
     [](RunOptions& options, char** values) {
       // Adds to the list rather than replacing, so --set may be given several times and the pairs
       // keep the order of the command line.
       options.device_settings.emplace_back(values[0], values[1]);
     }},
    {"--band-memory", "KB", "for the band being painted (8192)",
     [](RunOptions& options, char** values) { options.band_memory = size_t(positive(values[0])); }},
    {"--dl-band", "INCHES", "the height of a band of the display list (0.5)",
     [](RunOptions& options, char** values) { options.dl_band = positive(values[0]); }},
    {"--memory-block", "MB", "all pools lie in one block of this size",
     [](RunOptions& options, char** values) {
       options.memory_block = size_t(positive(values[0]));
     }},
    {"--workers", "N", "threads that paint bands; 0: none (one for each core)",
     [](RunOptions& options, char** values) {
       options.workers = std::string_view(values[0]) == "0" ? 0 : size_t(positive(values[0]));
     }},
    {"--screen-cache", "DIR", "keeps the folder Screens there from run to run",
     [](RunOptions& options, char** values) { options.screen_cache = values[0]; }},
    {"--accelerator", "", "there is a screening board named softscreen",
     [](RunOptions& options, char**) { options.accelerator = true; }},
    {"--keep", "DIR", "gets the folders PageBuffers and SCRDB at the end",
     [](RunOptions& options, char** values) { options.keep = values[0]; }},
    {"--times", "", "tells when things are said and pages written, and the most memory",
     [](RunOptions& options, char**) { options.times = true; }},
    {"--screen-log", "", "tells which screens are made and used",
     [](RunOptions& options, char**) { options.screen_log = true; }},
    {"--no-definition-cache", "", "names are looked up the slow way",
     [](RunOptions& options, char**) { options.definition_cache = false; }},
};

[[noreturn]] void help() {
  std::puts("runjob [OPTION]... FILE...: runs each PostScript file as a job of its own.\n");
  for (const Option& option : kOptions) {
    // The name and its values share a column of 28 characters. The usage of --raster, with 27,
    // just fits; a longer one would push its meaning to the right.
    std::string usage = std::string(option.name) + " " + std::string(option.values);
    std::printf("  %-28s %s\n", usage.c_str(), option.meaning);
  }
  std::puts("\nEnds with 0, with 1 when a job had an error, with 2 when the program failed.");
  std::exit(0);
}

}  // namespace

// Goes through the arguments once, so files and options may be mixed. Where an option that sets a
// single field comes twice, the later value stands.
RunOptions read_options(int count, char** arguments) {
  RunOptions options;
  for (int i = 1; i < count; ++i) {
    std::string argument = arguments[i];
    // Two dashes make an option; an argument with a single dash is taken for a file.
    if (!argument.starts_with("--")) {
      options.files.push_back(argument);
      continue;
    }
    // Acted on when it is reached, so a wrong argument in front of it is refused before any help
    // is shown.
    if (argument == "--help") help();
    // The name has to match in full: there are no short forms, and "--dpi=72" finds nothing.
    const Option* option = std::ranges::find(kOptions, argument, &Option::name);
    if (option == std::end(kOptions)) refuse("there is no option " + argument);
    // For "runjob --size 612" count is 3, i is 1 and two values are needed: 1 + 2 >= 3, so it is
    // refused. With 792 behind it count is 4 and the line passes.
    if (i + option->value_count() >= count) refuse(argument + " lacks its value");
    option->take(options, arguments + i + 1);
    i += option->value_count();
  }
  // Tested after the loop because --set may stand in front of its --device.
  if (options.device.empty() && !options.device_settings.empty()) refuse("--set needs --device");
  if (options.files.empty()) refuse("no file given");
  return options;
}

}  // namespace rip
