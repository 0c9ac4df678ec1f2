// Telling from what a job does whether its page is a composite one, all gray, or one plate of a job
// that was separated before it came.
//
// Strongest first: the job has named the plate; it has painted in colour; it has painted gray under
// a screen whose angle is that of a process ink.
#pragma once

#include <array>
#include <cstdint>
#include <string_view>

namespace rip {

struct colorant_set;

constexpr std::array<std::string_view, 4> kProcessPlates = {"Cyan", "Magenta", "Yellow", "Black"};
// Programs write the process inks in their own ways, such as "CYAN" and "Process Cyan". Names of
// others are kept as they stand.
std::string_view plate_name_of(std::string_view ink);

// 0 while no colour could tell anything new. Otherwise each colour that is painted has to be noted
// once for each value that this takes.
inline uint32_t sepdetect_watch = 0;
// The screen and calibration of gray have become another ink's. Cleared by whoever paints.
inline bool sepdetect_ink_changed = false;

// ---- what the job does

void sepdetect_note_separation_name(std::string_view name);
// The same, unless it is that of a picture on the page.
void sepdetect_take_separation_name(std::string_view name);
// A colour that is not neutral.
void sepdetect_note_setcolor();
// What is in all inks, until gray comes: marks of registration lie on the plate of any ink.
void sepdetect_note_registration();
// Gray, under the current screen.
void sepdetect_note_paint(bool tint);

// The job has set a screen.
void sepdetect_note_screen();

// ---- the page cycle

// The name holds for the page in progress still, but not for the next.
void sepdetect_clear_separation_name();
void sepdetect_reset_page();
// The page has lost what was painted on it.
void sepdetect_forget_marks();
// At start-up and at the end of a job.
void separation_detection_reset();
// Sets the system parameter DetectSeparation.
void sepdetect_switch(bool on);

// Whether the job is in a picture that a program has placed on its page. Such a file may bring a
// screen and comments of its own, which tell nothing about the page.
bool sepdetect_in_placed_picture();

// What the device paints for itself tells nothing about the job.
class DetectionSuspended {
 public:
  DetectionSuspended();
  ~DetectionSuspended();
  DetectionSuspended(const DetectionSuspended&) = delete;
  DetectionSuspended& operator=(const DetectionSuspended&) = delete;
};

// ---- answers

constexpr std::string_view kCompositePage = "Composite";

// By its system parameter, and always while recombining.
bool sepdetect_is_on();
// What the job has called the page, or empty.
std::string_view sepdetect_page_name();
// The ink, kCompositePage, or empty.
std::string_view sepdetect_detected_colorant();
std::string_view sepdetect_method_name();
// The process ink that the page is a plate of by the job's own word, whatever is painted on it;
// else empty.
std::string_view sepdetect_named_plate(const colorant_set& page);
// Whether all that is gray on the page is in one ink by the job's own word, however it is stored.
bool sepdetect_gray_is_ink();
// The same for what is painted in this ink, in which the page has a colorant of its own: it goes
// onto the plate of gray.
bool sepdetect_is_ink_of_plate(std::string_view ink);
// Whether a separated page has no bare plates beside those that its job has,
bool sepdetect_keeps_to_plates(const colorant_set& page);
// and whether this one gives its gray as its only plate.
bool sepdetect_single_separation(const colorant_set& page);
// The ink that the Black plate stands for then, if the page tells; else `colorant` itself.
std::string_view sepdetect_printed_as(const colorant_set& page, std::string_view colorant);
// The colorant that gray is painted in where the job paints a plate; else kNoColorant.
int32_t sepdetect_plate_of_gray(const colorant_set& page);
// The ink that the angle of the current screen stands for, if it is the job's; else empty.
std::string_view sepdetect_ink_of_screen();
// Whether that is all there is to tell the plate by, and it isn't black's.
bool sepdetect_screen_tells_plate();
// The last one that a screen set on this page has stood for, though a restore may have taken that.
std::string_view sepdetect_last_ink_of_screens();
// Screens set on this page stand for several.
bool sepdetect_screens_differ();
// Says so, if the page had been screened as another ink when it turned out to be composite.
void report_aborted_autoseparation();

}  // namespace rip
