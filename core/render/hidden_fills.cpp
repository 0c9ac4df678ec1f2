// Holding spans back, and painting what is left of them.
#include "core/render/hidden_fills.h"

#include <algorithm>
#include <cstring>

#include "core/render/clip_mask.h"
#include "core/render/paint_tint.h"

namespace rip {

// Keeps at most one unpainted span with its fill value for each row. hold puts a new span in place
// of the old one and paints at once the parts of the old that stick out; flush paints what is left
// and empties the rows. Both paint through the context's paint layer, which must therefore suit
// the spans already held. top_ and bottom_ enclose the rows in use, so that start_band and flush
// need not visit the whole band.
bool HiddenFills::allocate(int32_t lines) {
  release();
  rows_ = static_cast<HeldSpan*>(alloc_from(pool_, size_t(lines) * sizeof(HeldSpan)));
  if (!rows_) return false;
  lines_ = lines;
  std::fill_n(rows_, lines, kNothing);
  return true;
}

void HiddenFills::release() {
  free_to(pool_, rows_, size_t(lines_) * sizeof(HeldSpan));
  rows_ = nullptr;
}

// A band that was given up may have left something.
void HiddenFills::start_band() {
  for (; top_ <= bottom_; ++top_) rows_[top_] = kNothing;
  // An empty range, set so that the first hold moves both ends to its own row.
  top_ = lines_;
  bottom_ = -1;
}

void HiddenFills::hold(RenderContext& context, int32_t y, int32_t x0, int32_t x1) {
  int32_t row = y - context.target->first_row;
  HeldSpan& held = rows_[row];
  HeldSpan before = held;
  held.first = x0;
  held.last = x1;
  std::memcpy(held.bytes, context.fill.bytes, sizeof held.bytes);
  top_ = std::min(top_, row);
  bottom_ = std::max(bottom_, row);
  // A row that held nothing also leaves here, as kNothing begins at INT32_MAX and ends at
  // INT32_MIN.
  if (before.first >= x0 && before.last <= x1) return;

  // The paint layer reads its value from the context, so the old one is lent to it and the new one
  // put back below.
  std::memcpy(context.fill.bytes, before.bytes, sizeof before.bytes);
  int32_t left_end = std::min(before.last, x0 - 1);
  int32_t right_start = std::max(before.first, x1 + 1);
  SpanOperation paint = context.layers[kPaintLayer].span;
  // With 10..50 held and 20..30 new, 10..19 and 31..50 are painted. Of spans that do not meet, the
  // old one is painted whole.
  if (before.first <= left_end) paint(context, y, before.first, left_end);
  if (right_start <= before.last) paint(context, y, right_start, before.last);
  std::memcpy(context.fill.bytes, held.bytes, sizeof held.bytes);
}

void HiddenFills::flush(RenderContext& context) {
  for (; top_ <= bottom_; ++top_) {
    HeldSpan& held = rows_[top_];
    if (held.first > held.last) continue;
    int32_t y = top_ + context.target->first_row;
    context.place(y);
    // The context is left with the value of the last span painted, so a caller has to set its own
    // fill after a flush.
    std::memcpy(context.fill.bytes, held.bytes, sizeof held.bytes);
    context.layers[kPaintLayer].span(context, y, held.first, held.last);
    held = kNothing;
  }
  top_ = lines_;
  bottom_ = -1;
}

void HiddenFills::paint_held_level(RenderContext& context, int32_t y, int32_t x0, int32_t x1) {
  uint16_t level;
  std::memcpy(&level, context.fill.bytes, sizeof level);
  screened_paint(context, *context.hidden->screen_, level, false).span(context, y, x0, x1);
}

span_layer HiddenFills::screened_paint_layer(RenderContext& context, const page_screen& screen,
                                             uint16_t level) {
  // The flush must come before both assignments: paint_held_level looks up screen_ only when it
  // paints, and the flush overwrites the fill bytes.
  if (&screen != screen_) flush(context);
  screen_ = &screen;
  std::memcpy(context.fill.bytes, &level, sizeof level);
  return {paint_held_level, block_as_layer_spans, form_as_layer_spans};
}

namespace {

void span_hold(RenderContext& context, int32_t y, int32_t x0, int32_t x1) {
  context.hidden->hold(context, y, x0, x1);
}

void span_hold_masked(RenderContext& context, int32_t y, int32_t x0, int32_t x1) {
  // A row has room for one span, so each further run of the mask makes hold paint the run before
  // it.
  context.mask->for_runs(y, x0, x1, [&](int32_t first, int32_t last) {
    context.hidden->hold(context, y, first, last);
  });
}

template <SpanOperation kSpan>
void block_hold(RenderContext& context, int32_t y0, int32_t y1, int32_t x0, int32_t x1) {
  uint8_t* row = context.target_row;
  for (int32_t y = y0; y <= y1; ++y) {
    kSpan(context, y, x0, x1);
    // hold may paint right away, so target_row has to follow y; it is restored after the last row.
    context.target_row += context.target->bytes_per_row;
  }
  context.target_row = row;
}

}  // namespace

span_layer hidden_fill_layer(bool masked) {
  return masked ? span_layer{span_hold_masked, block_hold<span_hold_masked>, form_as_layer_spans}
                : span_layer{span_hold, block_hold<span_hold>, form_as_layer_spans};
}

}  // namespace rip
