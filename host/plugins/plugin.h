// What plug-ins share with the program: the entry point, its selectors, and the records that go
// with them.
//
// A plug-in is a shared library with one function, PLUGIN. It links nothing of the program; what it
// needs of it comes through the resolver that selector `messages` hands over. All calls come on the
// program's main thread, one at a time, and none may wait: nothing else is printed meanwhile.
//
// Records that hold addresses consist of 64-bit words, records that hold none of 32-bit words. The
// records named DeviceConfig, PluginCapabilities and so on are fixed to the byte.
#pragma once

#include <cstddef>
#include <cstdint>

#include "framework/plugin_records.h"
#include "framework/run_records.h"

namespace rip {

// The answer of PLUGIN: 0 for success, -1 for a failure or an unsupported selector. Output devices
// report what goes wrong with a page in `DeviceCall::error` and answer 0.
using PluginEntry = int16_t(int16_t selector, void* context, void* parameters);

#define RIP_PLUGIN_EXPORT extern "C" __attribute__((visibility("default")))

constexpr int64_t kInterfaceMajor = 18;
constexpr int64_t kInterfaceMinor = 4;

enum class PluginKind : int64_t {
  unknown = -1,
  output_device = 0,
  input = 1,
  screening = 2,
  colour_rendering = 3,
  trapping = 4,
  postscript_device = 5,
  page_pipe = 6,
};

enum class Selector : int16_t {
  // Output devices: the context is a DeviceCall.
  attach = 0,           // AttachBlock
  settings = 1,         // DeviceSettings, of a device that has no DeviceConfig
  page_open = 2,        // none
  page_band = 3,        // BandBlock
  page_idle = 4,        // IdleBlock
  page_close = 5,       // CloseBlock
  shut_down = 6,        // none
  clear_error = 8,      // none
  job_end_begin = 10,   // none, but the job's last page in the call, where several jobs are open;
                        // answers -1 when there is nothing to do after a job
  job_end_finish = 11,  // CloseBlock, once the device is no longer busy
  error_text = 12,      // ErrorTextBlock

  // Every plug-in.
  supports = 13,  // SupportsBlock; answers 0 when the selector is supported
  messages = 14,  // MessageBlock

  // Output devices again.
  next_device = 15,      // NextDeviceBlock
  select_device = 17,    // SelectDeviceBlock
  type_question = 19,    // FlagBlock: whether the call's address suits its device type
  describe_device = 20,  // DescribeDeviceBlock

  // The configuration record of a device or of a class of a typed plug-in.
  config_keys_size = 21,  // ConfigBlock: `result` is a uint32_t
  config_size = 22,       // ConfigBlock: `result` is a uint32_t
  config_keys = 23,       // ConfigBlock: `result` receives the table
  config_defaults = 24,   // ConfigBlock: `result` receives a record
  dialog = 25,            // DialogBlock
  dialog_items = 26,      // DialogItemsBlock
  dialog_choice = 27,     // DialogChoiceBlock

  identify = 28,  // IdentifyBlock; the first call that a plug-in gets, but for `supports`

  // Typed plug-ins: the context is a PluginContext.
  initialise = 29,  // InitialiseBlock
  start = 30,       // StartBlock
  stop = 40,        // none

  // Input plug-ins. Blocks with a word `done` come again until the plug-in has set it.
  channel_class = 31,   // ChannelClassBlock
  class_begin = 32,     // ClassBeginBlock
  channel_start = 33,   // ChannelStartBlock
  channel_change = 34,  // ChannelChangeBlock
  job_data = 35,        // JobDataBlock; also the time that a running channel gets
  job_open = 36,        // JobOpenBlock
  job_close = 37,       // JobCloseBlock
  channel_stop = 38,    // ChannelStopBlock
  class_end = 39,       // ClassEndBlock

  // Output devices again.
  device_flags = 41,    // FlagBlock
  menu_option = 42,     // MenuOption
  menu_action = 43,     // MenuOption
  error_code = 44,      // ErrorCodeBlock
  loaded_media = 45,    // LoadedMedia
  raster_format = 46,   // RasterFormatBlock
  config_format = 47,   // ConfigFormatBlock
  page_finish = 48,     // FinishBlock, until it asks for no further call
  product_texts = 51,   // TextsBlock<3>
  colorant_names = 52,  // ColorantNamesBlock
  device_texts = 75,    // TextsBlock<2>
  device_flag = 76,     // FlagBlock
  page_source = 900,    // PageSourceBlock, behind page_open; answers -1 to get bands instead
  page_sheet = 902,     // SheetBlock, of a page that need not be the one in progress

  // Screening plug-ins. Where a block has a result, 0 means "not now": the call comes again.
  screening_probe = 200,    // ScreeningProbeBlock
  screening_open = 201,     // ScreeningOpenBlock
  screening_close = 202,    // ScreeningBlock
  screen_query = 204,       // ScreenRequestBlock, with nothing but its answer
  screen_forget = 205,      // ScreenForgetBlock
  screen_set_up = 206,      // ScreenRequestBlock
  screen_chunk = 207,       // ScreenChunkBlock
  band_run_begin = 208,     // BandRunBlock
  band_run_end = 209,       // ScreeningBlock
  band_run_abort = 210,     // ScreeningBlock
  band_line = 211,          // BandLineBlock
  band_begin = 212,         // BandBeginBlock, for a band that has got no bitmap
  band_again = 213,         // BandBeginBlock: its lines come once more
  band_bitmap_write = 214,  // BandBitmapBlock: what the band's runs are screened over
  band_bitmap_read = 215,   // BandBitmapBlock

