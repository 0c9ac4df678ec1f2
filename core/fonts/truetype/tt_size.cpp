// Taking a transformation apart.
#include "core/fonts/truetype/tt_size.h"

namespace rip {
namespace {

// Splits a matrix into a pixel size and a shape without size. The TtSize constructor takes the
// largest element as the size and divides all four by it; shape_of then finds the factor that
// stretches each axis before hinting, and unstretched divides that factor out again from the
// matrix that places the hinted points. Elements that differ by no more than 33/65536 count as
// equal, because fixed-point quotients are seldom exact.
constexpr F16Dot16 kNoise = 33;

// Near 45 degrees a glyph is hinted at twice the size, so that its points come to lie on the grid
// again when it is turned.
F16Dot16 stretch_of(F16Dot16 first, F16Dot16 second) {
  int64_t a = tt_magnitude(first), b = tt_magnitude(second);
  // A turn by 45 degrees leaves every element at 1 or -1 once the size is divided out, so the
  // factor is 2.
  return tt_saturate(tt_magnitude(a - b) > kNoise ? std::max(a, b) : 2 * std::max(a, b));
}

bool is_identity(const TtMatrix& m) {
  auto near = [](int64_t value, int64_t to) { return tt_magnitude(value - to) <= kNoise; };
  return near(m.a, kFixedOne) && near(m.b, 0) && near(m.c, 0) && near(m.d, kFixedOne);
}

TtShape shape_of(const TtMatrix& m) {
  if (is_identity(m)) return {};
  return {m,
          {stretch_of(m.a, m.b), stretch_of(m.c, m.d)},
          (m.a != 0 || m.d != 0) && (m.b != 0 || m.c != 0),
          tt_magnitude(m.a) != tt_magnitude(m.d)};
}

}  // namespace

TtMatrix TtShape::unstretched(const TtMatrix& wanted) const {
  // A collapsed axis has no inverse, so the whole outline collapses instead of dividing by zero.
  if (stretch.x == 0 || stretch.y == 0) return {0, 0, 0, 0};
  return {tt_fix_div(wanted.a, stretch.x), tt_fix_div(wanted.b, stretch.x),
          tt_fix_div(wanted.c, stretch.y), tt_fix_div(wanted.d, stretch.y)};
}

TtShape tt_component_shape(const TtShape& outer, const TtMatrix& own) {
  TtVector x = outer.matrix({own.a, own.b}), y = outer.matrix({own.c, own.d});
  return shape_of({x.x, x.y, y.x, y.y});
}

TtSize::TtSize(const TtMatrix& m, int32_t units_per_em, bool whole_ppem)
    : units_per_em(units_per_em) {
  int64_t size =
      std::max({tt_magnitude(m.a), tt_magnitude(m.b), tt_magnitude(m.c), tt_magnitude(m.d)});
  if (size == 0) return;
  // No element is larger than `size`, so the quotients stay between -1 and 1.
  auto part = [size](int64_t element) { return static_cast<F16Dot16>(element * kFixedOne / size); };
  shape = shape_of({part(m.a), part(m.b), part(m.c), part(m.d)});
  rounded_ppem = static_cast<int32_t>((size + kFixedOne / 2) >> 16);
  ppem = tt_saturate(whole_ppem ? int64_t{rounded_ppem} * kFixedOne : size);
  scale = TtScale(ppem, units_per_em);
}

bool TtSize::takes_instructions(const TtShape& at) const {
  return rounded_ppem >= 2 && tt_fix_mul(ppem, at.stretch.x) > kFixedOne &&
         tt_fix_mul(ppem, at.stretch.y) > kFixedOne;
}

}  // namespace rip
