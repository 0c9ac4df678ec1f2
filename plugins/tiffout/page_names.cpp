// Where a page goes and what its file is called.
#include "plugins/tiffout/page_names.h"

#include <algorithm>
#include <charconv>
#include <ranges>
#include <vector>

#include "plugins/support/text.h"

namespace rip::plugin::tiffout {
namespace {

constexpr int kPathLimit = 260;
constexpr int kNameLimit = 254;  // stem and extension; file systems take 255 bytes with the dot

// What would lead to another folder, or could not be seen, becomes a line.
std::string for_file_name(std::string_view text) {
  std::string name(text);
  for (char& c : name) {
    if (c == '/' || c == '\\' || uint8_t(c) < ' ' || c == 0x7F) c = '_';
  }
  return name;
}

// What the RIP has put behind the title: " (C)", " (Gold)", or nothing for a page that is whole.
std::string plate_mark(const PageHeader& page) {
  std::vector<std::string> words = {std::string(field_text(page.color_name))};
  if (page.colorants && !page.colorants->next) words.emplace_back(page.colorants->name);
  for (size_t i = words.size(); i-- > 0;) {
    words.push_back(words[i] == "Black" ? "K" : words[i].substr(0, 1));
  }
  for (const std::string& word : words) {
    if (field_text(page.job_name).ends_with(" (" + word + ")")) return " (" + word + ")";
  }
  return {};
}

uint32_t power_of_ten(int exponent) {
  uint32_t power = 1;
  while (exponent-- > 0) power *= 10;
  return power;
}

}  // namespace

std::string clean_job_name(std::string_view job, bool delete_prefix, bool keep) {
  std::string name;
  int others_to_drop = delete_prefix ? 2 : 0;  // what separates the page's number from the title
  while (!job.empty()) {
    const std::string_view character = job.substr(0, character_size(job));
    job.remove_prefix(character.size());
    if (others_to_drop > 0) {
      if (!is_digit(character[0])) others_to_drop--;
    } else if (keep || is_letter(character[0]) || is_digit(character[0])) {
      name += character;
    }
  }
  return name;
}

PageNames::PageNames(const TiffConfig& config, const PageHeader& page,
                     const std::string& default_folder, uint32_t& counter)
    : base_folder_(field_text(config.folder)), counter_(counter) {
  if (!base_folder_.starts_with('/')) base_folder_.insert(0, default_folder);
  if (!base_folder_.ends_with('/')) base_folder_ += '/';
  folder_ = base_folder_;
  if (config.resolution_in_path) folder_ += std::to_string(page.x_resolution) + '/';

  const std::string job =
      clean_job_name(field_text(page.job_name), config.delete_jobname_prefix, config.keep_jobname);
  if (config.reset_counter || !job.empty()) counter_ = 0;
  base_ = for_file_name(config.jobname_as_stem ? std::string_view(job) : field_text(config.stem));
  // Programs would take the first for an option, and folders hide the second.
  if (base_.starts_with('-') || base_.starts_with('.')) base_[0] = '_';
  if (config.jobname_as_stem && !config.use_8dot3) {
    const std::string mark = clean_job_name(plate_mark(page), false, config.keep_jobname);
    mark_size_ = std::min(mark.size(), base_.size());
  }

  int extension_limit = config.use_8dot3 ? 3 : 256;
  extension_ = for_file_name(field_text(config.suffix));
  if (extension_.empty()) extension_limit = std::min(extension_limit, 4);
  extension_ = whole_characters(extension_, size_t(extension_limit));

  const int digits = std::min(extension_limit, 6);
  counter_limit_ = power_of_ten(digits - 1);
  if (counter_ > counter_limit_) counter_ = 0;

  const int extension_room = extension_.empty() ? digits : std::max<int>(3, extension_.size());
  name_limit_ = config.use_8dot3 ? 11 : kNameLimit;
  stem_limit_ = std::min(config.use_8dot3 ? 8 : kNameLimit,
                         kPathLimit - extension_room - int(base_folder_.size()));
  if (config.delete_jobname_prefix) page_ = std::to_string(page.page_number);
  if (config.jobname_as_stem && !config.use_8dot3 && (page_.empty() || is_plate()) &&
      !extension_.empty()) {
    // A long title is cut, and by another length for each plate.
    constexpr int kRoomForMarkAndNumber = 50;
    const std::string_view title =
        without_page_number(std::string_view(base_).substr(0, base_.size() - mark_size_));
    set_ = whole_characters(title, size_t(std::max(stem_limit_ - kRoomForMarkAndNumber, 0)));
    set_is_exact_ = config.keep_jobname && set_.size() == title.size();
  }
}

// Only the mark tells the plates of a page apart, so it is the title that is cut.
std::string PageNames::base_within(int room) const {
  const size_t size = size_t(std::max(room, 0));
  const size_t kept = mark_size_ < size ? mark_size_ : 0;
  const std::string title = base_.substr(0, base_.size() - kept);
  return std::string(whole_characters(title, size - kept)) + base_.substr(title.size());
}

std::string_view PageNames::without_page_number(std::string_view name) const {
  if (!page_.empty()) return name;
  return name.substr(std::min(name.find_first_not_of("0123456789"), name.size()));
}

std::optional<uint32_t> PageNames::number_in_set(std::string_view file) const {
  std::string_view stem = without_page_number(file.substr(0, file.rfind('.')));
  if (set_.empty() || !stem.starts_with(set_)) return {};
  stem.remove_prefix(set_.size());
  const std::string_view mark = stem.substr(0, stem.find_last_not_of("0123456789") + 1);
  const bool is_plate = mark.starts_with(" (") && mark.ends_with(')');
  if (set_is_exact_ && !mark.empty() && !is_plate) return {};
  uint32_t number = 0;
  const char* end = stem.data() + stem.size();
  if (std::from_chars(mark.data() + mark.size(), end, number).ec != std::errc()) return {};
  return number;
}

void PageNames::form(uint32_t counter) {
  number_ = counter;
  std::string number = std::to_string(counter);
  if (number.size() < 2) number.insert(0, 1, '0');

  // Without an extension the counter is one.
  const std::string& extension = extension_.empty() ? number : extension_;
  const int room = std::min(name_limit_ - int(extension.size()), stem_limit_);
  const std::string numbered = base_within(room - int(number.size())) + number;
  stem_ = extension_.empty() ? base_within(room) : numbered;
  name_ = stem_ + '.' + extension;
  temporary_name_ = numbered + (extension == "TMP" ? ".TEM" : ".TMP");
}

bool PageNames::next() {
  if (tried_ > counter_limit_) return false;
  tried_++;
  form(counter_);
  counter_ = counter_ < counter_limit_ ? counter_ + 1 : 0;
  return true;
}

bool PageNames::next_free(const std::function<bool(const std::string& path)>& is_taken) {
  constexpr int kTriedInTurn = 20;
  for (int taken = 0; next(); ++taken) {
    if (!is_taken(path())) return true;
    if (taken != kTriedInTurn) continue;
    // Where thousands of pages share a stem they have their numbers in a row, which ends here.
    const auto rest = std::views::iota(counter_, counter_limit_ + 1);
    const auto end = std::ranges::partition_point(
        rest, [&](uint32_t number) { return form(number), is_taken(path()); });
    if (end != rest.end()) counter_ = *end;
  }
  return false;
}

}  // namespace rip::plugin::tiffout
