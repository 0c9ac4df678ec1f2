// Making expanders, and putting them together from those of single plates.
#include "core/images/image_expander.h"

#include <algorithm>

#include "core/dl/dl_color.h"

namespace rip {

namespace {

// Ownership leaves the PoolArray for the plain pointer, to be given back by image_expander_free.
// `count` is set only when the memory is there, because the size to free is worked out from it. No
// channels at all is a success and leaves the expander as it was.
bool allocate(image_expander& expander, size_t count) {
  if (count == 0) return true;
  expander.channels = pool_array<ExpanderChannel>(mm_pool_dl, count).release();
  if (expander.channels) expander.count = static_cast<int32_t>(count);
  return expander.channels;
}

// The table changes hands.
ExpanderChannel take(ExpanderChannel& channel) {
  // With the old pointer cleared, freeing the expander that the channel came from leaves the table
  // alone. Its other fields stay readable, which image_expander_merge_planes relies on.
  ExpanderChannel taken = channel;
  channel.table = nullptr;
  return taken;
}

}  // namespace

// Fills in colorants and tables' sizes only; plane and sample of each channel, and the levels in
// the tables, are up to the caller.
bool image_expander_create(std::span<const int32_t> colorants, int32_t entries,
                           image_expander& expander) {
  if (!allocate(expander, colorants.size())) return false;
  for (size_t i = 0; i < colorants.size(); ++i) {
    ExpanderChannel& channel = expander.channels[i];
    channel.colorant = colorants[i];
    channel.entries = entries;
    if (entries == 0) continue;
    channel.table = pool_array<uint16_t>(mm_pool_dl, size_t(entries)).release();
    if (!channel.table) return false;
  }
  return true;
}

// mm_free is told the size of each block, so `entries` and `count` must still be what they were at
// allocation. The record ends up empty, and freeing it again does nothing.
void image_expander_free(image_expander& expander) {
  for (const ExpanderChannel& channel : expander.all()) {
    if (channel.table)
      mm_free(mm_pool_dl, channel.table, size_t(channel.entries) * sizeof(uint16_t));
  }
  if (expander.channels) mm_free(mm_pool_dl, expander.channels, expander.all().size_bytes());
  expander = {};
}

// Goes on after a match, so the last one wins: a channel of the colorant's own takes precedence
// over a kColorantAll channel that sorts before it.
const ExpanderChannel* image_expander_channel(const image_expander& expander, int32_t colorant) {
  const ExpanderChannel* found = nullptr;
  for (const ExpanderChannel& channel : expander.all()) {
    if (channel.colorant == colorant || channel.colorant == kColorantAll) found = &channel;
  }
  return found;
}

// Channels of `into` whose plane also occurs in `from` give way to those of `from`; the others are
// kept. Both inputs are emptied on success, and neither is touched when memory runs out.
bool image_expander_merge_planes(image_expander& from, image_expander& into) {
  auto is_replaced = [&](const ExpanderChannel& channel) {
    return std::ranges::count(from.all(), channel.plane, &ExpanderChannel::plane) > 0;
  };
  // Counted beforehand so that the new array has the exact length: one channel for plane 2 merged
  // into four for planes 0 to 3 gives 1 + 4 - 1 = 4.
  auto replaced = size_t(std::ranges::count_if(into.all(), is_replaced));
  image_expander both = {.transparent = from.transparent || into.transparent};
  if (!allocate(both, size_t(from.count + into.count) - replaced)) return false;
  ExpanderChannel* next = std::ranges::transform(from.all(), both.channels, take).out;
  for (ExpanderChannel& channel : into.all()) {
    // The channels of `from` have lost their tables by now but not their planes, so the test still
    // gives the same answers as when it was counted.
    if (!is_replaced(channel)) *next++ = take(channel);
  }
  // Two sorted lists written one after the other needn't be sorted, and channels are kept by
  // ascending colorant.
  std::ranges::sort(both.all(), {}, &ExpanderChannel::colorant);
  // What is left to free are the two arrays and the tables of the replaced channels, which nobody
  // took.
  image_expander_free(from);
  image_expander_free(into);
  into = both;
  return true;
}

// The expander must have a channel already, because the new one borrows the plane and sample of
// the first and so always has something in the store to read.
bool image_expander_add_blank(const image_store& store, int32_t colorant,
                              image_expander& expander) {
  const ExpanderChannel& like = expander.channels[0];
  // Without a table the first channel's samples are levels themselves, so the new table needs an
  // entry for every value that the plane's bits allow: 256 for 8 bits.
  const int32_t entries = like.table ? like.entries : 1 << store.planes[like.plane]->format().bits;
  image_expander more = {.transparent = expander.transparent}, blank;
  if (!image_expander_create({&colorant, 1}, entries, blank) ||
      !allocate(more, size_t(expander.count) + 1)) {
    return false;
  }
  blank.channels[0].plane = like.plane;
  blank.channels[0].sample = like.sample;
  std::fill_n(blank.channels[0].table, entries, uint16_t{0});
  std::ranges::transform(expander.all(), more.channels, take);
  more.all().back() = take(blank.channels[0]);
  std::ranges::sort(more.all(), {}, &ExpanderChannel::colorant);
  image_expander_free(blank);
  image_expander_free(expander);
  expander = more;
  return true;
}

// Looks at all entries, including those for samples that the image may never use. Without a table
// the levels are in the store, and this can't tell.
Flatness image_expander_tables_flat(const ExpanderChannel& channel, uint16_t level) {
  if (!channel.table) return Flatness::unknown;
  bool flat = std::count(channel.table, channel.table + channel.entries, level) == channel.entries;
  return flat ? Flatness::flat : Flatness::not_flat;
}

}  // namespace rip
