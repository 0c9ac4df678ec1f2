// The four forms of stored samples, and the tables that go with them.
#include "core/images/sample_storing.h"

#include <algorithm>
#include <bit>

#include "core/images/hook_images.h"
#include "core/interp/operands.h"
#include "core/seams/pdf.h"

namespace rip {

// Rows of samples come in one at a time through take and end up in the planes of a record's store.
// start_image or start_mask has to run first: it makes the planes, and start_image also settles
// the form and, unless pixels are converted as they come, fills the expander's tables once. After
// that keep picks the rows that the window shows, store_row packs or converts them by way of
// packed_, and finish closes the store. A mask stays in the starting form, as_read, whose rows go
// to the plane untouched.
bool SampleStoring::add_planes(int32_t count, int32_t bits, int32_t samples) {
  const SampleWindow& window = record_->window;
  PlaneFormat format = {window.columns, window.rows, bits, samples, args_.is_coded(), count};
  stored_bits_ = bits;
  for (int32_t i = 0; i < count; ++i) {
    if (!image_store_add_plane(record_->store, first_plane() + i, format)) return false;
  }
  // Rows stored as read go straight from the source to the plane, so neither buffer is needed.
  if (form_ == Form::as_read) return true;
  packed_ = pool_array<uint8_t>(mm_pool_temp, format.bytes(window.columns));
  return packed_ && unpacker_.allocate(window.columns, args_.components, args_.bits);
}

bool SampleStoring::start_mask(image_dl_record& record) {
  record_ = &record;
  record.polarity = args_.polarity;
  return add_planes(1, 1, 1);
}

// The window counts the columns that are left.
bool SampleStoring::choose_columns() {
  const SampleWindow& window = record_->window;
  const ImageAxis &all = all_->columns(), &shown = record_->geometry.columns();
  auto source_column = [&](int32_t i) { return all.shown_sample(shown, window.first_column + i); };
  // Rounding down to a multiple of 8 makes the part start on a whole byte at any bit depth. If the
  // window shows source columns 13, 15 and 18, the part starts at 8 and has 11 columns, and the
  // places are 5, 7 and 10.
  part_first_ = source_column(0) & ~7;
  part_columns_ = source_column(window.columns - 1) + 1 - part_first_;
  places_ = pool_array<int32_t>(mm_pool_temp, size_t(window.columns));
  if (!places_ || !part_.allocate(part_columns_, args_.components, args_.bits)) return false;
  for (int32_t i = 0; i < window.columns; ++i) places_[size_t(i)] = source_column(i) - part_first_;
  return true;
}

// Turns a row of the record's grid into the row of the source that it shows. With nothing left out
// the two are the same.
int32_t SampleStoring::source_row(int32_t row) const {
  return all_ ? all_->rows().shown_sample(record_->geometry.rows(), row) : row;
}

SampleStoring::Form SampleStoring::choose_form() const {
  // A table with more entries than the image has pixels would cost more than it saves.
  bool few = args_.bits != 1 && int64_t{2} << args_.bits >= int64_t{args_.width} * args_.height;
  if (separation_ >= 0) {
    if (args_.components > 1) return Form::levels;  // a plate has one plane
  } else if (few && !args_.is_coded()) {
    return Form::levels;
  }
  if (args_.components == 1 || colors_->separable() || args_.kind == ImageKind::line_work) {
    // Columns picked out of the source have to be packed anew, so such rows cannot stay as read.
    if (all_) return Form::pixels;
    bool interleaved = args_.source_count < args_.components;
    // 12-bit samples are widened and small interleaved ones are split apart. With separable
    // colours, 4-bit CMYK in one source becomes four planes, while 8-bit RGB stays as read.
    return args_.bits == 12 || (interleaved && args_.bits < 8) ? Form::planes : Form::as_read;
  }
  // 2-bit CMYK makes an 8-bit index and tables of 256 entries. 4-bit RGB would need 12 bits, so
  // its pixels are converted as they come.
  return args_.bits * args_.components <= 8 ? Form::indexes : Form::levels;
}

// An index is the digits of all components, or else one sample that every component takes.
bool SampleStoring::build_tables() {
  std::span<ExpanderChannel> channels = record_->expander.all();
  auto entries = size_t(channels[0].entries), inputs = size_t(args_.components);
  size_t outputs = colors_->colorants().size();
  auto samples = pool_array<uint16_t>(mm_pool_temp, entries * inputs);
  auto levels = pool_array<uint16_t>(mm_pool_temp, entries * outputs);
  if (!samples || !levels) return false;
  // With a digit of 0 the shift below does nothing, and each component gets the entry's own
  // number. That is enough where a channel depends on one component alone.
  size_t digit = form_ == Form::indexes ? size_t(args_.bits) : 0;
  for (size_t i = 0; i < entries; ++i) {
    for (size_t c = 0; c < inputs; ++c) {
      // The first component is the highest digit. With 2 bits and three components, entry 27 gives
      // the samples 1, 2 and 3.
      size_t sample = i >> digit * (inputs - 1 - c) & ((size_t{1} << args_.bits) - 1);
      samples[i * inputs + c] = static_cast<uint16_t>(sample);
    }
  }
  if (!colors_->convert_pixels(samples.get(), levels.get(), int32_t(entries))) return false;
  for (size_t c = 0; c < channels.size(); ++c) {
    // The stride is the converter's number of outputs, even where a plate leaves a single channel
    // to fill.
    for (size_t i = 0; i < entries; ++i) channels[c].table[i] = levels[i * outputs + c];
  }
  return true;
}

// Tells each channel where its sample lies, which needs the planes to be there already. Samples
// side by side in one plane are told apart by channel.sample, others by channel.plane. Channels
// that share an index or a single component read the same place, each through its own table.
void SampleStoring::place_channels() {
  bool own_component = form_ != Form::indexes && args_.components > 1 && colors_->separable();
  bool side_by_side = plane(0).format().samples > 1;
  for (int32_t i = 0; i < record_->expander.count; ++i) {
    int32_t place = form_ == Form::levels || own_component ? i : 0;
    ExpanderChannel& channel = record_->expander.channels[i];
    channel.plane = first_plane() + (side_by_side ? 0 : place);
    channel.sample = side_by_side ? place : 0;
  }
}

bool SampleStoring::start_image(image_dl_record& record, image_color_converter& colors) {
  record_ = &record;
  colors_ = &colors;
  if (all_ && !choose_columns()) return false;
  form_ = choose_form();
  std::span<const int32_t> colorants = colors.colorants();
  size_t outputs = colorants.size();
  // outputs keeps the converter's full count, since levels_ has to hold a level for each of its
  // colorants even if one plate is kept.
  if (separation_ >= 0) colorants = {&separation_, 1};
  int32_t index_bits = args_.bits * (form_ == Form::indexes ? args_.components : 1);
  // Levels need no table. Otherwise there is an entry for each value that can come: an index of
  // three 1-bit components has 8.
  if (!image_expander_create(colorants, converts() ? 0 : 1 << index_bits, record.expander)) {
    return false;
  }
  record.expander.transparent = colors.transparent();

  bool made = false;
  switch (form_) {
    case Form::as_read:
      made = add_planes(args_.source_count, args_.bits, args_.components / args_.source_count);
      break;
    case Form::pixels:
    case Form::planes:
    case Form::indexes:
      // Stored widths are powers of two, so a 3-bit index takes 4 bits and a 12-bit sample 16.
      made = add_planes(form_ == Form::planes ? args_.components : 1,
                        int32_t(std::bit_ceil(unsigned(index_bits))),
                        form_ == Form::pixels ? args_.components : 1);
      break;
    case Form::levels:
      levels_ = pool_array<uint16_t>(mm_pool_temp, size_t(record.window.columns) * outputs);
      made = levels_ && add_planes(1, colors.wide() ? 16 : 8, record.expander.count);
  }
  if (!made) return false;
  place_channels();
  return converts() || build_tables();
}

// ---------------------------------------------------------------- rows

// Line work has few colours in a row, each for a long way.
bool SampleStoring::convert_runs() {
  auto inputs = size_t(args_.components), columns = size_t(record_->window.columns);
  const PlaneFormat& format = plane(0).format();
  const uint16_t* samples = unpacker_.samples();
  // first and end count pixels. The row is compared with itself one pixel on, and the first sample
  // that differs, divided by inputs, gives the pixel where the run ends. A row of gray samples 5 5
  // 5 9 has a run from 0 to 3 and one from 3 to 4.
  for (size_t first = 0, end; first < columns; first = end) {
    const uint16_t* color = samples + first * inputs;
    end = size_t(std::mismatch(color + inputs, samples + columns * inputs, color).first - samples) /
          inputs;
    uint8_t pixel[2 * kMostComponents];
    if (!colors_->convert_pixels(color, levels_.get(), 1)) return false;
    pack_samples(stored_bits_, levels_.get(), size_t(format.samples), pixel);
    // Levels take 8 or 16 bits, so a pixel starts on a whole byte and the run can be filled by
    // repeating bytes.
    repeat_pixel(&packed_[format.bytes(int64_t(first))], format.bytes(int64_t(end - first)), pixel,
                 format.bytes(1));
  }
  return true;
}

bool SampleStoring::convert_row() {
  int32_t columns = record_->window.columns;
  if (!colors_->convert_pixels(unpacker_.samples(), levels_.get(), columns)) return false;
  auto kept = size_t(record_->expander.count);
  // The last argument is the step from one level taken to the next. With one plate kept of four
  // outputs it is 4, which takes the first level of each pixel.
  pack_samples(stored_bits_, levels_.get(), size_t(columns) * kept, packed_.get(),
               colors_->colorants().size() / kept);
  return true;
}

void SampleStoring::unpack(const RowSources& sources) {
  const int32_t columns = record_->window.columns;
  if (!all_) return unpacker_.run(sources.all(), columns);
  // The sources start at part_first_ in this case, which is what places_ counts from.
  part_.run(sources.all(), part_columns_);
  const auto components = size_t(args_.components);
  uint16_t* to = unpacker_.samples();
  for (int32_t place : std::span(places_.get(), size_t(columns))) {
    const uint16_t* pixel = part_.samples() + size_t(place) * components;
    for (size_t c = 0; c < components; ++c) *to++ = pixel[c];
  }
}

bool SampleStoring::store_row(const RowSources& sources) {
  if (form_ == Form::as_read) {
    for (size_t i = 0; i < sources.count; ++i) {
      if (!plane(int32_t(i)).write_row(sources.starts[i])) return false;
    }
    return true;
  }
  unpack(sources);
  if (form_ == Form::planes) {
    // packed_ serves for each component in turn, so a plane has to take its row before the next
    // split.
    for (int32_t i = 0; i < args_.components; ++i) {
      unpacker_.split(i, stored_bits_, packed_.get());
      if (!plane(i).write_row(packed_.get())) return false;
    }
    return true;
  }
  if (form_ == Form::pixels) {
    const auto columns = size_t(record_->window.columns);
    pack_samples(stored_bits_, unpacker_.samples(), columns * size_t(args_.components),
                 packed_.get());
  } else if (form_ == Form::indexes) {
    unpacker_.pack_indexes(stored_bits_, packed_.get());
  } else if (!(args_.is_coded() ? convert_runs() : convert_row())) {
    return false;
  }
  // The forms that get this far have a single plane.
  return plane(0).write_row(packed_.get());
}

bool SampleStoring::take(const uint8_t* row) {
  std::span<const uint8_t> bytes(row, args_.bytes(args_.width) * size_t(args_.source_count));
  // The PDF output and the hooks get full rows, even those that the window drops, and either can
  // stop the image.
  if (!pdfout_image_data(args_, bytes) ||
      (args_.hooks && !args_.hooks->run_dl_hooks_for_image_data(args_, bytes)))
    return false;
  // The stamp also runs over whole rows, whatever the window keeps, and goes on from its last
  // value.
  if (record_ && args_.is_mask() && separation_ >= 0) {
    record_->stamp = adler32_update(bytes, record_->stamp);
  }
  // The other one gets keep, not take, so that the PDF output and the hooks are not given the row
  // twice.
  return keep(row) && (!other_ || other_->keep(row));
}

bool SampleStoring::keep(const uint8_t* row) {
  const int32_t number = rows_++;
  if (!record_) return true;
  const SampleWindow& window = record_->window;
  // A row comes once, so the source rows wanted must rise strictly from one kept row to the next.
  // When the window is full, further rows are passed over without an error.
  if (kept_ == window.rows || number != source_row(window.first_row + kept_)) return true;
  ++kept_;
  return store_row(RowSources(args_, row, all_ ? part_first_ : window.first_column));
}

void SampleStoring::finish() {
  if (!record_) return;
  image_store_complete(record_->store);
  // Data that ends early leaves a shorter window, not rows that never came.
  record_->window.rows = kept_;
}

}  // namespace rip
