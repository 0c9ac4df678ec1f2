// What plug-ins share with the program: the entry point, its selectors, and the records that go
// with them.
//
// A plug-in is a shared library with one function, PLUGIN. It links nothing of the program; what it
// needs of it comes through the resolver that selector `messages` hands over. All calls come on the
// program's main thread, one at a time.
//
// Records that hold addresses consist of 64-bit words, records that hold none of 32-bit words. The
// records named DeviceConfig, PluginCapabilities and so on are fixed to the byte.
#pragma once

#include <cstddef>
#include <cstdint>

#include "framework/plugin_records.h"

namespace rip {

// The answer of PLUGIN: 0 for success, -1 for a failure or an unsupported selector. Output devices
// report what goes wrong with a page in `DeviceCall::error` and answer 0.
using PluginEntry = int16_t(int16_t selector, void* context, void* parameters);

#define RIP_PLUGIN_EXPORT extern "C" __attribute__((visibility("default")))

constexpr int64_t kInterfaceMajor = 18;
constexpr int64_t kInterfaceMinor = 3;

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
  attach = 0,       // AttachBlock
  page_open = 2,    // none
  page_band = 3,    // BandBlock
  page_idle = 4,    // IdleBlock
  page_close = 5,   // CloseBlock
  shut_down = 6,    // none
  clear_error = 8,  // none
  job_end_begin = 10,
  job_end_finish = 11,
  error_text = 12,  // ErrorTextBlock

  // Every plug-in.
  supports = 13,  // SupportsBlock; answers 0 when the selector is supported
  messages = 14,  // MessageBlock

  // Output devices again.
  next_device = 15,      // NextDeviceBlock
  select_device = 17,    // SelectDeviceBlock
  type_question = 19,    // FlagBlock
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

  // Input plug-ins; those behind the first are repeated until the plug-in says that it is done.
  channel_class = 31,
  class_begin = 32,
  channel_start = 33,
  channel_change = 34,
  job_data = 35,
  job_open = 36,
  job_close = 37,
  channel_stop = 38,
  class_end = 39,

  // Output devices again.
  device_flags = 41,   // FlagBlock
  menu_option = 42,    // MenuOption
  menu_action = 43,    // MenuOption
  error_code = 44,     // ErrorCodeBlock
  loaded_media = 45,   // LoadedMedia
  raster_format = 46,  // RasterFormatBlock
  config_format = 47,  // ConfigFormatBlock
  page_finish = 48,    // FinishBlock, until it asks for no further call
  product_texts = 51,
  colorant_names = 52,
  device_texts = 75,
  device_flag = 76,

  trap_bind = 404,  // trapping_binding
};

// ---- Records that are fixed to the byte ----

// A device or device type that an output plug-in offers. The plug-in fills it.
struct DeviceConfig {
  int32_t layout;  // at least 3
  char name[32];
  int32_t flags;  // media feed, size constraints and warnings; completed by the program
  // Each list holds resolutions, 0 for any, or -a followed by b for all from a to b.
  int32_t x_count;
  int32_t x_resolutions[32];
  int32_t y_count;
  int32_t y_resolutions[32];
  int32_t device_class;  // 3, 4 and 6 count resolutions in thousandths
  float media_width;     // inches
  float media_length;
  int32_t spare1[4];
  int32_t media_flags;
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

// A class of input channels that an input plug-in offers.
struct ChannelClass {
  int32_t layout;
  char name[32];
  int32_t config_id;
  int32_t flags;
  int32_t spare1;
  int32_t channel_data_size;  // private data that the program keeps for each started channel
  int32_t class_data_size;    // and once for the class
  int32_t timing1;            // negative: 1000
  int32_t timing2;            // negative: 500
  int32_t spare2[4];
};
static_assert(sizeof(ChannelClass) == 80);

// An entry of a device's part of the media menu.
struct MenuOption {
  int32_t index;
  char name[32];  // empty: no such option
  int32_t kind;
  int32_t value;
};
static_assert(sizeof(MenuOption) == 44);

struct LoadedMedia {
  int32_t index;  // or -1
  float width;    // -1.0 when not known
  float length;
  float spare;
};
static_assert(sizeof(LoadedMedia) == 16);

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
  int64_t error = 0;  // 0x3000 + n or 0x1000 + n; `error_text` has the text of n
  int64_t spare3 = 0;
  int64_t lines_available = 0;  // lines of the page handed over so far
  int64_t spare5 = 0;
  int64_t lines_taken = 0;  // the plug-in writes both on band and idle calls
  int64_t lines_done = 0;
  const DeviceConfig* config = nullptr;  // the device or device type that the call is about
  const PluginCapabilities* capabilities = nullptr;
  const char* address = nullptr;
  int64_t buffer_count = 0;  // band buffers, used in turn
  const uint32_t* const* buffers = nullptr;
  int64_t spare13 = 0;
  int64_t band_height = 0;  // lines in a full buffer
  const PageHeader* page = nullptr;
  int64_t spare16[2] = {};
  int64_t attached = 0;  // set by plug-ins that work beside the program
  int64_t spare19[3] = {};
  int64_t busy = 0;  // cleared by the program once, then by the plug-in when the page is complete
  int64_t spare23[3] = {};
  int64_t layout = 2;  // `answer` exists from 2 on
  int64_t spare27 = 0;
  MessageKind message = MessageKind::none;
  const char* data_folder = "";  // ends in a separator
  int64_t answer = 0;
  int64_t spare31[2] = {};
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

struct ConfigBlock {
  int64_t config_class = 0;
  int64_t type = 0;  // device type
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
  int64_t spare4 = 0;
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
  int64_t spare10 = 0;
  int64_t spare11 = 1;
  int64_t arrangement = 0;  // 1 one channel, 2 by pixel, 3 by line, 4 by band
  int64_t spare13 = 0;
  int64_t depth = 0;
  int64_t colorant_groups = 0;
  int64_t group_size = 0;
  char* colour_space = nullptr;  // buffers of kTextSize bytes that the program gives
  int64_t spare18 = 0;
  int64_t spare19 = 0;
  int64_t spare20 = 0;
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

// ---- What the program does for plug-ins ----

struct fwError;
struct FwStrRecord;
struct FwDirRecord;

// SERVICE(number, name, type, failure, checks...): the functions of the framework that a plug-in
// can ask the resolver for. Texts are UTF-8; functions without another result answer 1 for success.
// The last columns are the plug-in's side: the answer when the function can't be called, and what
// is asked of each argument before it is (plugins/support/services.h).
#define RIP_PLUGIN_SERVICES(SERVICE)                                                               \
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
  SERVICE(0x3006, FwFileClose, int32_t(fwError*, int32_t), 0, kRecord, kHandle)                    \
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
          kAny)                                                                                    \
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
  SERVICE(0x7030, FwCharIsDigit, int32_t(uint32_t), 0, kAny)

}  // namespace rip
