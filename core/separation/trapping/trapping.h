// Whether pages are trapped, and what painting has to note for it. trapped_page.h tells how.
#pragma once

namespace rip {

struct dl_object;
struct ps_matrix;

inline bool trapping_active = false;

// The device has Trapping, and inks. It changes only where a page begins.
inline bool trapping_is_active() {
  return trapping_active;
}

// At start-up.
void trapping_init();
// The current state's page device is being installed, with its colorants.
[[nodiscard]] bool trapping_follow_device();

// ---- while it is active

// Gives a new object its role.
void trap_note_object(dl_object& object);

// What is painted while it lives is a character of this size in points.
class TrapText {
 public:
  explicit TrapText(double size);
  ~TrapText();
  TrapText(const TrapText&) = delete;
  TrapText& operator=(const TrapText&) = delete;

 private:
  float outer_;
};

// Of a line in points, on average over its directions.
float stroke_trap_width(const ps_matrix& pen, double line_width);

// What is painted while it lives are the pieces of one stroke.
class TrapStroke {
 public:
  explicit TrapStroke(float width);
  ~TrapStroke();
  TrapStroke(const TrapStroke&) = delete;
  TrapStroke& operator=(const TrapStroke&) = delete;

 private:
  float outer_;
};

}  // namespace rip
