// The functions of the program that plug-ins may call: the framework's, as a C interface has them.
#include "host/plugins/services.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <limits>
#include <type_traits>
#include <utility>

#include "core/host_services.h"
#include "framework/control.h"
#include "framework/dv_paths.h"
#include "framework/errors.h"
#include "framework/file_system.h"
#include "framework/files.h"
#include "framework/format.h"
#include "framework/locale.h"
#include "framework/paths.h"

namespace rip {
namespace services {
namespace {

// ---- 64-bit numbers ----

// Sums wrap round.
void Ts32x2Add(int64_t* result, const int64_t* a, const int64_t* b) {
  *result = int64_t(uint64_t(*a) + uint64_t(*b));
}
void Ts32x2Subtract(int64_t* result, const int64_t* a, const int64_t* b) {
  *result = int64_t(uint64_t(*a) - uint64_t(*b));
}

template <class Small, void (*operation)(int64_t*, const int64_t*, const int64_t*)>
void with_small(int64_t* result, const int64_t* a, Small b) {
  const int64_t wide = b;
  operation(result, a, &wide);
}
constexpr auto Ts32x2AddUint32 = with_small<uint32_t, Ts32x2Add>;
constexpr auto Ts32x2AddInt32 = with_small<int32_t, Ts32x2Add>;
constexpr auto Ts32x2SubtractUint32 = with_small<uint32_t, Ts32x2Subtract>;
constexpr auto Ts32x2SubtractInt32 = with_small<int32_t, Ts32x2Subtract>;

template <class Wide, class Other>
int32_t compare_with(const Wide* a, Other b) {
  return std::cmp_greater(*a, b) - std::cmp_less(*a, b);
}
template <class Wide>
int32_t compare(const Wide* a, const Wide* b) {
  return compare_with(a, *b);
}
constexpr auto Ts32x2Compare = compare<int64_t>;
constexpr auto TsU32x2Compare = compare<uint64_t>;
constexpr auto Ts32x2CompareInt32 = compare_with<int64_t, int32_t>;
constexpr auto Ts32x2CompareUint32 = compare_with<int64_t, uint32_t>;
constexpr auto TsU32x2CompareUint32 = compare_with<uint64_t, uint32_t>;

int32_t Ts32x2Sign(const int64_t* value) {
  return compare_with(value, 0);
}
int32_t Ts32x2IsZero(const int64_t* value) {
  return *value == 0;
}
int32_t Ts32x2IsNonZero(const int64_t* value) {
  return *value != 0;
}

// 0, and nothing is stored, when it does not fit.
template <class From, class To>
int32_t convert(const From* value, To* result) {
  if (!std::in_range<To>(*value)) return 0;
  *result = To(*value);
  return 1;
}
constexpr auto Ts32x2ToInt32 = convert<int64_t, int32_t>;
constexpr auto Ts32x2ToUint32 = convert<int64_t, uint32_t>;
constexpr auto TsU32x2ToInt32 = convert<uint64_t, int32_t>;
int32_t TsU32x2FromInt32(uint64_t* value, int32_t number) {
  return convert(&number, value);
}

template <class From, class To>
To bound(const From* value) {
  if (std::in_range<To>(*value)) return To(*value);
  return *value > 0 ? std::numeric_limits<To>::max() : std::numeric_limits<To>::min();
}
constexpr auto Ts32x2BoundToInt32 = bound<int64_t, int32_t>;
constexpr auto Ts32x2BoundToUint32 = bound<int64_t, uint32_t>;
constexpr auto TsU32x2BoundToInt32 = bound<uint64_t, int32_t>;
constexpr auto TsU32x2BoundToUint32 = bound<uint64_t, uint32_t>;

// What is too large gives the largest number, what is no number 0.
template <class Wide>
void from_double(Wide* result, double value) {
  using Limits = std::numeric_limits<Wide>;
  *result = value >= double(Limits::max())   ? Limits::max()
            : value <= double(Limits::min()) ? Limits::min()
            : std::isnan(value)              ? 0
                                             : Wide(value);
}
constexpr auto Ts32x2FromDouble = from_double<int64_t>;
constexpr auto TsU32x2FromDouble = from_double<uint64_t>;

template <class Wide>
double to_double(const Wide* value) {
  return double(*value);
}
constexpr auto Ts32x2ToDouble = to_double<int64_t>;
constexpr auto TsU32x2ToDouble = to_double<uint64_t>;

// ---- Memory ----

void* FcMemAlloc(uint32_t size, uint32_t flags) {
  return FcMemAlloc_INTERNAL(size, flags);
}
constexpr auto FcMemFree = FcMemFree_INTERNAL;

// ---- Errors ----

fwError* FwErrorNew() {
  return new fwError;
}
void FwErrorFree(fwError* error) {
  delete error;
}
void FwErrorClear(fwError* error) {
  rip::FwErrorClear(*error);
}
int32_t FwErrorIsClear(const fwError* error) {
  return !*error;
}

int32_t FwErrorPrint(FwStrRecord* record, const fwError* error) {
  return int32_t(
      FwStrPutTextString(*record, *error ? rip::FwErrorPrint(*error) : "Operation succeeded"));
}

// Plug-ins know the kinds of errors by numbers.
const FwErrorKind& kind_of_code(uint32_t code) {
  switch (code) {
    case 0x80000000:
      return fwErrorUncategorized;
    case 0x81000000:
      return fwErrorParameter;
    case 0x81010100:
      return fwErrorNullPointer;
    case 0x81020200:
      return fwErrorOutOfRange;
    case 0x83040000:
      return fwErrorUnimplemented;
    default:
      return fwErrorNonExistent;
  }
}

void FwErrorSetCode(fwError* error, uint32_t code, const FwTextArg* texts, int32_t count) {
  if (code == 0) return rip::FwErrorClear(*error);
  FwErrorSet(*error, kind_of_code(code));
  for (int32_t i = 0; texts && i < std::min<int32_t>(count, error->texts.size()); ++i) {
    const FwTextArg& text = texts[i];
    if (text.kind != FwTextArg::Kind::text || !text.text) continue;
    error->texts[i] =
        text.length < 0 ? std::string(text.text) : std::string(text.text, text.length);
  }
}

// ---- Files and folders ----

int32_t FwFileOpen(fwError* error, const char* name, uint32_t mode) {
  return rip::FwFileOpen(*error, name, mode);
}

uint32_t FwFileRead(fwError* error, int32_t file, void* buffer, uint32_t count) {
  return uint32_t(rip::FwFileRead(*error, file, buffer, count));
}

uint32_t FwFileWrite(fwError* error, int32_t file, const void* buffer, uint32_t count) {
  return uint32_t(rip::FwFileWrite(*error, file, buffer, count));
}

int32_t FwFileSeek(fwError* error, int32_t file, int64_t* position, uint32_t from) {
  if (from > uint32_t(FwSeek::end)) return FwErrorSet(*error, fwErrorOutOfRange);
  return rip::FwFileSeek(*error, file, *position, FwSeek(from));
}

int32_t FwFileExtent(fwError* error, int32_t file, int64_t* size) {
  return rip::FwFileExtent(*error, file, *size);
}

int32_t FwFileClose(fwError* error, int32_t file) {
  return rip::FwFileClose(*error, file);
}

constexpr uint32_t kReplace = 0x20000;

int32_t FwFileCopy(fwError* error, const char* from, const char* to, uint32_t flags) {
  return rip::FwFileCopy(*error, from, to, flags & kReplace);
}

int32_t FwFileDiskFree(fwError* error, const char* name, FpDiskFreeInfo* info) {
  return rip::FwFileDiskFree(*error, name, *info);
}

int32_t FwFileRename(fwError* error, const char* from, const char* to, uint32_t flags) {
  return rip::FwFileRename(*error, from, to, flags & kReplace);
}

int32_t FwFileDelete(fwError* error, const char* name, uint32_t) {
  return rip::FwFileDelete(*error, name);
}

int32_t FwDirCreatePath(fwError* error, const char* name, uint32_t flags) {
  return FwDirCreate(*error, name, flags | kDirParents);
}

FwDirRecord* FwDirOpen(fwError* error, const char* name, uint32_t) {
  return rip::FwDirOpen(*error, name).release();
}

int32_t FwDirNext(fwError* error, FwDirRecord* folder, FwStrRecord* name, FpFileInfo* info,
                  uint32_t) {
  std::string next;
  if (!rip::FwDirNext(*error, *folder, next, info)) return 0;
  FwStrPutTextString(*name, next);
  return 1;
}

int32_t FwDirClose(fwError*, FwDirRecord* folder) {
  delete folder;
  return 1;
}

int32_t FwFileEnsureTrailingSeparator(FwStrRecord* record) {
  std::string path(record->text());
  if (!rip::FwFileEnsureTrailingSeparator(path)) return 0;
  FwStrPutTextString(*record, "/");
  return 1;
}

FpFileInfo* FwFileInfoNew() {
  return new FpFileInfo{};
}
void FwFileInfoFree(FpFileInfo* info) {
  delete info;
}
int32_t FwFileGetInfo(fwError* error, const char* name, FpFileInfo* info, uint32_t) {
  return rip::FwFileGetInfo(*error, name, *info);
}
const int64_t* FwFileInfoModified(const FpFileInfo* info) {
  return &info->modified;
}
const int64_t* FwFileInfoCreated(const FpFileInfo* info) {
  return &info->created;
}
const int64_t* FwFileInfoForkSize(const FpFileInfo* info, int32_t fork) {
  return fork == 0 ? &info->size : nullptr;
}
int32_t FwFileInfoKind(const FpFileInfo* info) {
  return int32_t(info->kind);
}
uint32_t FwFileInfoAttributes(const FpFileInfo* info) {
  return info->attributes;
}
int32_t FwFileAttributesWritable(uint32_t attributes) {
  return !(attributes & FpFileInfo::kReadOnly);
}

int32_t FwFileSetWritable(fwError* error, const char* name, int32_t, int32_t writable) {
  FpFileInfo info;
  if (!rip::FwFileGetInfo(*error, name, info)) return 0;
  if (FwFileAttributesWritable(info.attributes) == (writable != 0)) return 1;
  info.attributes ^= FpFileInfo::kReadOnly;
  return FwFileSetInfo(*error, name, info, kInfoReadOnly);
}

// ---- Text ----

// A template that wants more than there are gives no text.
std::span<const FwTextArg> text_arguments(const FwTextArg* arguments, int32_t count) {
  return {arguments, arguments && count > 0 ? size_t(count) : 0};
}

void MonitorPrintf(const char* format, const FwTextArg* arguments, int32_t count) {
  std::string text;
  if (format_template(text, FormatMode::plain, format, text_arguments(arguments, count)) &&
      host_services.monitor) {
    host_services.monitor(text);
  }
}

const char* FwStrRecordText(const FwStrRecord* record) {
  return record->c_str();
}
FwStrRecord* FwStrRecordNew() {
  return new FwStrRecord;
}
void FwStrRecordFree(FwStrRecord* record) {
  delete record;
}
void FwStrRecordOpen(FwStrRecord* record) {
  *record = {};
}
void FwStrRecordOpenWithSize(FwStrRecord* record, uint32_t) {
  *record = {};
}
void FwStrRecordOpenOn(FwStrRecord* record, char* buffer, uint32_t size) {
  *record = size > 0 ? FwStrRecord(buffer, size) : FwStrRecord();
}
void FwStrRecordAbandon(FwStrRecord* record) {
  *record = {};
}

int32_t FwStrRecordShorten(FwStrRecord* record, uint32_t length) {
  return int32_t(rip::FwStrRecordShorten(*record, length));
}
int32_t FwStrPutTextCharacter(FwStrRecord* record, uint32_t code) {
  return int32_t(rip::FwStrPutTextCharacter(*record, code));
}
int32_t FwStrPutTextString(FwStrRecord* record, const char* text) {
  return int32_t(rip::FwStrPutTextString(*record, text));
}
int32_t FwStrPutRawString(FwStrRecord* record, const char* text) {
  return int32_t(rip::FwStrPutRawString(*record, text));
}

int32_t FwStrPrintf(FwStrRecord* record, int32_t translate, const char* format,
                    const FwTextArg* arguments, int32_t count) {
  return int32_t(rip::FwStrPrintf(*record, translate ? FormatMode::translate : FormatMode::plain,
                                  format, text_arguments(arguments, count)));
}

uint32_t FwStrGetTextCharacter(const char** cursor) {
  std::string_view text(*cursor, strnlen(*cursor, 4));  // no character is longer
  const uint32_t code = rip::FwStrGetTextCharacter(text);
  *cursor = text.data();
  return code;
}

uint32_t FwStrCountCharacters(const char* text) {
  return uint32_t(rip::FwStrCountCharacters(text));
}
uint32_t FwStrLength(const char* text) {
  return uint32_t(std::strlen(text));
}
int32_t FwStrCompare(const char* a, const char* b) {
  return rip::FwStrCompare(a, b);
}
int32_t FwStrEqual(const char* a, const char* b) {
  return std::strcmp(a, b) == 0;
}
int32_t FwCharIsBlank(uint32_t code) {
  return rip::FwCharIsBlank(code);
}
int32_t FwCharIsDigit(uint32_t code) {
  return rip::FwCharIsDigit(code);
}

const char* FwLocaleCode() {
  return rip::FwLocaleCode().c_str();
}

uint32_t PutPsFileNameEx(FwStrRecord* record, const char* path, uint32_t* map) {
  return uint32_t(rip::FwStrPutRawString(*record, rip::PutPsFileNameEx(path, !map || (*map & 1))));
}

}  // namespace
}  // namespace services

ServiceFunction pfi_resolve(uint32_t service, int64_t, int64_t) {
  switch (service) {
#define RIP_SERVICE(number, name, type, ...) \
  case number:                               \
    return reinterpret_cast<ServiceFunction>(static_cast<std::add_pointer_t<type>>(services::name));
    RIP_PLUGIN_SERVICES(RIP_SERVICE)
#undef RIP_SERVICE
  }
  return nullptr;
}

}  // namespace rip
