// The life of one page.
#include "plugins/tiffout/tiff_page.h"

#include <algorithm>
#include <cstring>

#include "framework/unfinished_page.h"
#include "platform/clock.h"
#include "platform/output_folder.h"
#include "platform/process.h"
#include "plugins/support/host_records.h"
#include "plugins/tiffout/output_numbers.h"
#include "plugins/tiffout/post_command.h"

namespace rip::plugin::tiffout {
namespace {

constexpr int32_t kOldestHeader = 10;
constexpr size_t kMostPlaneMemory = 1 << 20;  // for strips of separate planes, which are collected
constexpr size_t kWorthThreads = 1 << 20;
// With fewer buffers the threads get copies of the lines: else too few of them would have work.
constexpr int64_t kEnoughBuffersToLend = 8;

// What "Filing System Error" names.
enum FilingProblem { kNoFolder = 10001, kNoName = 10002, kNotRenamed = 10003 };

// An empty result refuses the page. Only pages that aren't bilevel get it, for a text that is none
// of the first three; a bilevel page with an unknown text is written without compression.
std::optional<TiffCompression> compression_of(std::string_view text, bool bilevel) {
  if (text == "None") return TiffCompression::none;
  if (text == "Packbits") return TiffCompression::packbits;
  if (text == "LZW") return TiffCompression::lzw;
  if (!bilevel) return {};
  if (text == "CCITT Huffman") return TiffCompression::huffman;
  if (text == "CCITT Group 3") return TiffCompression::group3;
  if (text == "CCITT Group 4") return TiffCompression::group4;
  return TiffCompression::none;
}

void set_resolution(TiffDirectory& tags, TiffTag tag, int32_t whole, float fraction) {
  if (fraction == 0) {
    tags.set_rational(tag, uint32_t(whole), 1);
  } else {
    tags.set_rational(tag, uint32_t((double(whole) + double(fraction)) * 65536), 65536);
  }
}

bool make_folder(fwError* error, const std::string& folder) {
  constexpr uint32_t kParentsToo = 0x10000, kMayExist = 0x20000;
  return host::FwDirCreatePath(error, folder.c_str(), kParentsToo | kMayExist);
}

// The weekday indexes its table directly, with Sunday at 0, while the month counts from 1 and has
// to be lowered by one.
std::string date_text() {
  static constexpr char kDays[7][4] = {"Sun", "Mon", "Tue", "Wed", "Thu", "Fri", "Sat"};
  static constexpr char kMonths[12][4] = {"Jan", "Feb", "Mar", "Apr", "May", "Jun",
                                          "Jul", "Aug", "Sep", "Oct", "Nov", "Dec"};
  const platform::LocalTime time = platform::local_time(platform::seconds_since_1970());
  char text[80];
  std::snprintf(text, sizeof(text), "%s %s %02d %02d:%02d:%02d %04d", kDays[time.weekday],
                kMonths[time.month - 1], time.day, time.hour, time.minute, time.second, time.year);
  return text;
}

// Where the place is in trouble the next page would fail as well, or pass this one: an old plate
// could then come behind its correction.
TiffError error_of(platform::Error error) {
  switch (error) {
    case platform::Error::no_space:
      return kDiskFull;
    case platform::Error::not_found:
    case platform::Error::access:
    case platform::Error::io:
      return kFilingError;
    default:
      return kOutputFailed;
  }
}

// Any answer but not_found counts as existing, so a name that can't be looked at, for want of
// access for instance, is passed over and not taken.
bool exists(const std::string& path) {
  platform::FileInfo info;
  return platform::stat_path(path, info, false) != platform::Error::not_found;
}

// An error counts as a mismatch here, unlike in exists(): when in doubt, settle() must neither
// rename nor delete the file.
bool has_size(const std::string& path, int64_t size) {
  platform::FileInfo info;
  return platform::stat_path(path, info, false) == platform::Error::none && info.size == size;
}

// Without a configuration every field is zero. Otherwise device_config has to point to at least
// sizeof(TiffConfig) bytes, which are copied so that the page doesn't depend on the caller's
// memory.
TiffConfig config_of(const PageHeader& page) {
  TiffConfig config = {};
  if (page.device_config) std::memcpy(&config, page.device_config, sizeof(config));
  return config;
}

}  // namespace

// The note has one fixed name in the data folder and is truncated here, so it can tell of one page
// at a time. If it can't be written the page goes on without it.
UnfinishedPage::UnfinishedPage(const std::string& data_folder, const std::string& path)
    : note_(data_folder + kUnfinishedPageNote), size_(std::ssize(path)) {
  platform::File file;
  constexpr unsigned kFlags = platform::kWrite | platform::kCreate | platform::kTruncate;
  if (open_file(note_, kFlags, file) != platform::Error::none) return;
  static_cast<void>(write_at(file, 0, path.data(), path.size()));
}

// Opening without kTruncate keeps the path that the constructor wrote, and the text goes directly
// behind it. size_ stays the length of the path, so a second call would write over the text of the
// first.
void UnfinishedPage::add(const std::string& text) {
  platform::File file;
  if (open_file(note_, platform::kWrite, file) == platform::Error::none)
    static_cast<void>(write_at(file, size_, text.data(), text.size()));
}

// An empty note_ means that leave() has handed the note over, and then it must outlive this
// object.
UnfinishedPage::~UnfinishedPage() {
  if (!note_.empty()) static_cast<void>(platform::delete_file(note_));
}

// The members are initialised in the order of their declaration, on which this relies: config_ is
// made from page_, and names_ from config_, page_ and data_folder_. The page header is copied, so
// later calls needn't bring the same one.
TiffPage::TiffPage(Trellis& plugin, const DeviceCall& call, PageLegacy& legacy)
    : plugin_(plugin),
      legacy_(legacy),
      page_(*call.page),
      config_(config_of(page_)),
      data_folder_(call.data_folder),
      names_(config_, page_, data_folder_, legacy.counter) {}

// The fetcher was given the writer and the file, so it has to go first. The file object goes
// before the file on the disk is deleted, which happens only if settle() hasn't already dealt with
// it.
TiffPage::~TiffPage() {
  fetcher_.reset();
  file_.reset();
  delete_file();
}

// Nothing sets failed_ back: from here on no more lines are written, and settle() deletes the file
// instead of renaming it.
void TiffPage::fail(DeviceCall& call, TiffError error) {
  call.error = error;
  failed_ = true;
}

void TiffPage::fail_as_too_large(DeviceCall& call) {
  plugin_.report(
      "TIFF: The page is too large for a TIFF file, which can't have more than 4 GB: %s\n",
      layout_.compression == TiffCompression::none ? "choose a compression"
                                                   : "print it in parts, or at a lower resolution");
  call.in_vain = 1;
  fail(call, kWriteError);
}

// The order matters: the colours decide the layout, the layout is needed for the size and the
// writer, and the writer needs the file. After a failure there is no writer_, which the later
// calls take as the sign to write nothing.
void TiffPage::open(DeviceCall& call) {
  if (page_.page_header_version < kOldestHeader) {
    plugin_.report("TIFF: Obsolete Page Header?\n");
    return fail(call, kApiMissing);
  }
  if (!read_colours(call) || !lay_out(call)) {
    call.in_vain = 1;  // the page will be the same next time
    return;
  }
  // The size is known beforehand only without compression, and is refused then before any file is
  // made. Compressed pages are watched while they grow, through fits() in take_lines() and
  // finish() in end_image().
  const size_t bytes = layout_.row_bytes() * size_t(layout_.planes) * size_t(page_.image_height);
  if (layout_.compression == TiffCompression::none && bytes > kLargestFile) {
    return fail_as_too_large(call);
  }
  if (!create_file(call)) return;
  // A height of 0 means that the length isn't known yet, so such a page isn't small and may have
  // the threads. With less than 1 MB of pixels they aren't used.
  const bool small = bytes > 0 && bytes < kWorthThreads;
  writer_.emplace(layout_, *file_, legacy_.workshop && !small ? &*legacy_.workshop : nullptr);
  add_tags();
  plugin_.report("TIFF: Output File: %s\n", names_.path().c_str());
}

// Finds out what kind of image the page is. False when TIFF has no such kind.
bool TiffPage::read_colours(DeviceCall& call) {
  // The comma operator lets the lambda record the error and answer false in one expression.
  const auto refuse = [&](TiffError error) { return fail(call, error), false; };
  // Older programs tell only a number that stands for all of it.
  const int32_t mode = page_.num_channels > 0 ? 0 : page_.color_type;
  if (mode == 0) {
    channels_ = page_.num_channels;
    depth_ = page_.raster_depth;
    planar_ = page_.interleaving_style == 3 && channels_ > 1;
  } else {
    if (mode < 0 || mode > 6) return refuse(kWrongColour);
    // Modes 1 and 2 have one channel, 3 and 5 have three, 4 and 6 have four; 5 and 6 are in
    // separate planes. Mode 4, for example, is four channels whose values lie side by side.
    channels_ = mode <= 2 ? 1 : mode % 2 ? 3 : 4;
    depth_ = page_.color_bits[0];
    planar_ = mode >= 5;
    for (int i = 0; channels_ > 1 && i < channels_; i++) {
      // The channels go into the file as they come, without being sorted, so only the order 1, 2,
      // 3 and so on is accepted.
      if (page_.color_values[i] != i + 1) return refuse(kCannotConvert);
    }
  }
  one_strip_ = mode == 0 ? channels_ == 1 && field_text(config_.format) != "Multiple strips"
                         : field_text(config_.format) == "PlanarConf=1/single strip";
  if (channels_ != 1 && channels_ != 3 && channels_ != 4) return refuse(kWrongColour);
  // One bit is accepted for a single channel only: bilevel() asks for both. This has to come after
  // channels_ and depth_ are set.
  return depth_ == 8 || bilevel() || refuse(kCannotConvert);
}

// Decides how the image will lie in the file. False when the configuration does not suit the page.
bool TiffPage::lay_out(DeviceCall& call) {
  const auto refuse = [&](TiffError error) { return fail(call, error), false; };
  if (bilevel() && field_text(config_.anti_alias) != "None") {
    plugin_.report("TIFF: Cannot anti-alias monochrome jobs\n");
    return refuse(kCannotConvert);
  }
  const auto compression = compression_of(field_text(config_.compression), bilevel());
  if (!compression) {
    plugin_.report("TIFF: CCITT compression is for pages of one bit a pixel\n");
    return refuse(kWrongCompression);
  }

  layout_.width = page_.image_width;
  layout_.planes = planar_ ? channels_ : 1;
  // With planes each holds one sample of a pixel: three channels of 8 bits make 8 bits in each of
  // 3 planes, or 24 bits in a single one.
  layout_.bits_per_pixel = depth_ * channels_ / layout_.planes;
  layout_.compression = *compression;
  layout_.big_endian = field_text(config_.byte_order) != "IBM PC";
  layout_.reverse_bits = config_.reverse_bits != 0;
  // A bilevel page is not inverted when negated: add_tags() says it in the photometric tag
  // instead. Other pages have no such tag here, so their bytes are turned round.
  layout_.form = bilevel()            ? RowForm::words
                 : page_.image_negate ? RowForm::inverted
                                      : RowForm::as_in_file;
  // Lent lines are read by the threads in the program's buffers after take_lines() has returned,
  // which is why lines_done lags behind. A page of unknown height isn't lent: write_blank_line()
  // passes memory that is gone when it returns.
  layout_.rows_are_lent = page_.image_height > 0 && call.buffer_count >= kEnoughBuffersToLend;
  if (config_.pad_to_32_bits) {
    if (bilevel()) {
      layout_.width = page_.data_width;
    } else {
      plugin_.report("TIFF: 32 bit padding ignored - not monochrome mode\n");
    }
  }
  // data_width is in bits, and a line of a plane takes whole words: 2560 bits are 80 words, or 320
  // bytes. A negative width becomes 0 and is refused below.
  line_words_ = size_t(std::max(page_.data_width, 0)) / 32;
  // The last condition keeps the writer from reading past the end of a line. With 320 bytes a
  // line, 100 pixels of 24 bits need 300 and pass; 110 need 330 and are refused. It also keeps
  // line_words_ above 0 for the division below.
  if (layout_.width < 1 || page_.image_height < 0 || call.band_height < 1 ||
      layout_.row_bytes() > line_words_ * 4) {
    return refuse(kCannotConvert);
  }
  if (planar_) {
    // The strips of all planes are collected together, so their lines share the memory: at 10000
    // bytes a line and 4 planes, 1048576 / 40000 gives 26 rows. Very wide lines would give 0,
    // hence at least one row, and no strip is taller than a band.
    const size_t rows = kMostPlaneMemory / (line_words_ * 4 * size_t(channels_));
    layout_.rows_per_strip = int(std::clamp<int64_t>(int64_t(rows), 1, call.band_height));
  } else if (!one_strip_) {
    layout_.rows_per_strip = int(call.band_height);
  }
  return true;
}

// Takes the first name that is free, and makes the file under the temporary one. The files of a job
// have one number, which no other's have: else C of one would lie beside M, Y and K of another.
bool TiffPage::create_file(DeviceCall& call) {
  const auto refuse = [&](FilingProblem problem) {
    plugin_.report("Filing System Error (%d)\n", problem);
    return fail(call, kFilingError), false;
  };
  const HostError error;
  if (!error) {
    plugin_.report("TIFF: FrameWork API usage failure. DO/2\n");
    return fail(call, kApiMissing), false;
  }
  if (names_.folder_too_long()) {
    plugin_.report("TIFF: Folder too long for filesystem: %s\n", names_.folder().c_str());
    return refuse(kNoName);
  }
  // One that was there a moment ago isn't made: it may just have gone away.
  platform::FileInfo info;
  // This is asked before the lost-folder check, which may take time. A folder that vanishes in
  // between leads to an error when the file is created, not to a new folder in the wrong place.
  const bool is_there =
      platform::stat_path(names_.folder(), info) == platform::Error::none && info.is_folder;
  std::string obstacle = platform::lost_output_folder(data_folder_, names_.base_folder());
  if (obstacle.empty() && !is_there && !make_folder(error, names_.folder())) {
    const HostText reason;
    host::FwErrorPrint(reason, error);
    obstacle = reason.text();
  }
  if (!obstacle.empty()) {
    plugin_.report("TIFF: Can't open directory: %s\n\t%s\n", names_.folder().c_str(),
                   obstacle.c_str());
    return refuse(kNoFolder);
  }
  platform::note_output_folder(data_folder_, names_.base_folder());

  const std::vector<uint32_t> own = numbers_of_job(data_folder_, page_.job_number, names_.set());
  // Starts at the first number of the job whose file is still absent. If the job has 3 and 4, and
  // the file of 3 exists, the search begins at 4; if both exist it begins at 4 too, and
  // next_free() has to go on from there.
  for (const uint32_t number : own) {
    names_.begin_at(number);
    if (!exists(names_.path())) break;
  }
  std::set<uint32_t> others;
  // It holds others by reference, so what a lost attempt finds out below counts in the next
  // search.
  const auto is_taken = [&](const std::string& path) {
    return others.contains(names_.number()) || exists(path);
  };
  platform::Error noted = platform::Error::none;
  while (noted == platform::Error::none && names_.next_free(is_taken)) {
    file_ = legacy_.file ? std::move(legacy_.file) : std::make_unique<OutputFile>();
    // The note is written before the file is created, so that there is no moment at which an
    // unfinished file lies in the folder without one.
    unfinished_.emplace(data_folder_, names_.temporary_path());
    const OutputResult result = file_->create(names_.temporary_path());
    file_left_ = !result.failed();
    if (file_left_) {
      // A number that the job has already needs no second claim, and neither does a name without a
      // set.
      if (names_.set().empty() || std::ranges::count(own, names_.number()) > 0) return true;
      // Another RIP may have begun a plate just now: only behind the own file none is missed.
      if (names_.is_plate()) others = numbers_of_others();
      if (!others.contains(names_.number())) {
        noted = note_number_of_job(data_folder_, page_.job_number, names_.set(), names_.number());
        if (noted == platform::Error::none) return true;
      }
    }
    file_.reset();
    // Relies on file_left_: a file that couldn't be created, perhaps because another has that
    // name, isn't deleted.
    delete_file();
    unfinished_.reset();
    // Two cases go on: the number was lost to another job, or the name was taken since next_free()
    // looked. If the number couldn't be noted, the loop condition ends it and the report follows
    // below.
    if (!result.failed() || result.detail == platform::Error::exists) continue;
    reported_ = result;
    plugin_.report("%s : %d, %d\n\tUnable to create file - \"%s\"\n\tas %s\n",
                   result.words.long_text, result.status, int(result.detail), names_.path().c_str(),
                   reason_of(result.detail));
    return fail(call, error_of(result.detail)), false;
  }
  if (noted != platform::Error::none) {
    plugin_.report("TIFF: Can't write Config/OutputNumbers: %s\n", reason_of(noted));
    return fail(call, error_of(noted)), false;
  }
  plugin_.report("TIFF: File Exists: %s\n", names_.path().c_str());
  plugin_.report("\tNo number is free for a file of this name: empty the folder\n");
  return refuse(kNoName);
}

// Gathers numbers from two places: the files in the folder, without this page's own temporary one,
// and the notes of other jobs' pages.
std::set<uint32_t> TiffPage::numbers_of_others() const {
  std::set<uint32_t> numbers;
  static_cast<void>(platform::list_folder(names_.folder(), [&](std::string_view file) {
    const std::optional<uint32_t> number = names_.number_in_set(file);
    const auto is_own = [&] {
      return names_.folder() + std::string(file) == names_.temporary_path();
    };
    if (number && !is_own()) numbers.insert(*number);
  }));
  // A page that has failed keeps its number, though there is no file yet.
  const std::vector<uint32_t> noted =
      numbers_of_pages(data_folder_, page_.job_number, names_.folder(), names_.title_of_set());
  numbers.insert(noted.begin(), noted.end());
  return numbers;
}

void TiffPage::add_tags() {
  constexpr uint16_t kBlackIsZero = 1;
  TiffDirectory& tags = writer_->tags();
  // This comes first because it sets a resolution and the tags of the kind, which the lines below
  // replace where the page says otherwise.
  tags.set_kind(bilevel()        ? TiffKind::bilevel
                : channels_ == 1 ? TiffKind::gray
                : channels_ == 3 ? TiffKind::rgb
                                 : TiffKind::cmyk);
  if (bilevel() && page_.image_negate) tags.set_short(TiffTag::photometric, kBlackIsZero);
  set_resolution(tags, TiffTag::x_resolution, page_.x_resolution, page_.x_res_frac);
  set_resolution(tags, TiffTag::y_resolution, page_.y_resolution, page_.y_res_frac);
  const std::string_view job = field_text(page_.job_name);
  tags.set_ascii(TiffTag::image_description,
                 config_.description_type == 1   ? field_text(config_.description)
                 : config_.description_type == 2 ? job
                                                 : field_text(page_.color_name));
  tags.set_ascii(TiffTag::image_id, job);
  if (config_.proxy_tag) tags.set_short(TiffTag::opi_proxy, 1);
}

// On false nothing has begun, and the lines have to come through take_lines(). That is so for an
// unknown height too, as the fetcher must be told where the page ends. legacy_.fetching has to be
// filled before the call.
bool TiffPage::fetch_from(const PageSourceBlock& source, int64_t band_height) {
  if (!writer_ || page_.image_height < 1 || !writer_->takes_bands(size_t(band_height)) ||
      !legacy_.fetching->make_room(size_t(source.band_size))) {
    return false;
  }
  fetcher_.emplace(*legacy_.fetching, source,
                   PageFetcher::Shape{size_t(page_.image_height), size_t(band_height),
                                      line_words_ * sizeof(uint32_t)},
                   *writer_, *file_);
  return true;
}

// The image is at its end together with its last line.
void TiffPage::see_fetcher(DeviceCall& call) {
  call.lines_taken = call.lines_available;
  call.lines_done = int64_t(fetcher_->lines_done());
  if (!fetcher_->is_over()) return;
  ending_ = true;
  const PageFetcher::Outcome outcome = fetcher_->outcome();
  fetcher_.reset();
  if (outcome == PageFetcher::Outcome::too_large) fail_as_too_large(call);
  failed_ |= outcome != PageFetcher::Outcome::written;  // the program knows of damaged bands
  report_output(call, "\tPrinter communication failed (%s : %d, %d): %s\n");
  // Set after a failure as well, so that the program doesn't wait for lines nobody will read.
  call.lines_done = call.lines_available;
}

void TiffPage::take_lines(DeviceCall& call) {
  if (fetcher_) return see_fetcher(call);
  if (!writer_ || ending_ || call.buffer_count < 1) return;
  // An error of an earlier write shows up here and sets failed_, which keeps the loop from
  // starting.
  report_output(call, "\tPrinter communication failed (%s : %d, %d): %s\n");
  const int64_t taken_before = lines_taken_;
  while (!failed_ && lines_taken_ < call.lines_available && file_->has_room()) {
    const int64_t buffer = lines_taken_ / call.band_height % call.buffer_count;
    const int64_t line = lines_taken_ % call.band_height;
    const int64_t band_lines =
        std::min(call.band_height, call.lines_available - lines_taken_ + line);
    write_line(call.buffers[buffer] + size_t(line) * line_words_, size_t(band_lines) * line_words_);
    lines_taken_++;
    if (!writer_->fits()) fail_as_too_large(call);
  }
  give_back_lines(call, lines_taken_ > taken_before && lines_taken_ < page_.image_height);
}

// The program never has to wait for the threads: it always has a buffer to fill, and when it comes
// with nothing new it gets them all.
void TiffPage::give_back_lines(DeviceCall& call, bool more_follow) {
  if (failed_) {
    // Without the writer no row is in use, so lines_done below returns all the lines to the
    // program.
    writer_.reset();
  } else {
    // While more follows, all buffers but one may stay lent: with 8 buffers of 100 lines, up to
    // 700 rows. With 0 it keeps none.
    writer_->give_back_rows(more_follow ? size_t((call.buffer_count - 1) * call.band_height) : 0);
  }
  call.lines_taken = lines_taken_;
  call.lines_done = lines_taken_ - (writer_ ? int64_t(writer_->rows_in_use()) : 0);
}

// Lines beyond the stated height are dropped here, yet take_lines() counts them, so the program
// can get rid of them. With a height of 0 there is no limit.
void TiffPage::write_line(const uint32_t* line, size_t plane_words) {
  if (page_.image_height > 0 && writer_->rows() == uint32_t(page_.image_height)) return;
  writer_->write_row(reinterpret_cast<const uint8_t*>(line), plane_words * 4);
}

// A page without any line still has to be an image.
void TiffPage::write_blank_line() {
  const bool light = channels_ == 3 || (bilevel() && page_.image_negate);
  // The inversion of the writer is undone beforehand: a negated page of three channels gets zeros,
  // which become ones in the file. Its planes are one line apart, as the band has a single line.
  const bool set = light != (layout_.form == RowForm::inverted);
  const std::vector<uint32_t> paper(line_words_ * size_t(layout_.planes), set ? ~0u : 0);
  write_line(paper.data(), line_words_);
}

// Says once what went wrong with the file.
void TiffPage::report_output(DeviceCall& call, const char* format) {
  if (!file_ || reported_.failed()) return;
  const OutputResult result = file_->result();
  if (!result.failed()) return;
  reported_ = result;
  plugin_.report(format, result.words.long_text, result.status, int(result.detail),
                 reason_of(result.detail));
  fail(call, error_of(result.detail));
}

void TiffPage::end_image(DeviceCall& call, bool abort) {
  ending_ = true;
  if (abort || !writer_) failed_ = true;
  if (!failed_ && writer_->rows() == 0 && page_.image_height == 0) write_blank_line();
  // A page of known height that brought no line has failed; one that brought some is finished with
  // those. The writer goes before the file it writes to.
  if (failed_ || writer_->rows() == 0) {
    failed_ = true;
    writer_.reset();
    file_.reset();
    return;
  }
  if (!writer_->finish()) fail_as_too_large(call);
  // Closing may take longer than this call: finish() is called again until closed() is true.
  file_->close();
}

// Has to be called until it answers false. ending_ lets the image be ended once however often that
// is, except that an abort ends it at any time.
bool TiffPage::finish(DeviceCall& call, bool abort) {
  if (fetcher_ && !abort) see_fetcher(call);
  if (fetcher_ && !abort) return true;
  fetcher_.reset();
  if (!ending_ || abort) end_image(call, abort);
  if (file_ && !file_->closed()) return true;
  report_output(call, "\tOutput failed (%s : %d, %d): %s\n");
  // The closed file is handed on before settle(), which takes the expected size from legacy_.file.
  if (file_ && !failed_) legacy_.file = std::move(file_);
  file_.reset();
  // Remembered here because settle() clears file_left_, whether the file was renamed or deleted.
  const bool had_file = file_left_;
  settle(call);
  if (config_.run_command) run_command(had_file);
  return false;
}

void TiffPage::delete_file() {
  if (file_left_) host::FwFileDelete(HostError(), names_.temporary_path().c_str(), 0);
  file_left_ = false;
}

// The file gets its name, or goes.
void TiffPage::settle(DeviceCall& call) {
  const std::string job(field_text(page_.job_name));
  if (!file_left_) {
    plugin_.report("\tJob output for \"%s\", using path \"%s\" aborted on %s\n", job.c_str(),
                   names_.folder().c_str(), date_text().c_str());
    return;
  }
  const std::string path = names_.path();
  if (!failed_) {
    // Whoever cleans up the folder may have deleted the file, and another RIP have begun one of the
    // same name: that is neither to be renamed nor deleted.
    file_left_ = has_size(names_.temporary_path(), legacy_.file->size());
    // The note says that the page is whole before the rename, so a stop between the two doesn't
    // leave a complete file that looks unfinished.
    if (file_left_) unfinished_->add(whole_page_note(page_.job_number, page_.ct_copies, job));
    const bool renamed =
        file_left_ &&
        host::FwFileRename(HostError(), names_.temporary_path().c_str(), path.c_str(), 0);
    if (!renamed) {
      plugin_.report("Filing System Error (%d)\n", kNotRenamed);
      fail(call, kFilingError);
    } else {
      // The temporary name is gone, so delete_file() has nothing to do, even if the sync below
      // fails the page: the file keeps its final name.
      file_left_ = false;
      // A power cut might take the name away again.
      if (platform::sync_folder(names_.folder()) == platform::Error::io) fail(call, kFilingError);
    }
  }
  // A failed page takes its note away; a finished one leaves it to the program.
  failed_ ? unfinished_.reset() : unfinished_->leave();
  delete_file();
  plugin_.report("\tJob output for \"%s\", filename \"%s\", %s on %s\n", job.c_str(), path.c_str(),
                 failed_ ? "aborted" : "finished", date_text().c_str());
}

// Without a file the command gets no name: the last one that was tried is another page's.
void TiffPage::run_command(bool had_file) {
  const std::vector<std::string> command =
      expand_command(field_text(config_.command), {.page = &page_,
                                                   .file_name = had_file ? names_.name() : "",
                                                   .stem = had_file ? names_.stem() : "",
                                                   .folder = names_.base_folder(),
                                                   .suffix = field_text(config_.suffix),
                                                   .time = platform::seconds_since_1970()});
  const std::string& folder = names_.base_folder();
  const HostError error_of_folder;
  const bool lost = !platform::lost_output_folder(data_folder_, folder).empty();
  if (!lost) make_folder(error_of_folder, folder);  // no page may have got that far yet
  platform::FileInfo info;
  if (lost || platform::stat_path(folder, info) != platform::Error::none || !info.is_folder) {
    return plugin_.report("Cannot chdir to %s\n", folder.c_str());
  }
  std::string line;
  // Joined for the report only. The program is started with the separate arguments, so blanks
  // within one don't split it.
  for (const std::string& argument : command) line += (line.empty() ? "" : " ") + argument;
  plugin_.report("Running post-job command \"%s\" in directory %s\n", line.c_str(), folder.c_str());
  const platform::Error error = platform::start_program(command, folder);
  if (error != platform::Error::none) plugin_.report("Command failed - %d\n", int(error));
}

}  // namespace rip::plugin::tiffout
