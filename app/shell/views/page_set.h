// The page buffers that are looked at together, one for each separation, and their bands.
#pragma once

#include <deque>
#include <map>
#include <optional>
#include <string>
#include <vector>

#include "core/devices/os_device.h"
#include "core/pagedev/buffers/page_buffer.h"

namespace rip {

// The numbers are shown.
enum class RoamError { none = 0, out_of_memory = 1, unreadable = 2, mismatched = 4 };

// Whether the colorant is a light, or an ink. A page may have both: RGB with black or spot plates.
bool is_light(const PageHeader& page, const PageColorant& colorant);
// Whether a sample of 255 is paper, whatever the colorants are.
bool holds_light(const PageHeader& page);

class RoamPageSet {
 public:
  static constexpr size_t kMostPages = 256;

  struct Colorant {
    size_t page;
    const PageColorant* entry;
  };
  // Of one colorant, from some line to the end of its band.
  struct Lines {
    const uint8_t* first;
    size_t line_bytes, sample_step;
  };

  // The folder is a path of the system. Bands lie in the printer buffer as far as it has room.
  RoamPageSet(const std::string& folder, size_t printer_buffer_bytes);
  [[nodiscard]] RoamError open(std::span<const std::string> names);

  device_entry* files() { return files_.entry(); }
  size_t page_count() const { return pages_.size(); }
  const std::string& name(size_t page) const { return pages_[page].file.name(); }
  const PageDescription& page(size_t page) const { return pages_[page].file.page(); }
  // All pages agree in size, resolution, depth and interleaving.
  const PageHeader& header() const { return page(0).header; }
  const std::vector<Colorant>& colorants() const { return colorants_; }

  // Both hold until the next band of that page is fetched; nothing for one that can't be read.
  // Those around it are kept, so that moving across a page decodes nothing again.
  std::span<const uint8_t> RoamFetchBand(size_t page, int32_t band);
  std::optional<Lines> lines(const Colorant& colorant, int32_t y);

  // For those who need each band once: it is not kept.
  struct Band {
    std::span<const uint8_t> bytes;  // none when it can't be read
    bool is_zeros;
  };
  Band read_band(size_t page, int32_t band);

  std::string RoamGetJobTitle() const;
  std::string RoamGetSeparationLetters() const;

 private:
  struct Page {
    PageBuffer file;
    std::map<int32_t, uint8_t*> bands;  // from the page's top down, the frames side by side
    uint8_t* spare = nullptr;           // a buffer that holds none
  };

  RoamError open_page(const std::string& name);
  uint8_t* allocate_buffer();
  void find_spare(Page& page, int32_t band);

  PrivateOsDevice files_;
  size_t printer_buffer_bytes_;
  std::unique_ptr<uint8_t[]> printer_buffer_;
  std::vector<std::unique_ptr<uint8_t[]>> heap_blocks_;
  std::span<uint8_t> heap_room_;  // what is left of the last
  std::deque<Page> pages_;
  std::vector<Colorant> colorants_;
};

}  // namespace rip