  // Plug-ins that make colour rendering dictionaries. There is one generation at a time.
  crd_generate = 300,  // CrdGenerateBlock, until it is complete
  crd_write = 301,     // CrdWriteBlock, until the text is complete
  crd_release = 302,   // CrdReleaseBlock; also after a failure
  render_style = 303,  // RenderStyleBlock
  crd_analyse = 304,   // CrdAnalysisBlock: converts its colour
  crd_analysis = 305,  // CrdAnalysisBlock: what was recorded meanwhile

  trap_bind = 404,  // trapping_binding

  // Plug-ins for PostScript devices.
  device_types = 901,  // DeviceTypesBlock, once, before the interpreter starts
};

// ---- Records that are fixed to the byte ----

// How a device takes its media. What is left out of the size bits the program adds, by the feed.
enum DeviceFlags : int32_t {
  kDeviceFeedBits = 0x13,  // one of the next three, or 0 for rolls and cassettes
  kDeviceIsPrinter = 2,
  kDeviceIsDrum = 3,
  kDeviceMakesFiles = 0x10,
  // What page setups tell the interpreter of each side, as /SetterConstraint: 0, 1 or 2.
  kDeviceWidthBits = 0xe0,
  kDeviceWidth0 = 0x40,
  kDeviceWidth1 = 0x20,
  kDeviceWidth2 = 0x80,
  kDeviceLengthBits = 0xe00,
  kDeviceLength0 = 0x400,
  kDeviceLength1 = 0x200,
  kDeviceLength2 = 0x800,
  kDeviceIsXFed = 0x1000,  // a drum: the media moves along the lines
  kDeviceTakesSheets = 0x2000,
  kDeviceHasNoCassettes = 0x4000,
  kDeviceWarnsOfMedia = 0x8000,
  kDeviceFixesMediaWidth = 0x10000,
};

enum DeviceMediaFlags : int32_t {
  kMediaIsUnmanaged = 2,  // nobody counts what is left in the cassettes
  kMediaIsMirrored = 0x100,
  kMediaIsTurned = 0x200,  // by a quarter
  kMediaOfEveryDevice = 0x400,
};

// A device or device type that an output plug-in offers. The plug-in fills it.
struct DeviceConfig {
  int32_t layout;  // at least 3
  char name[32];
  int32_t flags;  // DeviceFlags
  // Each list holds resolutions, 0 for any, or -a followed by b for all from a to b.
  int32_t x_count;
  int32_t x_resolutions[32];
  int32_t y_count;
  int32_t y_resolutions[32];
  int32_t device_class;  // 3, 4 and 6 count resolutions in thousandths
  float media_width;     // inches
  float media_length;
  int32_t spare1[4];
  int32_t media_flags;  // DeviceMediaFlags
  int32_t device_id;
  int32_t spare2[8];
  int32_t make_device;  // non-zero: one device of this type exists without the operator asking
};
static_assert(sizeof(DeviceConfig) == 376 && offsetof(DeviceConfig, device_class) == 304 &&
              offsetof(DeviceConfig, media_flags) == 332);

// What a device is set to.
struct PluginCapabilities {
  int32_t layout;  // at least 3
  int32_t x_resolution;
  int32_t y_resolution;
  int32_t exposure;
  int32_t x_values[32];  // one for each entry of the list: a screen frequency in 0.00001 units
  int32_t x_index;       // of the selected entry
  int32_t cassette;
};
static_assert(sizeof(PluginCapabilities) == 152);

// A control of a configuration dialog.
struct DialogItem {
  enum Kind : int32_t { kCheckBox = 0, kNumber = 1, kText = 3, kList = 4, kFolder = 6 };
  // The form of a table's first item, when the table has controls 1 and 2 for OK and Cancel.
  static constexpr uint16_t kComplete = 1;

  int32_t number = 0;
  int32_t kind = 0;
  int32_t flags = 0;
  int32_t key = 0;  // row of the key table
  uint16_t form = 0;
  uint16_t size = 0;
  uint8_t decimals = 0;  // these count in a complete table only
  uint8_t columns = 0;
  uint8_t mode = 0;
  uint8_t spare1 = 0;
  int32_t control = 0;  // its name in the layout, the file NAME.NUMBER.dialog beside the plug-in
  int32_t browse_control = 0;
  int32_t label_control = 0;
  int32_t spare2 = 0;
};
static_assert(sizeof(DialogItem) == 40);

enum ChannelClassFlags : int32_t {
  kClassGivesNoJobs = 0x21,  // either bit: its channels are read by those who open them
  kClassInternal = 0x02,     // the operator hears nothing of it
  kClassBuffered = 0x10,     // without effect: nothing is read ahead of the job
  kClassBatchedStart = 0x40,
};

// A class of input channels that an input plug-in offers.
struct ChannelClass {
  int32_t layout;
  char name[32];
  int32_t config_id;
  int32_t flags;  // ChannelClassFlags
  int32_t spare1;
  int32_t channel_data_size;  // private data that the program keeps for each started channel
  int32_t class_data_size;    // and once for the class
  int32_t timing1;            // milliseconds from one `job_data` to the next; negative: 1000
  int32_t timing2;            // the same while a job is read; negative: 500
  int32_t spare2[4];
};
static_assert(sizeof(ChannelClass) == 80);

// An entry of a device's part of the media menu.
struct MenuOption {
  enum Kind : int32_t { kSeparator = 0, kOwn = 1, kFeed = 2, kCut = 3, kFeedAndCut = 4 };

  int32_t index;
  char name[32];  // empty: no such option
  int32_t kind;
  float value;  // inches to feed
};
static_assert(sizeof(MenuOption) == 44);

// What the program knows goes in, what the device knows better comes out.
struct LoadedMedia {
  static constexpr float kUnknown = -1;

