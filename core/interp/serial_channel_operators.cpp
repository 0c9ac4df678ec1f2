// The settings of serial channels, which this system keeps for programs that expect them.
#include "core/interp/errors.h"
#include "core/interp/operators.h"
#include "core/interp/stack.h"
#include "core/interp/status_operands.h"
#include "core/interp/status_settings.h"

namespace rip {
namespace {

constexpr int32_t kFastest = 100000;  // baud

// 0 and 9 are channel A, 1 and 25 channel B; -1 for anything else.
int channel_index(int32_t channel) {
  if (channel == 0 || channel == 9) return 0;
  if (channel == 1 || channel == 25) return 1;
  return -1;
}

bool push_settings(const serial_settings (&channels)[2]) {
  if (!integer_operands(1, INT32_MIN, INT32_MAX)) return false;
  int index = channel_index(operand(0).integer);
  if (index < 0) return raise_error(PsError::rangecheck);
  if (!push_integer(channels[index].options)) return false;
  operand(1) = ps_integer(channels[index].baud);
  return true;
}

bool set_settings(serial_settings (&channels)[2]) {
  if (!integer_operands(3, INT32_MIN, INT32_MAX)) return false;
  int index = channel_index(operand(2).integer);
  int32_t baud = operand(1).integer;
  int32_t options = operand(0).integer;
  if (index < 0 || options < 0 || options > 7 || baud < 0 || baud > kFastest) {
    return raise_error(PsError::rangecheck);
  }
  // One of the two has to stay open.
  if (baud == 0 && channels[1 - index].baud == 0) return raise_error(PsError::invalidaccess);
  if (!outside_nested_saves()) return false;
  channels[index] = {baud, options};
  pop_operands(3);
  return true;
}

}  // namespace

namespace op {

bool sccbatch() {
  return push_settings(status_settings.batch);
}
bool setsccbatch() {
  return set_settings(status_settings.batch);
}
bool sccinteractive() {
  return push_settings(status_settings.interactive);
}
bool setsccinteractive() {
  return set_settings(status_settings.interactive);
}

bool closescc() {
  if (!integer_operands(1, INT32_MIN, INT32_MAX)) return false;
  if (channel_index(operand(0).integer) < 0) return raise_error(PsError::rangecheck);
  pop_operands(1);
  return true;
}

}  // namespace op
}  // namespace rip
