// Simple and composite glyphs. Each component is fitted by itself, with its origin at 0, and is
// then put in its place; the instructions of a composite see all of them as they lie then.
#include "core/fonts/truetype/tt_glyph.h"

namespace rip {
namespace {

// Loads a glyph into the caller's arrays of points and contour ends: reads it, scales it, and runs
// its instructions. `load_part` does this for one glyph and sends it to `load_simple` or to
// `load_composite`, which calls it again for each component through `add_component`. All levels
// append to the same arrays, with `point_count_` and `contour_count_` as the common ends, and each
// remembers where its own part starts. Four phantom points lie behind a part's points while it is
// fitted; they aren't counted, so what comes next overwrites them. `tt_glyph_metrics_lookup`
// stands apart and reads only headers and component records.
constexpr int kDeepestComposite = 16;  // composites within composites

enum PointFlag : uint8_t {
  kOnCurve = 0x01,
  kShortX = 0x02,
  kShortY = 0x04,
  kRepeat = 0x08,
  kSameX = 0x10,  // with a short one: it is positive
  kSameY = 0x20,
};

enum ComponentFlag : uint16_t {
  kWordArguments = 0x001,
  kOffsetArguments = 0x002,  // otherwise they are points that are to meet
  kRoundOffset = 0x004,
  kOneScale = 0x008,
  kMoreComponents = 0x020,
  kTwoScales = 0x040,
  kTwoByTwo = 0x080,
  kHasInstructions = 0x100,
  kUseMyMetrics = 0x200,
};

// To the nearest whole pixel of 64 units, halves upwards: 95 gives 64, 96 gives 128 and -32 gives
// 0.
F26Dot6 to_grid(F26Dot6 value) {
  return tt_add(value, 32) & ~63;
}

// `same` has two meanings. For a short delta it is the sign of the one byte; for a long one it
// says that the coordinate doesn't change and that no bytes are stored.
int32_t read_delta(ByteReader& data, bool is_short, bool same) {
  if (is_short) return same ? data.u8() : -data.u8();
  return same ? 0 : data.s16();
}

// The flags lie in `touched` until the coordinates have been read.
void read_points(ByteReader& data, std::span<TtPoint> points) {
  uint8_t flags = 0, repeats = 0;
  for (TtPoint& p : points) {
    if (repeats > 0) {
      --repeats;
    } else if (flags = data.u8(); flags & kRepeat) {
      // Counts the further points with these flags: a 3 here covers four points in all.
      repeats = data.u8();
    }
    p.touched = flags;
  }
  int32_t x = 0, y = 0;
  // All x deltas are stored before the first y delta, hence two loops. Each delta counts from the
  // point before.
  for (TtPoint& p : points) {
    p.unscaled.x = x = tt_add(x, read_delta(data, p.touched & kShortX, p.touched & kSameX));
  }
  for (TtPoint& p : points) {
    p.unscaled.y = y = tt_add(y, read_delta(data, p.touched & kShortY, p.touched & kSameY));
    p.on_curve = p.touched & kOnCurve;
  }
}

// Moves only the current positions; the reference and unscaled ones stay.
void move_all(std::span<TtPoint> points, TtVector by) {
  if (by == TtVector{}) return;
  for (TtPoint& p : points) p.current = p.current + by;
}

}  // namespace

// Reads one component record as it is constructed. `flags` has to stay declared before `glyph`,
// since members are initialized in that order and both read from `data`. Whether the bytes
// sufficed is for the caller to check.
struct TtComponent {
  explicit TtComponent(ByteReader& data) : flags(data.u16()), glyph(data.u16()) {
    // Offsets are signed, point numbers are not.
    for (int32_t* argument : {&arguments.x, &arguments.y}) {
      if (flags & kWordArguments) {
        *argument = flags & kOffsetArguments ? data.s16() : data.u16();
      } else {
        *argument = flags & kOffsetArguments ? data.s8() : data.u8();
      }
    }
    // From 14 fraction bits to 16: 0x4000 becomes 0x10000, which is 1.
    auto factor = [&] { return data.s16() * 4; };
    if (flags & kOneScale) {
      matrix.a = matrix.d = factor();
    } else if (flags & kTwoScales) {
      matrix = {factor(), 0, 0, factor()};
    } else if (flags & kTwoByTwo) {
      matrix = {factor(), factor(), factor(), factor()};
    }
  }

