// The sign of a cross product, from a sum that keeps what each rounding loses.
#include "plugins/trapper/graphics/graph/orientation.h"

namespace rip::plugin::trapper {
namespace {

// Terms of rising size whose bits do not overlap, so that the last one that is not 0 has the sign.
class ExactSum {
 public:
  void add_product(double a, double b) {
    const double product = a * b;
    add(std::fma(a, b, -product));
    add(product);
  }

  int sign() const {
    for (size_t i = count_; i-- > 0;) {
      if (terms_[i] != 0) return terms_[i] > 0 ? 1 : -1;
    }
    return 0;
  }

 private:
  void add(double carry) {
    for (size_t i = 0; i < count_; i++) {
      const double sum = carry + terms_[i];
      const double taken = sum - carry;
      terms_[i] = (carry - (sum - taken)) + (terms_[i] - taken);
      carry = sum;
    }
    terms_[count_++] = carry;
  }

  std::array<double, 12> terms_ = {};
  size_t count_ = 0;
};

}  // namespace

int exact_orientation(GPS_point a, GPS_point b, GPS_point c) {
  ExactSum sum;
  for (const auto& [p, q] : {std::pair(a, b), std::pair(b, c), std::pair(c, a)}) {
    sum.add_product(p.x, q.y);
    sum.add_product(-p.y, q.x);
  }
  return sum.sign();
}

}  // namespace rip::plugin::trapper
