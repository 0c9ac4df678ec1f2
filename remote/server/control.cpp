// The servant of RIPControl. What touches the shell is a command for the main thread.
#include "remote/server/control.h"

#include <mutex>
#include <utility>
#include <vector>

#include "Names.hh"
#include "core/host_services.h"
#include "remote/notify/admins.h"
#include "remote/server/font_list.h"
#include "remote/server/queueing.h"
#include "remote/system/orb.h"
#include "remote/system/server_process.h"
#include "remote/system/threads.h"
#include "remote/system/wire.h"

namespace rip {
namespace {

using namespace RIPInterface;
using namespace TsnTypes;

class RIPControlServant : public POA_RIPInterface::RIPControl, public server_module_servant {
 public:
  explicit RIPControlServant(std::string instance_name)
      : server_module_servant(Names::NamesConstants::rip_interface_id),
        instance_name_(std::move(instance_name)) {}

  // ---- what it is

  CORBA::ULong rip_control_impl_version() override { return RIPControlImplVersion; }
  CORBA::ULong component_version_impl_version() override { return 1; }

  TsnSystem::ComponentVersionInfo* component_version_info_1() override {
    return new TsnSystem::ComponentVersionInfo{
        5, 5, 1, TsnSystem::Released, "5.5 Revision 1c", product_name_.c_str()};
  }

  UniString* uni_get_instance_name_7() override {
    return new UniString(uni_string(instance_name_));
  }

  void identify_rip_controller_11(const OctetString& identity) override {
    std::scoped_lock lock(controller_mutex_);
    controller_ = octet_string_text(identity);
  }

  MonitorAdmin_ptr get_monitor_admin_1() override {
    return MonitorAdmin::_duplicate(admins_.monitor);
  }
  ProgressAdmin_ptr get_progress_admin_1() override {
    return ProgressAdmin::_duplicate(admins_.progress);
  }
  JobStatusAdmin_ptr get_job_admin_1() override {
    return JobStatusAdmin::_duplicate(admins_.job_status);
  }
  RIPStatusAdmin_ptr get_rip_admin_14() override {
    return RIPStatusAdmin::_duplicate(admins_.rip_status);
  }

  // ---- what it has

  UniStringList* uni_get_page_setup_names_6() override {
    std::vector<std::string> names;
    command_queue_run([&] { names = remote_services.page_setup_names(); });
    return new UniStringList(uni_string_list(names));
  }

  UniStringList* uni_list_installed_fonts_13() override {
    return new UniStringList(uni_string_list(await_font_list(kPatienceWithRip)));
  }

  void get_input_channels_running_4(CORBA::Boolean& active, CORBA::Boolean& running) override {
    InputChannelState state = {};
    command_queue_run([&] { state = remote_services.input_channels(); });
    active = state.active;
    running = state.running;
  }

  // ---- what it does

  void quit_1() override {
    refuse_requests();
    command_queue_post(remote_services.quit);
  }

  void kill_job_1() override { command_queue_post(remote_services.kill_running_job); }

  void set_input_channels_running_4(CORBA::Boolean running) override {
    command_queue_run([=] { remote_services.set_input_channels(running); });
  }

  CORBA::ULong uni_queue_local_file_1(const UniString& file, const UniString& setup,
                                      const OctetString& override_ps) override {
    return queue_local_file(file, {setup, override_ps});
  }

  CORBA::ULong uni_queue_hostserver_file_8(HostInterface::File_ptr file, const UniString& setup,
                                           const OctetString& override_ps) override {
    return queue_host_file(file, {setup, override_ps});
  }

  CORBA::ULong uni_queue_calibration_strip_2(CalibrationTargetType type,
                                             CalibrationColorants colorants, const UniString& setup,
                                             const OctetString& override_ps) override {
    return queue_calibration({type, colorants}, {setup, override_ps});
  }

  CORBA::ULong uni_queue_exposure_sweep_2(CalibrationColorants colorants, const UniString& setup,
                                          const OctetString& override_ps, CORBA::Long start,
                                          CORBA::Long step, CORBA::Long end) override {
    return queue_calibration({RemoteCalibration::kExposureSweep, colorants, start, step, end},
                             {setup, override_ps});
  }

 private:
  const std::string instance_name_, product_name_ = host_services.product_name;
  const Admins admins_ = activate_admins();
  std::mutex controller_mutex_;
  std::string controller_;  // only kept
};

}  // namespace

POA_RIPInterface::RIPControl* new_control_servant(const std::string& instance_name) {
  return new RIPControlServant(instance_name);
}

}  // namespace rip
