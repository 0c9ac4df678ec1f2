// The records that framework and core share with plug-ins: configuration keys, file information,
// arguments of message templates and the description of a page. Their layout is part of the plug-in
// interface; change nothing here without raising its version in host/plugins/plugin.h.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string_view>

namespace rip {

// ---- Configuration keys ----

enum class ConfigKind : uint16_t {
  end = 0,  // closes a table
  integer = 1,
  real = 2,
  boolean = 3,   // a 32-bit 0 or 1
  integers = 4,  // arrays have `size` elements of 32 bits
  booleans = 5,
  reals = 6,
  text = 8,  // `size` bytes with the NUL
};

enum ConfigKeyFlags : uint32_t {
  kConfigPathText = 16,  // the text names a file or folder
};

// One key of a configuration record as code writes it, in tables such as
//   constexpr ConfigKey kKeys[] = {{ConfigKind::text, "/Folder", offsetof(Settings, folder), 256}};
struct ConfigKey {
  ConfigKind kind;
  const char* key;  // with its leading '/'
  uint32_t offset;  // of the value in the record
  uint32_t size = 0;
  int32_t lower = 0;  // equal bounds mean no range
  int32_t upper = 0;
  uint32_t flags = 0;
  bool optional = false;  // may be missing when a record is read
};

// The same key as it crosses the plug-in boundary. A table travels as one block: the entries, a
// closing one of kind 0, then the texts, which the entries name by their offset from the start of
// the block.
struct ConfigKeyEntry {
  uint32_t kind;  // ConfigKind in bits 0 to 15, kOptional
  uint32_t label;
  uint32_t help;
  uint32_t key;
  uint32_t offset;
  uint32_t size;
  uint32_t flags;
  int32_t lower;
  int32_t upper;
  uint32_t spare[4];

  static constexpr uint32_t kOptional = 0x40000000;
};
static_assert(sizeof(ConfigKeyEntry) == 52 && offsetof(ConfigKeyEntry, lower) == 28);

// ---- Files ----

// Times count 100 ns since the start of 1601, UTC; 0 when there is none.
struct FpFileInfo {
  enum Kind : uint32_t { kFolder = 0, kFile = 1 };
  enum Attributes : uint32_t { kReadOnly = 1, kIsFolder = 16 };

  uint32_t kind;
  uint32_t attributes;
  int64_t modified;
  int64_t size;
  int64_t created;
  int64_t accessed;
  uint32_t spare1[11];
  char name[260];  // the leaf name, cut to fit
  char spare2[16];
};
static_assert(sizeof(FpFileInfo) == 360 && offsetof(FpFileInfo, name) == 84);

// The space of a disk in bytes, each number as two words with the low one first.
struct FpDiskFreeInfo {
  uint32_t free[2];
  uint32_t total[2];
  uint32_t cluster_size;
};
static_assert(sizeof(FpDiskFreeInfo) == 20);

// ---- Message templates ----

// An argument of a template, which carries its own kind: the formatter refuses a conversion that
// does not suit it.
struct FwTextArg {
  enum class Kind : int32_t { int32, uint32, real, text };

  constexpr FwTextArg(int32_t value) : kind(Kind::int32), int32(value) {}
  constexpr FwTextArg(uint32_t value) : kind(Kind::uint32), uint32(value) {}
  constexpr FwTextArg(double value) : kind(Kind::real), real(value) {}
  // `length` bytes of it, or all up to the NUL when that is -1.
  constexpr FwTextArg(const char* value, int32_t length = -1)
      : kind(Kind::text), length(length), text(value) {}
  constexpr FwTextArg(std::string_view value)
      : FwTextArg(value.data(), static_cast<int32_t>(value.size())) {}

