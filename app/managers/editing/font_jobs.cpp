// Writes the jobs of the font commands.
#include "app/managers/editing/font_jobs.h"

#include <algorithm>

#include "app/shell/jobs/generated_jobs.h"
#include "framework/dv_files.h"
#include "framework/dv_paths.h"
#include "framework/ps_path.h"
#include "framework/ps_strings.h"

namespace rip {
namespace {

// Puts together the PostScript text of each font command and passes it to queue_generated_job(),
// so nothing here alters a font directly. Installing and deleting share the wrapper
// converter_call() and differ in their items and in the procedure called, while listing and
// proofing write their own text. Only a proof passes on a page setup; the other jobs leave it
// empty. InstalledFontNames() stands apart and reads the font folders at once.
void queue_font_job(const char* title, const std::string& body, JobRequestKind kind,
                    const std::string& page_setup = {}) {
  queue_generated_job({.file = "tmp/fontlist", .page_setup = page_setup, .kind = kind}, title,
                      body);
}

// The items are run between the begin and end of TsnConfigProvider, so names used in them, such as
// mountifneeded, are looked up there first. The brackets gather what the items leave into an
// array, which stays on the operand stack for `procedure`.
std::string converter_call(const std::string& items, const std::string& procedure) {
  return "{/TsnConfigProvider /ProcSet findresource begin}serverdict /execlevel2 get exec [\n" +
         items + "] end\n{/TsnFontConverter /ProcSet findresource begin " + procedure +
         " end}serverdict /execlevel2 get exec\n";
}

}  // namespace

std::vector<std::string> InstalledFontNames() {
  std::vector<std::string> names;
  for (const char* folder : {"fonts/", "CIDFont/"}) {
    // The name of a font may be longer than that of a record.
    for (const std::string& file : DvFolderFiles(folder)) {
      names.push_back(FwPsPathUnescaped(FwPsPathLeafName(file)));
    }
  }
  std::ranges::sort(names);
  // unique() drops only neighbouring duplicates, hence the sort before it. A font found in both
  // folders is listed once.
  names.erase(std::unique(names.begin(), names.end()), names.end());
  return names;
}

void QueueFontInstallation(std::span<const std::string> native_files) {
  std::string items;
  for (const std::string& file : native_files) {
    std::string_view rest = file;
    const std::string device = PutPsDevicePrefix(rest);
    // The prefix is written bare after its length, not as a PostScript string, so the count must
    // be that of the same text. A prefix of seven characters gives "7 mountifneeded " and then
    // those seven.
    if (!device.empty()) items += std::to_string(device.size()) + " mountifneeded " + device + "\n";
    items += PutPsString(PutPsFileName(file)) + "\n";
  }
  queue_font_job("Convert Fonts", converter_call(items, "convertfonts"),
                 JobRequestKind::install_fonts);
}

void QueueFontList() {
  queue_font_job("List Fonts",
                 "{/TsnListFonts /ProcSet findresource begin listfonts end }\nserverdict "
                 "/execlevel2 get exec\n",
                 JobRequestKind::list_fonts);
}

void QueueFontProof(std::span<const std::string> fonts, bool long_format,
                    const std::string& page_setup) {
  std::string body = "[\n";
  // cvn turns each string into a name, so fontbook finds an array of names beneath it on the
  // stack. Deletion passes plain strings instead.
  for (const std::string& font : fonts) body += PutPsString(font) + " cvn\n";
  // The call is written as a string that cvx makes executable, so parentheses inside it have to
  // balance.
  body += "] (/TsnFontBook /ProcSet findresource begin << /Verbose ";
  body += long_format ? "true" : "false";
  body += " >> fontbook end) cvx serverdict /execlevel2 get exec\n";
  queue_font_job("Proof Fonts", body, JobRequestKind::proof_fonts, page_setup);
}

void QueueFontDeletion(std::span<const std::string> fonts) {
  std::string items;
  for (const std::string& font : fonts) items += PutPsString(font) + "\n";
  queue_font_job("Delete Fonts", converter_call(items, "deletefonts"),
                 JobRequestKind::delete_fonts);
}

}  // namespace rip
