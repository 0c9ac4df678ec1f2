// Spans become the words of run lines.
#include "core/render/run_lines.h"

#include <algorithm>
#include <bit>

#include "core/render/clip_mask.h"

namespace rip {
namespace {

// A line counts as having room only while this many words are free, so a span can be written
// without looking at the block's end again.
constexpr size_t kSpanWords = 3;  // a position, a run, and the further inks of a colour
// A short list gives a channel three bits, from bit 26 downwards. The seventh lands at bit 8, just
// above the low byte that holds the kind of word.
constexpr int32_t kShortColorChannels = 7;

// Packs what a colour names into one number, so that a single comparison shows whether a line
// needs a new definition. First channel 4 with painted 0b0011 and combined 0b0001 gives 0x413.
constexpr uint32_t definition_of(int32_t first_channel, uint32_t painted, uint32_t combined) {
  return uint32_t(first_channel) << 8 | combined << 4 | painted;
}

uint32_t short_channel_list(std::span<const uint16_t> channels, size_t named, RunWord kind) {
  uint32_t word = uint32_t(named) << 29 | kind;
  for (size_t i = 0; i < channels.size(); ++i) word |= uint32_t{channels[i]} << (26 - 3 * i);
  return word;
}

void paint_nothing(RenderContext&, int32_t, int32_t, int32_t) {}

}  // namespace

// ---------------------------------------------------------------- bands and blocks

void RunLines::start_band(const RunFormat& format, const RunPass& pass, std::span<uint32_t> pool,
                          RunLineTaker& taker) {
  format_ = format;
  pass_ = pass;
  // Blocks are linked by byte offsets of 32 bits, four times the index of a word, so the part of a
  // larger pool that lies beyond their reach is left alone.
  pool_ = pool.first(std::min<size_t>(pool.size(), UINT32_MAX / 4));
  taker_ = &taker;
  overflowed_ = refused_ = false;
  // Serves as the longest short run and as the mask for its length: 8 bits beside an ink of 8
  // bits, or 6 beside a colour's ten. The shift in select must agree with it.
  longest_short_ = format.bits == 8 && !format.color_channels ? 255 : 63;
  row_units_ = 0;
  // The versions of an earlier pass lie between these lines, so a later one refers to none.
  std::ranges::fill(versions_, pass.follows_others ? 0 : 65536);
}

// Starts a group of lines; their spans follow, then finish. After an overflow the row units return
// to what they were before the failed group, so those rows are not counted twice.
void RunLines::begin(int32_t first, int32_t count) {
  if (overflowed_) row_units_ = row_units_before_;
  row_units_before_ = row_units_;
  overflowed_ = false;
  first_ = first;
  count_ = count;
  used_ = 1;  // no block lies at the offsets that end a line
  stamp_ = 1;
  tags_ = next_tags_ = nullptr;
  tags_serial_ = 0;
  // In the first pass over four channels, a line starts as if channels 0 to 3 were already named,
  // so a colour that paints all four without combining needs no definition.
  const bool as_first_color = format_.color_channels == 4 && !pass_.follows_others;
  for (runline_record& line : std::span(lines_.data(), size_t(count))) {
    line = {};
    line.screen = -1;
    line.definition = as_first_color ? definition_of(0, 15, 0) : 0;
    runline_new_block(line);
  }
}

void RunLines::close_block(runline_record& line) {
  // The link is 0 until a next block overwrites it, so a block must be closed before it is linked.
  // The length is in bytes and counts the header word but not the link: with three words after the
  // header it is 16.
  line.block[0] = 0;
  line.block[1] = uint32_t(line.write - line.block - 1) * 4 << 16 | kRunUnread | kRunHeader;
}

// Closes the line's block and links a new one to it. When the pool is full, a group of several
// lines can only note the overflow. A single line hands over what it has and starts the pool
// again, so the taker must be done with those words when it returns.
void RunLines::runline_new_block(runline_record& line) {
  if (line.block) close_block(line);
  if (!stopped() && used_ + kRunBlockWords > pool_.size()) {
    overflowed_ = count_ > 1;
    refused_ = count_ == 1 && !taker_->take(first_, {pool_, line.first}, false);
    line.block = nullptr;
    used_ = 1;
  }
  // Once the group has stopped, lines that need a block write here, so the drawing code need not
  // test for failure at each word.
  uint32_t* block = waste_;
  if (!stopped()) {
    block = &pool_[used_];
    (line.block ? line.block[0] : line.first) = uint32_t(used_ * 4);
    used_ += kRunBlockWords;
  }
  line.block = block;
  line.write = block + 2;
  line.limit = block + kRunBlockWords - kSpanWords + 1;
  // There is no run in the new block to join, and with no x equal to -1 the first run is given a
  // position.
  line.state = State::idle;
  line.end_x = -1;
}

void RunLines::make_room(runline_record& line, size_t words) {
  if (words > size_t(line.block + kRunBlockWords - line.write)) runline_new_block(line);
}

// The idle state keeps the next span from taking this word for a run and changing it. The end of
// the last run is kept, so a run that follows directly still needs no position.
void RunLines::put(runline_record& line, uint32_t word) {
  make_room(line, 1);
  *line.write++ = word;
  line.state = State::idle;
}

// Closes all lines before the first is handed over, since even these last words can exhaust the
// pool. When another pass follows, parameters still in force are ended here, because that pass
// begins its lines without a record of them.
bool RunLines::finish() {
  const std::span<runline_record> lines(lines_.data(), size_t(count_));
  for (runline_record& line : lines) {
    if (pass_.others_follow) send_parameters(line, nullptr);
    put(line, kRunEnd);
    close_block(line);
  }
  for (size_t i = 0; i < lines.size() && !stopped(); ++i) {
    refused_ = !taker_->take(first_ + int32_t(i), {pool_, lines[i].first}, true);
  }
  return !stopped();
}

// ---------------------------------------------------------------- what runs are painted with

// As it stands in the words: colours always have ten bits.
uint32_t RunLines::ink_of(uint16_t level) const {
  const uint32_t ink = format_.top_level() - std::min(level, format_.top_level());
  // Stretches 8 bits to ten by repeating the top two bits below: 0 stays 0, 128 becomes 514 and
  // 255 becomes 1023.
  return format_.color_channels && format_.bits == 8 ? 4 * ink + ink / 64 : ink;
}

// Must come before select, which builds the definition from this first channel and falls back on
// this screen when the paint has none of its own.
void RunLines::use_plane(int32_t first_channel, int32_t screen) {
  first_channel_ = first_channel;
  plane_screen_ = screen;
  use_tags(nullptr);
}

// Turns a paint into ready-made words. The first painted ink goes into the low half of a run word,
// and further ones into a second word at bits 20, 10 and 0. The stamp moves only when the screen
// or the definition changes; a new ink alone needs no preparation, as each run carries its own.
void RunLines::select(const Paint& paint) {
  const bool combines = format_.color_channels && format_.partial_overprint;
  painted_ = combined_ = 0;
  further_inks_ = 0;
  int shift = 30;
  for (int i = 0; i < 4; ++i) {
    const uint16_t level = paint.levels[i];
    const bool larger = paint.fill.combined >> i & 1;
    // Paper is never the larger ink, whether or not the reader could tell.
    if (level == kUnpaintedLevel || (larger && level >= format_.top_level())) continue;
    if (painted_) {
      further_inks_ |= ink_of(level) << (shift -= 10);
    } else {
      value_ = ink_of(level) << (longest_short_ == 255 ? 8 : 6);
    }
    painted_ |= uint8_t(1 << i);
    // The list of combined channels has three bits for each number, so a channel above 7 cannot be
    // named there and is painted without combining.
    if (larger && combines && first_channel_ + i <= kShortColorChannels)
      combined_ |= uint8_t(1 << i);
  }
  const bool own = paint.screen && paint.screen->run_index >= 0;
  const int32_t screen = own ? paint.screen->run_index : plane_screen_;
  const uint32_t definition = definition_of(first_channel_, painted_, combined_);
  stamp_ += screen != screen_ || definition != definition_;
  screen_ = screen;
  definition_ = definition;
}

// An object that paints nothing here leaves no trace: whether it is on the band's list may depend
// on where a poll has cut a string.
void RunLines::use_tags(const dl_tags* tags) {
  // Only marks the lines as out of date. If the tags change and change back before anything is
  // drawn, prepare finds them as they were and sends nothing.
  stamp_ += tags != next_tags_;
  next_tags_ = tags;
}

void RunLines::adopt_tags() {
  tags_ = next_tags_;
  ++tags_serial_;
  // Stands behind the last line, so whichever line is drawn first sends its parameters in full.
  // Versions count down from 65535, and a slot that has reached 0 is sent in full from then on.
  topmost_with_tags_ = lines_.data() + count_;
  for (size_t slot = 0; tags_ && slot < tags_->typed.size(); ++slot) {
    if (tags_->typed[slot].words && versions_[slot] > 0) --versions_[slot];
  }
}

// Brings a line's slots in step with the tags. Lines below the topmost one that has the words
// refer to them by version; a line above it sends them again and becomes the topmost. A slot that
// is in force but absent from the tags gets a word with a count of 0.
void RunLines::send_parameters(runline_record& line, const dl_tags* tags) {
  constexpr uint32_t kMostWords = 15;
  for (uint32_t slot = 0; (tags || line.slots) && slot < std::size(versions_); ++slot) {
    const uint32_t count = tags ? std::min<uint32_t>(tags->typed[slot].words, kMostWords) : 0;
    const uint32_t word = uint32_t(versions_[slot]) << 16 | slot << 12 | kRunParameters;
    if (count == 0) {
      if (line.slots >> slot & 1) put(line, slot << 12 | kRunParameters);
    } else if (&line > topmost_with_tags_ && versions_[slot] != 0) {
      put(line, word | kRunSentBefore);
    } else {
      // Room for the whole group is made first, so that the copied words stay in one block with
      // the word that counts them.
      make_room(line, 1 + count);
      put(line, word | count << 8);
      line.write = std::copy_n(&tags->words()[tags->typed[slot].first_word], count, line.write);
    }
    line.slots = uint16_t((line.slots & ~(1u << slot)) | uint32_t{count > 0} << slot);
  }
  if (tags) topmost_with_tags_ = std::min<const runline_record*>(topmost_with_tags_, &line);
  line.tags_serial = tags_serial_;
}

// The channels that are painted, then all others.
void RunLines::colour_runline_definition(runline_record& line) {
  uint16_t all[kMostRunChannels], combined[4];
  size_t count = 0, combined_count = 0;
  for (int i = 0; i < 4; ++i) {
    if (painted_ >> i & 1) all[count++] = uint16_t(first_channel_ + i);
    if (combined_ >> i & 1) combined[combined_count++] = uint16_t(first_channel_ + i);
  }
  const size_t named = count;
  for (uint16_t channel = 0; channel < format_.color_channels; ++channel) {
    if (!std::count(all, all + named, channel)) all[count++] = channel;
  }
  const uint32_t keeps = named < count ? kRunKeepsOthers : 0;
  if (format_.color_channels <= kShortColorChannels) {
    put(line, short_channel_list({all, count}, named, kRunShortColor) | keeps);
  } else {
    // Enough for the first word and two lists that each begin a new word. With 9 channels of which
    // 4 to 7 are painted, 4 goes into the first word, 5 to 7 into the second, and 0 to 3 and 8
    // into two more: four words, where six are reserved.
    make_room(line, count / 3 + 3);
    put(line, uint32_t(named) << 20 | uint32_t{all[0]} << 10 | keeps | kRunLongColor);
    for (auto list : {std::span(all + 1, all + named), std::span(all + named, all + count)}) {
      for (size_t i = 0; i < list.size(); ++i) {
        if (i % 3 == 0) *line.write++ = 0;
        line.write[-1] |= uint32_t{list[i]} << (20 - 10 * (i % 3));
      }
    }
  }
  if (combined_count)
    put(line, short_channel_list({combined, combined_count}, combined_count, kRunCombine));
  line.definition = definition_;
}

// Tells the line what has changed since its last run, and leaves room for a span.
void RunLines::prepare(runline_record& line) {
  // Parameters, screen and definition come first, as each may use up words or begin a block; only
  // then is room made for the span. The stamp is set last and lets later spans skip all this.
  if (tags_ != next_tags_) adopt_tags();
  if (line.tags_serial != tags_serial_) send_parameters(line, tags_);
  if (line.screen != screen_ && screen_ >= 0) {
    put(line, uint32_t(screen_) << 8 | kRunScreen);
    line.screen = screen_;
    // Forces a position after a change of screen, even for a run that follows directly on the
    // last.
    line.end_x = -1;
  }
  if (format_.color_channels && line.definition != definition_) colour_runline_definition(line);
  make_room(line, kSpanWords);
  line.stamp = stamp_;
}

// ---------------------------------------------------------------- spans

inline void RunLines::put_long_run(runline_record& line, int32_t x, int32_t end) {
  uint32_t* write = line.write;
  if (x != line.end_x) *write++ = uint32_t(x) << 8 | kRunPosition;
  *write++ = uint32_t(end - x) << 16 | value_;
  line.write = write;
  line.state = State::long_run;
  line.end_x = end;
}

// For a span that begins within the last run or just behind it. False when it needs a long run of
// its own; the last one may have been cut back for that.
inline bool RunLines::join_long_run(runline_record& line, int32_t x, int32_t end) {
  uint32_t& last = line.write[-1];
  const int32_t start = line.end_x - int32_t(last >> 16);
  const uint32_t value = last & 0xFFFF;
  if (x < start) return false;
  // The same ink only lengthens the run, or changes nothing if the span lies within it. Another
  // ink from the same start replaces the run if it covers it all; if it is shorter, it is painted
  // over it as a run of its own.
  if (value == value_ || x == start) {
    if (end < line.end_x) return value == value_;
    if (end - start > kRunLongest) return false;
    last = uint32_t(end - start) << 16 | value_;
    line.end_x = end;
    return true;
  }
  if (end < line.end_x) return false;
  // One of the two is too long for a short run. A run over 0 to 99 that meets a span from 40 to
  // 399 is cut to 40 pixels, and the new run of 360 follows without a position.
  if (end - x > longest_short_ || x - start > longest_short_) {
    last = uint32_t(x - start) << 16 | value;
    line.end_x = x;
    return false;
  }
  // Turns the long run's word into the head of a packed group of two and puts both runs into the
  // next word. A run of 20 from 100, met by a span from 110 to 129, becomes halves of 10 and 20
  // pixels.
  last = 2 << 8 | kRunPacked;
  line.packed = &last;
  *line.write++ = (value | uint32_t(x - start)) << 16 | value_ | uint32_t(end - x);
  line.state = State::whole_word;
  line.end_x = end;
  return true;
}

// Adds a run to a packed group, in the free half of its last word or in a new one. The run before
// loses the pixels now covered: if it has 10 and 4 are covered, 6 stay. It must keep at least one,
// or the span becomes a long run.
inline bool RunLines::join_short_runs(runline_record& line, int32_t x, int32_t end) {
  if (end - x > longest_short_ || end < line.end_x) return false;
  const bool half = line.state == State::half_word;
  const int shift = half ? 16 : 0;
  const auto covered = uint32_t(line.end_x - x);
  if (covered >= (line.write[-1] >> shift & uint32_t(longest_short_))) return false;
  line.write[-1] -= covered << shift;
  const uint32_t run = value_ | uint32_t(end - x);
  if (half) {
    line.write[-1] |= run;
  } else {
    *line.write++ = run << 16;
  }
  *line.packed += 1 << 8;
  line.state = half ? State::whole_word : State::half_word;
  line.end_x = end;
  return true;
}

inline void RunLines::runline_span(runline_record& line, int32_t x, int32_t end) {
  const bool joined =
      x <= line.end_x && line.state != State::idle &&
      (line.state == State::long_run ? join_long_run(line, x, end) : join_short_runs(line, x, end));
  if (!joined) put_long_run(line, x, end);
}

// What most spans do: they lie further right, or lengthen the last run. False for the others.
inline bool RunLines::follow_last_run(runline_record& line, int32_t x, int32_t end) const {
  const auto length = uint32_t(end - x);
  if (x > line.end_x) {
    if (line.write >= line.limit || length > kRunLongest) return false;
    line.write[0] = uint32_t(x) << 8 | kRunPosition;
    line.write[1] = length << 16 | value_;
    line.write += 2;
    line.state = State::long_run;
  } else {
    if (x != line.end_x || line.state != State::long_run) return false;
    uint32_t& last = line.write[-1];
    // The length lies in the upper half, so a sum beyond 32 bits means that it has outgrown its 16
    // bits.
    const uint64_t longer = last + (uint64_t{length} << 16);
    if (uint16_t(last) != value_ || longer >> 32) return false;
    last = uint32_t(longer);
  }
  line.end_x = end;
  return true;
}

inline void RunLines::colour_runline_line(runline_record& line, int32_t x, int32_t end) {
  const bool several = !std::has_single_bit(painted_);
  if (x == line.end_x && line.state == State::long_run) {
    // With several inks the run word lies one before the last. The run there has as many words as
    // this one, since a new definition passes through put, which leaves the line idle.
    uint32_t& last = line.write[-1 - several];
    const int32_t length = int32_t(last >> 16) + end - x;
    if ((last & 0xFFFF) == value_ && (!several || line.write[-1] == further_inks_) &&
        length < kRunLongest) {
      last = uint32_t(length) << 16 | value_;
      line.end_x = end;
      return;
    }
  }
  put_long_run(line, x, end);
  if (several) *line.write++ = further_inks_;
}

template <bool kColor>
inline void RunLines::span(RenderContext& context, int32_t y, int32_t x0, int32_t x1) {
  RunLines& self = *context.runs;
  runline_record& line = self.line_at(y);
  if (kColor || line.stamp != self.stamp_ || !self.follow_last_run(line, x0, x1 + 1)) {
    self.any_span<kColor>(line, x0, x1 + 1);
  }
}

// Apart from the other, which then needs no frame.
template <bool kColor>
[[gnu::noinline]] void RunLines::any_span(runline_record& line, int32_t x, int32_t end) {
  // Cuts a span that is longer than one run can say, and checks for room before each piece, since
  // any of them may need a new block.
  for (int32_t next; x < end; x = next) {
    next = std::min(end, x + kRunLongest);
    if (line.stamp != stamp_ || line.write >= line.limit) prepare(line);
    kColor ? colour_runline_line(line, x, next) : runline_span(line, x, next);
  }
}

template <bool kColor>
void RunLines::runline_rect(RenderContext& context, int32_t y0, int32_t y1, int32_t x0,
                            int32_t x1) {
  for (int32_t y = y0; y <= y1; ++y) span<kColor>(context, y, x0, x1);
}

template <bool kColor>
void RunLines::masked_span(RenderContext& context, int32_t y, int32_t x0, int32_t x1) {
  context.mask->for_runs(
      y, x0, x1, [&](int32_t first, int32_t last) { span<kColor>(context, y, first, last); });
}

span_layer RunLines::layer(bool masked) const {
  static constexpr span_layer kLayers[2][2] = {
      {{span<false>, runline_rect<false>, form_as_layer_spans},
       {masked_span<false>, block_as_layer_spans, form_as_layer_spans}},
      {{span<true>, runline_rect<true>, form_as_layer_spans},
       {masked_span<true>, block_as_layer_spans, form_as_layer_spans}}};
  // Depends on the paint selected last, so the layer must be asked for after select. With no
  // channel painted, the ink words are left from before and must not be used.
  if (!painted_) return {paint_nothing, block_as_layer_spans, form_as_layer_spans};
  return kLayers[format_.color_channels > 0][masked];
}

}  // namespace rip
