// The interface for remote clients: not built, so nobody hears of anything.
#pragma once

#include <cstdint>
#include <string_view>

namespace rip {

struct PageDescription;
struct ProgressSlot;

inline void rip_remote_start(std::string_view /*client_reference*/, int /*base_port*/,
                             int /*instance*/, std::string_view /*host_name*/) {}
inline void rip_remote_stop() {}
inline bool remote_interface_started() {
  return false;
}
inline bool remote_instance_is_persistent() {
  return false;
}
inline void remote_set_instance_persistent(bool /*persistent*/) {}
inline bool remote_set_iiop_local_host(std::string_view /*host*/) {
  return true;
}
inline bool remote_set_iiop_local_host_policy(std::string_view /*policy*/) {
  return true;
}
inline void remote_start_command_drain() {}
inline void remote_register_naming() {}

inline void remote_job_started(int32_t /*job*/) {}
inline void remote_job_page_ripped(int32_t /*job*/, int32_t /*pages*/) {}
inline void remote_job_finished(int32_t /*job*/, bool /*failed*/) {}
inline void remote_monitor_text(std::string_view /*text*/, int32_t /*job*/) {}  // -1: between jobs
inline void remote_notify_inputs_enabled(bool /*enabled*/) {}
inline void remote_notify_job_name(int32_t /*job*/, std::string_view /*name*/) {}
inline void remote_notify_page_saved(const PageDescription& /*page*/, std::string_view /*file*/) {}
inline void remote_progress_start(const ProgressSlot& /*slot*/) {}
inline void remote_progress_update(const ProgressSlot& /*slot*/) {}
inline void remote_progress_end(const ProgressSlot& /*slot*/) {}

}  // namespace rip
