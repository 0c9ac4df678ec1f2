// The file begins with two lines, for the printer and the title.
#include "plugins/jetprint/spooler_document.h"

#include <algorithm>
#include <optional>

#include "platform/files.h"
#include "plugins/jetprint/job_stream.h"

namespace rip::plugin::jetprint {
namespace {

using platform::Error;
using Mode = platform::Outlet::Mode;

constexpr size_t kPiece = 1 << 16;

std::string one_line(std::string text) {
  std::ranges::replace(text, '\n', ' ');
  return text;
}

int64_t header_size(const KeptDocument& document) {
  return std::ssize(document.printer) + std::ssize(document.title) + 2;
}

std::optional<KeptDocument> read_header(const std::string& path) {
  platform::File file;
  std::string text(2 * kPiece, '\0');
  size_t got = 0;
  if (platform::open_file(path, platform::kRead, file) != Error::none ||
      platform::read_at(file, 0, text.data(), text.size(), got) != Error::none) {
    return {};
  }
  text.resize(got);
  const size_t first = text.find('\n'), second = text.find('\n', first + 1);
  if (first == 0 || first == text.npos || second == text.npos) return {};
  return KeptDocument{path, text.substr(0, first), text.substr(first + 1, second - first - 1)};
}

// Behind the last page that is whole.
int64_t end_of_pages(const platform::File& file, int64_t start) {
  std::string end;
  end_pcl_page(end);
  int64_t size = 0;
  if (platform::file_size(file, size) != Error::none) return start;
  for (int64_t position = size; position > start;) {
    position = std::max(position - int64_t{kPiece}, start);
    std::string piece(kPiece + end.size(), '\0');
    size_t got = 0;
    if (platform::read_at(file, position, piece.data(), piece.size(), got) != Error::none) break;
    const size_t found = std::string_view(piece).substr(0, got).rfind(end);
    if (found != piece.npos) return position + int64_t(found + end.size());
  }
  return start;
}

}  // namespace

std::vector<KeptDocument> documents_left_in(const std::string& folder) {
  std::vector<KeptDocument> documents;
  static_cast<void>(platform::list_folder(folder, [&](std::string_view name) {
    const std::string path = folder + std::string(name);
    std::optional<KeptDocument> document = read_header(path);
    document ? documents.push_back(*std::move(document))
             : static_cast<void>(platform::delete_file(path));
  }));
  return documents;
}

Error SpoolerDocument::open(const std::string& folder, const std::string& printer,
                            std::string title) {
  if (is_open()) return Error::busy;
  std::string name = printer;
  for (size_t at; (at = name.find('/')) != name.npos;) name.replace(at, 1, "%2F");
  document_ = {folder + name, one_line(printer), one_line(std::move(title))};
  static_cast<void>(platform::make_folder(folder));
  static_cast<void>(platform::delete_file(document_.path));
  has_pages_ = false;
  begin_keeping();
  if (is_kept_) {
    is_kept_ = kept_.write(document_.printer + '\n' + document_.title + '\n') == Error::none;
  }
  return Error::none;
}

void SpoolerDocument::open_left(const KeptDocument& left) {
  document_ = left;
  platform::File file;
  if (platform::open_file(left.path, platform::kRead | platform::kWrite, file) == Error::none) {
    const int64_t start = header_size(left), end = end_of_pages(file, start);
    has_pages_ = end > start && platform::set_file_size(file, end) == Error::none;
  }
  begin_keeping();
  if (!is_kept_ || !has_pages_) forget();
}

void SpoolerDocument::begin_keeping() {
  is_sending_ = false;
  is_kept_ = kept_.open(document_.path, Mode::append) == Error::none;
}

bool SpoolerDocument::crowds_disk() const {
  platform::FileInfo file;
  platform::DiskSpace disk;
  if (!is_open() || !is_kept_) return is_open();
  return platform::stat_path(document_.path, file) == Error::none &&
         platform::disk_space(document_.path, disk) == Error::none &&
         uint64_t(file.size) > disk.free;
}

Error SpoolerDocument::begin_sending() {
  is_sending_ = true;
  Error error =
      lp_.open_program({"lp", "-d", document_.printer, "-o", "raw", "-t", document_.title});
  if (!is_kept_ || error != Error::none) return error;
  platform::File file;
  error = platform::open_file(document_.path, platform::kRead, file);
  std::vector<char> piece(kPiece);
  int64_t position = header_size(document_);
  for (size_t got = 1; got > 0 && error == Error::none; position += int64_t(got)) {
    error = platform::read_at(file, position, piece.data(), piece.size(), got);
    if (error == Error::none) error = lp_.write({piece.data(), got});
  }
  return error;
}

Error SpoolerDocument::write(std::string_view bytes) {
  if (is_kept_ && kept_.write(bytes) != Error::none) {
    if (has_pages_) return after(Error::no_space);
    kept_.abandon();
    static_cast<void>(platform::delete_file(document_.path));
    is_kept_ = false;
  }
  const bool is_in_file = is_kept_ && !is_sending_;
  Error error = is_sending_ ? Error::none : begin_sending();
  if (error == Error::none && !is_in_file) error = lp_.write(bytes);
  return after(error);
}

void SpoolerDocument::end_page() {
  kept_.end_part();
  has_pages_ = true;
  platform::File file;
  if (platform::open_file(document_.path, platform::kRead, file) == Error::none) {
    platform::begin_sync(file, 0, 0);
  }
}

Error SpoolerDocument::close() {
  Error error = is_sending_ ? Error::none : begin_sending();
  if (error == Error::none) error = lp_.close();
  if (error == Error::none) forget();
  return after(error);
}

Error SpoolerDocument::after(Error error) {
  if (error == Error::none) return error;
  lp_.abandon();
  is_sending_ = false;
  static_cast<void>(kept_.drop_part());
  if (!is_kept_ || !has_pages_) forget();
  return error;
}

void SpoolerDocument::forget() {
  kept_.abandon();
  static_cast<void>(platform::delete_file(document_.path));
  document_ = {};
}

}  // namespace rip::plugin::jetprint
