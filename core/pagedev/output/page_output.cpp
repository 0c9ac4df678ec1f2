// Talking to the page output controller, whose refusals may ask for another try.
#include "core/pagedev/output/page_output.h"

#include "core/devices/device_params.h"
#include "core/devices/device_stubs.h"
#include "core/devices/monitor_output.h"
#include "core/interp/dict.h"
#include "core/interp/errors.h"
#include "core/interp/names.h"
#include "core/interp/run.h"
#include "core/interp/stack.h"
#include "core/pagedev/buffers/page_buffer_device.h"
#include "core/pagedev/buffers/run_pool.h"
#include "core/pagedev/page_device.h"

namespace rip {

namespace {

// For calls that may raise an error. The destructor and the quiet questions below use device_find
// instead, so that a missing controller raises nothing there.
device_entry* controller() {
  device_entry* entry = device_find("pagebuffer");
  if (!entry || !entry->type) {
    raise_error(PsError::configurationerror);
    return nullptr;
  }
  return entry;
}

// Asks for a parameter of the given type; false when the controller has none to tell.
bool get(std::string_view name, ParamType type, device_param& param, bool& failed) {
  failed = false;
  device_entry* entry = controller();
  if (!entry) return !(failed = true);
  param = named_param(name, type);
  ParamResult result = entry->type->get_param(entry, &param);
  // An unknown parameter is no failure: `failed` stays false, so the page_output_get functions
  // answer true and leave the caller's value alone.
  if (result == ParamResult::ignored) return false;
  if (result == ParamResult::accepted && param.value_type == type) return true;
  failed = true;
  if (result == ParamResult::accepted) return raise_error(PsError::typecheck);
  if (result == ParamResult::failed) return device_error_to_ps(entry);
  return raise_error(PsError::unregistered);
}

}  // namespace

bool page_output_set(const device_param& param) {
  device_entry* entry = controller();
  if (!entry) return false;
  const ParamResult result = entry->type->set_param(entry, &param);
  if (result == ParamResult::out_of_range) {
    // The message only adds to the log; the PostScript error comes from the conversion below, as
    // for other results.
    monitor_printf("RANGECHECK caused by send pagebuffer\n");
  }
  return param_result_to_ps(result);
}

bool page_output_set(std::string_view name, int32_t value) {
  return page_output_set(integer_param(name, value));
}

bool page_output_set_boolean(std::string_view name, bool value) {
  return page_output_set(boolean_param(name, value));
}

bool page_output_set_real(std::string_view name, double value) {
  return page_output_set(real_param(name, static_cast<float>(value)));
}

bool page_output_set_text(std::string_view name, std::string_view value) {
  return page_output_set(string_param(name, value));
}

// The answer tells whether an error occurred, not whether a value was found. Callers should set a
// default first.
bool page_output_get(std::string_view name, int32_t& value) {
  device_param param;
  bool failed;
  if (get(name, ParamType::integer, param, failed)) value = param.value.integer;
  return !failed;
}

bool page_output_get_boolean(std::string_view name, bool& value) {
  device_param param;
  bool failed;
  if (get(name, ParamType::boolean, param, failed)) value = param.value.boolean;
  return !failed;
}

bool page_output_get_real(std::string_view name, double& value) {
  device_param param;
  bool failed;
  if (get(name, ParamType::real, param, failed)) value = param.value.real;
  return !failed;
}

// ---------------------------------------------------------------- a separation's file

namespace {

// Tells the job's operator procedure how often the output has failed.
bool run_printerupset(int32_t count) {
  ps_object* statusdict = systemdict_lookup(sys_name(sys::statusdict));
  ps_object* procedure = statusdict ? dict_lookup(*statusdict, sys::printerupset) : nullptr;
  // A job without the procedure counts as success. Otherwise the count is pushed as its operand,
  // and a failure of either step ends the retries.
  return !procedure || (push_integer(count) && execute_object(*procedure, true));
}

}  // namespace

// Reads why the controller refused; true when the same call is to be made again.
bool SeparationFile::retry_wanted(bool closing) {
  device_entry* entry = controller();
  // Assumed from the start, so that each early return below reports a failure unless a case sets
  // another request.
  request_ = OutputRequest::failed;
  if (!entry) return false;
  auto error = static_cast<int32_t>(entry->type->last_error(entry));
  // A close that isn't to be repeated has used up the handle. Clearing it keeps the block below
  // and the destructor from closing or aborting it again.
  if (error != kOutputRetryCall && closing) handle_ = -1;
  if ((error == kOutputRestartSeparation || error == kOutputBandStore) && handle_ >= 0) {
    // What was written so far is closed first, which may bring an answer of its own.
    int32_t closed = entry->type->close_file(entry, handle_);
    handle_ = -1;
    // The answer of the close replaces the first one. If a restart was asked for but the close
    // reports a finished page, the separation ends there without a call of printerupset.
    if (closed < 0) error = static_cast<int32_t>(entry->type->last_error(entry));
  }
  switch (error) {
    case kOutputPageFinished:
      request_ = OutputRequest::page_finished;
      return false;
    case kOutputRestartSeparation:
    case kOutputRetryCall:
    case kOutputBandStore:
      // The count is passed before it grows, so the procedure gets 0 at the first failure, 1 at
      // the second. Retries, restarts and copies share it.
      if (!run_printerupset(errors_++)) return false;
      // Only this case repeats the call at once. The others answer false, and the caller reads
      // request() to learn that it must open the file again. If poll() fails, the request stays
      // `failed`.
      if (error == kOutputRetryCall) return poll();
      request_ =
          error == kOutputBandStore ? OutputRequest::copy_bands : OutputRequest::restart_separation;
      return false;
    default:
      return device_error_to_ps(entry);
  }
}

template <typename Call>
bool SeparationFile::repeated(Call&& call, bool closing) {
  device_entry* entry = controller();
  if (!entry) {
    request_ = OutputRequest::failed;
    return false;
  }
  // The whole call is made again each time, including its seek, so a repeated write starts from
  // the right band.
  while (!call(entry)) {
    if (!retry_wanted(closing)) return false;
  }
  request_ = OutputRequest::none;
  return true;
}

SeparationFile::~SeparationFile() {
  if (handle_ < 0) return;
  device_entry* entry = device_find("pagebuffer");
  if (entry) entry->type->abort_file(entry, handle_);
}

bool SeparationFile::open(bool again) {
  // Going on keeps what was written; a new separation creates or empties its file. The
  // controller's page_open takes only these two combinations of flags.
  int32_t flags = again ? kOpenBoth : kOpenWrite | kOpenCreate | kOpenTruncate;
  return repeated([&](device_entry* entry) {
    handle_ = entry->type->open_file(entry, "", flags);
    return handle_ >= 0;
  });
}

bool SeparationFile::write_band(int64_t band, std::span<const uint8_t> data) {
  return repeated([&](device_entry* entry) {
    // Set afresh at each try, because the seek gets a pointer to it and may change it.
    int64_t position = band;
    auto size = static_cast<int32_t>(data.size());
    return entry->type->seek_file(entry, handle_, &position, Whence::start) &&
           entry->type->write_file(entry, handle_, data.data(), size) == size;
  });
}

// Neither raises an error nor changes request(), as a refusal here only means that there is
// nothing to tell.
bool SeparationFile::ask(int32_t code, void* answer) const {
  device_entry* entry = device_find("pagebuffer");
  return entry && entry->type && entry->type->ioctl &&
         entry->type->ioctl(entry, handle_, code, answer) >= 0;
}

std::shared_ptr<const BandConversion> SeparationFile::conversion() const {
  std::shared_ptr<const BandConversion> conversion;
  return ask(pgb_ioctl_get_conversion, &conversion) ? conversion : nullptr;
}

std::optional<BandCoding> SeparationFile::coding() const {
  std::optional<BandCoding> coding;
  // The controller also accepts this question for a page that doesn't go to disk, and then leaves
  // the optional empty. Acceptance alone doesn't mean that bands can be coded.
  return ask(pgb_ioctl_get_coding, &coding) ? coding : std::nullopt;
}

// Like write_band, but the data goes through a control call after the seek. A refusal passes
// through the retries, unlike one in ask().
bool SeparationFile::write_by_control(int32_t band, int32_t code, const void* argument) {
  return repeated([&](device_entry* entry) {
    int64_t position = band;
    return entry->type->seek_file(entry, handle_, &position, Whence::start) && entry->type->ioctl &&
           entry->type->ioctl(entry, handle_, code, const_cast<void*>(argument)) >= 0;
  });
}

bool SeparationFile::write_converted(int32_t band, std::span<const uint8_t> data) {
  // The address is that of the span itself, not of its bytes; the controller reads a span from it.
  return write_by_control(band, pgb_ioctl_write_converted, &data);
}

bool SeparationFile::write_coded(int32_t band, const CodedBand& coded) {
  return write_by_control(band, pgb_ioctl_write_coded, &coded);
}

bool SeparationFile::write_line(int64_t line, const RunChain& runs, bool complete) {
  // The parameter is sent only when it changes. It starts out empty, which differs from both
  // values, so the first line sends it: true, true, false makes two calls.
  if (std::exchange(lines_complete_, complete) != complete &&
      !page_output_set_boolean("RunLineComplete", complete)) {
    return false;
  }
  return write_band(line, LentRunLine(runs).bytes());
}

bool SeparationFile::read_band(int32_t band, std::span<uint8_t> data) {
  return repeated([&](device_entry* entry) {
    int64_t position = band;
    auto size = static_cast<int32_t>(data.size());
    return entry->type->seek_file(entry, handle_, &position, Whence::start) &&
           entry->type->read_file(entry, handle_, data.data(), size) == size;
  });
}

bool SeparationFile::close() {
  // Closing twice, or without an open file, succeeds and leaves request() as it was.
  if (handle_ < 0) return true;
  constexpr bool kClosing = true;
  return repeated(
      [&](device_entry* entry) {
        if (entry->type->close_file(entry, handle_) < 0) return false;
        // Cleared only on success. After a failure retry_wanted decides, and it keeps the handle
        // if the close is to be repeated.
        handle_ = -1;
        return true;
      },
      kClosing);
}

void page_output_delete_separations(int32_t count) {
  device_entry* entry = device_find("pagebuffer");
  if (!entry || !entry->type) return;
  for (int32_t separation = 1; separation <= count; ++separation) {
    const device_param param = integer_param("Separation", separation);
    // Separations count from 1. The deletion gets an empty name, so this parameter has to select
    // the separation first. Results are ignored, so one that has no file doesn't stop the rest,
    // and the parameter keeps the last number afterwards.
    entry->type->set_param(entry, &param);
    entry->type->delete_file(entry, "");
  }
}

}  // namespace rip
