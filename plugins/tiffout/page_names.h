// Where a page goes and what its file is called.
#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <string_view>

#include "host/plugins/plugin.h"
#include "plugins/tiffout/tiff_config.h"

namespace rip::plugin::tiffout {

// The part of a job's name that is fit for a file name.
std::string clean_job_name(std::string_view job, bool delete_prefix, bool keep);

// The names that a page may take, one after another.
class PageNames {
 public:
  // `counter` lives as long as the device: a page whose job has no usable name goes on counting
  // where the last page stopped.
  PageNames(const TiffConfig& config, const PageHeader& page, const std::string& default_folder,
            uint32_t& counter);

  // The folder's name leaves no room for a file's.
  bool folder_too_long() const { return stem_limit_ < 1; }
  // Forms the next name; false when all have been tried.
  bool next();
  // The same without those that are taken.
  bool next_free(const std::function<bool(const std::string& path)>& is_taken);
  void begin_at(uint32_t number) { form(counter_ = number); }
  uint32_t number() const { return number_; }

  // What the files of a job have in common, and those of its other versions and of other jobs that
  // are called so. Where names don't tell the page, only its own plates are a set. Empty where
  // files are told apart by nothing but their numbers.
  std::string set() const { return set_.empty() ? "" : folder_ + page_ + set_; }
  const std::string& title_of_set() const { return set_; }
  bool is_plate() const { return mark_size_ > 0; }
  // The number of a file that belongs to such a set.
  std::optional<uint32_t> number_in_set(std::string_view file) const;

  // Both end in a separator; a page may go to a folder of its resolution below the first.
  const std::string& base_folder() const { return base_folder_; }
  const std::string& folder() const { return folder_; }
  const std::string& stem() const { return stem_; }
  const std::string& name() const { return name_; }
  std::string path() const { return folder_ + name_; }
  // The file has this one until it is complete.
  std::string temporary_path() const { return folder_ + temporary_name_; }

 private:
  std::string base_within(int room) const;
  std::string_view without_page_number(std::string_view name) const;
  void form(uint32_t number);

  std::string base_folder_, folder_;
  std::string base_, extension_;
  size_t mark_size_ = 0;  // of the end of `base_` that names the plate
  std::string page_;      // its number, where names don't have it
  std::string set_;
  bool set_is_exact_ = false;  // only a plate's mark may follow it
  int stem_limit_, name_limit_;
  uint32_t& counter_;
  uint32_t counter_limit_, tried_ = 0, number_ = 0;
  std::string stem_, name_, temporary_name_;
};

}  // namespace rip::plugin::tiffout
