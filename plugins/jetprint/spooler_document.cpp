// The file begins with the document's title, in a line of its own.
#include "plugins/jetprint/spooler_document.h"

#include <algorithm>

#include "platform/files.h"

namespace rip::plugin::jetprint {
namespace {

using platform::Error;
using Mode = platform::Outlet::Mode;

// When the program is killed, `lp` hands over what it has got by then.
constexpr std::string_view kBeingSent = ".sent";

}  // namespace

Error SpoolerDocument::open(const std::string& folder, const std::string& printer,
                            std::string title) {
  if (is_open()) return Error::busy;
  std::ranges::replace(title, '\n', ' ');
  printer_ = printer;
  title_ = std::move(title);
  std::string name = printer;
  std::ranges::replace(name, '/', '_');  // a job may name the printer
  path_ = folder + name;
  is_sending_ = has_pages_ = false;
  static_cast<void>(platform::make_folder(folder));
  static_cast<void>(platform::delete_file(path_));
  is_kept_ =
      kept_.open(path_, Mode::append) == Error::none && kept_.write(title_ + '\n') == Error::none;
  return Error::none;
}

Error SpoolerDocument::open_left(const std::string& folder, const std::string& printer) {
  platform::File file;
  char start[1024];
  size_t got = 0;
  const std::string path = folder + printer;
  Error error = platform::open_file(path, platform::kRead, file);
  if (error == Error::none) error = read_at(file, 0, start, sizeof start, got);
  if (error == Error::none) error = kept_.open(path, Mode::append);
  if (error != Error::none) return error;
  printer_ = printer;
  title_ = std::string(start, std::find(start, start + got, '\n'));
  path_ = path;
  is_sending_ = false;
  is_kept_ = has_pages_ = true;
  return Error::none;
}

Error SpoolerDocument::begin_sending() {
  is_sending_ = true;
  Error error = lp_.open_program({"lp", "-d", printer_, "-o", "raw", "-t", title_});
  if (!is_kept_ || error != Error::none) return error;
  const std::string sent = path_ + std::string(kBeingSent);
  platform::File file;
  error = platform::replace_file(path_, sent);
  if (error == Error::none) error = platform::open_file(sent, platform::kRead, file);
  std::vector<char> piece(1 << 16);
  int64_t position = std::ssize(title_) + 1;
  for (size_t got = 1; got > 0 && error == Error::none; position += int64_t(got)) {
    error = read_at(file, position, piece.data(), piece.size(), got);
    if (error == Error::none) error = lp_.write({piece.data(), got});
  }
  return error;
}

Error SpoolerDocument::write(std::string_view bytes) {
  if (is_kept_ && kept_.write(bytes) != Error::none) {
    if (!is_sending_) return after(Error::no_space);
    kept_.abandon();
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
  static_cast<void>(platform::replace_file(path_ + std::string(kBeingSent), path_));
  if (!is_kept_ || !has_pages_) forget();
  return error;
}

void SpoolerDocument::forget() {
  kept_.abandon();
  static_cast<void>(platform::delete_file(path_));
  static_cast<void>(platform::delete_file(path_ + std::string(kBeingSent)));
  printer_.clear();
}

std::vector<std::string> printers_owed(const std::string& folder) {
  std::vector<std::string> printers;
  static_cast<void>(platform::list_folder(folder, [&](std::string_view name) {
    if (name.ends_with(kBeingSent)) {
      static_cast<void>(platform::delete_file(folder + std::string(name)));
    } else {
      printers.emplace_back(name);
    }
  }));
  return printers;
}

}  // namespace rip::plugin::jetprint
