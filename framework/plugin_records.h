// The records that framework and core share with plug-ins: configuration keys, file information,
// arguments of message templates, the description of a page and the tables of trapping. Their
// layout is part of the plug-in interface; change nothing here without raising its version in
// host/plugins/plugin.h.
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
  kConfigPostScript = 1,       // the text is PostScript that runs before each job
  kConfigInputAttribute = 2,   // the value selects media
  kConfigOutputAttribute = 4,  // or where they go afterwards
  kConfigPathText = 16,        // the text names a file or folder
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
  enum class Kind : int32_t { int32, uint32, real, text, address, counter };

  constexpr FwTextArg(int32_t value) : kind(Kind::int32), int32(value) {}
  constexpr FwTextArg(uint32_t value) : kind(Kind::uint32), uint32(value) {}
  constexpr FwTextArg(double value) : kind(Kind::real), real(value) {}
  // `length` bytes of it, or all up to the NUL when that is -1.
  constexpr FwTextArg(const char* value, int32_t length = -1)
      : kind(Kind::text), length(length), text(value) {}
  constexpr FwTextArg(std::string_view value)
      : FwTextArg(value.data(), static_cast<int32_t>(value.size())) {}
  constexpr FwTextArg(const void* value) : kind(Kind::address), address(value) {}
  // For %n: gets the number of bytes that stand before it.
  constexpr FwTextArg(int32_t* value) : kind(Kind::counter), counter(value) {}

  Kind kind;
  int32_t length = -1;
  union {
    int32_t int32;
    uint32_t uint32;
    double real;
    const char* text;
    const void* address;
    int32_t* counter;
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
  int32_t sheet_side;  // see `is_back_side`; 0 unless both are printed
  int32_t document;    // which of the jobs in its file the page is from
};

// Sides are counted through all sheets of a job: a back has the number behind that of its front,
// which is even. They are settled when a page is made, whatever becomes of the other one.
constexpr bool is_back_side(int32_t side) {
  return side % 2 == 1;
}
static_assert(offsetof(PageHeader, image_width) == 100 && offsetof(PageHeader, job_name) == 144 &&
              offsetof(PageHeader, color_name) == 444 &&
              offsetof(PageHeader, device_config) == 512);

// ---- Trapping ----
//
// The program describes a zone's objects through `trap_function_table`, in device pixels and in
// painting order; `trap_generate` answers through `trap_callback_table`. Both sides rely on this:
// - What follows `trapcb_select_object` is painted directly above that object, below all later
//   ones, and within the clips that were sent before it.
// - A fill replaces the selected object: that is a real choke. One that is choked away sends an
//   empty fill.
// - `trapcb_trap_begin` and `trapcb_newpath` begin a new path. The colour is the last one of
//   `trapcb_set_trap_color`. Strokes have butt ends and round joins, and a width above 0.

// The program's names for its objects, colours and glyphs, and the plug-in's for its primitives.
// 0 is none; the other side only hands them back.
using TrapObject = uintptr_t;
using TrapColour = uintptr_t;
using TrapGlyph = uintptr_t;
using TrapPrimitive = uintptr_t;

enum class TrapImageRule : int32_t { spread, choke, center, normal, none };

// The first argument of `trapcb_error`.
enum TrapFailure : int32_t {
  kTrapNoMemory = 1,
  kTrapInterrupt = 2,
  kTrapTimeout = 3,
  kTrapInternal = 4,  // with the plug-in's error number
};

// The parameters of a zone, as a new one has them. Widths are in points, booleans 0 or 1.
struct trap_param_record {
  float image_trap_width = 0.216f;
  float small_text_trap_width = 0.144f;
  float small_text_threshold = 12;
  TrapImageRule text_to_image_rule = TrapImageRule::spread;
  TrapImageRule object_to_image_rule = TrapImageRule::spread;
  int32_t auto_choke_super_black = 1;
  float trap_width_ratio_limit = 0.25f;
  int32_t special_case_spread_into_image = 1;
  int32_t poor_trap_rule = 0;
  float white_density_limit = 0.005f;
  int32_t enabled = 0;
  float step_limit = 0.1f;
  float trap_width = 0.25f;
  float trap_color_scaling = 1;
  float black_density_limit = 1.6f;
  float black_color_limit = 1;
  float black_width = 1;  // in points, unlike the key of its name
  float sliding_trap_limit = 0.7f;
  int32_t image_to_object_trapping = 1;
  int32_t image_internal_trapping = 0;
  TrapImageRule image_trap_placement = TrapImageRule::center;
  int32_t image_resolution = 600;
  int32_t rtf_test = 0;     // makes no traps, and sends every object back as a fill
  int32_t debug_marks = 0;  // 0 none, 1 stroke, 2 fill
  float private_params[8] = {};
};
static_assert(sizeof(trap_param_record) == 128 && offsetof(trap_param_record, trap_width) == 48 &&
              offsetof(trap_param_record, rtf_test) == 88);