  uint16_t flags;
  uint16_t glyph;
  TtVector arguments;
  TtMatrix matrix;
};

namespace {

// The component whose advance is that of the whole, if there is one.
std::optional<uint16_t> lender_of_metrics(ByteSpan description) {
  ByteReader data(description);
  std::optional<uint16_t> lender;
  bool more = data.s16() == -1;
  for (data.skip(8); more;) {
    TtComponent component(data);
    // If several components carry the flag, the last one counts.
    if (component.flags & kUseMyMetrics) lender = component.glyph;
    more = component.flags & kMoreComponents;
  }
  return lender;
}

}  // namespace

// The box is that of the glyph asked for, while the advance is taken anew from each lender down
// the chain. The limit on the depth ends a chain that leads back to itself.
TtError tt_glyph_metrics_lookup(const TtFont& font, tt_font_record& record, uint16_t glyph,
                                TtGlyphMetrics& metrics) {
  std::optional<uint16_t> next = glyph;
  for (int depth = 0; next && depth <= kDeepestComposite; ++depth) {
    Fragment description;
    TtSideMetrics side;
    if (TtError error = font.glyph_data(record, *next, description, side); failed(error))
      return error;
    ByteReader header(description.bytes, 2);
    int32_t x_min = header.s16(), y_min = header.s16(), x_max = header.s16(), y_max = header.s16();
    // The box is shifted to start at the bearing: with a bearing of 50, an x range of 20 to 520
    // becomes 50 to 550.
    if (depth == 0) metrics = {0, side.bearing, y_min, side.bearing + x_max - x_min, y_max};
    metrics.advance = side.advance;
    next = lender_of_metrics(description.bytes);
  }
  return TtError::none;
}

TtGlyphLoader::TtGlyphLoader(const TtFont& font, tt_font_record& record, const TtSize& size,
                             const TtGraphicsState& state, TtMemory& memory,
                             std::span<TtPoint> points, std::span<uint16_t> contour_ends)
    : font_(font),
      record_(record),
      size_(size),
      state_(state),
      memory_(memory),
      points_(points),
      contour_ends_(contour_ends) {}

TtError TtGlyphLoader::load(uint16_t glyph, TtZone& outline) {
  TtError error = load_part(glyph, size_.shape, 0);
  // Set after an error too, with the points and contours counted so far. The phantom points aren't
  // among them.
  outline = {points_.first(point_count_), contour_ends_.first(contour_count_)};
  return error;
}

TtError TtGlyphLoader::load_part(uint16_t glyph, const TtShape& shape, int depth) {
  // Also stops a glyph that contains itself.
  if (depth > kDeepestComposite) return TtError::too_many_contours;
  Part part = {point_count_, contour_count_, shape};
  // One for each level, because a composite is still being read while its components load.
  Fragment description;
  if (TtError error = font_.glyph_data(record_, glyph, description, part.metrics); failed(error)) {
    return error;
  }
  // A large description that is a component again and again takes time as instructions do.
  memory_.budget -= static_cast<int32_t>(description.bytes.size() / 64);
  // 6400 bytes cost 100 of the budget that the instructions draw on as well.
  if (memory_.budget < 0) return TtError::too_many_points;
  ByteReader data(description.bytes);
  // An empty description is a glyph without an outline, but it still has metrics and so still gets
  // phantom points.
  if (description.bytes.empty()) return load_simple(part, 0, data);
  int contours = data.s16();
  part.x_min = data.s16();
  data.skip(6);
  if (contours < -1) return TtError::bad_contour_count;
  return contours == -1 ? load_composite(part, data, depth) : load_simple(part, contours, data);
}

// ---------------------------------------------------------------- fitting

// All points of the part, with those four at their end.
std::span<TtPoint> TtGlyphLoader::add_phantom_points(const Part& part) {
  // The bearing is the distance from the origin to the left edge: an x_min of 70 and a bearing of
  // 50 put the origin at 20.
  int32_t origin = part.x_min - part.metrics.bearing;
  // There is room for these, as `read_contour_ends` keeps it free behind the points of each simple
  // glyph.
  TtPoint* phantom = &points_[point_count_];
  for (int32_t x : {origin, origin + part.metrics.advance, origin, part.x_min}) {
    TtVector unscaled = part.shape.stretched_by({x, 0});
    *phantom++ = {size_.scale(unscaled), {}, unscaled};
  }
  return {&points_[part.first_point], phantom};
}

TtError TtGlyphLoader::fit(const Part& part, std::span<TtPoint> points, ByteSpan instructions,
                           bool composite) {
  if (state_.control & TtGraphicsState::kNoGridFitting) return TtError::none;
  TtPoint& origin = points[points.size() - kPhantomPoints];
  TtPoint& end = (&origin)[1];
  F26Dot6 rounded = to_grid(origin.current.x);
  // A simple glyph moves along as a whole when its origin is rounded. The components of a
  // composite have been placed already, so there only the origin itself moves.
  if (!composite) move_all(points, {tt_sub(rounded, origin.current.x), 0});
  origin.current.x = rounded;
  if (instructions.empty()) return TtError::none;
  for (TtPoint& p : points) {
    // Both are set afresh for the program: the reference keeps the outline as it was before it,
    // and `touched` may still hold the flags from `read_points`.
    p.reference = p.current;
    p.touched = 0;
    if (!composite) continue;
    // The components have been moved and transformed since they were read, so the unscaled
    // positions are worked out backwards from where the points lie now.
    p.unscaled = {tt_long_mul_div(p.current.x, size_.units_per_em * 1024, size_.ppem),
                  tt_long_mul_div(p.current.y, size_.units_per_em * 1024, size_.ppem)};
  }
  F26Dot6 advance = size_.scale(tt_fix_mul(part.metrics.advance, part.shape.stretch.x));
  // The advance is rounded by itself, not the end point, so that it is a whole number of pixels
  // from the rounded origin.
  end.current.x = tt_add(rounded, to_grid(advance));
  // These contour ends count from the part's first point, just as `points` does.
  TtZone zone = {points,
                 contour_ends_.subspan(part.first_contour, contour_count_ - part.first_contour)};
  const int32_t budget = memory_.budget;
  TtMachine machine(memory_, size_, part.shape, zone, state_);
  if (machine.run(TtProgram::glyph, instructions)) return TtError::none;
  if (!machine.lacks_functions()) return TtError::bad_instruction;
  // Some programs that embed a font leave out its functions: its glyphs then stay as they are.
  memory_.budget = budget;
  for (TtPoint& p : points) p.current = p.reference;
  return TtError::none;
}

// ---------------------------------------------------------------- simple glyphs

// A glyph without an outline has one contour of one point.
TtError TtGlyphLoader::read_contour_ends(int contours, ByteReader& data, size_t& count) {
  auto wanted = static_cast<size_t>(std::max(contours, 1));
  // Held both to what `maxp` promises and to the space left in the array.
  if (contours > font_.limits.contours || wanted > contour_ends_.size() - contour_count_) {
    return TtError::too_many_contours;
  }
  count = 0;
  for (size_t i = 0; i < wanted; ++i) {
    uint16_t end = contours == 0 ? 0 : data.u16();
    // Ends may not go down. An end equal to the one before passes and adds no points.
    if (end + 1u < count) return TtError::too_many_points;
    count = end + 1u;
    contour_ends_[contour_count_++] = end;
  }
  // Keeps room for the phantom points. The promise of `maxp` isn't applied to the single point of
  // an empty glyph.
  bool fits = count <= points_.size() - kPhantomPoints - point_count_;
  return fits && (contours == 0 || count <= font_.limits.points) ? TtError::none
                                                                 : TtError::too_many_points;
}

TtError TtGlyphLoader::load_simple(const Part& part, int contours, ByteReader& data) {
  size_t count;
  if (TtError error = read_contour_ends(contours, data, count); failed(error)) return error;
  std::span<TtPoint> own = points_.subspan(point_count_, count);
  ByteSpan instructions;
  if (contours == 0) {
    own[0] = {{}, {}, {}, true};
  } else {
    instructions = data.take(data.u16());
    read_points(data, own);
  }
  // One check covers all the reads above, before any of the values are used for the outline.
  if (!data.sound()) return TtError::missing_bytes;
  const bool plain = part.shape.is_plain();
  for (TtPoint& p : own) {
    // The stretch comes before scaling, so that the instructions see the outline in its stretched
    // shape.
    if (!plain) p.unscaled = part.shape.stretched_by(p.unscaled);
    p.current = size_.scale(p.unscaled);
  }
  // Has to come first, as the phantom points are written from `point_count_` on.
  point_count_ += count;
  std::span<TtPoint> all = add_phantom_points(part);
  if (TtError error = fit(part, all, instructions, false); failed(error)) return error;
  // `all[count]` is the origin, which the instructions may have moved. If it is at 64, all points
  // go back by 64, and the component can be placed from 0.
  move_all(own, {tt_sub(0, all[count].current.x), 0});
  return TtError::none;
}

// ---------------------------------------------------------------- composite glyphs

TtError TtGlyphLoader::add_component(const Part& part, const TtComponent& component, int depth) {
  // Kept because `load_part` moves both counts on.
  const size_t first_point = point_count_, first_contour = contour_count_;
  const bool transformed = component.matrix != TtMatrix();
  const TtShape shape = transformed ? tt_component_shape(part.shape, component.matrix) : part.shape;
  if (TtError error = load_part(component.glyph, shape, depth + 1); failed(error)) return error;
  std::span<TtPoint> earlier = points_.subspan(part.first_point, first_point - part.first_point);
  std::span<TtPoint> own = points_.subspan(first_point, point_count_ - first_point);
  if (transformed) {
    // What its matrix does beyond the stretch that it was hinted with; often nothing.
    TtMatrix rest = shape.unstretched(component.matrix);
    TtVector x = part.shape.stretched_by({rest.a, rest.b});
    TtVector y = part.shape.stretched_by({rest.c, rest.d});
    rest = {x.x, x.y, y.x, y.y};
    for (TtPoint& p : own) p.current = rest(p.current);
  }
  TtVector offset;
  if (component.flags & kOffsetArguments) {
    // Rounding comes last, so that it is the final offset that falls on whole pixels.
    offset = part.shape.stretched_by(size_.scale(component.arguments));
    if (component.flags & kRoundOffset) offset = {to_grid(offset.x), to_grid(offset.y)};
  } else {
    auto theirs = static_cast<size_t>(component.arguments.x);
    auto ours = static_cast<size_t>(component.arguments.y);
    // The first component has no earlier points to meet, so it fails here if it asks for that.
    if (theirs >= earlier.size() || ours >= own.size()) return TtError::too_many_points;
    // Brings our point onto theirs: with theirs at 300 and ours at 100, the component moves by
    // 200.
    offset = earlier[theirs].current - own[ours].current;
  }
  move_all(own, offset);
  for (size_t i = first_contour; i < contour_count_; ++i) {
    // From counting within the component to counting within the composite: behind 8 earlier
    // points, an end of 3 becomes 11. Nested composites do this once at each level.
    contour_ends_[i] = static_cast<uint16_t>(contour_ends_[i] + earlier.size());
  }
  return TtError::none;
}

TtError TtGlyphLoader::load_composite(const Part& part, ByteReader& data, int depth) {
  uint16_t flags;
  do {
    TtComponent component(data);
    if (!data.sound()) return TtError::missing_bytes;
    if (TtError error = add_component(part, component, depth); failed(error)) return error;
    // Kept beyond the loop, because the instructions follow the last record and its flags tell
    // whether there are any.
    flags = component.flags;
  } while (flags & kMoreComponents);
  ByteSpan instructions = flags & kHasInstructions ? data.take(data.u16()) : ByteSpan();
  if (!data.sound()) return TtError::missing_bytes;
  // Only now, with all components in place, do the phantom points go behind them. They use the
  // composite's own metrics.
  return fit(part, add_phantom_points(part), instructions, true);
}

}  // namespace rip
