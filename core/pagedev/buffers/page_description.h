// The description of a page together with the lists that it refers to.
#pragma once

#include <cstdint>
#include <span>
#include <string_view>

#include "framework/plugin_records.h"

namespace rip {

// A page and the output device that it was rendered for.
struct PageForDevice {
  PageHeader header;
  char device_name[32];
  char device_type[32];
  char plugin[32];
  char device_address[256];
  int32_t high_byte_first;
};

// It owns the lists: a copy has lists of its own.
struct PageDescription : PageForDevice {
  PageDescription() : PageForDevice{} {}
  PageDescription(const PageDescription& other);
  PageDescription& operator=(PageDescription other) noexcept;
  ~PageDescription();

  // Each adds an empty element at the end of its list.
  PageColorant& add_colorant();
  void add_paper_type(std::string_view name);
  // The values of the output device's configuration; none takes them away.
  void set_device_parameters(std::span<const uint32_t> values);
};

// The settings of its output device, to tell pages that differ in them: a folder, for instance.
std::string_view device_settings_of(const PageHeader& page);

// Puts a text into a field, cut at a whole character where it is too long.
void set_page_text(std::span<char> field, std::string_view text);

}  // namespace rip
