// The folder "SCRDB": the screens of pages that wait to be screened. A tile file has the chunks of
// one screen and counts the pages that use it; a control file lists the screens of one page. Each
// run of the program has a generation of its own.
#pragma once

#include <array>
#include <span>
#include <string>
#include <vector>

#include "host/screening/screening_device.h"

namespace rip {

class ScreenDatabase {
 public:
  // Drops the generations from this one on; with -1 none. `next` is the first that is free.
  [[nodiscard]] DeviceError screen_db_scan(int32_t generation, int32_t& next);
  // Gives up the page in progress.
  void empty_table();

  // Enters a screen for the page in progress. `wanted`: its chunks must follow.
  [[nodiscard]] DeviceError screen_db_setup(int32_t generation, int32_t index,
                                            const ScreenParameters& screen, bool& wanted);
  [[nodiscard]] DeviceError screen_db_write_chunk(std::span<const uint8_t> chunk);
  // A screen whose chunks have not all come is not the page's.
  void end_download();
  // Ends the page.
  [[nodiscard]] DeviceError screen_db_write_control(int32_t generation, std::string_view name);

  [[nodiscard]] static DeviceError screen_db_delete_control(int32_t generation,
                                                            std::string_view name);
  [[nodiscard]] static DeviceError screen_db_upload(int32_t generation, std::string_view name);
  [[nodiscard]] static DeviceError screen_db_clear_accelerator(int32_t bits);

  struct Entry {
    enum Flag : uint32_t {
      kValid = 0x10000,
      kOnPage = 0x20000,
      kCounted = 0x40000,
      kDefault = 0x80000
    };
    static constexpr int kChannelShift = 20;  // in the flags

    float frequency = 0, angle = 0;
    int32_t id = -1;
    int32_t cell[4] = {};
    int32_t bits = 0;
    int32_t phase[2] = {};
    uint32_t flags = 0;
  };
  using Table = std::array<Entry, 256>;

 private:
  void free_entry(size_t index);

  Table table_;
  int32_t counted_generation_ = -1;  // of the tiles of the page in progress, or of the last one

  // The tile that is being downloaded.
  Entry* downloading_ = nullptr;
  ScreenParameters screen_;
  std::string tile_name_;
  std::vector<uint8_t> chunks_;
  int32_t chunk_count_ = 0;
};

}  // namespace rip
