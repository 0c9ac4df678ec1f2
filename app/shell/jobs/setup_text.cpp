// The texts that set up jobs. Names go in behind their lengths, so none can be taken for a command.
#include "app/shell/jobs/setup_text.h"

#include "app/managers/page_setup_manager.h"
#include "app/managers/separations_manager.h"
#include "app/managers/style_rasters.h"
#include "app/shell/channels/channel_names.h"
#include "app/shell/jobs/job_numbers.h"
#include "app/shell/rip_configuration.h"
#include "framework/ps_path.h"
#include "framework/ps_strings.h"

namespace rip {
namespace {

// Builds the PostScript that sets up each kind of job. One function for each kind fills a JobSetup
// with its number, names and pieces of PostScript, and SetupText joins these: page setup, job
// name, I/O mode, `before`, the opening of the files, `after`. In the setups made here `after`
// ends by pushing true or false. The pieces depend on this order: `before` mounts or updates
// devices that the files are then opened on, and `after` deals with what the opening has left on
// the stack.
const std::string kProvider = "/TsnConfigProvider /ProcSet findresource ";
constexpr const char* kConfigure =
    "/TsnConfigureRIP /ProcSet findresource /DoConfigureRIP get exec\n";
// The pages of a flat bring their device and its settings: no page setup can keep it from going
// out, nor can the procedures of an older data folder.
constexpr const char* kFlatDevice =
    " (%pagebuffer%) dup serverdict /compression get setdevparams "
    "<< /RasterRDWR (tpPGBRDWRDevice) >> setdevparams";

// The procedure reads the text itself.
std::string call_with_text(std::string_view procedure, const std::string& text) {
  // The scanner takes the one space behind exec, so the text must follow it directly. For "ab" the
  // line begins with 2 and ends with "exec ab". The length is in bytes.
  return std::to_string(text.size()) + " " + kProvider + "/" + std::string(procedure) +
         " get exec " + text;
}

std::string temporary_string(const std::string& text) {
  // The space at the end is not part of the string; it parts the text from the next token.
  return std::to_string(text.size()) + " readtmpstring " + text + " ";
}

// With both its percent signs; empty when it has none.
std::string device_part(const std::string& file) {
  // Starts behind the first percent sign and steps over whatever follows a backslash, so an
  // escaped percent sign does not end the name. "%os%Jobs/a" gives "%os%", and "Jobs/a" gives
  // nothing.
  for (size_t i = 1; file.starts_with('%') && i < file.size(); i += file[i] == '\\' ? 2 : 1) {
    if (file[i] == '%') return file.substr(0, i + 1);
  }
  return {};
}

std::string rasters_for(std::string_view page_setup) {
  PageSetupEntry* entry =
      FindPageSetupEntry(page_setup.empty() ? GetDefaultPageSetup() : std::string(page_setup));
  // A page setup that is not found gives no rasters, and the job is set up without them.
  if (!entry) return {};
  // The entry and its separation styles are brought up to date before the rasters are read from
  // them.
  RevalidatePageSetup(*entry);
  RefreshSeparationStyles(entry->setup.device);
  return StyleRasters(entry->setup.device, entry->setup.style);
}

std::string file_part(const JobSetup& job) {
  std::string formats = "/PS ";
  // The Executive reads PostScript only, a channel also PDF, and a request all the formats. The
  // mark in the text below shows openreadfile where the list begins.
  if (job.kind == JobKind::request || job.kind == JobKind::channel) formats += "/PDF ";
  if (job.kind == JobKind::request) formats += "/TIFF /JFIF /EPS /FLAT /GIF ";
  // Opening the output runs under stopped, so a failure leaves true on the stack instead of
  // breaking off the setup. `after` must take that boolean: a request and the Executive pop it, a
  // channel tests it.
  return kProvider + "begin " + temporary_string(job.input) + "mark " + formats + " openreadfile " +
         temporary_string(job.output) + "w& /file load stopped end\n";
}

}  // namespace

JobSetup BootJobSetup(bool configure) {
  JobSetup job = {JobKind::boot, next_job_number()};
  // The configuration, if wanted, runs before the boot devices are mounted. The pop drops the
  // procedure set that findresource leaves.
  job.before = (configure ? kConfigure : "") + kProvider +
               "pop serverdict begin /altout (%monitor%) (w) file def execdict begin /print "
               "/altprint load def end end (Sys/BootDevices)(r&)file cvx exec\n";
  if (const RipOptions& options = rip_configuration.options; options.load_prep_on_startup) {
    // The name is written as a PostScript string here, as it is an operand of file and no length
    // goes with it. With userdict on top, what the prep file defines goes there.
    job.before += "userdict begin " + PutPsString("PrepFiles/" + options.startup_prep.text()) +
                  "(r&)file cvx exec end\n";
  }
  // There is no input and so no boolean from an opening: nothing to pop.
  job.after = "false";
  return job;
}

JobSetup ConfigurationJobSetup() {
  return {.kind = JobKind::configuration,
          .number = next_job_number(),
          .before = kConfigure,
          .after = "false"};
}

JobSetup RequestJobSetup(const JobRequest& request) {
  // When the path has no last part, the job goes by its whole name.
  const std::string leaf = FwPsPathUnescaped(FwPsPathLeafName(request.file));
  JobSetup job = {.kind = JobKind::request,
                  .number = request.number,
                  .name = leaf.empty() ? request.file : leaf,
                  .procedure = SetupProcedureName(request.kind),
                  .input = request.file,
                  .output = "%monitor%"};
  // A flat keeps an empty page setup, by which ReportJob knows it. SetupText still calls its
  // procedure, with a text of length 0.
  if (request.kind != JobRequestKind::flat) {
    job.page_setup = PutPageSetupPsName(request.page_setup);
    job.rasters = rasters_for(request.page_setup);
  }
  if (const std::string device = device_part(request.file); !device.empty()) {
    job.before = call_with_text("mountifneeded", device);
  }
  // Appended, as the device of the file may have to be mounted too. The piece begins with a space,
  // which keeps it apart from the device name before it.
  if (request.kind == JobRequestKind::flat) job.before += kFlatDevice;
  if (!request.override_ps.empty()) {
    // Without the space at the end, the override's last token would run into pop.
    job.after = call_with_text("consumeOverridePS", request.override_ps) + " ";
  }
  job.after += "pop true";
  return job;
}

JobSetup ChannelJobSetup(std::string_view channel, std::string_view page_setup) {
  // One device serves for both directions: the job is read from it and the answers go back to it.
  // When it cannot be opened for writing, the test in `after` runs openmonitor instead.
  const std::string device = ChannelDeviceName(channel);
  return {
      .kind = JobKind::channel,
      .number = next_job_number(),
      .name = std::string(channel),
      .procedure = SetupProcedureName(JobRequestKind::page),
      .page_setup = PutPageSetupPsName(page_setup),
      .rasters = rasters_for(page_setup),
      .input = device,
      .output = device,
      .before = kProvider +
                "begin /TsnPluginIO /ProcSet findresource begin updateinputplugindevices end end ",
      .after = " " + kProvider + "begin /openmonitor load end if true"};
}

JobSetup ExecutiveJobSetup(std::string_view page_setup) {
  // %exec% is mounted in `before`, as both of its files are opened right after that.
  return {.kind = JobKind::executive,
          .number = next_job_number(),
          .procedure = SetupProcedureName(JobRequestKind::page),
          .page_setup = PutPageSetupPsName(page_setup),
          .rasters = rasters_for(page_setup),
          .input = "%exec%",
          .output = "%exec%",
          .before = "(%exec%) dup devmount pop << /DeviceType 7 /Enable true >> setdevparams",
          .after = "pop true",
          .software_io_mode = 1};
}

std::string SetupText(const JobSetup& job) {
  std::string text;
  if (!job.procedure.empty()) {
    text = "/" + job.procedure + " " + call_with_text("makesetrealdevice", job.page_setup);
  }
  // The line end closes the name, whose length has been given, and parts it from statusdict.
  if (!job.name.empty()) text += call_with_text("makesetjobname", job.name) + "\n";
  text += "statusdict begin " + std::to_string(job.software_io_mode) + " setsoftwareiomode end\n";
  if (!job.before.empty()) text += job.before + "\n";
  // Boot and configuration jobs have no input, so nothing is opened for them.
  if (!job.input.empty()) text += file_part(job);
  if (!job.after.empty()) text += job.after + "\n";
  return text;
}

}  // namespace rip