  int32_t index = -1;
  float remaining = kUnknown;  // inches
  float exposed = kUnknown;
  float spare = kUnknown;
};
static_assert(sizeof(LoadedMedia) == 16);

struct DeviceSettings {
  int32_t x_resolution;
  int32_t y_resolution;
  int32_t flags;  // as DeviceConfig has them
  int32_t exposure;
};
static_assert(sizeof(DeviceSettings) == 16);

// ---- The two kinds of context ----

// What a plug-in has to tell the operator. The text itself is fetched with selector `messages`.
enum class MessageKind : int64_t {
  none = 0,
  monitor = 1,
  yes_no = 2,
  ok_cancel = 3,
  alert = 4,
};

// The operator's answer to a question.
constexpr int64_t kAnswerNo = 0;
constexpr int64_t kAnswerYes = 1;
constexpr int64_t kAnswerPending = 2;

struct PluginContext {
  int64_t layout = 2;
  void* private_data = nullptr;            // as much as selector `initialise` asked for
  const uint32_t* milliseconds = nullptr;  // advances by 20 every 20 ms
  MessageKind message = MessageKind::none;
  int64_t answer = 0;
  const char* data_folder = "";  // ends in a separator
  char plugin_folder[128] = {};  // the plug-in's own, below the data folder
  PluginKind kind = PluginKind::unknown;
};

// An output device's side of a call: the plug-in reads the page from it and answers in it.
struct DeviceCall {
  void* plugin_object = nullptr;  // the plug-in's own
  int64_t spare1 = 0;
  int64_t error = 0;        // a class in bits 12 to 15 and a code; `error_text` has the code's text
  int64_t stop_starts = 0;  // how often the device has stopped within the page
  int64_t lines_available = 0;  // lines of the page handed over so far
  int64_t spare5 = 0;
  int64_t lines_taken = 0;  // the plug-in writes both on band and idle calls
  int64_t lines_done = 0;
  const DeviceConfig* config = nullptr;  // the device or device type that the call is about
  const PluginCapabilities* capabilities = nullptr;
  const char* address = nullptr;
  int64_t buffer_count = 0;  // band buffers, used in turn
  // With interleaving 3 a buffer holds all its lines of one channel, then those of the next; the
  // last band of a page is shorter, and so is each channel in it.
  const uint32_t* const* buffers = nullptr;
  int64_t spare13 = 0;
  int64_t band_height = 0;  // lines in a full buffer
  const PageHeader* page = nullptr;
  // On a page of run lines a buffer is one line, as its first RunBlock, and these are its screens.
  const rle_screen_record* screens = nullptr;
  int64_t spare17 = 0;
  int64_t attached = 0;  // set by plug-ins that work beside the program
  int64_t spare19[3] = {};
  int64_t busy = 0;  // cleared by the program once, then by the plug-in when the page is complete
  int64_t spare23[3] = {};
  int64_t layout = 2;  // `answer` exists from 2 on
  int64_t spare27 = 0;
  MessageKind message = MessageKind::none;
  const char* data_folder = "";  // ends in a separator
  int64_t answer = 0;
  int64_t in_vain = 0;  // set with an error that the page would meet at every try; read with that
  int64_t spare32 = 0;
  const char* plugin_folder = "";  // below the data folder
};

static_assert(offsetof(DeviceCall, page) == 15 * 8 && offsetof(DeviceCall, busy) == 22 * 8 &&
              offsetof(DeviceCall, plugin_folder) == 33 * 8);

// ---- Parameter blocks, by selector ----

struct IdentifyBlock {
  int64_t layout = 1;
  PluginKind kind = PluginKind::unknown;  // out
  int64_t spare = 0;
  int64_t major = kInterfaceMajor;
  int64_t minor = kInterfaceMinor;
  int64_t compatible = 0;  // out
};

struct InitialiseBlock {
  int64_t spare = 0;
  int64_t private_size = 0;  // out
};

struct StartBlock {
  int64_t spare = 0;
  int64_t layout = 0;
  int64_t failed = 0;  // out
};

struct AttachBlock {
  int64_t layout = 3;
};

struct SupportsBlock {
  int64_t selector;
};

// A service by its number, or null. The caller knows its type: see the list of services below.
using ServiceFunction = void (*)();
using ServiceResolver = ServiceFunction(uint32_t id, int64_t major, int64_t minor);

constexpr size_t kMessageSize = 1024;

struct MessageBlock {
  enum Type : int64_t { kFetchText = 0, kTakeResolver = 1 };

