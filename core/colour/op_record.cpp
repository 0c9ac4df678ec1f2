// The record of how an image overprints.
#include "core/colour/op_record.h"

#include <algorithm>

#include "core/colour/color_chain.h"
#include "core/graphics/gstate.h"
#include "core/interp/parameters/system_params.h"
#include "core/interp/vm.h"

namespace rip {

// Decides how a colour type overprints and keeps the answer in a record that hangs on the chain
// head. op_record_activate drops any old record and makes a new one only when the type can
// overprint; op_record_make_color then turns it into flags and a colorant list, and op_record_free
// gives it back to the colour pool. Without a record, or with one not in force, a colour that
// marks the page knocks out.
bool color_type_overprints(const gstate_record& gstate, int color_type) {
  // OverprintBlack lets in everything but images, even without setoverprint.
  return system_params.Overprint && (gstate.colour.overprint[color_type == kStrokeColor] ||
                                     (color_type != kImageColor && vm->user.OverprintBlack));
}

bool op_record_activate(gstate_record& gstate, int color_type) {
  op_record_free(gstate, color_type);
  if (!color_type_overprints(gstate, color_type)) return true;
  color_chain_head*& slot = gstate.colour.heads[color_type];
  // The slot is passed by reference, so making the head unique can replace it; the record must go
  // to the head that is there afterwards.
  if (!color_chain_prepare(gstate, color_type) || !color_chain_head_make_unique(slot)) return false;
  auto record = pool_new<overprinting>(mm_pool_color);
  if (!record) return false;
  const color_chain& chain = *slot->chain;
  if (color_type == kImageColor) {
    const colorant_link& inks = chain.as_set ? chain.as_set->end : chain.end->inks();
    inks.overprint_decide(nullptr, {.overprint = true}, gstate.colour.overprint_mode, *record);
    if (chain.as_set) overprint_as_set(chain, *record);
  } else {
    record->in_force = true;
    // Every sample takes from the list what it paints.
    std::ranges::copy(chain.end->colorants(), record->colorants);
    record->count = static_cast<int>(chain.end->colorants().size());
  }
  // The head owns it from here until op_record_free.
  slot->op_record = record.release();
  return true;
}

bool op_record_make_color(gstate_record& gstate, int color_type, dl_color_cursor& color) {
  const color_chain_head* head = gstate.colour.heads[color_type];
  const overprinting* record = head ? head->op_record : nullptr;
  if (head && head->chain && head->chain->end->paints_background()) {
    // Assigned, not added: such a colour carries no other flag, not even knockout.
    color.color_flags = kColorNoMark;
    return true;
  }
  if (head && head->chain && head->chain->of_spot) color.color_flags |= kColorOfSpot;
  if (!record || !record->in_force) {
    color.color_flags |= kColorKnockout;
    return true;
  }
  color.color_flags &= static_cast<uint8_t>(~kColorKnockout);
  color.color_flags |= color_flag_on_spots(*head->chain);
  return dl_color_set_overprint(record->combined ? OverprintList::keep : OverprintList::drop,
                                OverprintMerge::replace, record->count, record->colorants, color);
}

void op_record_free(gstate_record& gstate, int color_type) {
  color_chain_head* head = gstate.colour.heads[color_type];
  if (!head || !head->op_record) return;
  PoolDelete<overprinting>{mm_pool_color}(head->op_record);
  head->op_record = nullptr;
}

}  // namespace rip
