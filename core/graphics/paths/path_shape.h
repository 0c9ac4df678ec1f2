// Whole paths: boxes, copies, transformations, reversal.
#pragma once

#include "core/graphics/paths/path.h"

namespace rip {

// Which lone movetos a path's box leaves out.
enum BboxMode : uint8_t {
  kBboxAll = 1,       // none (but implicit ones never count)
  kBboxLanguage = 2,  // from language level 2 on, those at the end of the path
  kBboxDrawn = 4,     // whole subpaths that are nothing else
  kBboxOfDeclared = 8,
};
// Device space. Answered from the path's own box while that is valid for the mode or was declared
// by setbbox, and kept there. The path must not be empty.
const ps_box& path_bbox(path_record& path, BboxMode mode);
// What setbbox does with a box of user space.
[[nodiscard]] bool path_declare_box(const ps_box& user, path_record& path);
// The box of the points, whatever setbbox said.
ps_box path_extent(const path_record& path, BboxMode mode);
ps_box path_bbox_transformed(path_record& path, BboxMode mode, const ps_matrix& matrix);

// Copies everything, or answers false after VMerror and leaves `to` empty. What `to` held is not
// freed.
[[nodiscard]] bool path_copy(path_record& to, const path_record& from);
// Links all subpaths of `from` behind those of `to`; `from` is empty afterwards.
void path_append(path_record& to, path_record& from);

// Appends the closed polygon through the points.
[[nodiscard]] bool path_append_polygon(path_record& path, const ps_point* points, int count);

void path_translate(path_record& path, double dx, double dy);
void path_transform(path_record& path, const ps_matrix& matrix);
// Programs know no conics, and get the nearest curve for each.
void path_replace_conics(path_record& path);

bool path_same_points(const subpath_record* a, const subpath_record* b);

// Subpaths that hold more than a moveto and its implicit close.
int path_count_drawn_subpaths(const path_record& path);

// Every subpath the other way round, in place. All must be closed.
void path_reverse(path_record& path);

// Closes the last subpath for as long as it lives.
class TemporaryClose {
 public:
  explicit TemporaryClose(path_record& path);
  ~TemporaryClose();
  TemporaryClose(const TemporaryClose&) = delete;
  TemporaryClose& operator=(const TemporaryClose&) = delete;
  bool ok() const { return ok_; }  // false after VMerror
  void keep() { last_ = path_.last_segment; }

 private:
  path_record& path_;
  path_segment* last_;
  bool ok_;
};

}  // namespace rip
