// Converting an image whose planes have come plate by plate.
#include <algorithm>
#include <bit>
#include <deque>
#include <optional>
#include <utility>
#include <vector>

#include "core/colour/color_chain.h"
#include "core/colour/rendering_intents.h"
#include "core/geometry/sample_unpack.h"
#include "core/graphics/gstate.h"
#include "core/halftone/tint_levels.h"
#include "core/images/image_record.h"
#include "core/interp/errors.h"
#include "core/interp/run.h"
#include "core/render/images/image_samples.h"
#include "core/separation/recombination/joined_samples.h"
#include "core/separation/recombination/kept_mixtures.h"

namespace rip {

namespace {

// What a plate has of an image.
struct PlateSamples {
  const image_dl_record* record;
  const ExpanderChannel* channel;
  size_t plate;
  std::vector<int32_t> columns = {};  // in its window, for those of the image being converted
};

// Which of `count` samples lies where the given one of `own_count` does. Beyond what a partner has
// kept, its nearest sample stands in.
int32_t sample_there(int32_t sample, int32_t own_count, int32_t count, int32_t first,
                     int32_t kept) {
  // Maps the middle of the sample, in 64 bits, as the product can exceed 32. From 4 samples to 8,
  // sample 1 gives 3 * 8 / 8 = 3; from 8 to 4, sample 5 gives 11 * 4 / 16 = 2. Taking off `first`
  // moves it into the kept window, which must not be empty.
  const int64_t there = (2 * int64_t{sample} + 1) * count / (2 * int64_t{own_count});
  return int32_t(std::clamp<int64_t>(there - first, 0, kept - 1));
}

// The partners stay as they are until all of them have been converted.
class ImageConversion {
 public:
  ImageConversion(const joined_object& joined, std::span<const PlateSamples> plates,
                  const JoinedInks& inks)
      : image_(static_cast<dl_image&>(*joined.object)),
        record_(*image_.record),
        inks_(inks),
        own_(joined),
        below_(joined.below) {
    // Leaves out the plates that lie below, whose ink is even and comes from the colour. The
    // others may be the object's own or a partner's.
    std::ranges::copy_if(plates, std::back_inserter(plates_), [this](const PlateSamples& from) {
      return (own_.all & ~below_) >> from.plate & 1;
    });
    for (PlateSamples& from : plates_) find_columns(from);
  }
  ~ImageConversion() {
    // After install() the swapped members hold what the image had before. Without it they hold
    // what was being made.
    image_store_free(store_);
    image_expander_free(expander_);
  }
  // A copy would free the same store twice.
  ImageConversion(const ImageConversion&) = delete;
  ImageConversion& operator=(const ImageConversion&) = delete;

  // Makes the new store and tables aside and leaves the record as it is, so that partners can
  // still read it. It has to succeed before install() puts them in.
  bool run();
  bool install();

 private:
  bool is_plate_by_plate() const;
  bool convert_tables();
  bool has_one_table() const;
  bool convert_one_table();
  void find_columns(PlateSamples& from) const;
  void fill_lent_tints(size_t count);
  bool make_store();
  void read_tints(const PlateSamples& from, int32_t row);
  void keep_unpainted();
  bool convert_row(int32_t row);

