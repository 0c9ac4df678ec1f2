// The life of colour links.
#include "core/colour/color_link.h"

namespace rip {

// Takes over the link: when its array can't be had, the link is deleted and null comes back.
color_link* color_link_ready(color_link* link) {
  if (!link || link->ninputs == 0) return link;
  link->inputs = pool_array<float>(mm_pool_color, static_cast<size_t>(link->ninputs));
  if (link->inputs) return link;
  delete link;
  return nullptr;
}

// Only the last reference frees the links, reading each `next` before its link goes.
void color_chain_release(color_link*& first) {
  color_link* link = first;
  first = nullptr;
  if (!link || --link->references > 0) return;
  while (link) {
    color_link* next = link->next;
    delete link;
    link = next;
  }
}

}  // namespace rip