// The palest tint of an opaque ink that hides what runs under it. Between the dots of others one
// sees that, and letters that have grown are bold.
constexpr float kOpaqueTint = 0.95f;

// The colour of traps. A float for each separation follows it in memory.
struct SpreadColor {
  static constexpr float kAbsent = -1;
  enum Overprint : int32_t {
    kReplaces,       // absent separations become paper
    kLeavesAbsent,   // they stay as they are
    kOnlyAdds,       // and where there is more ink than the trap has, that stays, too
    kAddsToPicture,  // the same, but only where the picture below shows no paper
  };

  int32_t overprint;

  float* values() { return reinterpret_cast<float*>(this + 1); }
  const float* values() const { return reinterpret_cast<const float*>(this + 1); }
};
static_assert(sizeof(SpreadColor) == sizeof(float));

// An image's origin, the end of its first row, the opposite corner, the start of its last row.
struct TrapImageCorners {
  int32_t x0, y0, x1, y1, x2, y2, x3, y3;
};

// Each call answers 1, or 0 after one report through `trapcb_error`; the zone is then lost, and the
// next begins with `trap_reset`. A rule is 0 for nonzero and 1 for even-odd. The `width` of a fill
// is, in points, that of the stroke which it came from, or 0.
struct trap_function_table {
  int32_t (*trap_reset)();
  int32_t (*trap_set_resolution)(double x_dpi, double y_dpi);
  int32_t (*trap_set_params)(const trap_param_record* params);
  int32_t (*trap_newpath)();
  int32_t (*trap_moveto)(double x, double y);
  int32_t (*trap_lineto)(double x, double y);
  int32_t (*trap_curveto)(double x1, double y1, double x2, double y2, double x3, double y3);
  int32_t (*trap_closepath)();
  int32_t (*trap_clip)(int32_t rule);
  int32_t (*trap_rectclip)(double x, double y, double width, double height);
  int32_t (*trap_end_clip)();
  int32_t (*trap_begin_area)(int32_t x0, int32_t y0, int32_t x1, int32_t y1);
  // Within a zone, one index stands for one outline.
  int32_t (*trap_show_glyph)(int32_t index, TrapGlyph glyph, double x, double y);
  int32_t (*trap_rectfill)(double stroke_width, double x, double y, double width, double height);
  int32_t (*trap_fill)(double stroke_width, int32_t rule);
  int32_t (*trap_image)(const TrapImageCorners* corners);
  int32_t (*trap_stroke)(double line_width);
  int32_t (*trap_vignette)();
  int32_t (*trap_set_object)(TrapObject object);
  int32_t (*trap_prepare)();
  int32_t (*trap_generate)();
};
static_assert(sizeof(trap_function_table) == 21 * sizeof(void*));

// An int32_t answer is above 0 for success, where nothing else is said. Coordinates are device
// pixels; tints run from 0, no ink, to 1.
struct trap_callback_table {
  void* (*trapcb_alloc)(size_t size);  // aligned to 8 bytes; null when there is no memory
  void* (*trapcb_alloc_at)(size_t size, const char* file, int32_t line);
  void* (*trapcb_realloc)(void* block, size_t size);
  void* (*trapcb_realloc_at)(void* block, size_t size, const char* file, int32_t line);
  void (*trapcb_free)(void* block);
  void (*trapcb_error)(int32_t kind, int32_t number);
  int32_t (*trapcb_poll)();  // 0, -1 for an interrupt or -2 for a timeout

  int32_t (*trapcb_select_object)(void* context, TrapObject object);
  int32_t (*trapcb_trap_begin)(void* context, int32_t will_fill);
  int32_t (*trapcb_moveto)(void* context, double x, double y);
  int32_t (*trapcb_lineto)(void* context, double x, double y);
  int32_t (*trapcb_curveto)(void* context, double x1, double y1, double x2, double y2, double x3,
                            double y3);
  int32_t (*trapcb_closepath)(void* context);
  int32_t (*trapcb_stroke)(void* context, float width);
  int32_t (*trapcb_fill)(void* context);
  int32_t (*trapcb_eofill)(void* context);
  int32_t (*trapcb_newpath)(void* context);
  int32_t (*trapcb_clip)(void* context);
  int32_t (*trapcb_eoclip)(void* context);
  int32_t (*trapcb_clipsave)(void* context);
  int32_t (*trapcb_cliprestore)(void* context);

  // x0, y0, x1, y1 about the glyph's origin.
  int32_t (*trapcb_glyph_bbox)(TrapGlyph glyph, double* box);
  // Sends the outline, with its origin at (dx, dy), through `trap_moveto` to `trap_closepath`. It
  // is filled by the nonzero rule.
  int32_t (*trapcb_glyph_outline)(TrapGlyph glyph, double dx, double dy);
  int32_t (*trapcb_glyph_value)(TrapGlyph glyph, float* text_size);  // in points
  // Of the images and vignettes that an object lies on, or of itself if it is one: half of what it
  // covers there is denser. 666 where there are none. Null when the program can't tell.
  int32_t (*trapcb_density_below)(void* context, TrapObject object, float* density);
  // Of an image or vignette: what nearly all of it has, ink by ink, without the inks that it lacks
  // everywhere. The colour behind a vignette's is what hardly any of it has more of. Null as above.
  int32_t (*trapcb_common_color)(void* context, TrapObject object, TrapColour* colour);

