// Run lines, word by word.
#include "tests/tools/run_line_decoder.h"

#include <algorithm>
#include <iterator>
#include <stdexcept>
#include <string>

namespace {

void need(bool holds, const char* what) {
  if (!holds) throw std::runtime_error(std::string("run line: ") + what);
}

// The count has to be below 32, or the shift for the mask is undefined. For example,
// bits(0x80A6000B, 0, 6) is 11.
int bits(uint32_t word, int lowest, int count) {
  return int(word >> lowest & ((1u << count) - 1));
}

// The top three bits hold the count, and the entries follow from bit 28 down. 0x80A6000B gives a
// count of 4 and the list 0, 1, 2, 3. Seven entries, the most there can be, end at bit 8 and leave
// the low byte alone.
std::vector<int> three_bit_list(uint32_t word) {
  std::vector<int> list;
  for (int i = 0; i < bits(word, 29, 3); ++i) list.push_back(bits(word, 26 - 3 * i, 3));
  return list;
}

}  // namespace

// With colours, inks have ten bits whatever depth is given.
RunLineDecoder::RunLineDecoder(int width, int channels, int depth, bool colours)
    : ten_bits(depth == 10 || colours),
      pixels(size_t(channels)),
      width_(width),
      colours_(colours) {}

uint32_t RunLineDecoder::take() {
  need(at_ < words_->size(), "it ends within a record");
  return (*words_)[at_++];
}

// Three fields to a word, the highest first. What is left of the last word is dropped: four fields
// use up two words. A count of 0 takes none.
std::vector<int> RunLineDecoder::take_fields(size_t count) {
  std::vector<int> fields;
  while (fields.size() < count) {
    const uint32_t word = take();
    for (int lowest : {20, 10, 0}) fields.push_back(bits(word, lowest, 10));
  }
  fields.resize(count);
  return fields;
}

// Channels that the page lacks are skipped without an error, since the colour that each line
// starts with names four. With `larger` a pixel changes only where the new ink is greater, and
// then its screen and tags change with it. The length is not checked here; paint has done that.
void RunLineDecoder::put(int channel, int length, int ink, bool larger) {
  if (channel >= int(pixels.size())) return;
  Pixel* pixel = pixels[size_t(channel)].data() + x_;
  for (; length > 0; --length, ++pixel) {
    if (!larger || ink > pixel->ink) *pixel = {ink, screen_, tags_, true};
  }
}

// Finds the channels for a run in one of three ways: by the colour in force, by the screen on a
// page of several channels, or the only one there is.
void RunLineDecoder::paint(const Run& run) {
  need(run.length >= 0 && x_ + run.length <= width_, "a run leaves the line");
  if (colours_) {
    // A stored row may be painted under a colour set later; with fewer inks than that colour
    // names, the loop below would read past their end.
    need(run.inks.size() >= named_.size(), "a row of another colour");
    // Channels that the colour does not name are cleared, unless it says that they stay.
    for (int channel = 0; channel < int(pixels.size()) && !others_stay_; ++channel) {
      if (!std::ranges::count(named_, channel)) put(channel, run.length, 0, false);
    }
    for (size_t i = 0; i < named_.size(); ++i) {
      put(named_[i], run.length, run.inks[i], std::ranges::count(larger_, named_[i]));
    }
  } else if (pixels.size() > 1) {
    need(channel_of_screen.contains(screen_), "a run belongs to no channel");
    put(channel_of_screen[screen_], run.length, run.inks[0], false);
  } else {
    put(0, run.length, run.inks[0], false);
  }
  x_ += run.length;
}

// A word holds a two-bit code and three fields of ten bits, and a run may begin in one word and
// end in the next. With two inks, a run that takes its length from the code leaves one field over,
// which is the next run's length; the inks of that run come from the following word.
std::vector<RunLineDecoder::Run> RunLineDecoder::take_colour_row(int count) {
  std::vector<Run> runs;
  uint32_t word = 0;
  int left = 0, length = 0;
  bool begun_here = false;
  auto load = [&] {
    if (left > 0) return;
    word = take();
    left = 3;
    begun_here = false;
  };
  auto field = [&] {
    load();
    return bits(word, 10 * --left, 10);
  };
  while (count-- > 0) {
    load();
    // The code serves the first run that begins in a word; a later one there has its length in a
    // field. Code 0 repeats the last length, 1 adds one, 3 takes one away, and 2 stands for a
    // field.
    const int code = begun_here ? 2 : bits(word, 30, 2);
    begun_here = true;
    length = code == 2 ? field() : code == 1 ? length + 1 : code == 3 ? length - 1 : length;
    runs.push_back({length, {}});
    for (size_t i = 0; i < named_.size(); ++i) runs.back().inks.push_back(field());
  }
  return runs;
}

