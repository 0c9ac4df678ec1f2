// Building colour chains and running colours through them.
#include "core/colour/color_chain.h"

#include <algorithm>

#include "core/colour/color_setup.h"
#include "core/colour/device_link.h"
#include "core/graphics/gstate.h"
#include "core/interp/errors.h"
#include "core/separation/colorant_set.h"

namespace rip {
namespace {

PoolPtr<color_chain_head> new_head(SpaceKind kind, int ncomps) {
  auto head = pool_new<color_chain_head>(mm_pool_color);
  if (!head) return head;
  head->kind = kind;
  head->ncomps = ncomps;
  head->values = pool_array<float>(mm_pool_color, static_cast<size_t>(ncomps));
  head->staging = pool_array<float>(mm_pool_color, static_cast<size_t>(ncomps));
  if (!head->values || !head->staging) head.reset();
  return head;
}

// The space in which the page's process colorants take their values.
SpaceKind process_space(ProcessModel model) {
  switch (model) {
    case ProcessModel::gray:
      return SpaceKind::device_gray;
    case ProcessModel::rgb:
      return SpaceKind::device_rgb;
    case ProcessModel::cmyk:
      return SpaceKind::device_cmyk;
    case ProcessModel::cmy:
      return SpaceKind::cmy;
    case ProcessModel::rgbk:
      return SpaceKind::rgbk;
    default:
      return SpaceKind::none;
  }
}

// Every link is appended to the last one's `next`; on failure what was built goes.
bool construct(gstate_record& gstate, color_chain_head& head) {
  if (!gstate.colorants) return raise_error(PsError::undefined);
  const colorant_set& set = *gstate.colorants;
  SpaceKind target = process_space(set.model);
  color_link* first = nullptr;
  color_link** tail = &first;
  if (head.kind != target) {
    *tail = device_conversion_create(head.kind, target);
    if (!*tail) return pending_error != PsError::none ? false : raise_error(PsError::undefined);
    tail = &(*tail)->next;
  }
  *tail = device_link_create(target, set.process);
  if (!*tail) {
    color_chain_release(first);
    return false;
  }
  head.chain = first;
  return true;
}

// Whoever changed how colours are converted left a mark; it holds for every graphics state.
bool refresh_after_setup() {
  if (!color_setup_changed) return true;
  color_setup_changed = false;
  return gstates_forall([](gstate_record& gstate) {
    for (int type = 0; type < kColorTypes; ++type) {
      if (gstate.colour.heads[type] && !color_chain_invalidate(gstate, type)) return false;
    }
    return true;
  });
}

}  // namespace

bool color_chain_head_make_unique(color_chain_head*& slot) {
  if (slot->references == 1) return true;
  auto copy = new_head(slot->kind, slot->ncomps);
  if (!copy) return false;
  copy->chain = slot->chain;
  if (copy->chain) ++copy->chain->references;
  copy->is_device_black = slot->is_device_black;
  copy->unpainted_mask = slot->unpainted_mask;
  copy->space = slot->space;
  copy->pattern = slot->pattern;
  std::copy_n(slot->values.get(), slot->ncomps, copy->values.get());
  --slot->references;
  slot = copy.release();
  return true;
}

void color_chain_head_release(color_chain_head*& slot) {
  color_chain_head* head = slot;
  slot = nullptr;
  if (!head || --head->references > 0) return;
  color_chain_release(head->chain);
  PoolDelete<color_chain_head>{mm_pool_color, 1}(head);
}

bool color_chain_invalidate(gstate_record& gstate, int color_type) {
  color_chain_head*& slot = gstate.colour.heads[color_type];
  if (!color_chain_head_make_unique(slot)) return false;
  color_chain_release(slot->chain);
  return true;
}

bool color_chain_validate(gstate_record& gstate, int color_type) {
  if (!refresh_after_setup()) return false;
  color_chain_head*& slot = gstate.colour.heads[color_type];
  if (!slot) return raise_error(PsError::undefined);
  if (slot->chain) return true;
  return color_chain_head_make_unique(slot) && construct(gstate, *slot);
}

bool set_device_color_space(gstate_record& gstate, int color_type, SpaceKind kind) {
  int ncomps = kind == SpaceKind::device_cmyk ? 4 : kind == SpaceKind::device_rgb ? 3 : 1;
  color_chain_head*& slot = gstate.colour.heads[color_type];
  auto head = new_head(kind, ncomps);
  if (!head) return false;
  if (kind == SpaceKind::device_cmyk) head->values[3] = 1;
  head->is_device_black = true;
  color_chain_head_release(slot);
  slot = head.release();
  return true;
}

bool color_chain_invoke_single(gstate_record& gstate, int color_type) {
  if (!color_chain_validate(gstate, color_type)) return false;
  color_chain_head& head = *gstate.colour.heads[color_type];
  color_link* first = head.chain;
  ++first->references;  // links may run PostScript, which may change this colour
  std::copy_n(head.values.get(), head.ncomps, first->inputs.get());
  first->color_flags = head.unpainted_mask;
  bool done = true;
  for (color_link* link = first; done && link; link = link->next) {
    done = link->invoke(link->next ? link->next->inputs.get() : nullptr);
    if (link->next) link->next->color_flags = link->color_flags;
  }
  color_chain_release(first);
  return done;
}

bool color_chain_invoke_block(gstate_record& gstate, int color_type, const float* inputs,
                              uint32_t* outputs, int count) {
  if (!color_chain_validate(gstate, color_type)) return false;
  color_link* first = gstate.colour.heads[color_type]->chain;
  color_link* last = first;
  while (last->next) last = last->next;
  color_block block = {count, inputs, outputs, {}};
  ++first->references;
  bool done = true;
  PoolArray<float> converted;
  if (first != last) {
    converted = pool_array<float>(mm_pool_temp, static_cast<size_t>(count * last->ninputs));
    done = converted != nullptr;
    block.inputs = converted.get();
  }
  for (int i = 0; done && first != last && i < count; ++i) {
    std::copy_n(inputs + i * first->ninputs, first->ninputs, first->inputs.get());
    for (color_link* link = first; done && link != last; link = link->next) {
      done = link->invoke(link->next == last ? converted.get() + i * last->ninputs
                                             : link->next->inputs.get());
    }
  }
  done = done && last->invoke_block(block);
  color_chain_release(first);
  return done;
}

}  // namespace rip
