// The commands around the rows of a job.
#include "plugins/jetprint/job_stream.h"

#include "plugins/support/text.h"

namespace rip::plugin::jetprint {
namespace {

// Writes the commands that enclose the rows of a job, each time at the end of the caller's string.
// A job opens with the PJL header, which ends by switching the printer to PCL. Then each page has
// a setup, its rows and an end, and the PJL trailer closes the job. The full page setup begins
// with a reset and states everything, while the short one relies on what an earlier full one has
// set. Both place the image through the same helper.
constexpr const char* kLeaveLanguage = "\033%-12345X";

void command(std::string& out, const char* group, int64_t value, char letter) {
  // The parentheses make a string first: a char added to the bare pointer would only move the
  // pointer. "*t", 600 and 'R' give an escape and then "*t600R".
  out += '\033' + (group + std::to_string(value)) + letter;
}

void job_line(std::string& out, const char* start, std::string_view value) {
  out.append("@PJL ").append(start).append(value) += '\n';
}

// Adds the quotes but escapes nothing, so a name must have gone through printer_job_name before.
std::string quoted(std::string_view name) {
  return '"' + std::string(name) + '"';
}

constexpr int64_t kLiftAfterReset = 30;

void place_raster(std::string& out, const PagePlan& plan, int64_t lift) {
  const Extent paper = plan.sheet.size();
  // Multiplies before it divides, since these are whole numbers: 50 at a resolution of 600 gives
  // 21, where dividing first would give 0.
  command(out, "*p", plan.x * 254 / plan.resolution, 'X');
  command(out, "*p", plan.y * 254 / plan.resolution - lift, 'Y');
  command(out, "*c", 0, 'T');
  command(out, "*c", paper.width * 720 / 100 - 720, 'X');
  command(out, "*c", paper.height * 720 / 100 - 720, 'Y');
  command(out, "*r", plan.width + plan.x - plan.left_clip, 'S');
  command(out, "*r", plan.height - plan.top_clip, 'T');
}

}  // namespace

// A quote or the end of a line would let the name give commands of its own.
std::string printer_job_name(std::string_view page_name) {
  // The name is cut before the dot is looked for, so a dot further back does not count. The dot
  // and one character behind it go too: "3. Quarterly report" becomes "Quarterly rep".
  std::string_view rest = first_characters(page_name, 16);
  if (const size_t stop = rest.find('.'); stop != rest.npos) {
    rest.remove_prefix(stop + 1);
    rest.remove_prefix(first_characters(rest, 1).size());
  }
  std::string name(rest);
  for (char& c : name) {
    // Without the cast, bytes from 128 on would be negative where char is signed, and letters
    // beyond ASCII would turn into underscores.
    if (c == '"' || uint8_t(c) < ' ' || c == 127) c = '_';
  }
  return name;
}

std::string document_name(std::string_view page_name) {
  page_name.remove_prefix(first_characters(page_name, 3).size());
  // The search starts at the second character, so a space in front does not end the name. "3.
  // Letter A4" gives "Letter"; without a further space the whole rest is taken.
  return std::string(page_name.substr(0, page_name.find(' ', 1)));
}

void write_pjl_header(std::string& out, std::string_view name, const PagePlan& plan, bool top_bin) {
  out += kLeaveLanguage;
  job_line(out, "JOB NAME=", quoted(name));
  job_line(out, "RDYMSG DISPLAY=", quoted(name));
  job_line(out, "SET DUPLEX=", plan.duplex ? "ON" : "OFF");
  job_line(out, "SET ECONOMODE=", "OFF");
  job_line(out, "SET RENDERMODE=", plan.is_colour ? "COLOR" : "GRAYSCALE");
  job_line(out, "SET OUTBIN=", top_bin ? "UPPER" : "LOWER");
  job_line(out, "SET PAGEPROTECT=", "AUTO");
  job_line(out, "SET RESOLUTION=", std::to_string(plan.resolution));
  // Must be the last line, because the printer reads what follows as PCL.
  job_line(out, "ENTER LANGUAGE=", "PCL");
}

void write_page_setup(std::string& out, const PagePlan& plan, int32_t copies) {
  constexpr char kRgbByPixel[] = {0, 3, 0, 8, 8, 8};
  // The reset comes first, as it would undo any setting sent before it.
  out += "\033E";
  command(out, "*t", plan.resolution, 'R');
  command(out, "*r", 0, 'F');
  command(out, "&l", plan.sheet.turned, 'O');
  command(out, "&l", plan.duplex, 'S');
  command(out, "&l", plan.sheet.tray_code, 'H');
  command(out, "&l", plan.sheet.paper->code, 'A');
  place_raster(out, plan, kLiftAfterReset);
  command(out, "&a", 0, 'P');
  // The number before 'W' tells the printer how many raw bytes follow, so it must match what is
  // appended.
  command(out, "*v", sizeof kRgbByPixel, 'W');
  out.append(kRgbByPixel, sizeof kRgbByPixel);
  command(out, "&l", copies, 'X');
}

// Sends no reset, tray, paper, duplex or copies, so these stay as the last full setup left them.
void write_short_page_setup(std::string& out, const PagePlan& plan, const PagePlan& first) {
  const bool turns = plan.sheet.turned != first.sheet.turned;
  // It puts the margins back, as a reset does, but the page stays on its side of the sheet.
  if (turns) command(out, "&l", plan.sheet.turned, 'O');
  command(out, "*t", plan.resolution, 'R');
  place_raster(out, plan, turns ? kLiftAfterReset : 0);
}

void write_blank_page(std::string& out, const PagePlan& plan) {
  command(out, "*b", 0, 'M');
  command(out, "*p", plan.height - 1, 'Y');
  command(out, "*r", 1, 'A');
  command(out, "*b", plan.line_bytes, 'W');
  out += '\x80';
  // Together with the byte before, this makes up the line_bytes announced above. plan_page accepts
  // no page with a line of 0 bytes, for which the count here would wrap round.
  out.append(size_t(plan.line_bytes - 1), '\0');
}

void write_empty_front(std::string& out, const PagePlan& plan) {
  write_page_setup(out, plan, plan.copies);
  // One white pixel, and no room for more: what is missing in a row is black.
  command(out, "*r", 1, 'S');
  // Both extents replace those that the page setup has just sent, so they must come after it.
  command(out, "*r", 1, 'T');
  command(out, "*b", 0, 'M');
  command(out, "*b", 3, 'W');
  out += "\xff\xff\xff";
  end_pcl_page(out);
}

void end_pcl_page(std::string& out) {
  // The raster has to be ended before the form feed gives out the page.
  out += "\033*rC\f";
}

// The first exit leaves PCL, so that the lines after it are read as PJL, and the last one closes
// the PJL part.
void write_pjl_trailer(std::string& out, std::string_view name) {
  out += kLeaveLanguage;
  job_line(out, "EOJ NAME=", quoted(name));
  job_line(out, "RDYMSG DISPLAY=", quoted(""));
  out += kLeaveLanguage;
}

}  // namespace rip::plugin::jetprint