  int64_t type;
  int64_t size = 0;  // of the buffer at `text`
  char* text = nullptr;
  ServiceResolver* resolver = nullptr;
};

struct NextDeviceBlock {
  int64_t first;  // non-zero: start again
  DeviceConfig* config;
  PluginCapabilities* capabilities;
  int64_t found = 0;  // out
};

struct SelectDeviceBlock {
  int64_t count = 1;
  const DeviceConfig* config;
};

struct DescribeDeviceBlock {
  DeviceConfig* config;
  PluginCapabilities* capabilities;
};

struct FlagBlock {
  int64_t flag = 0;  // out
};

template <size_t count>
struct TextsBlock {
  char texts[count][32] = {};  // out
};

struct ConfigBlock {
  int64_t config_class = 0;
  int64_t type = 0;  // device type, or index of a render style
  void* result;
};

// The device that a dialog is about.
struct DeviceReference {
  int64_t layout = 4;
  const DeviceConfig* config;
  const PluginCapabilities* capabilities;
  const char* address;
  int64_t spare = 0;
};

struct DialogBlock {
  int64_t config_class = 0;  // or for output devices the dialog's number, 0 or 1
  int64_t dialog = 0;        // out: the dialog's number
  int64_t item_count = 0;    // out
  const DeviceReference* device = nullptr;
  int64_t style = 0;     // index of a render style
  int64_t resource = 0;  // out: the number of its description among the dialog resources
  int64_t spare6 = 1;
  int64_t spare7 = 32;
};

struct DialogItemsBlock {
  int64_t dialog;  // as given to `dialog`
  DialogItem* items;
  const DeviceReference* device = nullptr;
};

struct DialogChoiceBlock {
  int64_t item;   // its number
  int64_t index;  // of the choice, from 0; past the last one the text is empty
  int64_t size;   // in: of the buffer; out: of the text
  char* text;
};

constexpr size_t kErrorTextSize = 256;

struct ErrorTextBlock {
  int64_t number;
  char* text;  // kErrorTextSize bytes
};

struct ErrorCodeBlock {
  int64_t spare = 0;
  int64_t number;
  int64_t code = 0;  // out
};

struct BandBlock {
  const uint32_t* data;
  int64_t lines;
  int64_t wake;  // non-zero: the plug-in may start at once
};

// The types of device that PostScript programs can mount by their numbers: tables of functions, as
// core/devices/device.h describes them. A number that the program has itself stays the program's.
struct device_entry;
struct device_type;
struct DeviceTypesBlock {
  device_entry* (*find)(const char* name);  // a mounted device, without percent signs; or null
  // For methods that wait: gives the rest of the program its turn. False when the job is to end;
  // the method then fails.
  bool (*poll)();
  device_type* const* types = nullptr;  // out: they stay until the plug-in is stopped
  int64_t count = 0;                    // out
};

// For a device that works on threads of its own: it fetches the bands of its page itself, in any
// order and from any thread, until page_finish asks for no further call. No band comes with
// page_band, and all lines count as available.
struct PageSourceBlock {
  void* source;
  int64_t bands;
  int64_t band_size;  // of the largest, in bytes
  // Fills a band's buffer; -1 when the page buffer is damaged, which the program reports.
  int16_t (*fetch)(void* source, int64_t band, uint32_t* buffer);
};

// What a page printer knows of a page's sheet before the page comes. The page has the configuration
// that it is printed with.
struct SheetBlock {
  const PageHeader* page;
  int64_t kind = 0;    // out: equal for pages that can share one; 0 where one side stays empty
  char way[512] = {};  // out: to the printer. Pages that go the same way keep their order.
};

struct IdleBlock {
  int64_t no_band_pending;
};

struct CloseBlock {
  int64_t failed;
};

struct FinishBlock {
  int64_t spare0 = 0;
  int64_t spare1 = 16;
  int64_t abort;
  int64_t again = 0;  // out: call once more
};

// An arrangement of colours and bits that a device prints. `kind` 1 to 8 stands for a usual one
// and settles the rest; 0 leaves the description to the fields.
struct RasterFormat {
  static constexpr int64_t kTag = 51;
  static constexpr int64_t kSize = 96;  // the numbers by which plug-ins know the record
  static constexpr size_t kTextSize = 64;

  int64_t tag = kTag;
  int64_t kind = 0;
  int64_t bits[4] = {};       // a component
  int64_t colorants[4] = {};  // positions from 1; 0 not set, 65535 none
  int64_t run_length = 0;
  int64_t screened = 1;
  int64_t arrangement = 0;  // 1 one channel, 2 by pixel, 3 by line, 4 by band
  int64_t spare13 = 0;
  int64_t depth = 0;
  int64_t colorant_groups = 0;
  int64_t group_size = 0;
  char* colour_space = nullptr;  // buffers of kTextSize bytes that the program gives
  int64_t most_spots = 0;
  int64_t fewest_spots = 0;
  int64_t ordering = 0;
  char* colorant_procedure = nullptr;
  char* family = nullptr;
  int64_t spare23 = 0;
};

struct RasterFormatBlock {
  int64_t index;
  int64_t tag = RasterFormat::kTag;
  int64_t size = RasterFormat::kSize;
  int64_t found = 0;  // out
  RasterFormat format = {};
};

struct ConfigFormatBlock {
  const void* config;  // the device's configuration record
  int64_t tag = RasterFormat::kTag;
  int64_t size = RasterFormat::kSize;
  RasterFormat format = {};
};

// One colorant of a raster format, under all the names that it goes by.
struct ColorantGroup {
  float srgb[3];
  int32_t presence;
  int32_t type;
  char* const* names;  // buffers of RasterFormat::kTextSize bytes that the program gives
};

struct ColorantNamesBlock {
  int64_t index;  // of the raster format
  int64_t group_count;
  int64_t group_size;
  ColorantGroup* groups;
};

// ---- Input channels ----

// A class as the program keeps it.
struct ChannelClassRecord {
  int64_t references = 1;
  int64_t config_id = 0;
  void* class_data = nullptr;
  const void* defaults = nullptr;  // of the class's own configuration
  PluginContext* context = nullptr;
  ChannelClass description = {};
};

// The bytes of a job on their way: the plug-in writes, the program reads.
struct ChannelRing {
  static constexpr int64_t kFull = -1;

  uint8_t* buffer = nullptr;  // null while no job is open
  int64_t size = 0;
  int64_t write = 0;  // kFull when it would meet `read`
  int64_t read = 0;
  int64_t end = 0;     // of the data, once `write` has gone round to the start
  int64_t window = 0;  // the plug-in's own
};

struct ChannelBlock {
  enum JobResult : int64_t { kJobFailed = 1, kJobComplete = 9 };
  enum Flags : int64_t { kStopping = 1, kJobTaken = 2 };

