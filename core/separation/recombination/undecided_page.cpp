// Letting go of what an object is not.
#include "core/separation/recombination/undecided_page.h"

#include <utility>

#include "core/colour/plate_mixture.h"
#include "core/dl/display_list.h"
#include "core/dl/dl_pattern.h"
#include "core/dl/member_collector.h"
#include "core/dl/objects.h"
#include "core/dl/shading/shfill_record.h"
#include "core/images/image_record.h"
#include "core/separation/recombination/joined_objects.h"

namespace rip {

namespace {

// The colorant of the plate, or -1.
int32_t plate_in(const dl_color_entry& color) {
  // Colorants of a plate are numbered from kFirstPlateColorant on and stand last, so a look at the
  // end of the list is enough. A colour with nothing listed gives -1.
  const int32_t last = color.listed > 0 ? color.colorants()[color.listed - 1] : -1;
  return last >= kFirstPlateColorant ? last : -1;
}

// A colour without ink of a plate is left alone and counts as done, so meeting the same cell
// member twice does no harm.
bool leave_colors_of_page(dl_color_entry*& color) {
  const int32_t plate = plate_in(*color);
  return plate < 0 || dl_color_slot_remove_colorant(color, plate);
}

// The members of a screen's cell may have been here before, with another object.
bool for_cell(const dl_object& object, bool (*change)(dl_color_entry*&)) {
  const dl_pattern* pattern = object.state->pattern;
  return !pattern ||
         pattern->cell.for_members([change](dl_object& member) { return change(member.color); });
}

// Gives `merged` or `no_memory` but never `kept`: the page takes the members, while the object
// that they came from stays the caller's.
AddResult add_members(dl_member_list members) {
  AddResult result = AddResult::merged;
  for (dl_member_block* block = members.first; block; block = block->next) {
    for (dl_member& member : block->members()) {
      const AddResult added = dl_page_add_object(member.object, member.bounds);
      if (added != AddResult::kept) dl_object_free(member.object);
      // The loop goes on after this, since the members that follow still have to be placed or
      // freed.
      if (added == AddResult::no_memory) result = added;
    }
    // The page has each member of the block by now, or it has been freed, so the list must not
    // reach them again when it goes.
    block->count = 0;
  }
  dl_members_free(members);
  return result;
}

}  // namespace

bool leave_ink_of_plate(dl_color_entry*& color) {
  const int32_t plate = plate_in(*color);
  if (plate < 0) return dl_color_set_none(color), true;
  dl_color_cursor ink;
  // The last level belongs to the last colorant, which is the one that plate_in gave. The old
  // colour is replaced only once the new one is made, so a failure leaves it as it was.
  const bool done = dl_color_make(1, &plate, &color->levels()[color->listed - 1], ink, 0);
  if (done) dl_color_cursor_set(color, ink);
  dl_color_release(ink);
  return done;
}

AddResult add_as_on_page(dl_object* object, const pixel_box& bounds) {
  // The exchange leaves the record an empty list, because add_members uses up the one that it
  // gets.
  if (object->kind == DlKind::image && dl_object_is_captured(*object))
    return add_members(std::exchange(static_cast<dl_image*>(object)->record->on_page, {}));
  if (object->kind == DlKind::group && static_cast<dl_group*>(object)->info)
    return add_members(std::exchange(static_cast<dl_group*>(object)->info->on_page, {}));
  if (!for_cell(*object, leave_colors_of_page) || !leave_colors_of_page(object->color))
    return AddResult::no_memory;
  if (object->state->pattern) {  // whose cell has the colours
    dl_color_cursor any;
    dl_color_get_white(any);
    dl_object_set_color(*object, any);
  }
  return dl_page_add_object(object, bounds);
}

bool add_blend_on_page(std::span<joined_object> members, const vignette_record& record) {
  MemberCollector collector;
  for (joined_object& member : members) {
    if (!leave_colors_of_page(member.object->color) ||
        !collector.add(member.object, member.bounds)) {
      return false;
    }
  }
  dl_member_list list = collector.take();
  dl_group* group = vignette_make_group(list, record);
  return group && dl_page_add_object(group, group->members.bounds) != AddResult::no_memory;
}

bool leave_to_plate(dl_object& object) {
  // Without a pattern or a capture the object goes back as it came, with any colorants of the page
  // still in its colour.
  if (!object.state->pattern && !dl_object_is_captured(object)) return true;
  if (object.kind == DlKind::image) {
    // What was meant for the page is dropped here. After add_as_on_page the list is empty already.
    dl_members_free(static_cast<dl_image&>(object).record->on_page);
  } else if (object.kind == DlKind::group && static_cast<dl_group&>(object).info) {
    dl_members_free(static_cast<dl_group&>(object).info->on_page);
  }
  return for_cell(object, leave_ink_of_plate) && leave_ink_of_plate(object.color);
}

}  // namespace rip
