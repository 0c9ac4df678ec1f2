// Converting an image whose planes have come plate by plate.
#include <algorithm>
#include <utility>

#include "core/colour/color_chain.h"
#include "core/colour/rendering_intents.h"
#include "core/graphics/gstate.h"
#include "core/halftone/tint_levels.h"
#include "core/images/image_record.h"
#include "core/images/sample_unpack.h"
#include "core/interp/errors.h"
#include "core/interp/run.h"
#include "core/render/image_samples.h"
#include "core/separation/recombination/joined_samples.h"

namespace rip {

namespace {

class ImageConversion {
 public:
  ImageConversion(dl_image& image, const JoinedInks& inks)
      : image_(image),
        record_(*image.record),
        inks_(inks),
        plates_(plates_of_color(*image.color)) {}
  ~ImageConversion() {
    image_store_free(store_);
    image_expander_free(expander_);
  }
  ImageConversion(const ImageConversion&) = delete;
  ImageConversion& operator=(const ImageConversion&) = delete;

  bool run();

 private:
  bool start();
  void read_tints(int32_t row);
  bool convert_row(int32_t row);
  bool install();

  dl_image& image_;
  image_dl_record& record_;
  const JoinedInks& inks_;
  const PlateSet plates_;
  const size_t columns_ = size_t(record_.window.columns), inputs_ = size_t(inks_.plate_count());
  std::vector<int32_t> outputs_;
  image_store store_;
  image_expander expander_;
  ImageSamples samples_;
  PoolArray<float> tints_;
  PoolArray<uint16_t> levels_;
  PoolArray<uint8_t> packed_;
  bool blank_ = true;
};

bool ImageConversion::start() {
  std::span<const int32_t> outputs;
  set_object_kind_intent(*current_gstate, kImageColor, ObjectKind::picture);
  if (!color_chain_output_colorants(*current_gstate, kImageColor, outputs)) return false;
  outputs_.assign(outputs.begin(), outputs.end());
  const int32_t bits = any_deep_levels(image_.state->screen, outputs_) ? 16 : 8;
  const PlaneFormat format = {record_.window.columns, record_.window.rows, bits,
                              int32_t(outputs_.size())};
  tints_ = pool_array<float>(mm_pool_temp, columns_ * inputs_);
  levels_ = pool_array<uint16_t>(mm_pool_temp, columns_ * outputs_.size());
  packed_ = pool_array<uint8_t>(mm_pool_temp, format.bytes(format.width));
  if (!tints_ || !levels_ || !packed_) return false;
  std::fill_n(tints_.get(), columns_ * inputs_, 0.0f);
  return image_store_add_plane(store_, 0, format) && image_expander_create(outputs_, 0, expander_);
}

void ImageConversion::read_tints(int32_t row) {
  const StoreInUse reading(&record_.store);
  for (const ExpanderChannel& channel : record_.expander.all()) {
    const auto plate = size_t(channel.colorant - kFirstPlateColorant);
    if (plate >= inputs_ || !(plates_ >> plate & 1)) continue;
    samples_.expand(record_.store, channel, 0, row, int32_t(columns_), levels_.get());
    for (size_t i = 0; i < columns_; ++i) {
      tints_[i * inputs_ + plate] = float(levels_[i]) / kFullPlateInk;
      blank_ = blank_ && levels_[i] == 0;
    }
  }
}

bool ImageConversion::convert_row(int32_t row) {
  read_tints(row);
  if (samples_.failed()) return raise_error(PsError::ioerror);
  for (size_t first = 0; first < columns_; first += kColorBlock) {
    if (!color_chain_invoke_block(*current_gstate, kImageColor, &tints_[first * inputs_],
                                  &levels_[first * outputs_.size()],
                                  int(std::min<size_t>(kColorBlock, columns_ - first)))) {
      return false;
    }
  }
  image_store_plane& plane = *store_.planes[0];
  pack_samples(plane.format().bits, levels_.get(), columns_ * outputs_.size(), packed_.get());
  return plane.write_row(packed_.get()) && (!poll_due() || poll());
}

bool ImageConversion::install() {
  image_store_complete(store_);
  for (int32_t i = 0; i < expander_.count; ++i) {
    expander_.channels[i].plane = 0;
    expander_.channels[i].sample = i;
    form_prepare_levels(image_.state->screen, outputs_[size_t(i)]);
  }
  std::swap(record_.store, store_);
  std::swap(record_.expander, expander_);
  record_.stamp = kNotRecombined;
  if (blank_ && inks_.is_dropped_when_blank(plates_)) return dl_color_set_none(image_.color), true;

  const uint16_t no_levels[kMostComponents] = {};
  const bool managed = current_gstate->colour.heads[kImageColor]->chain->managed;
  dl_color_cursor color;
  const bool done = dl_color_make(int(outputs_.size()), outputs_.data(), no_levels, color, 0) &&
                    inks_.mark_overprint(color, plates_, managed, image_.flags) &&
                    dl_color_drop_overprinted(color);
  if (done) dl_object_set_color(image_, color);
  dl_color_release(color);
  return done;
}

bool ImageConversion::run() {
  if (!start()) return false;
  for (int32_t row = 0; row < record_.window.rows; ++row) {
    if (!convert_row(row)) return false;
  }
  return install();
}

}  // namespace

bool image_recombine_object(dl_image& image, const JoinedInks& inks) {
  return ImageConversion(image, inks).run();
}

}  // namespace rip
