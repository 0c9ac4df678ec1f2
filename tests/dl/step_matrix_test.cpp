#include "core/dl/step_matrix.h"

#include <gtest/gtest.h>

#include "core/interp/errors.h"

namespace rip {
namespace {

TEST(StepMatrixTest, goesOnAsTheRunDid) {
  // Each member 10 narrower and 20 lower than the one before, about the same middle.
  ps_matrix step;
  ASSERT_TRUE(dl_bbox_fit_matrix({5, 10, 95, 190}, {0, 0, 100, 200}, step));
  ps_box next = bbox_transform({5, 10, 95, 190}, step);
  EXPECT_DOUBLE_EQ(next.x1, 10);
  EXPECT_DOUBLE_EQ(next.y1, 20);
  EXPECT_DOUBLE_EQ(next.x2, 90);
  EXPECT_DOUBLE_EQ(next.y2, 180);
  ASSERT_TRUE(dl_bbox_fit_matrix({1, 2, 3, 4}, {1, 2, 3, 4}, step));
  EXPECT_EQ(step, ps_matrix());
}

TEST(StepMatrixTest, flatBoxesAreARangecheck) {
  ps_matrix step;
  EXPECT_FALSE(dl_bbox_fit_matrix({0, 0, 1e-6, 5}, {0, 0, 5, 5}, step));
  EXPECT_EQ(pending_error, PsError::rangecheck);
  pending_error = PsError::none;
}

}  // namespace
}  // namespace rip
