// The file begins with two lines, for the printer and the title.
#include "plugins/jetprint/spooler_document.h"

#include <algorithm>
#include <optional>
#include <utility>

#include "platform/clock.h"
#include "plugins/jetprint/job_stream.h"

namespace rip::plugin::jetprint {
namespace {

using platform::Error;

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
  if (is_open() && has_pages_) return Error::busy;
  std::string name = printer;
  for (size_t at; (at = name.find('/')) != name.npos;) name.replace(at, 1, "%2F");
  document_ = {folder + name, one_line(printer), one_line(std::move(title))};
  is_sending_ = has_pages_ = false;
  static_cast<void>(platform::make_folder(folder));
  constexpr unsigned kAnew =
      platform::kRead | platform::kWrite | platform::kCreate | platform::kTruncate;
  const std::string header = document_.printer + '\n' + document_.title + '\n';
  size_ = std::ssize(header);
  if (platform::open_file(document_.path, kAnew | platform::kPrivate, kept_) != Error::none ||
      platform::write_at(kept_, 0, header.data(), header.size()) != Error::none) {
    stop_keeping();
  }
  return Error::none;
}

void SpoolerDocument::open_left(const KeptDocument& left) {
  document_ = left;
  is_sending_ = has_pages_ = false;
  if (platform::open_file(left.path, platform::kRead | platform::kWrite, kept_) == Error::none) {
    const int64_t start = header_size(left);
    size_ = end_of_pages(kept_, start);
    has_pages_ = size_ > start;
  }
  if (!has_pages_) forget();
}

bool SpoolerDocument::crowds_disk() const {
  platform::DiskSpace disk;
  if (!is_open() || !kept_.is_open()) return is_open();
  return platform::disk_space(document_.path, disk) == Error::none && uint64_t(size_) > disk.free;
}

Error SpoolerDocument::begin_sending() {
  is_sending_ = true;
  sending_since_ = platform::monotonic_microseconds();
  Error error =
      lp_.open_program({"lp", "-d", document_.printer, "-o", "raw", "-t", document_.title});
  std::vector<char> piece(kPiece);
  int64_t position = header_size(document_);
  while (kept_.is_open() && position < size_ && error == Error::none) {
    const auto wanted = size_t(std::min(int64_t{kPiece}, size_ - position));
    size_t got = 0;
    error = platform::read_at(kept_, position, piece.data(), wanted, got);
    if (error == Error::none && got == 0) error = Error::io;
    if (error == Error::none) error = lp_.write({piece.data(), got});
    position += int64_t(got);
  }
  return error;
}

Error SpoolerDocument::write(std::string_view bytes) {
  const int64_t sending = platform::monotonic_microseconds() - sending_since_;
  if (is_sending_ && kept_.is_open() && sending / 1000 > longest_sending_) {
    lp_.abandon();
    is_sending_ = false;
  }
  const bool is_kept = kept_.is_open() &&
                       platform::write_at(kept_, size_, bytes.data(), bytes.size()) == Error::none;
  if (is_kept) size_ += std::ssize(bytes);
  if (!is_sending_) {
    const Error error = begin_sending();
    if (is_kept || error != Error::none) return after(error);  // it was among them
  }
  if (!is_kept) stop_keeping();  // what `lp` has by now is all that there was
  return after(lp_.write(bytes));
}

Error SpoolerDocument::drain() {
  if (kept_.is_open()) platform::begin_sync(kept_, 0, 0);  // the disk is at work meanwhile
  return after(lp_.drain());
}

void SpoolerDocument::end_page() {
  page_ = -1;
  has_pages_ = true;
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
  if (page_ >= 0) size_ = std::exchange(page_, -1);
  if (kept_.is_open()) static_cast<void>(platform::set_file_size(kept_, size_));
  if (!kept_.is_open() || !has_pages_) forget();
  return error;
}

void SpoolerDocument::stop_keeping() {
  static_cast<void>(kept_.close());
  static_cast<void>(platform::delete_file(document_.path));
}

void SpoolerDocument::forget() {
  stop_keeping();
  document_ = {};
  page_ = -1;
}

}  // namespace rip::plugin::jetprint
