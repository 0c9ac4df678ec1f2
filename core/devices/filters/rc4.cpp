// The RC4 stream cipher, alone and as a pair of filters.
#include "core/devices/filters/rc4.h"

#include <utility>

#include "core/devices/filters/codecs.h"
#include "core/interp/dictmatch.h"
#include "core/interp/string_text.h"

namespace rip {

Rc4::Rc4(std::span<const uint8_t> key) {
  for (int n = 0; n < 256; ++n) state_[n] = static_cast<uint8_t>(n);
  uint8_t j = 0;
  for (size_t n = 0; n < 256; ++n) {
    j = static_cast<uint8_t>(j + state_[n] + key[n % key.size()]);
    std::swap(state_[n], state_[j]);
  }
}

void rc4_crypt(std::span<const uint8_t> key, std::span<const uint8_t> input, uint8_t* output) {
  if (input.empty()) return;
  Rc4 cipher(key);
  for (uint8_t byte : input) *output++ = cipher.crypt(byte);
}

namespace {

class Rc4Codec : public FilterCodec {
 public:
  explicit Rc4Codec(std::span<const uint8_t> key) : cipher_(key) {}

  PsError decode(file_record* source, DecodeRun& run) override {
    uint8_t* bytes;
    if (!file_get_bytes(source, run.size, bytes, run.count)) {
      run.ended = true;
      return source_ended(source, PsError::none);
    }
    for (int32_t i = 0; i < run.count; ++i) run.bytes[i] = cipher_.crypt(bytes[i]);
    return PsError::none;
  }

  PsError encode(file_record* target, EncodeRun& run) override {
    for (int32_t i = 0; i < run.count; ++i) {
      if (!file_putc(cipher_.crypt(run.bytes[i]), target)) return target_failed(target);
    }
    return PsError::none;
  }

 private:
  Rc4 cipher_;
};

}  // namespace

FilterCodec* make_rc4_codec(const ps_object* dict, PsError& error) {
  constexpr DictKey kKeys[] = {{sys::RC4Key, {{PsType::string, kReadOnly}}, kRequired}};
  const ps_object* values[std::size(kKeys)];
  if (!dict) {
    error = PsError::undefined;
    return nullptr;
  }
  if (!dictmatch(*dict, kKeys, values)) return nullptr;
  std::span<const uint8_t> key(values[0]->string, values[0]->length);
  if (key.empty()) {
    error = PsError::rangecheck;
    return nullptr;
  }
  auto* codec = new (std::nothrow) Rc4Codec(key);
  if (!codec) error = PsError::VMerror;
  return codec;
}

}  // namespace rip