  int64_t layout = 1;
  int64_t config_id = 0;
  const char* name = nullptr;
  void* channel_data = nullptr;  // zeros at the start
  int64_t spare4[2] = {};
  ChannelClassRecord* channel_class = nullptr;
  void* parameters = nullptr;  // the channel's configuration record
  ChannelRing ring;
  int64_t spare14[8] = {};
  int64_t job_result = 0;  // counts once the ring is empty
  int64_t spare23[3] = {};
  int64_t job_waiting = 0;  // set by the plug-in
  // The network type, the printer's name, the job's state and its name.
  int64_t status_count = 0;
  const char* const* status_texts = nullptr;
  int64_t status_changed = 0;
  int64_t flags = 0;
  int64_t spare31[17] = {};
};
static_assert(sizeof(ChannelBlock) == 48 * 8 && offsetof(ChannelBlock, job_result) == 22 * 8 &&
              offsetof(ChannelBlock, job_waiting) == 26 * 8);

// The classes of configuration that an input plug-in is asked for.
constexpr int64_t kClassConfig = 1, kChannelConfig = 2;

enum JobModes : int64_t { kJobRead = 1, kJobWrite = 2 };

struct ChannelClassBlock {
  int64_t spare = 0;
  int64_t index;  // from 1
  ChannelClass* description;
  int64_t found = 0;  // out
};

// In all of these the words named `own` are the plug-in's, to keep its place from call to call.
struct ClassBeginBlock {
  int64_t spare = 0;
  int64_t config_id = 0;
  ChannelClassRecord* channel_class = nullptr;
  int64_t own[4] = {};
  int64_t done = 0;
  int64_t error = 0;
};

struct ClassEndBlock {
  int64_t spare = 0;
  ChannelClassRecord* channel_class = nullptr;
  int64_t at_once = 1;
  int64_t own[4] = {};
  int64_t done = 0;
  int64_t error = 0;
};

// A class with kClassBatchedStart may be done with a channel before that runs. The channel waits in
// a queue then, and calls without a channel ask how far the queue has come.
struct ChannelStartBlock {
  int64_t spare = 0;
  int64_t config_id = 0;
  ChannelBlock* channel = nullptr;
  int64_t own[4] = {};
  int64_t done = 0;
  int64_t error = 0;
  int64_t spare9 = 0;
  int64_t queued = 0;
  int64_t resolved = 0;  // out: channels from the head of the queue that are through
  int64_t failed = 0;    // out: whether those have failed
};

// The new values are in the channel's record; after an error the old ones are put back.
struct ChannelChangeBlock {
  int64_t spare = 0;
  int64_t layout = 1;
  ChannelBlock* channel = nullptr;
  int64_t count = 0;
  const int32_t* keys = nullptr;  // rows of the key table
  const void* previous = nullptr;
  int64_t own[4] = {};
  int64_t done = 0;
  int64_t error = 0;
};

struct JobDataBlock {
  enum Kind : int64_t { kDeliver = 1, kSend = 2 };