  Kind kind;
  int32_t length = -1;
  union {
    int32_t int32;
    uint32_t uint32;
    double real;
    const char* text;
  };
};

// ---- Pages ----

// One colorant of a raster.
struct PageColorant {
  PageColorant* next;
  int32_t channel;
  char name[64];
  float srgb_original[3];
  float srgb_equivalent[3];
  int32_t special_handling;
  float cmyk_equivalent[4];
  float neutral_density;
};

// A screen that a run-length raster refers to.
struct PageRleScreen {
  PageRleScreen* next;
  char name[256];
  int32_t index;  // the run-length colour index that uses it
  int32_t colorant;
};

struct PagePaperType {
  PagePaperType* next;
  const char* name;
};

// The values of an output device's configuration keys: a record that the device's plug-in lays out.
struct ConfigData {
  uint32_t size;  // of what follows; a multiple of 4
  uint32_t data[1];
};

// A page or one separation of it: what a page buffer's header says and what output plug-ins are
// told. Each field holds the value of the key of its name, so see there for the meaning; booleans
// are 0 or 1.
struct PageHeader {
  static constexpr int32_t kVersion = 17;

  int32_t page_header_version;
  int32_t device_specifier[8];
  int32_t x_resolution;  // whole dots an inch; the fractions are below
  int32_t y_resolution;
  int32_t print_quality;
  int32_t image_negate;
  int32_t margin_negate;
  int32_t exposure;
  int32_t x_neg_enhance;
  int32_t y_neg_enhance;
  int32_t media_select;
  int32_t media_offset;
  int32_t media_width;
  int32_t ffff;
  int32_t left_margin;
  int32_t right_margin;
  int32_t top_margin;
  int32_t bottom_margin;
  int32_t image_width;   // pixels
  int32_t image_height;  // lines; 0 when not known yet
  int32_t data_width;    // bits of a line, a multiple of 32
  int32_t cut_after_page;
  int32_t pre_page_feed;
  int32_t post_page_feed;
  int32_t no_copies;
  int32_t ct_copies;
  int32_t queue_type;
  int32_t job_number;
  int32_t page_number;
  char job_name[256];
  int32_t locked;
  int32_t media_center_page_width;
  int32_t color_type;       // 1 to 8; 0 where channels and interleaving say it
  int32_t color_bits[4];    // bits a sample
  int32_t color_values[4];  // for plug-ins the order of the colorants, from 1
  char color_name[32];
  int32_t trim_the_page;
  float x_res_frac;
  float y_res_frac;
  int32_t run_length;
  int32_t run_overlap;
  int32_t media_height;
  int32_t output_attributes;
  int32_t num_separations;
  int32_t postscript_job_number;  // not stored in page buffers
  const uint32_t* device_config;  // the data of `device_parameters`
  int32_t screen_data_count;
  PageRleScreen* rle_screens;
  int32_t plugin_decompression;
  int32_t insert_sheet;
  int32_t paint_no;
  int32_t media_center_page_length;
  int32_t num_channels;
  int32_t interleaving_style;  // 1 one channel, 2 by pixel, 3 by line, 4 by band
  int32_t raster_depth;
  PageColorant* colorants;
  int32_t raster_format;
  char colorant_family[64];
  PagePaperType* paper_types;
  int32_t raster_width;  // of the stored raster
  int32_t raster_height;
  int32_t bytes_in_line;
  int32_t bytes_in_band;
  int32_t band_height;
  int32_t trim_start;
  int32_t trim_end;
  int32_t max_band;
  int32_t compressed;
  char rle_screen_control[32];
  int32_t rle_screen_gen_num;
  int32_t rle_pixel_interleaved;  // notes of the reader of run-length buffers
  int32_t rle_raster_depth;
  char accelerator[32];
  int32_t collate_copies;
  ConfigData* device_parameters;
};
static_assert(offsetof(PageHeader, image_width) == 100 && offsetof(PageHeader, job_name) == 144 &&
              offsetof(PageHeader, color_name) == 444 &&
              offsetof(PageHeader, device_config) == 512);

}  // namespace rip
