// From a client's arguments to a job in the queue.
#include "remote/server/queueing.h"

#include <functional>
#include <optional>
#include <string>

#include "core/devices/device.h"
#include "framework/dv_files.h"
#include "framework/dv_paths.h"
#include "framework/ps_path.h"
#include "platform/process.h"
#include "remote/system/orb.h"
#include "remote/system/threads.h"
#include "remote/system/wire.h"

namespace rip {
namespace {

constexpr CORBA::ULong kLongestOverride = 8191;

enum class QueueStatus {
  queued,
  refused,
  limit,
  file_not_found,
  unknown_setup,
  invalid_parameters
};

struct Queued {
  QueueStatus status;
  int32_t job = 0;
};

Queued queued_as(int32_t job) {
  return {job > 0 ? QueueStatus::queued : QueueStatus::refused, job};
}

void raise_queue_status(QueueStatus status) {
  switch (status) {
    case QueueStatus::queued:
      return;
    case QueueStatus::refused:
      throw CORBA::NO_MEMORY(0, CORBA::COMPLETED_NO);
    case QueueStatus::limit:
      throw CORBA::IMP_LIMIT(0, CORBA::COMPLETED_NO);
    case QueueStatus::file_not_found:
      throw RIPInterface::FileNotFound_1();
    case QueueStatus::unknown_setup:
      throw RIPInterface::InvalidSetupName_1();
    case QueueStatus::invalid_parameters:
      throw RIPInterface::InvalidParameters_1();
  }
}

RemoteJob job_of(JobArguments arguments) {
  if (arguments.override_postscript.length() > kLongestOverride) {
    raise_queue_status(QueueStatus::limit);
  }
  const std::optional<std::string> setup = uni_string_text(arguments.setup_name);
  if (!setup) raise_queue_status(QueueStatus::unknown_setup);
  return {*setup, octet_string_text(arguments.override_postscript)};
}

// `queue` runs on the main thread, once the page setup has been found.
CORBA::ULong run_queue_command(const RemoteJob& job, const std::function<Queued()>& queue) {
  Queued outcome = {QueueStatus::unknown_setup};
  command_queue_run([&] {
    if (remote_services.page_setup_usable(job.page_setup)) outcome = queue();
  });
  raise_queue_status(outcome.status);
  return static_cast<CORBA::ULong>(outcome.job);
}

Queued queue_file(const std::string& ps_name, const RemoteJob& job) {
  if (parse_device_filename(ps_name).kind == DeviceFilename::too_long) return {QueueStatus::limit};
  return queued_as(remote_services.queue_file(ps_name, job));
}

// Empty when it has none.
std::string leaf_name(HostInterface::File_ptr file) {
  TsnTypes::UniString_var root;
  TsnTypes::UniStringList_var components;
  file->get_file_components_1(root.out(), components.out());
  const CORBA::ULong count = components->length();
  return count == 0 ? "" : uni_string_text(components[count - 1]).value_or("");
}

}  // namespace

CORBA::ULong queue_local_file(const TsnTypes::UniString& file_name, JobArguments arguments) {
  const RemoteJob job = job_of(arguments);
  std::string path = uni_string_text(file_name).value_or("");
  // PostScript would look for it in the data folder.
  if (!path.starts_with('/')) path = platform::current_folder() + "/" + path;
  return run_queue_command(job, [&]() -> Queued {
    if (!NativeFileExists(path)) return {QueueStatus::file_not_found};
    return queue_file(PutPsFileNameEx(path, false), job);
  });
}

CORBA::ULong queue_host_file(HostInterface::File_ptr file, JobArguments arguments) {
  const RemoteJob job = job_of(arguments);
  if (CORBA::is_nil(file)) throw CORBA::BAD_PARAM(0, CORBA::COMPLETED_NO);
  omniORB::setClientCallTimeout(file, kPatience);  // the client may have gone meanwhile
  const std::string leaf = leaf_name(file);
  const CORBA::String_var reference = rip_orb()->object_to_string(file);
  return run_queue_command(job, [&]() -> Queued {
    if (leaf.empty()) return {QueueStatus::file_not_found};
    return queue_file("%hostserver%" + std::string(reference.in()) + "/" + FwPsPathEscaped(leaf),
                      job);
  });
}

CORBA::ULong queue_calibration(const RemoteCalibration& calibration, JobArguments arguments) {
  const RemoteJob job = job_of(arguments);
  return run_queue_command(job, [&]() -> Queued {
    if (calibration.sweep_step <= 0 || calibration.sweep_end < calibration.sweep_start) {
      return {QueueStatus::invalid_parameters};
    }
    return queued_as(remote_services.queue_calibration(calibration, job));
  });
}

}  // namespace rip
