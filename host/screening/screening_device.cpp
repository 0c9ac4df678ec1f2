// The order of a screening device's request files, and its table of parameters.
#include "host/screening/screening_device.h"

#include <charconv>
#include <cstring>

#include "core/pagedev/runs/screen_exchange.h"

namespace rip {
namespace {

// Runs an exchange with a screening device as files opened in a fixed order, and maps parameter
// names to fields. What is written to an asking file is kept until the matching result file is
// read, which hands it to `answer`; chunks written to the download file go to `download`. `open_`
// and `last_` hold the place in the order, `id_` ties the files of one exchange together, and
// `exchanged_` limits a request or a result to one transfer. A failure leaves its reason in
// `error_`.
constexpr size_t kPrefix = 10;
// In the order of the `File` values, so that a position in this list converts straight to a
// `File`.
constexpr std::string_view kRequestFiles[] = {"",           "query-ask.", "query-res.",
                                              "setup-ask.", "setup-res.", "setup-dld."};

// Six hexadecimal digits, or -1.
int32_t index_in(std::string_view digits) {
  uint32_t index = 0;
  const char* end = digits.data() + digits.size();
  // For an unsigned number from_chars takes neither a sign nor "0x", and it stops at the first
  // character that is no digit, so "00001g" fails the comparison with the end. The largest index,
  // 0xffffff, fits an int32_t.
  const bool read = digits.size() == 6 && std::from_chars(digits.data(), end, index, 16).ptr == end;
  return read ? int32_t(index) : -1;
}

}  // namespace

std::optional<TileChunk> TileChunk::of(std::span<const uint8_t> bytes) {
  uint32_t words[kChunkHeaderWords];
  if (bytes.size() < sizeof words) return {};
  std::memcpy(words, bytes.data(), sizeof words);
  // As size_t, header + size can't wrap on a 64-bit system. The header may be longer than the
  // words read here; the bitmap starts where it says. Rows of 8 bytes go with a bitmap of 128
  // bytes, but not with one of 130. An empty bitmap passes.
  const size_t header = words[0], row = words[6], size = words[7];
  if (header < sizeof words || header % 4 || header + size != bytes.size() || row == 0 || row % 4 ||
      size % row) {
    return {};
  }
  return TileChunk{words[3], words[2], words[6], bytes.subspan(header)};
}

int32_t ScreeningDevice::fail(DeviceError error) {
  error_ = error;
  return -1;
}

// Handles of the cycle before are refused from now on.
void ScreeningDevice::end_cycle() {
  // A handle that was 10005 is 10105 in the next cycle. The base starts over before it would pass
  // 0x40000000, so that handles stay positive.
  handle_base_ = handle_base_ + 100 > 0x40000000 ? 10000 : handle_base_ + 100;
}

// ---------------------------------------------------------------- request files

bool ScreeningDevice::is_open(int32_t handle) const {
  return open_ != kNoFile && handle == handle_of(first_bit_ + open_);
}

// An exchange that was broken off must not keep all later ones out, so a set-up may always begin.
int32_t ScreeningDevice::open(std::string_view name, int32_t flags) {
  if (name.size() < kPrefix || name[kPrefix - 1] != '.') return fail(DeviceError::invalidaccess);
  if (is_busy()) return fail(DeviceError::limitcheck);
  // An unknown prefix yields 6, one more than kDownload, and is then refused as out of turn.
  const auto file = File(std::ranges::find(kRequestFiles, name.substr(0, kPrefix)) - kRequestFiles);
  const bool asks = file == kQueryAsk || file == kSetupAsk;
  // A query begins only at rest or after the result of another. The files that don't ask must
  // follow their predecessor: with `last_` at kSetupAsk (3), only kSetupResult (4) fits.
  const bool in_turn = file == kQueryAsk ? last_ == kNoFile || last_ == kQueryResult
                                         : asks || (file <= kDownload && file == last_ + 1);
  if (!in_turn) return fail(DeviceError::ioerror);
  const int32_t mode = asks || file == kDownload ? kOpenWrite : kOpenRead;
  if ((flags & (kOpenRead | kOpenWrite | kOpenBoth)) != mode)
    return fail(DeviceError::invalidaccess);
  const int32_t id = index_in(name.substr(kPrefix));
  // The asking file chooses the id, and the later files of the exchange must repeat it.
  if (id < 0 || (!asks && id != id_)) return fail(DeviceError::unregistered);
  id_ = id;
  open_ = file;
  // A download may be closed without any chunk, so it counts as exchanged from the start. The
  // other files need their one transfer, or `close` fails.
  exchanged_ = file == kDownload;
  return handle_of(first_bit_ + file);
}

int32_t ScreeningDevice::write(int32_t handle, std::span<const uint8_t> data) {
  if (!is_open(handle)) return fail(DeviceError::unregistered);
  // Comes before the test of `exchanged_`, which is already set for a download and would refuse
  // its chunks.
  if (open_ == kDownload) return download(data);
  if (exchanged_ || (open_ != kQueryAsk && open_ != kSetupAsk)) return fail(DeviceError::ioerror);
  request_.assign(data.begin(), data.end());
  exchanged_ = true;
  return int32_t(data.size());
}

int32_t ScreeningDevice::read(int32_t handle, std::span<uint8_t> data) {
  if (!is_open(handle)) return fail(DeviceError::unregistered);
  if (exchanged_ || (open_ != kQueryResult && open_ != kSetupResult)) {
    return fail(DeviceError::ioerror);
  }
  // Set before the answer is made, so a read that fails uses up the file's one transfer too. The
  // request is moved out with it and can't serve a second result.
  exchanged_ = true;
  if (outcome(answer(open_, std::exchange(request_, {}), data)) < 0) return -1;
  return int32_t(open_ == kQueryResult ? data.size() : std::min<size_t>(data.size(), 4));
}

int32_t ScreeningDevice::close(int32_t handle, bool aborted) {
  if (!is_open(handle)) return fail(DeviceError::unregistered);
  // The file counts as the last one even if it is aborted or was not used, so the order moves on.
  last_ = std::exchange(open_, kNoFile);
  if (last_ == kDownload) {
    // The next screen has to be described anew; only the bits and the phase carry over.
    // `end_download` runs after this, so it finds the other fields at their defaults.
    const ScreenParameters before = std::exchange(screen_, {});
    screen_.bits = before.bits;
    std::ranges::copy(before.phase, screen_.phase);
    end_download();
  }
  return exchanged_ || aborted ? 0 : fail(DeviceError::ioerror);
}

int32_t ScreeningDevice::remove(std::string_view name) {
  if (!name.starts_with("screendel.")) return fail(DeviceError::undefinedfilename);
  if (is_busy()) return fail(DeviceError::ioerror);
  name.remove_prefix(kPrefix);
  if (name != "all" && index_in(name) < 0) return fail(DeviceError::unregistered);
  // "all" isn't six digits long, so it becomes -1, which stands for all screens.
  return outcome(forget_screens(index_in(name)));
}

// ---------------------------------------------------------------- parameters

void ScreeningDevice::add_params(std::initializer_list<screening_param_entry> rows) {
  params_.insert(params_.end(), rows);
}

void ScreeningDevice::add_screen_params() {
  constexpr auto kBoth = screening_param_entry::kBoth;
  add_params({{"RleBits", &screen_.bits},
              {"ScreenFrequency", &screen_.frequency},
              {"ScreenAngle", &screen_.angle},
              {"ScreenIndex", &screen_.index},
              {"ScreenSpotName", &screen_.spot_name, kBoth, 255},
              {"ScreenDefault", &screen_.is_default, kBoth, 0, true},
              {"ScreenId", &screen_.id},
              {"ScreenColorant", &screen_.colorant}});
}

void ScreeningDevice::add_cache_params() {
  add_params({{"RunCacheSize", &capabilities_.cache_size},
              {"RunCacheNumber", &capabilities_.cache_number},
              {"RunCacheConsecutive", &capabilities_.cache_consecutive},
              {"RunZeroLengths", &capabilities_.zero_lengths}});
}

void ScreeningDevice::add_cell_params() {
  constexpr auto kSet = screening_param_entry::kSet;
  // Rows with kSet alone can be set, but `get_param` ignores them even by name.
  add_params({{"ScreenR1", &screen_.cell[0], kSet},
              {"ScreenR2", &screen_.cell[1], kSet},
              {"ScreenR3", &screen_.cell[2], kSet},
              {"ScreenR4", &screen_.cell[3], kSet},
              {"ScreenPhaseX", &screen_.phase[0], kSet},
              {"ScreenPhaseY", &screen_.phase[1], kSet},
              {"NumberColorants", &colorants_, kSet},
              {"DotRadius", &dot_radius_, kSet}});
}

DeviceError ScreeningDevice::changed(std::string_view name, bool) {
  if (name != "Accelerator") return DeviceError::none;
  // The plug-in that is at work on open files stays.
  if (is_busy()) return DeviceError::limitcheck;
  const DeviceError error = binding_.screening_bind_plugin(plugin_name_);
  // Copied after a failure too: nothing is bound then, and the defaults come back. Values set
  // through the cache parameters are replaced as well, since those rows point into
  // `capabilities_`.
  capabilities_ = binding_.capabilities();
  return error;
}

ParamResult ScreeningDevice::set_param(const device_param& param) {
  const auto row = std::ranges::find(params_, param.key(), &screening_param_entry::name);
  if (row == params_.end() || !(row->access & row->kSet)) return ParamResult::ignored;
  // Only integers and booleans are compared with the old value; a text or a real counts as changed
  // each time.
  bool differs = true;
  if (auto* text = std::get_if<std::string*>(&row->field)) {
    // A row without a longest length holds a text of fixed size and takes only one of just that
    // size. The others cut off what is too long.
    if (param.value_type != ParamType::string ||
        (!row->longest && param.text().size() != (*text)->size())) {
      return ParamResult::wrong_type;
    }
    **text = param.text().substr(0, row->longest ? row->longest : param.text().size());
  } else if (auto* real = std::get_if<float*>(&row->field)) {
    if (param.value_type != ParamType::real) return ParamResult::wrong_type;
    **real = param.value.real;
  } else if (param.value_type == (row->boolean ? ParamType::boolean : ParamType::integer)) {
    differs =
        std::exchange(*std::get<int32_t*>(row->field), param.value.integer) != param.value.integer;
  } else {
    return ParamResult::wrong_type;
  }
  return outcome(changed(row->name, differs)) < 0 ? ParamResult::failed : ParamResult::accepted;
}

int32_t ScreeningDevice::start_param() {
  next_param_ = 0;
  return int32_t(
      std::ranges::count_if(params_, [](const auto& row) { return row.access & row.kGet; }));
}

ParamResult ScreeningDevice::get_param(device_param& param) {
  auto row = params_.begin() + ptrdiff_t(next_param_);
  // A lookup by name leaves the position of the enumeration alone. It also reaches kByName rows,
  // which the enumeration skips because they lack the kGet bit.
  if (param.name) {
    row = std::ranges::find(params_, param.key(), &screening_param_entry::name);
  } else {
    row = std::find_if(row, params_.end(), [](const auto& one) { return one.access & one.kGet; });
    // The cap keeps the position within the table: at the end, adding 1 would put the next call's
    // iterator beyond it.
    next_param_ = std::min(size_t(row - params_.begin()) + 1, params_.size());
  }
  if (row == params_.end() || row->access == row->kSet) return ParamResult::ignored;
  if (auto* text = std::get_if<std::string*>(&row->field)) {
    param = string_param(row->name, **text);
  } else if (auto* real = std::get_if<float*>(&row->field)) {
    param = real_param(row->name, **real);
  } else {
    const int32_t value = *std::get<int32_t*>(row->field);
    // A field that is still -1, as `is_default` is at first, reads as false.
    param = row->boolean ? boolean_param(row->name, value > 0) : integer_param(row->name, value);
  }
  return ParamResult::accepted;
}

}  // namespace rip
