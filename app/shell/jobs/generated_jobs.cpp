// Jobs that the program writes itself.
#include "app/shell/jobs/generated_jobs.h"

#include "core/system/date_text.h"
#include "framework/dv_files.h"
#include "framework/dv_paths.h"
#include "framework/ps_strings.h"

namespace rip {

std::string put_ps_job_header(std::string_view title) {
  return "%!PS-Adobe\n%%Title: " + std::string(title) + "\n%%Creator: Tessarine\n%%CreationDate: " +
         date_text(platform::local_time(platform::seconds_since_1970())) +
         "\n%%For: Dravinel\n%%EndComments\n\n";
}

bool write_boot_devices_job(std::string_view file) {
  std::string_view root = "/";
  return WriteDvFile(file, put_ps_job_header(file) + "statusdict begin\n\n  mark " +
                               PutPsString(PutPsDevicePrefix(root)) +
                               " dup devstatus not {\n"
                               "    dup devmount pop\n"
                               "    <<\n"
                               "      /Password 0\n"
                               "      /DeviceType 0\n"
                               "      /Prefix 6 index\n"
                               "      /SearchOrder -1\n"
                               "      /Enable true\n"
                               "    >> setdevparams\n"
                               "  } if\n"
                               "  cleartomark\n\nend\n");
}

}  // namespace rip