// One ink needs half a word for a run, the upper half first, with the length in its low bits.
// 0x8010 is length 16 with ink 128 at eight bits, or with ink 512 at ten. After an odd count the
// lower half of the last word goes unused.
std::vector<RunLineDecoder::Run> RunLineDecoder::take_row(int count) {
  if (named_.size() > 1) return take_colour_row(count);
  const int length_bits = ten_bits ? 6 : 8;
  std::vector<Run> runs;
  for (uint32_t word = 0; int(runs.size()) < count; word <<= 16) {
    if (runs.size() % 2 == 0) word = take();
    runs.push_back({bits(word, 16, length_bits), {bits(word, 16 + length_bits, 16 - length_bits)}});
  }
  return runs;
}

// Kind 11 lists the channels in the word itself. The other kind has their count and the first
// channel there, and the rest in fields behind it. `larger_` is emptied, so a word of kind 14
// counts only after the colour that it belongs to.
void RunLineDecoder::define_colour(uint32_t word) {
  others_stay_ = word & 0x80;
  larger_.clear();
  if (bits(word, 0, 6) == 11) {
    named_ = three_bit_list(word);
    return;
  }
  const auto count = size_t(bits(word, 20, 12));
  // Also keeps the subtractions below from wrapping around.
  need(count >= 1 && count <= pixels.size(), "a colour of too many channels");
  named_ = take_fields(count - 1);
  named_.insert(named_.begin(), bits(word, 10, 10));
  // The list is filled up to the number of channels; the filling is read and dropped, so that the
  // next word is the start of a record.
  take_fields(pixels.size() - count);
}

// Parameters are kept under the top 20 bits of their word. With 0x80 set the words are those sent
// before; otherwise they follow and are stored for later.
void RunLineDecoder::set_parameters(uint32_t word) {
  // A copy, because pixels painted earlier still refer to the old set by its index.
  TagSet set = tags_ < 0 ? TagSet() : tag_sets[size_t(tags_)];
  const uint32_t version = word >> 12;  // with its slot
  std::vector<uint32_t> words;
  if (word & 0x80) {
    need(versions_.contains(version), "parameters that were never sent");
    words = versions_[version];
  }
  for (int i = 0; i < bits(word, 8, 4) && !(word & 0x80); ++i) words.push_back(take());
  versions_[version] = set[bits(word, 12, 4)] = words;
  // A slot without words counts as absent. Equal sets share an index, so tags can be compared by
  // number, and -1 means none.
  std::erase_if(set, [](const auto& slot) { return slot.second.empty(); });
  tags_ = set.empty() ? -1 : int(std::ranges::find(tag_sets, set) - tag_sets.begin());
  if (tags_ == int(tag_sets.size())) tag_sets.push_back(set);
}

// The low six bits choose the kind, and the other fields depend on it.
void RunLineDecoder::step(uint32_t word) {
  const int kind = bits(word, 0, 6), slot = bits(word, 24, 8);
  ++kinds[kind];
  if (kind == 0) {
    // The first ink is in the word, any others in fields behind it. The max keeps the subtraction
    // from wrapping when no colour is set.
    Run run = {bits(word, 16, 16), take_fields(std::max<size_t>(named_.size(), 1) - 1)};
    run.inks.insert(run.inks.begin(), ten_bits ? bits(word, 6, 10) : bits(word, 8, 8));
    paint(run);
  } else if (kind == 1) {
    for (const Run& run : take_row(bits(word, 8, 24))) paint(run);
  } else if (kind == 2) {
    // The position may go back, so runs can paint over earlier ones. The width itself is allowed,
    // though only a run of length 0 fits there.
    x_ = bits(word, 8, 24);
    need(x_ <= width_, "a position beside the line");
  } else if (kind == 3) {
    screen_ = bits(word, 8, 24);
  } else if (kind == 8 || kind == 9) {
    // Kind 9 stores a row and paints it, kind 8 paints one stored before, perhaps on an earlier
    // line.
    if (kind == 9) rows_[slot] = take_row(bits(word, 8, 16));
    need(rows_.contains(slot), "a row that was never stored");
    for (const Run& run : rows_[slot]) paint(run);
  } else if ((kind == 11 || kind == 12) && colours_) {
    define_colour(word);
  } else if (kind == 14) {
    std::ranges::copy(three_bit_list(word), std::back_inserter(larger_));
  } else if (kind == 13) {
    set_parameters(word);
  } else {
    // These three carry nothing that is needed here; kind 11 gets this far only without colours.
    need(kind == 5 || kind == 6 || kind == 11, "a word of an unknown kind");
  }
}

// Pixels, position, screen, tags and colour start anew with each line, but stored rows and
// parameters are kept. Lines therefore have to be decoded in order by the same decoder.
void RunLineDecoder::decode(const std::vector<uint32_t>& words) {
  for (std::vector<Pixel>& channel : pixels) channel.assign(size_t(width_), {});
  words_ = &words;
  at_ = 0;
  x_ = 0;
  screen_ = tags_ = -1;
  // The colour that a line starts with: channels 0 to 3, with the others cleared, as 0x80 is not
  // set in it.
  if (colours_) define_colour(0x80A6000B);
  // Emptiness is tested first, since back() needs an element. A word of 5 further up does not stop
  // the decoding.
  need(!words.empty() && words.back() == 5, "it has no end");
  while (at_ < words.size()) step(take());
}
