// The settings of serial channels, which this system keeps for programs that expect them.
#include "core/devices/files/file_lists.h"
#include "core/interp/errors.h"
#include "core/interp/operators.h"
#include "core/interp/stack.h"
#include "core/system/status_operands.h"
#include "core/system/status_settings.h"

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

// A serial channel's two directions: standard input, and output for channel A, the error file for
// channel B.
bool push_channel_files(int32_t channel, int operands) {
  int index = channel_index(channel);
  if (index < 0) return raise_error(PsError::rangecheck);
  file_record& input = standard_files[kStdin];
  file_record& output = standard_files[index ? kStderr : kStdout];
  input.flags |= kFileOpen;
  output.flags |= kFileOpen;
  pop_operands(operands);
  return push_operand(file_object(&input, true)) && push_operand(file_object(&output, true));
}

}  // namespace

namespace op {

bool sccfiles() {
  return integer_operands(1, INT32_MIN, INT32_MAX) && push_channel_files(operand(0).integer, 1);
}

// The speed and options asked for have no meaning here and are not kept.
bool openscc() {
  if (!has_operands(4)) return raise_error(PsError::stackunderflow);
  const ps_object& options = operand(1);
  const ps_object& baud = operand(2);
  const ps_object& channel = operand(3);
  if (!operand(0).is(PsType::boolean) || !options.is(PsType::integer) ||
      !baud.is(PsType::integer) || !channel.is(PsType::integer)) {
    return raise_error(PsError::typecheck);
  }
  if (options.integer < 0 || options.integer > 3 || baud.integer < 0 || baud.integer > 100000) {
    return raise_error(PsError::rangecheck);
  }
  return push_channel_files(channel.integer, 4);
}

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
