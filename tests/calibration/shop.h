// A RIP without windows, an operator who works it between its jobs, and a press for its plates.
#pragma once

#include <map>

#include "app/managers/icc_installation.h"
#include "app/managers/page_setup_manager.h"
#include "app/managers/separations_manager.h"
#include "app/shell/jobs/job_requests.h"
#include "app/shell/jobs/job_sources.h"
#include "app/shell/operator_side.h"
#include "app/shell/start_up.h"
#include "framework/config/config_files.h"
#include "tests/calibration/judge.h"
#include "tests/server/server.h"

namespace rip {

struct MeasuredPlate {
  // The share of ink at a place, in points from the lower left corner.
  double at(double x, double y) const {
    return 1 - uint8_t(pixels.at(size_t(height - 1 - int(y)) * size_t(width) + size_t(x))) / 255.0;
  }

  int width = 0, height = 0;
  std::string pixels;
};

// It gains so much on a tint of 50 %.
inline double printed_area(double ink, double gain = 0.18) {
  return ink + 4 * gain * ink * (1 - ink);
}

class Shop : public testing::Test {
 protected:
  using Step = std::function<void()>;

  Shop() {
    server_.set("Page Setups/Plates",
                "/PageSize [1 0.25] /HWResolution [72 72] /TiffCompress (None)");
  }

  // From its start to a kill, in a process of its own. A step is taken when all jobs are through.
  void work(std::vector<Step> steps) {
    std::fflush(nullptr);
    const pid_t child = fork();
    if (child == 0) be_the_rip(std::move(steps));
    int status = 0;
    waitpid(child, &status, 0);
    EXPECT_EQ(status, 0);
  }

  // ---- For the steps ----

  // Separations of 8 bits, so that a pixel tells a tint.
  static void use_contone_plates(const std::vector<std::string>& spots = {}) {
    SeparationsDevice& device = *GetSeparationsDevice("TIFF");
    StyleBlock block = OpenStyleBlock(device);
    SeparationStyle style = *block.find(5);
    style.summary.format = 2;
    style.summary.output_style = 9;
    style.summary.screened = false;
    style.values_per_component = 256;
    for (const std::string& spot : spots) {
      style.colorants.insert(style.colorants.end() - 1,
                             MakeStyleColorant(spot, StyleColorant::kSpot));
    }
    for (StyleColorant& colorant : style.colorants) colorant.print = StyleColorant::kYes;
    PutSeparationStyle(block, device, style);
    ASSERT_TRUE(SaveStyleBlock(block) && SaveSeparationsManager());
  }

  static void change_page_setup(const std::function<void(PageSetup&)>& change) {
    PageSetupEntry& entry = *FindPageSetupEntry("Plates");
    RevalidatePageSetup(entry);
    PageSetup setup = entry.setup;
    change(setup);
    ASSERT_EQ(SavePageSetup(entry, setup), kConfigValid);
  }

  void print(const std::string& job) {
    server_.dv.write("job.ps", job);
    QueueJob("job.ps", "Plates");
    StartGuiJobQueue();
  }

  static void install(const std::string& path, const char* name, int32_t IccInstallRequest::*use,
                      const char* device = "Printing Press") {
    std::optional<IccInstallation> installation = ReadIccProfile(path);
    ASSERT_TRUE(installation);
    IccInstallRequest& request = installation->request;
    request.name = name;
    request.*use = request.resample = 1;
    request.device = device;
    EXPECT_TRUE(QueueIccInstall(std::move(*installation)));
  }

  // Those that have come since the last call, in their order.
  std::vector<MeasuredPlate> take_plates() {
    std::vector<MeasuredPlate> plates;
    std::vector<std::string> names = server_.files("Output/Plates", ".TIF");
    const std::string log = all_ + server_.said();
    std::ranges::sort(names, {}, [&](const std::string& name) { return log.rfind(name); });
    for (const std::string& name : names) {
      std::istringstream file(shell(server_.dv, "tifftopnm 'Output/Plates/" + name + "'"));
      MeasuredPlate& plate = plates.emplace_back();
      std::string word;
      file >> word >> plate.width >> plate.height >> word;
      plate.pixels = file.str().substr(size_t(file.tellg()) + 1);
      fs::remove(server_.dv / ("Output/Plates/" + name));
    }
    return plates;
  }

  // What the monitor has shown since the last call.
  std::string said() { return std::exchange(monitor_, {}); }

  Server server_;

 private:
  bool is_idle() const {
    return !TakeJobRequest() && server_.files("Spool").empty() &&
           server_.files("PageBuffers", ".PGB").empty();
  }

  [[noreturn]] void be_the_rip(std::vector<Step> steps) noexcept {
    prctl(PR_SET_PDEATHSIG, SIGKILL);
    alarm(250);
    setenv("RIP_DV", server_.dv.path().c_str(), 1);
    size_t next = 0;
    operator_side.show_monitor_text = [&](std::string_view text) {
      (all_ += text, monitor_ += text);
    };
    operator_side.between_jobs = [&] {
      if (!is_idle()) return;
      if (next < steps.size() && !HasFatalFailure()) return steps[next++]();
      if (HasFailure()) std::printf("%s", all_.c_str());
      std::fflush(nullptr);
      _exit(HasFailure());
    };
    boot_gui_rip({}, kCfgRipserver);
  }

  std::string monitor_, all_;
};

}  // namespace rip