  int64_t spare = 0;
  int64_t kind = kDeliver;
  ChannelBlock* channel = nullptr;
  // With kSend: what the job writes back to its sender.
  const uint8_t* data = nullptr;
  int64_t size = 0;
};

struct JobOpenBlock {
  int64_t spare = 0;
  ChannelBlock* channel = nullptr;
  int64_t modes = 0;
  int64_t own[4] = {};
  int64_t done = 0;
  int64_t error = 0;
};

// A job that is cut off by the program's end is closed as failed and without kJobRead: it is to
// come again.
struct JobCloseBlock {
  int64_t spare = 0;
  ChannelBlock* channel = nullptr;
  int64_t failed = 0;
  int64_t modes = 0;
  int64_t last = 1;  // cleared by a plug-in whose next job belongs to this one
  int64_t own[4] = {};
  int64_t done = 0;
  int64_t error = 0;
  // For the log, from a plug-in whose jobs are files: the name, and where the file is now, which is
  // nowhere when it has been deleted. They last until its next call.
  const char* file = nullptr;
  const char* place = nullptr;
  int64_t stays = 0;                 // it is where it was
  int64_t without_page = 0;          // nothing has come out, whether or not it has failed
  const FpFileInfo* read = nullptr;  // the file that the job named, as it was when it was opened
};

struct ChannelStopBlock {
  int64_t spare = 0;
  ChannelBlock* channel = nullptr;
  int64_t at_once = 0;
  int64_t own[4] = {};
  int64_t done = 0;
  int64_t error = 0;
};

// ---- Screening ----
//
// A board is given the screens of a page, then its bands as run lines, and gives bitmaps back.
// docs/run-length.md tells how a screen is rebuilt from its chunks.

struct screening_plugin_instance {
  PluginContext* context;
  int64_t spare;
  void* private_block;  // zeros at first; null when the plug-in wants none
};

struct ScreeningProbeBlock {
  int64_t version = 0;       // out: at least 1
  int64_t private_size = 0;  // out
};

struct ScreeningBlock {
  screening_plugin_instance* instance = nullptr;
};

// The numbers have their defaults, which the plug-in may change.
struct ScreeningOpenBlock {
  screening_plugin_instance* instance;
  int64_t private_size;
  int32_t *most_read_bands, *most_write_bands;
  int32_t *run_cache_size, *run_cache_number, *run_cache_consecutive, *run_zero_lengths;
  int32_t *most_band_bytes, *most_band_lines;
  int32_t* contone;  // not 0: it wants lines of bytes, and screens them with its default screens
};

struct ScreenRequestBlock {
  screening_plugin_instance* instance = nullptr;
  double frequency = 0, angle = 0;
  int64_t index = 0;  // by which runs name it
  const char* spot_name = nullptr;
  int64_t is_default = 0;
  int64_t id = 0;        // with the index, equal for equal screens
  int64_t cell[4] = {};  // as in rle_screen_description
  int64_t bits = 0;      // of the inks
  int64_t phase_x = 0;   // the place of the cell that lies at the page's first pixel
  int64_t phase_y = 0;
  int64_t channel = 0;  // of a band that has several
  int64_t spare = 0;
  int64_t answer = 0;  // out: not 0 when the chunks must follow
};
static_assert(sizeof(ScreenRequestBlock) == 17 * 8);

struct ScreenForgetBlock {
  screening_plugin_instance* instance;
  int64_t index;  // -1: all
  int64_t bits;
};

struct ScreenChunkBlock {
  screening_plugin_instance* instance;
  int64_t phase;  // 1 or 2
  int64_t sequence;
  const uint32_t* bitmap;
  int64_t bytes, row_words, rows;
  int64_t index;
  int32_t* result;  // left as it is when the chunk is taken
};

struct BandRunBlock {
  screening_plugin_instance* instance;
  int64_t read_bands, write_bands;
  int64_t width, height, band_height;
  int64_t row_words, depth;  // of the bitmaps
  int64_t run_number;
  int64_t ink_bits;  // four equal bytes
  int64_t control;
  int64_t channels;  // planes of a band. With a frame for each colorant, band numbers run on.
  int64_t dot_radius;
};

struct BandBeginBlock {
  screening_plugin_instance* instance;
  int64_t band;
  int32_t* result;
};

struct BandLineBlock {
  screening_plugin_instance* instance;
  int64_t band, line;
  int64_t complete;  // 0: more of the line follows
  const void* data;  // its first RunBlock, good until released; or its bytes, for this call
  int32_t* result;
};

struct BandBitmapBlock {
  screening_plugin_instance* instance;
  int64_t band;
  void* data;
  int64_t size;
  int32_t* result;  // bytes
};

// ---- Colour rendering dictionaries ----

// The class of configuration that is asked for with the index of a render style.
constexpr int64_t kRenderStyleConfig = 4;

struct RenderStyleRecord {
  char name[32];
  char version[36];
};
static_assert(sizeof(RenderStyleRecord) == 68);

struct RenderStyleBlock {
  int64_t wanted;  // from 0
  RenderStyleRecord* style;
  int64_t index = 0;  // out
  int64_t valid = 0;  // out
};

// A device as it was measured. XYZ runs from 0 to 1, inks from none to full.
struct CrdProfile {
  static constexpr int64_t kCmy = 2, kCmyk = 3;

