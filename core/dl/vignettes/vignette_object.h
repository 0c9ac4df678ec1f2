// What becomes of a run that has ended: one object, or its fills one by one.
#pragma once

#include <span>

#include "core/dl/member_list.h"
#include "core/dl/shape_description.h"

namespace rip {

class MemberCollector;
struct dl_hook_member;

struct vignette_candidate {
  dl_object* object;  // null once it has been handed on
  pixel_box bounds;
  // What it has as a part of a blend: all colorants, with the overprinted ones listed. Without an
  // entry where the object's own colour is all there is to it.
  dl_color_cursor vignette_color;
  dl_shape_description description = {};  // while recombining
  dl_hook_member* hook_record = nullptr;  // when the hooks have not been asked yet
};

// Where the objects of a run go, whichever device has become current since. Else to the page.
struct vignette_destination {
  MemberCollector* cell = nullptr;
  bool plate = false;    // of a job that is being recombined
  bool skipped = false;  // outside the selected pages, where only the sheet's marks count

  bool operator==(const vignette_destination&) const = default;
};

// Descriptions that are not `known` don't apply.
struct vignette_outlines {
  dl_shape_description outline_first;   // of all members
  dl_shape_description outline_second;  // of those on a frame
  dl_shape_description outline_ring;    // midway through a first ring, whose sides may be trapped
  // Of all with one shape more, at the end where that would be paper: programs leave it out on the
  // plates where it has no ink.
  dl_shape_description extension;
  ps_point centre_step = {};  // of shapes that move
};

struct vignette_record {
  vignette_traits traits;
  vignette_area outline_trap = {};
  // The rest serves recombination.
  vignette_outlines outlines = {};
  bool members_marked = true;  // false: too short to be a blend on the finished page
  bool on_page = false;        // it is one on a page without plates, too
};

// Both free whatever they can't hand on. False after an error.
[[nodiscard]] bool vignette_add_one_by_one(std::span<vignette_candidate> candidates,
                                           vignette_destination to);
[[nodiscard]] bool vignette_add_as_one(std::span<vignette_candidate> candidates,
                                       const vignette_record& record, vignette_destination to);

// Takes the members and the outline over, unless it answers null after VMerror.
[[nodiscard]] dl_group* vignette_make_group(dl_member_list& members, const vignette_record& record);

void vignette_free_candidates(std::span<vignette_candidate> candidates);

}  // namespace rip
