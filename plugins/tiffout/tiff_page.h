// The life of one page: its lines go into a file under a temporary name, which takes the page's
// own name once the page is complete and on the disk.
#pragma once

#include <memory>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "plugins/support/trellis.h"
#include "plugins/tiffout/output_file.h"
#include "plugins/tiffout/page_fetcher.h"
#include "plugins/tiffout/page_names.h"
#include "plugins/tiffout/tiff_config.h"

namespace rip::plugin::tiffout {

// What DeviceCall::error can say, each with a number that has a text: 0x1000 puts the page aside,
// 0x3000 stops output until somebody has seen to it.
enum TiffError : int64_t {
  kOutputFailed = 0x1060,
  kCannotConvert = 0x3010,
  kNoMemory = 0x3011,
  kWrongColour = 0x3013,
  kWriteError = 0x3014,
  kFilingError = 0x3015,
  kInternalError = 0x3016,
  kWrongCompression = 0x3019,
  kDiskFull = 0x301A,
  kApiMissing = 0x3062,
};

// What a page leaves to the next. To make threads and buffers anew would take longer than to write
// an easy page.
struct PageLegacy {
  uint32_t counter = 0;  // numbers the files
  std::optional<StripCrew::Workshop>
      workshop;  // this and the next where there is more than one core
  std::optional<PageFetcher::Workshop> fetching;
  std::unique_ptr<OutputFile> file;  // closed
};

// Tells the program of a file that is being written.
class UnfinishedPage {
 public:
  UnfinishedPage(const std::string& data_folder, const std::string& path);
  ~UnfinishedPage();
  void add(const std::string& text);
  void leave() { note_.clear(); }  // to the program, which deletes it
  UnfinishedPage(const UnfinishedPage&) = delete;
  UnfinishedPage& operator=(const UnfinishedPage&) = delete;

 private:
  std::string note_;
  int64_t size_;
};

class TiffPage {
 public:
  TiffPage(Trellis& plugin, const DeviceCall& call, PageLegacy& legacy);
  ~TiffPage();
  TiffPage(const TiffPage&) = delete;
  TiffPage& operator=(const TiffPage&) = delete;

  // These leave what goes wrong in the call's error word.
  void open(DeviceCall& call);
  // False when it wants its lines to be brought.
  bool fetch_from(const PageSourceBlock& source, int64_t band_height);
  void take_lines(DeviceCall& call);
  // True while the file is not closed yet.
  bool finish(DeviceCall& call, bool abort);

  void fail(DeviceCall& call, TiffError error);

  // What went wrong with the file, once that is known.
  OutputResult output_result() const { return reported_; }

 private:
  bool bilevel() const { return depth_ == 1 && channels_ == 1; }
  bool read_colours(DeviceCall& call);
  bool lay_out(DeviceCall& call);
  bool create_file(DeviceCall& call);
  std::set<uint32_t> numbers_of_others() const;
  void fail_as_too_large(DeviceCall& call);
  void add_tags();
  void write_line(const uint32_t* line, size_t plane_words);  // from one plane to the next
  void see_fetcher(DeviceCall& call);
  void give_back_lines(DeviceCall& call, bool more_follow);
  void write_blank_line();
  void end_image(DeviceCall& call, bool abort);
  void report_output(DeviceCall& call, const char* format);
  void delete_file();
  void settle(DeviceCall& call);
  void run_command(bool had_file);

  Trellis& plugin_;
  PageLegacy& legacy_;
  PageHeader page_;
  TiffConfig config_;

  int channels_ = 0, depth_ = 0;
  bool planar_ = false, one_strip_ = false;
  TiffLayout layout_ = {};
  size_t line_words_ = 0;  // of a plane
  int64_t lines_taken_ = 0;

  std::string data_folder_;
  PageNames names_;
  std::unique_ptr<OutputFile> file_;
  std::optional<TiffWriter> writer_;
  std::optional<PageFetcher> fetcher_;  // until it is over
  bool file_left_ = false;              // there is a file under the temporary name
  std::optional<UnfinishedPage> unfinished_;
  bool failed_ = false;
  bool ending_ = false;
  OutputResult reported_;
};

}  // namespace rip::plugin::tiffout
