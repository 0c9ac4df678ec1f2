// The device that installs ICC profiles.
#include "calibration/icc/icc_device.h"

#include <algorithm>
#include <new>

#include "calibration/icc/icc_install.h"
#include "calibration/services.h"
#include "core/devices/device_stubs.h"
#include "core/devices/files/file_record.h"
#include "core/interp/access.h"
#include "core/interp/stack.h"
#include "core/interp/vm.h"
#include "framework/ps_strings.h"
#include "framework/resource_paths.h"

namespace rip {
namespace {

using Stubs = DeviceStubs<struct IccDevice>;
using Request = IccInstallRequest;

// Lets PostScript install a profile by setting parameters on a device and then reading from it
// like a file. Each mounted device keeps its parameters in a Mounted built in its private data.
// Opening clears the shared answer, the first read runs install on the file on top of the operand
// stack, and further reads hand out the rest of the text. install cuts the wishes down to what
// profile and device allow, has the resources made and puts the job's PostScript before the
// results. Files made for a job are noted with their save level, and a restore hook deletes them.
struct Mounted {
  Request request;
  int32_t next_param = 0;
};

// The cast holds for devices of this type after init_device has built the Mounted.
Mounted& mounted(device_entry* device) {
  return *static_cast<Mounted*>(device->private_data);
}

// ---------------------------------------------------------------- parameters

// The first ten are the uses, which the results list.
constexpr std::string_view kParams[] = {"Resample",
                                        "Emulation",
                                        "InterpretAs",
                                        "DeviceLink",
                                        "NamedColors",
                                        "Profile",
                                        "CRD0",
                                        "CRD1",
                                        "CRD2",
                                        "CRD3",
                                        "Name",
                                        "DeviceName",
                                        "CalibrationProfile",
                                        "JobLocal"};
// The order of kParams is shared with the two functions below: indexes 0 to 5 are single fields, 6
// to 9 the renderings, 10 to 12 texts and 13 the boolean JobLocal. A new name must keep all three
// in step.
constexpr size_t kUses = 10, kParamCount = std::size(kParams);

int32_t& use_field(Request& request, size_t index) {
  constexpr int32_t Request::*kFields[] = {&Request::resample,     &Request::emulation,
                                           &Request::interpret,    &Request::device_link,
                                           &Request::named_colors, &Request::calibration};
  // Past the uses there is one boolean left, JobLocal. For the renderings, CRD2 has index 8 and so
  // reaches renderings[8 - 6].
  if (index >= kUses) return request.temporary;
  return index < std::size(kFields) ? request.*kFields[index]
                                    : request.renderings[index - std::size(kFields)];
}

// Null for a boolean.
ConfigName* text_field(Request& request, size_t index) {
  ConfigName* fields[] = {&request.name, &request.device, &request.base_profile, nullptr};
  return index < kUses ? nullptr : fields[index - kUses];
}

// An unknown key gives kParamCount, which both callers check before they use the index.
size_t index_of(const device_param* param) {
  return size_t(std::ranges::find(kParams, param->key()) - kParams);
}

ParamResult icc_set_param(device_entry* device, const device_param* param) {
  Stubs::accept();
  const size_t index = index_of(param);
  if (index == kParamCount) return ParamResult::ignored;
  Request& request = mounted(device).request;
  ConfigName* text = text_field(request, index);
  if (param->value_type != (text ? ParamType::string : ParamType::boolean)) {
    return ParamResult::wrong_type;
  }
  if (!text) {
    use_field(request, index) = param->value.boolean != 0;
    return ParamResult::accepted;
  }
  *text = param->text();
  // The field is assigned first and then compared, which shows whether ConfigName could keep the
  // text unchanged. A text refused here has still replaced the old value.
  return *text == param->text() ? ParamResult::accepted : ParamResult::out_of_range;
}

ParamResult icc_get_param(device_entry* device, device_param* param) {
  Stubs::accept();
  Mounted& own = mounted(device);
  // A name asks for that parameter; without one, each call moves on to the next, from where
  // start_param set the counter to 0.
  const size_t index = param->name ? index_of(param) : size_t(own.next_param++);
  if (index >= kParamCount) return ParamResult::ignored;
  const ConfigName* text = text_field(own.request, index);
  *param = text ? string_param(kParams[index], *text)
                : boolean_param(kParams[index], use_field(own.request, index));
  return ParamResult::accepted;
}

// ---------------------------------------------------------------- the files of jobs

// What has been loaded from one goes with the restore, and so does the file.
struct JobFile {
  std::string path;
  int save_level;
};
std::vector<JobFile> job_files;

// Drops the files noted at a deeper level than the one given: with level 1, a file from level 2 is
// deleted and one from level 1 stays.
bool delete_job_files(int level) {
  std::erase_if(job_files, [level](const JobFile& file) {
    if (file.save_level > level) BootFsDeleteFile(file.path);
    return file.save_level > level;
  });
  return true;
}

// ---------------------------------------------------------------- installing

IccResult open_operand(IccImport& import) {
  constexpr int32_t kBlock = 1 << 16;
  if (operand_count() < 1 || !operand(0).is(PsType::file) || !file_is_live(operand(0))) {
    return IccResult::not_found;
  }
  file_record* file = operand(0).file;
  // The profile is read from its beginning, wherever the job has left the file, so it has to be
  // seekable.
  if (!readable(operand(0)) || !file->is_input() || !file_is_seekable(file) ||
      !file->methods->set_position(file, 0)) {
    return IccResult::io_error;
  }
  std::string bytes;
  uint8_t* block;
  // The loop ends once the size has passed kLargest, so an endless file cannot fill the memory.
  for (int32_t count;
       bytes.size() <= IccProfile::kLargest && file_get_bytes(file, kBlock, block, count);) {
    bytes.append(reinterpret_cast<const char*>(block), size_t(count));
  }
  // The loop ends in the same way at the end of the file and on a failure; the flag tells them
  // apart.
  if (file->flags & kFileIoError) return IccResult::io_error;
  return icc_import_open(import, std::move(bytes));
}

// Clears each use that the profile's capabilities do not cover. It needs request.describe to have
// run, and calibration must be settled before the loop, which reads it.
void keep_to_what_is_possible(Request& request) {
  auto needs = [&](int32_t& use, IccCapability capability) {
    if (!(request.capabilities & capability)) use = 0;
  };
  if (!device_takes_color_space(request.device, request.device_channels)) request.calibration = 0;
  needs(request.resample, kIccResample);
  needs(request.emulation, kIccCalibration);
  needs(request.calibration, kIccCalibration);
  needs(request.interpret, kIccColorSpace);
  needs(request.device_link, kIccDeviceLink);
  needs(request.named_colors, kIccNamedColors);
  for (size_t intent = 0; intent < kIccIntents; ++intent) {
    needs(request.renderings[intent], icc_intent_flag(intent));
    // Outside a job, renderings go along with a calibration profile. If the device does not take
    // the colour space, Profile is cleared and CRD0 to CRD3 with it.
    if (!request.calibration && !request.temporary) request.renderings[intent] = 0;
  }
  if (request.base_profile.empty()) request.base_profile = "Linear";
}

bool has_a_place(const Request& request) {
  const auto& exists = calibration_services.device_exists;
  // Without a device_exists service, the press device is the one place left for a profile that is
  // not temporary.
  return request.temporary || request.device == kPressDevice || (exists && exists(request.device));
}

std::string results_text(Request& request, std::string_view summary, bool success) {
  std::string text = "<<\n/DescriptionTag " + PutPsString(summary) + "\n";
  for (size_t index = 0; index < kUses; ++index) {
    // A use has three states: positive is listed as true, negative as false, and zero is left out.
    const int32_t use = use_field(request, index);
    if (use) text.append("/").append(kParams[index]).append(use > 0 ? " true\n" : " false\n");
  }
  return text + (success ? ">>\ntrue\n" : ">>\nfalse\n");
}

// Whether there is anything that it is to be made into.
bool has_uses(Request& request) {
  for (size_t index = 0; index < kUses; ++index) {
    // Resample by itself does not count as something to make, though results_text lists it.
    if (kParams[index] != "Resample" && use_field(request, index)) return true;
  }
  return false;
}

// Of profiles that jobs bring along, their procedure set tells.
void report_no_use(const Request& request) {
  if (request.temporary) return;
  // With a place to go to, the profile can have failed only for want of a use that it supports.
  if (has_a_place(request)) {
    calibration_report("Profile \"%s\" is of no kind that can be installed so\n", request.name);
  } else {
    calibration_report("Profile \"%s\" is not installed: there is no device \"%s\"\n", request.name,
                       request.device);
  }
}

// On a copy, so that the parameters stay as they were set for the next profile.
std::string install(Request request) {
  IccImport import;
  if (const IccResult opened = open_operand(import); opened != IccResult::ok) {
    icc_install_report(opened, request.name);
    return results_text(request, "", false);
  }
  if (request.name.empty()) request.name = import->name;
  request.describe(*import);
  // Taken before the uses are cut down, to tell a request for nothing from one of which nothing is
  // left. The first still goes to the installer; the second is reported and fails.
  const bool asked = has_uses(request);
  keep_to_what_is_possible(request);
  IccJobResources job;
  const bool possible = !asked || (has_a_place(request) && has_uses(request));
  if (!possible) report_no_use(request);
  const bool success = possible && install_icc_profile(import, request, &job) == IccResult::ok;
  // The files are noted whether or not the installation succeeded, so those of a failed one are
  // deleted as well.
  for (std::string& path : job.files) job_files.push_back({std::move(path), vm->save_level});
  // The job's own PostScript runs first, so that the results and the success flag end up on top of
  // the stack.
  return job.postscript + results_text(request, import->summary, success);
}

// What is left to be read; nothing before the installation. All mounted devices share it.
std::optional<std::string> answer;

int32_t icc_read(device_entry* device, int32_t /*handle*/, uint8_t* buffer, int32_t size) {
  if (!answer) {
    // If the operand is a file on this device, reading it comes back into this function; an answer
    // that is present but empty ends that read instead of starting a second installation.
    answer = "";  // for a profile that is read from this very device
    answer = install(mounted(device).request);
  }
  // An answer of 2500 bytes read with buffers of 1024 goes out as 1024, 1024 and 452, and then 0.
  const size_t count = answer->copy(reinterpret_cast<char*>(buffer), size_t(size));
  answer->erase(0, count);
  return Stubs::accept(int32_t(count));
}

int32_t icc_open(device_entry* /*device*/, const char* /*name*/, int32_t flags) {
  if (flags & (kOpenWrite | kOpenBoth)) return Stubs::refuse(DeviceError::invalidaccess);
  register_restore_hook(delete_job_files);
  // Makes the next read install afresh. As the answer is shared, this also drops what a reader of
  // another mounted device has not fetched yet.
  answer.reset();
  return Stubs::accept();
}

}  // namespace

IccInstallRequest* icc_device_request(std::string_view name) {
  device_entry* device = device_find(name);
  // The type is compared before the cast, because the private data of other device types holds no
  // Mounted.
  return device && device->type == &icc_device_type ? &mounted(device).request : nullptr;
}

constinit device_type icc_device_type = [] {
  constexpr int32_t kBufferSize = 1024;
  device_type type = Stubs::type(1003, 0);
  type.private_size = sizeof(Mounted);
  type.init_device = [](device_entry* device) {
    // The request has members with constructors, so the raw private data must be built in place
    // before it is used.
    new (device->private_data) Mounted;
    return Stubs::accept();
  };
  type.open_file = icc_open;
  type.read_file = icc_read;
  type.close_file = type.abort_file = [](device_entry*, int32_t) { return Stubs::accept(); };
  type.set_param = icc_set_param;
  type.start_param = [](device_entry* device) {
    mounted(device).next_param = 0;
    return Stubs::accept(kParamCount);
  };
  type.get_param = icc_get_param;
  type.dismount_device = [](device_entry*) { return Stubs::accept(); };
  type.buffer_size = [](device_entry*) { return Stubs::accept(kBufferSize); };
  return type;
}();

}  // namespace rip