  const char* date = "";  // year/month/day/hour/minute/second
  int64_t colour_space = 0;
  double media_white[3] = {};
  int64_t patch_count = 0;
  const double* patch_xyz = nullptr;   // three for each patch
  const double* patch_inks = nullptr;  // three or four for each
  int64_t paper_patch = -1;
  const double* relative_white = nullptr;  // XYZ, where the profile has them
  const double* relative_black = nullptr;
  const char* black_generation = "";
  int64_t table_size[3] = {};
};

struct crd_request {
  int64_t style = 0;
  const void* config = nullptr;  // the style's record
  const CrdProfile* device = nullptr;
  const CrdProfile* emulation = nullptr;  // of the device to imitate, or null
  double lighting_white[3] = {};
  const char* black_generation = "";  // "Minimum" to "Maximum", or "From Profile"
  double manual_override_rg = 0;      // -1 to 1
  double manual_override_by = 0;
  double manual_override_ld = 0;
  double maximum_ink = 4;  // the sum of all inks
};

// A plug-in that fails says why, as a message for the monitor.
struct CrdGenerateBlock {
  const crd_request* request;
  int64_t state = 0;     // the plug-in's own
  int64_t complete = 0;  // out
  char time[256] = {};   // in the form of a profile's date
  int64_t oem_number = 0;
};

// The same buffer comes again until it is full.
struct CrdWriteBlock {
  const crd_request* request;
  char* buffer;
  int64_t size;
  int64_t* full;
  int64_t* complete;
  int64_t bytes = 0;  // out: in the buffer now
};

struct CrdReleaseBlock {
  const crd_request* request;
};

struct CrdAnalysisBlock {
  const crd_request* request;
  char* text = nullptr;
  int64_t size = 0;
  double xyz[3] = {};
  int64_t too_small = 0;  // out
};

// ---- What the program does for plug-ins ----

struct fwError;
struct FwStrRecord;
struct FwDirRecord;

// SERVICE(number, name, type, failure, checks...): the functions of the framework that a plug-in
// can ask the resolver for. Texts are UTF-8; functions without another result answer 1 for success.
// The last columns are the plug-in's side: the answer when the function can't be called, and what
// is asked of each argument before it is (plugins/support/services.h).
#define RIP_PLUGIN_SERVICES(SERVICE)                                                               \
  SERVICE(0x1001, Ts32x2Subtract, void(int64_t*, const int64_t*, const int64_t*), 0, kPointer,     \
          kPointer, kPointer)                                                                      \
  SERVICE(0x1002, Ts32x2AddUint32, void(int64_t*, const int64_t*, uint32_t), 0, kPointer,          \
          kPointer, kAny)                                                                          \
  SERVICE(0x1003, Ts32x2SubtractUint32, void(int64_t*, const int64_t*, uint32_t), 0, kPointer,     \
          kPointer, kAny)                                                                          \
  SERVICE(0x1004, Ts32x2AddInt32, void(int64_t*, const int64_t*, int32_t), 0, kPointer, kPointer,  \
          kAny)                                                                                    \
  SERVICE(0x1005, Ts32x2SubtractInt32, void(int64_t*, const int64_t*, int32_t), 0, kPointer,       \
          kPointer, kAny)                                                                          \
  SERVICE(0x1006, Ts32x2Compare, int32_t(const int64_t*, const int64_t*), 0, kPointer, kPointer)   \
  SERVICE(0x1007, Ts32x2CompareUint32, int32_t(const int64_t*, uint32_t), 0, kPointer, kAny)       \
  SERVICE(0x1008, Ts32x2CompareInt32, int32_t(const int64_t*, int32_t), 0, kPointer, kAny)         \
  SERVICE(0x1009, Ts32x2Sign, int32_t(const int64_t*), 0, kPointer)                                \
  SERVICE(0x100A, Ts32x2IsNonZero, int32_t(const int64_t*), 0, kPointer)                           \
  SERVICE(0x100B, Ts32x2ToInt32, int32_t(const int64_t*, int32_t*), 0, kPointer, kPointer)         \
  SERVICE(0x100C, TsU32x2ToInt32, int32_t(const uint64_t*, int32_t*), 0, kPointer, kPointer)       \
  SERVICE(0x100D, Ts32x2ToUint32, int32_t(const int64_t*, uint32_t*), 0, kPointer, kPointer)       \
  SERVICE(0x100E, Ts32x2BoundToInt32, int32_t(const int64_t*), 0, kPointer)                        \
  SERVICE(0x100F, TsU32x2BoundToInt32, int32_t(const uint64_t*), 0, kPointer)                      \
  SERVICE(0x1010, Ts32x2BoundToUint32, uint32_t(const int64_t*), 0, kPointer)                      \
  SERVICE(0x1011, Ts32x2FromDouble, void(int64_t*, double), 0, kPointer, kAny)                     \
  SERVICE(0x1012, TsU32x2FromDouble, void(uint64_t*, double), 0, kPointer, kAny)                   \
  SERVICE(0x1013, Ts32x2ToDouble, double(const int64_t*), 0, kPointer)                             \
  SERVICE(0x1014, TsU32x2ToDouble, double(const uint64_t*), 0, kPointer)                           \
  SERVICE(0x1016, TsU32x2FromInt32, int32_t(uint64_t*, int32_t), 0, kPointer, kAny)                \
  SERVICE(0x1019, TsU32x2BoundToUint32, uint32_t(const uint64_t*), 0, kPointer)                    \
  SERVICE(0x101D, Ts32x2IsZero, int32_t(const int64_t*), 1, kPointer)                              \
  SERVICE(0x1020, Ts32x2Add, void(int64_t*, const int64_t*, const int64_t*), 0, kPointer,          \
          kPointer, kPointer)                                                                      \
  SERVICE(0x1022, TsU32x2Compare, int32_t(const uint64_t*, const uint64_t*), 0, kPointer,          \
          kPointer)                                                                                \
  SERVICE(0x1025, TsU32x2CompareUint32, int32_t(const uint64_t*, uint32_t), 0, kPointer, kAny)     \
  SERVICE(0x2001, FwErrorNew, fwError*(), 0)                                                       \
  SERVICE(0x2002, FwErrorFree, void(fwError*), 0, kPointer)                                        \
  SERVICE(0x2003, FwErrorClear, void(fwError*), 0, kPointer)                                       \
  SERVICE(0x2004, FwErrorIsClear, int32_t(const fwError*), 0, kPointer)                            \
  SERVICE(0x2008, FwErrorPrint, int32_t(FwStrRecord*, const fwError*), 0, kPointer, kPointer)      \
  SERVICE(0x2009, FwErrorSetCode, void(fwError*, uint32_t, const FwTextArg*, int32_t), 0,          \
          kPointer, kAny, kAny, kAny)                                                              \
  SERVICE(0x3001, FwFileOpen, int32_t(fwError*, const char*, uint32_t), -1, kRecord, kPointer,     \
          kMode)                                                                                   \
  SERVICE(0x3002, FwFileRead, uint32_t(fwError*, int32_t, void*, uint32_t), 0, kRecord, kHandle,   \
          kPointer, kCount)                                                                        \
  SERVICE(0x3003, FwFileWrite, uint32_t(fwError*, int32_t, const void*, uint32_t), 0, kRecord,     \
          kHandle, kPointer, kCount)                                                               \
  SERVICE(0x3004, FwFileSeek, int32_t(fwError*, int32_t, int64_t*, uint32_t), 0, kRecord, kHandle, \
          kPointer, kOrigin)                                                                       \
  SERVICE(0x3005, FwFileExtent, int32_t(fwError*, int32_t, int64_t*), 0, kRecord, kHandle,         \
          kPointer)                                                                                \
  SERVICE(0x3006, FwFileClose, int32_t(fwError*, int32_t), 0, kRecord, kHandle)                    \
  SERVICE(0x3007, FwFileCopy, int32_t(fwError*, const char*, const char*, uint32_t), 0, kRecord,   \
          kPointer, kPointer, kReplace)                                                            \
  SERVICE(0x3008, FwFileRename, int32_t(fwError*, const char*, const char*, uint32_t), 0, kRecord, \
          kPointer, kPointer, kReplace)                                                            \
  SERVICE(0x3009, FwFileDelete, int32_t(fwError*, const char*, uint32_t), 0, kRecord, kPointer,    \
          kReplace)                                                                                \
  SERVICE(0x300A, FwDirCreatePath, int32_t(fwError*, const char*, uint32_t), 0, kRecord, kPointer, \
          kCreate)                                                                                 \
  SERVICE(0x300B, FwDirOpen, FwDirRecord*(fwError*, const char*, uint32_t), 0, kRecord, kPointer,  \
          kFlag)                                                                                   \
  SERVICE(0x300C, FwDirNext, int32_t(fwError*, FwDirRecord*, FwStrRecord*, FpFileInfo*, uint32_t), \
          0, kRecord, kHandle, kPointer, kAny, kNoFlags)                                           \
  SERVICE(0x300D, FwDirClose, int32_t(fwError*, FwDirRecord*), 0, kRecord, kHandle)                \
  SERVICE(0x300E, FwFileDiskFree, int32_t(fwError*, const char*, FpDiskFreeInfo*), 0, kRecord,     \
          kPointer, kPointer)                                                                      \
  SERVICE(0x3016, FwFileEnsureTrailingSeparator, int32_t(FwStrRecord*), 0, kPointer)               \
  SERVICE(0x301E, FwFileInfoNew, FpFileInfo*(), 0)                                                 \
  SERVICE(0x301F, FwFileInfoFree, void(FpFileInfo*), 0, kPointer)                                  \
  SERVICE(0x3020, FwFileGetInfo, int32_t(fwError*, const char*, FpFileInfo*, uint32_t), 0,         \
          kRecord, kPointer, kPointer, kFlag)                                                      \
  SERVICE(0x3021, FwFileInfoModified, const int64_t*(const FpFileInfo*), 0, kPointer)              \
  SERVICE(0x3022, FwFileInfoCreated, const int64_t*(const FpFileInfo*), 0, kPointer)               \
  SERVICE(0x3024, FwFileInfoForkSize, const int64_t*(const FpFileInfo*, int32_t), 0, kPointer,     \
          kAny)                                                                                    \
  SERVICE(0x3025, FwFileInfoKind, int32_t(const FpFileInfo*), 7, kPointer)                         \
  SERVICE(0x3026, FwFileInfoAttributes, uint32_t(const FpFileInfo*), 0, kPointer)                  \
  SERVICE(0x3028, FwFileAttributesWritable, int32_t(uint32_t), 0, kAny)                            \
  SERVICE(0x3029, FwFileSetWritable, int32_t(fwError*, const char*, int32_t, int32_t), 0, kAny,    \
          kAny, kAny, kAny)                                                                        \
  SERVICE(0x4001, FcMemAlloc, void*(uint32_t, uint32_t), 0, kCount, kAny)                          \
  SERVICE(0x4002, FcMemFree, void(void*), 0, kPointer)                                             \
  SERVICE(0x5001, MonitorPrintf, void(const char*, const FwTextArg*, int32_t), 0, kPointer, kAny,  \
          kAny)                                                                                    \
  SERVICE(0x6001, PutPsFileNameEx, uint32_t(FwStrRecord*, const char*, uint32_t*), 0, kPointer,    \
          kPointer, kAny)                                                                          \
  SERVICE(0x7001, FwStrRecordText, const char*(const FwStrRecord*), 0, kPointer)                   \
  SERVICE(0x7009, FwStrRecordNew, FwStrRecord*(), 0)                                               \
  SERVICE(0x700A, FwStrRecordFree, void(FwStrRecord*), 0, kPointer)                                \
  SERVICE(0x700B, FwStrRecordOpen, void(FwStrRecord*), 0, kPointer)                                \
  SERVICE(0x700C, FwStrRecordOpenWithSize, void(FwStrRecord*, uint32_t), 0, kPointer, kAny)        \
  SERVICE(0x700D, FwStrRecordOpenOn, void(FwStrRecord*, char*, uint32_t), 0, kPointer, kPointer,   \
          kCount)                                                                                  \
  SERVICE(0x700F, FwStrRecordAbandon, void(FwStrRecord*), 0, kPointer)                             \
  SERVICE(0x7010, FwStrRecordShorten, int32_t(FwStrRecord*, uint32_t), 0, kPointer, kAny)          \
  SERVICE(0x7011, FwStrPutTextCharacter, int32_t(FwStrRecord*, uint32_t), 0, kPointer, kAny)       \
  SERVICE(0x7012, FwStrPutTextString, int32_t(FwStrRecord*, const char*), 0, kPointer, kPointer)   \
  SERVICE(0x7015, FwStrPutRawString, int32_t(FwStrRecord*, const char*), 0, kPointer, kPointer)    \
  SERVICE(0x7018, FwStrPrintf,                                                                     \
          int32_t(FwStrRecord*, int32_t, const char*, const FwTextArg*, int32_t), 0, kPointer,     \
          kAny, kPointer, kAny, kAny)                                                              \
  SERVICE(0x701C, FwStrGetTextCharacter, uint32_t(const char**), 0, kPointer)                      \
  SERVICE(0x701E, FwStrCountCharacters, uint32_t(const char*), 0, kPointer)                        \
  SERVICE(0x701F, FwStrLength, uint32_t(const char*), 0, kPointer)                                 \
  SERVICE(0x7020, FwStrEqual, int32_t(const char*, const char*), 0, kPointer, kPointer)            \
  SERVICE(0x7023, FwStrCompare, int32_t(const char*, const char*), 0, kPointer, kPointer)          \
  SERVICE(0x702F, FwCharIsBlank, int32_t(uint32_t), 0, kAny)                                       \
  SERVICE(0x7030, FwCharIsDigit, int32_t(uint32_t), 0, kAny)                                       \
  SERVICE(0x7031, FwLocaleCode, const char*(), 0)

}  // namespace rip
