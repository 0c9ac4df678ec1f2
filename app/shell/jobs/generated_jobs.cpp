// Jobs that the program writes itself.
#include "app/shell/jobs/generated_jobs.h"

#include "app/shell/alerts.h"
#include "app/shell/jobs/job_sources.h"
#include "core/system/date_text.h"
#include "framework/dv_files.h"
#include "framework/dv_paths.h"
#include "framework/ps_strings.h"

namespace rip {

// Writes small PostScript jobs to files, and queues those that are to run as requests. Both
// writers put the same header comments before their PostScript. queue_generated_job finds a name
// that no waiting request has, writes the file, queues the request and then starts the request
// source, so the request is queued only once its file has been written. write_boot_devices_job
// only writes its file and leaves the running of it to others.
std::string put_ps_job_header(std::string_view title) {
  return "%!PS-Adobe\n%%Title: " + std::string(title) + "\n%%Creator: Tessarine\n%%CreationDate: " +
         date_text(platform::local_time(platform::seconds_since_1970())) +
         "\n%%For: Dravinel\n%%EndComments\n\n";
}

bool queue_generated_job(JobRequest request, std::string_view title, std::string_view body) {
  const std::string stem = request.file;
  // The number goes behind the stem, not behind the last try: with "Proof" and "Proof 2" in the
  // queue the name becomes "Proof 3". Only the queue is asked, not the disk.
  for (int next = 2; IsFileRequested(request.file); ++next) {
    request.file = stem + " " + std::to_string(next);
  }
  if (!WriteDvFile(request.file, put_ps_job_header(title).append(body))) {
    alert("Unable to write the job \"%s\"", request.file);
    return false;
  }
  queue_job_request(std::move(request));
  StartGuiJobQueue();
  return true;
}

bool write_boot_devices_job(std::string_view file) {
  std::string_view root = "/";
  // The prefix lies under the dictionary's mark. When "6 index" runs, three names, two zeros and
  // that mark are above it, so a pair put in before /Prefix would need 8. The cleartomark drops
  // whatever devstatus has left.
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
