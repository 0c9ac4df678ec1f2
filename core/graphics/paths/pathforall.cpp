// pathforall: walks a copy of the current path, so that the procedures may build paths of their
// own.
#include "core/graphics/ctm.h"
#include "core/graphics/gstate.h"
#include "core/graphics/paths/path.h"
#include "core/graphics/paths/path_shape.h"
#include "core/interp/errors.h"
#include "core/interp/execution_stack.h"
#include "core/interp/operators.h"
#include "core/interp/run.h"
#include "core/interp/stack.h"
#include "memory/mm.h"

namespace rip {
namespace {

// The procedures below the marker, from the top.
enum Procedure { kMove = 1, kLine, kCurve, kClose };
// The marker and the four procedures. With the marker at index 0, kMove finds its procedure at 1
// and kClose at 4, so op::pathforall has to push them in just that order.
constexpr int kEntries = 5;

// Allocated from mm_pool_temp and, once pathforall has succeeded, held by the marker's pointer. It
// owns `path`, into which the other two pointers lead: `segment` is the next one to take,
// `subpath` the one to go on with when that runs out.
struct PathWalk {
  // Taken once at the start, so a procedure that changes the CTM doesn't alter the coordinates of
  // later segments.
  ps_matrix to_user_space;
  path_record path;
  const subpath_record* subpath;
  const path_segment* segment;  // null at the end of the subpath
};

bool push_point(const PathWalk& walk, const path_segment* segment) {
  ps_point point = transform_point(segment->point(), walk.to_user_space);
  return push_real(point.x) && push_real(point.y);
}

// Needs the marker on top of the execution stack. An array without the executable attribute is
// data and goes to the operand stack instead.
bool run_for_segment(Procedure procedure) {
  ps_object object = *stack_index(procedure, execution_stack);
  return object.executable() ? push_execution(object) : push_operand(object);
}

// Takes the next segment that programs see; null when the path has ended.
const path_segment* next_segment(PathWalk& walk) {
  for (;;) {
    // A loop rather than a test, so that a subpath without segments is passed over.
    while (!walk.segment) {
      if (!walk.subpath) return nullptr;
      walk.segment = walk.subpath->first;
      walk.subpath = walk.subpath->next;
    }
    const path_segment* segment = walk.segment;
    // A curve is three linked segments. The first is answered and all three are stepped over;
    // pathforall_continue reaches the other two through `next`.
    int taken = segment->type == seg_curveto ? 3 : 1;
    for (int i = 0; i < taken; ++i) walk.segment = walk.segment->next;
    switch (segment->type) {
      case seg_moveto:
      case seg_implicit_moveto:
      case seg_lineto:
      case seg_curveto:
      case seg_closepath:
        return segment;
      default:
        break;
    }
  }
}

}  // namespace

void pathforall_release(const ps_object& marker) {
  auto* walk = static_cast<PathWalk*>(marker.pointer);
  path_free(walk->path.first_subpath);
  mm_free(mm_pool_temp, walk, sizeof(PathWalk));
}

bool pathforall_continue() {
  ps_object& marker = *stack_index(0, execution_stack);
  PathWalk& walk = *static_cast<PathWalk*>(marker.pointer);
  const path_segment* segment = next_segment(walk);
  if (!segment) {
    // `marker` refers to the stack entry itself, so the walk is freed while that entry is still
    // there.
    pathforall_release(marker);
    pop_objects(kEntries, execution_stack);
    return true;
  }
  switch (segment->type) {
    case seg_lineto:
      return push_point(walk, segment) && run_for_segment(kLine);
    case seg_curveto:
      return push_point(walk, segment) && push_point(walk, segment->next) &&
             push_point(walk, segment->next->next) && run_for_segment(kCurve);
    case seg_closepath:
      return run_for_segment(kClose);
    default:
      return push_point(walk, segment) && run_for_segment(kMove);
  }
}

bool op::pathforall() {
  if (operand_count() < 4) return raise_error(PsError::stackunderflow);
  for (int i = 0; i < 4; ++i) {
    if (!operand(i).is_array()) return raise_error(PsError::typecheck);
  }
  const path_record& current = current_gstate->path;
  if (current.outline_marker) return raise_error(PsError::invalidaccess);
  if (!current.first_subpath) {
    pop_operands(4);
    return true;
  }
  const ps_matrix* inverse = ctm_inverse();
  if (!inverse) return raise_error(PsError::undefinedresult);
  PoolPtr<PathWalk> walk = pool_new<PathWalk>(mm_pool_temp);
  if (!walk || !path_copy(walk->path, current)) return false;
  // Has to come before the walk: next_segment passes over types that it doesn't name, and conics
  // are not among those it does.
  path_replace_conics(walk->path);
  walk->to_user_space = *inverse;
  walk->subpath = walk->path.first_subpath;

  ps_object marker = ps_simple(ps_tag(PsType::null, 0, true));
  marker.length = kPathforallMarker;
  marker.pointer = walk.get();
  // The close procedure lies lowest. An overflow unwinds the stack, and these with it.
  const ps_object entries[] = {operand(0), operand(1), operand(2), operand(3), marker};
  for (const ps_object& entry : entries) {
    if (push_execution(entry)) continue;
    // PoolPtr still owns the walk here, but the copied segments are freed by hand, as in
    // pathforall_release.
    path_free(walk->path.first_subpath);
    return false;
  }
  (void)walk.release();
  pop_operands(4);
  return true;
}

}  // namespace rip