  dl_image& image_;
  image_dl_record& record_;
  const JoinedInks& inks_;
  const ObjectInks own_;
  const PlateSet below_;
  std::vector<PlateSamples> plates_;
  // Set from `record_` and `inks_` and used by `mixtures_`, so the order of these declarations
  // matters.
  const size_t columns_ = size_t(record_.window.columns), inputs_ = size_t(inks_.plate_count());
  std::vector<int32_t> outputs_;
  image_store store_;
  image_expander expander_;
  ImageSamples samples_;
  PoolArray<float> tints_;
  PoolArray<uint16_t> levels_;
  PoolArray<uint8_t> packed_;
  std::vector<uint16_t> plate_levels_;
  std::vector<KeptColors::Key>
      keys_;  // what the plates have of each pixel, if there is room for it
  KeptMixtures mixtures_{kImageColor, inputs_};
  std::vector<PlateSet> painted_;  // on which plates, for each pixel of transparent line work
  bool transparent_ = false, managed_ = false, keeps_store_ = false;
};

constexpr size_t kLevelBits = std::bit_width(kFullPlateInk);

float tint_of(uint16_t level) {
  return level == kUnpaintedLevel ? 0 : float(level) / kFullPlateInk;
}

// Each ink goes to a colorant of its own, whatever the others are. A part has only the samples of
// others.
bool ImageConversion::is_plate_by_plate() const {
  // With colour management a plate may go into several process colorants, which rules this out.
  // Otherwise each plate needs a table, and a colorant of its own that is found once among the
  // outputs. Its table can then be converted without knowing the samples of the others.
  return !managed_ && record_.expander.count > 0 &&
         std::ranges::all_of(plates_, [this](auto& from) {
           return from.channel->table &&
                  std::ranges::count(outputs_, inks_.colorant_of_plate(int(from.plate))) == 1;
         });
}

bool ImageConversion::convert_tables() {
  std::vector<int32_t> colorants;
  int32_t entries = 0;
  for (const PlateSamples& from : plates_) {
    if (from.record != &record_) continue;
    colorants.push_back(inks_.colorant_of_plate(int(from.plate)));
    // The expander is made with one number of entries for its channels, so the longest table sets
    // it.
    entries = std::max(entries, from.channel->entries);
  }
  std::ranges::sort(colorants);
  tints_ = pool_array<float>(mm_pool_temp, size_t(entries) * inputs_);
  levels_ = pool_array<uint16_t>(mm_pool_temp, size_t(entries) * outputs_.size());
  if (!tints_ || !levels_ || !image_expander_create(colorants, entries, expander_)) return false;
  for (const PlateSamples& from : plates_) {
    if (from.record != &record_) continue;
    const auto count = size_t(from.channel->entries);
    // Cleared for each plate, or the column of the one before would still be there and mix in.
    std::fill_n(tints_.get(), size_t(entries) * inputs_, 0.0f);
    for (size_t i = 0; i < count; ++i)
      tints_[i * inputs_ + from.plate] = tint_of(from.channel->table[i]);
    if (!mixtures_.convert({}, {tints_.get(), size_t(entries) * inputs_},
                           {levels_.get(), size_t(entries) * outputs_.size()})) {
      return false;
    }
    const int32_t colorant = inks_.colorant_of_plate(int(from.plate));
    const auto output = size_t(std::ranges::find(outputs_, colorant) - outputs_.begin());
    ExpanderChannel& channel =
        *std::ranges::find(expander_.all(), colorant, &ExpanderChannel::colorant);
    channel.plane = from.channel->plane;
    channel.sample = from.channel->sample;
    for (size_t i = 0; i < size_t(entries); ++i) {
      // A shorter table goes on with its last entry: where it has 2 of 256, indices 2 to 255 take
      // entry 1.
      const size_t entry = std::min(i, count - 1);
      const bool painted = from.channel->table[entry] != kUnpaintedLevel;
      channel.table[i] = painted ? levels_[entry * outputs_.size() + output] : kUnpaintedLevel;
    }
  }
  // Colorants of partners' plates go from the outputs, as the new expander has no channel for
  // them. install() makes the colour from this list.
  outputs_ = colorants;
  return true;
}

// A scan of film in one ink has a hundred million samples, but only two colours.
bool ImageConversion::has_one_table() const {
  return plates_.size() == 1 && plates_[0].record == &record_ && plates_[0].channel->table;
}

bool ImageConversion::convert_one_table() {
  // Each table entry is treated like a pixel, so the work depends on the length of the table and
  // not on the size of the image. The outputs then read the same old sample, each through a table
  // of its own.
  const auto& [record, channel, plate, columns] = plates_[0];
  const auto entries = size_t(channel->entries);
  tints_ = pool_array<float>(mm_pool_temp, entries * inputs_);
  levels_ = pool_array<uint16_t>(mm_pool_temp, entries * outputs_.size());
  if (!tints_ || !levels_ || !image_expander_create(outputs_, channel->entries, expander_))
    return false;
  fill_lent_tints(entries);
  for (size_t i = 0; i < entries; ++i) {
    const uint16_t level = channel->table[i];
    tints_[i * inputs_ + plate] = tint_of(level);
    painted_.push_back(level == kUnpaintedLevel ? 0 : PlateSet{1} << plate);
  }
  if (!mixtures_.convert({}, {tints_.get(), entries * inputs_},
                         {levels_.get(), entries * outputs_.size()})) {
    return false;
  }
  if (transparent_) keep_unpainted();
  for (size_t output = 0; output < outputs_.size(); ++output) {
    ExpanderChannel& converted = expander_.channels[output];
    converted.plane = channel->plane;
    converted.sample = channel->sample;
    for (size_t i = 0; i < entries; ++i) {
      converted.table[i] = levels_[i * outputs_.size() + output];
    }
  }
  return true;
}

// The levels that its color names for its own plates mean nothing.
void ImageConversion::fill_lent_tints(size_t count) {
  // The colour is read into the first row of tints, cut down to the plates below, and copied to
  // the other rows. The constructor left these plates out, so read_tints() doesn't touch their
  // columns, and make_store() can fill them once for the whole image.
  tints_of_color(*own_.color, {tints_.get(), inputs_});
  for (size_t plate = 0; plate < inputs_; ++plate) {
    if (!(below_ >> plate & 1)) tints_[plate] = 0;
  }
  for (size_t i = 1; i < count; ++i) std::copy_n(tints_.get(), inputs_, &tints_[i * inputs_]);
}

bool ImageConversion::make_store() {
  // An image that may have unpainted pixels gets 16 bits whatever its screen is, since its levels
  // hold the mark for them besides the tints.
  const bool deep = transparent_ || any_deep_levels(image_.state->screen, outputs_);
  const int32_t bits = deep ? 16 : 8;
  const PlaneFormat format = {record_.window.columns, record_.window.rows, bits,
                              int32_t(outputs_.size())};
  tints_ = pool_array<float>(mm_pool_temp, columns_ * inputs_);
  levels_ = pool_array<uint16_t>(mm_pool_temp, columns_ * outputs_.size());
  packed_ = pool_array<uint8_t>(mm_pool_temp, format.bytes(format.width));
  if (!tints_ || !levels_ || !packed_) return false;
  fill_lent_tints(columns_);
  if (!image_store_add_plane(store_, 0, format) || !image_expander_create(outputs_, 0, expander_))
    return false;
  // The outputs of a pixel lie side by side in plane 0, in the order in which convert_row() packs
  // them. They have no tables, as the samples are levels already.
  for (int32_t i = 0; i < expander_.count; ++i) {
    expander_.channels[i].plane = 0;
    expander_.channels[i].sample = i;
  }
  return true;
}

void ImageConversion::find_columns(PlateSamples& from) const {
  const SampleWindow& window = from.record->window;
  // Worked out once, since the columns are the same for each row. Rows are mapped in read_tints().
  for (int32_t i = 0; i < record_.window.columns; ++i) {
    from.columns.push_back(sample_there(record_.window.first_column + i, record_.geometry.width,
                                        from.record->geometry.width, window.first_column,
                                        window.columns));
  }
}

void ImageConversion::read_tints(const PlateSamples& from, int32_t row) {
  const StoreInUse reading(&from.record->store);
  const SampleWindow& window = from.record->window;
  // The row is first made one of the whole image, then mapped to the partner's height, and last
  // moved into the window that the partner has kept.
  row = sample_there(record_.window.first_row + row, record_.geometry.height,
                     from.record->geometry.height, window.first_row, window.rows);
  uint16_t* levels = room_for(plate_levels_, size_t(window.columns));
  samples_.expand(from.record->store, *from.channel, 0, row, window.columns, levels);
  for (size_t i = 0; i < columns_; ++i) {
    const uint16_t level = levels[from.columns[i]];
    tints_[i * inputs_ + from.plate] = tint_of(level);
    // Each plate adds its level in the low bits, so levels a and b give a << kLevelBits | b.
    // Unpainted and zero share a key, as both give a tint of 0; transparent images tell them apart
    // by `painted_`.
    if (!keys_.empty()) keys_[i] = keys_[i] << kLevelBits | (level == kUnpaintedLevel ? 0 : level);
    if (transparent_ && level != kUnpaintedLevel) painted_[i] |= PlateSet{1} << from.plate;
  }
}

// What no plate paints leaves alone what lies below.
void ImageConversion::keep_unpainted() {
  for (size_t output = 0; output < outputs_.size(); ++output) {
    // This has to follow the conversion, whose levels it overwrites. Lent ink isn't in `painted_`,
    // so it doesn't make a pixel painted. One with plate 0 alone, 001, stays unpainted in an
    // output made of plates 110.
    const PlateSet plates = inks_.plates_of_colorant(outputs_[output], managed_);
    for (size_t i = 0; i < painted_.size(); ++i) {
      if (!(painted_[i] & plates)) levels_[i * outputs_.size() + output] = kUnpaintedLevel;
    }
  }
}

bool ImageConversion::convert_row(int32_t row) {
  // Masks and keys start anew for each row, as read_tints() adds to what is there.
  if (transparent_) painted_.assign(columns_, 0);
  // If the levels of the plates need more than 127 bits, the keys stay empty and the mixtures are
  // converted without them. Lent inks aren't in a key, as they are the same for each pixel of the
  // image.
  keys_.assign(plates_.size() * kLevelBits <= 127 ? columns_ : 0, 0);
  for (const PlateSamples& from : plates_) read_tints(from, row);
  // Asked once for the row, after its plates were read and before anything is made of them.
  if (samples_.failed()) return raise_error(PsError::ioerror);
  if (!mixtures_.convert(keys_, {tints_.get(), columns_ * inputs_},
                         {levels_.get(), columns_ * outputs_.size()})) {
    return false;
  }
  if (transparent_) keep_unpainted();
  image_store_plane& plane = *store_.planes[0];
  pack_samples(plane.format().bits, levels_.get(), columns_ * outputs_.size(), packed_.get());
  return plane.write_row(packed_.get()) && (!poll_due() || poll());
}

bool ImageConversion::install() {
  for (int32_t colorant : outputs_) form_prepare_levels(image_.state->screen, colorant);
  // Where just the tables were converted, the old samples stay, and the new expander refers to
  // their planes.
  if (!keeps_store_) std::swap(record_.store, store_);
  std::swap(record_.expander, expander_);
  record_.expander.transparent = transparent_;
  record_.stamp = kNotRecombined;

  // The levels are in the samples, so those of the colour are zero. It serves to name the outputs
  // and what is overprinted.
  const uint16_t no_levels[kMostComponents] = {};
  dl_color_cursor color;
  const bool done = dl_color_make(int(outputs_.size()), outputs_.data(), no_levels, color, 0) &&
                    inks_.apply_overprint(color, own_, managed_);
  if (done) dl_object_set_color(image_, color);
  dl_color_release(color);
  return done;
}

bool ImageConversion::run() {
  std::span<const int32_t> outputs;
  set_object_kind_intent(*current_gstate, kImageColor, ObjectKind::picture);
  if (!color_chain_output_colorants(*current_gstate, kImageColor, outputs)) return false;
  outputs_.assign(outputs.begin(), outputs.end());
  managed_ = current_gstate->colour.heads[kImageColor]->chain->managed;
  transparent_ = std::ranges::any_of(
      plates_, [](const PlateSamples& from) { return from.record->expander.transparent; });
  // The two ways that convert tables come first, as they needn't go through the pixels. The flag
  // tells install() to keep the old store. `managed_` and `transparent_` have to be set by now,
  // since these ways read them.
  if ((keeps_store_ = is_plate_by_plate())) return convert_tables();
  if ((keeps_store_ = has_one_table())) return convert_one_table();
  if (!make_store()) return false;
  for (int32_t row = 0; row < record_.window.rows; ++row) {
    if (!convert_row(row)) return false;
  }
  // Reached once the last row is written. After a failure the destructor frees the unfinished
  // store.
  image_store_complete(store_);
  return true;
}

}  // namespace

bool image_recombine_object(std::span<joined_object> partners, const JoinedInks& inks) {
  std::vector<PlateSamples> plates;
  for (const joined_object& joined : partners) {
    const auto& image = static_cast<const dl_image&>(*joined.object);
    for (const ExpanderChannel& channel : image.record->expander.all()) {
      // A colorant below the first plate gives a negative difference, which turns into a huge
      // size_t and fails the check against the count.
      const auto plate = size_t(channel.colorant - kFirstPlateColorant);
      if (plate < size_t(inks.plate_count()) && plates_of_color(*image.color) >> plate & 1)
        plates.push_back({image.record, &channel, plate});
    }
  }
  // A deque builds its elements in place and leaves them there, which a class that can't be copied
  // or moved needs.
  std::deque<ImageConversion> conversions;
  for (const joined_object& joined : partners) {
    // A source isn't converted, but its samples are in `plates` for the others.
    if (!joined.is_source && !conversions.emplace_back(joined, plates, inks).run()) return false;
  }
  // Waits for the last run(), since a conversion may read the old samples of each partner. If a
  // run fails, no image has been changed.
  return std::ranges::all_of(conversions, &ImageConversion::install);
}

}  // namespace rip