  int32_t (*trapcb_object_index)(void* context, TrapObject object);  // rises with painting order
  int32_t (*trapcb_debug_mark)(void* context, int32_t kind);
  int32_t (*trapcb_object_set_prim)(void* context, TrapObject object, TrapPrimitive primitive);
  // The primitive of the first object behind `after` (0: from the start) that has one and whose box
  // meets x0, y0, x1, y1; or 0.
  int32_t (*trapcb_find_object)(void* context, const double* box, TrapObject after,
                                TrapPrimitive* found);
  // The box holds the whole outline that was sent, as far as its clips leave it.
  int32_t (*trapcb_object_bbox)(void* context, TrapObject object, double* x0, double* y0,
                                double* x1, double* y1);

  int32_t (*trapcb_separation_count)(void* context, int32_t* count);
  int32_t (*trapcb_tint_density)(void* context, int32_t separation, float tint, float* density);
  int32_t (*trapcb_density_tint)(void* context, int32_t separation, float density, float* tint);
  int32_t (*trapcb_tint_is_black)(void* context, int32_t separation, float tint, int32_t* flag);
  int32_t (*trapcb_separation_step_limit)(void* context, int32_t separation, float* limit);
  int32_t (*trapcb_separation_color_scaling)(void* context, int32_t separation, float* scaling);
  // The first primitive from `object` down to `last` that covers the point, or 0. Of an image or
  // vignette the answer is 1 more than its density there, in hundredths, and 100,000 more than that
  // where a pattern lies above, which has no primitive. That of one ink is asked for by 1 more than
  // its number in `found`, which is 0 otherwise.
  int32_t (*trapcb_object_at_point)(void* context, TrapObject object, TrapObject last, double x,
                                    double y, TrapPrimitive* found);

  // Images and vignettes have the colour 0: density 666, no separation, and not white, black,
  // opaque, transparent or overprinting.
  int32_t (*trapcb_object_color)(void* context, TrapObject object, TrapColour* colour);
  int32_t (*trapcb_color_is_black)(void* context, TrapColour colour, int32_t* flag);
  int32_t (*trapcb_color_is_white)(void* context, TrapColour colour, int32_t* flag);
  int32_t (*trapcb_color_density)(void* context, TrapColour colour, float* density);
  int32_t (*trapcb_colors_equal)(void* context, TrapColour a, TrapColour b, int32_t* flag);
  int32_t (*trapcb_color_lacks_opaque)(void* context, TrapColour colour, int32_t* flag);
  int32_t (*trapcb_color_has_nontransparent)(void* context, TrapColour colour, int32_t* flag);
  // Against its name: 1 when the colour overprints and lacks a separation. Its answer is 1, and 1
  // more where nothing but a layer such as white shows through, 2 on a page of joined plates, and 4
  // for a colour without process inks. Of a picture's common colour there are 8 more where some of
  // it has the colour of its ground, and 16 where its edge has one colour, which is the next one.
  int32_t (*trapcb_color_knocks_out)(void* context, TrapColour colour, int32_t* flag);
  int32_t (*trapcb_color_has_opaque)(void* context, TrapColour colour, int32_t* flag);
  int32_t (*trapcb_color_only_transparent)(void* context, TrapColour colour, int32_t* flag);
  // `black` is the black separation, or -1.
  int32_t (*trapcb_color_is_super_black)(void* context, TrapColour colour, int32_t* flag,
                                         int32_t* black);
  int32_t (*trapcb_color_value)(void* context, TrapColour colour, int32_t separation, float* tint,
                                int32_t* present);
  int32_t (*trapcb_set_trap_color)(void* context, const SpreadColor* colour);
};
static_assert(sizeof(trap_callback_table) == 51 * sizeof(void*) &&
              offsetof(trap_callback_table, trapcb_object_index) == 26 * sizeof(void*) &&
              offsetof(trap_callback_table, trapcb_object_color) == 38 * sizeof(void*));

// The block of the selector that binds a trapping plug-in, before each zone.
struct trapping_binding {
  static constexpr int64_t kVersion = 19;

  int64_t spare0[7] = {};
  const int32_t* countdown = nullptr;  // the plug-in polls when it is 0 or less
  int64_t version = 0;                 // out
  int64_t spare9[2] = {};
  const trap_function_table* functions = nullptr;  // out
  const trap_callback_table* callbacks = nullptr;
  void* context = nullptr;
};
static_assert(sizeof(trapping_binding) == 14 * 8 && offsetof(trapping_binding, functions) == 88);

}  // namespace rip
