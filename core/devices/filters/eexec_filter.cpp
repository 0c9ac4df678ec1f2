// The encryption of Type 1 font programs: the eexec operator, its filter, and the one that
// encrypts.
#include <array>

#include "core/devices/files/file_lists.h"
#include "core/devices/filters/codecs.h"
#include "core/devices/filters/hex.h"
#include "core/interp/access.h"
#include "core/interp/dictionary_stack.h"
#include "core/interp/operators.h"
#include "core/interp/stack.h"
#include "core/interp/syntax/joined_jobs.h"

namespace rip {

namespace {

constexpr auto kHexValues = [] {
  std::array<int8_t, 256> values;
  for (int character = 0; character < 256; ++character) values[character] = hex_value(character);
  return values;
}();

class EexecCipher {
 public:
  uint8_t decrypt(int cipher) {
    int plain = cipher ^ (key_ >> 8);
    advance(cipher);
    return static_cast<uint8_t>(plain);
  }
  uint8_t encrypt(int plain) {
    int cipher = plain ^ (key_ >> 8);
    advance(cipher);
    return static_cast<uint8_t>(cipher);
  }

 private:
  void advance(int cipher) {
    key_ = static_cast<uint16_t>((static_cast<uint32_t>(cipher) + key_) * 52845 + 22719);
  }
  uint16_t key_ = 55665;
};

// The section is text when its first four bytes are hex digits, else raw bytes. It has no end mark:
// what follows in the file was put there to be read as ciphertext, until the program closes it.
class EexecDecoder : public FilterCodec {
 public:
  // One byte at a time: the program says where the section ends, and behind it the source must not
  // have been read.
  int32_t buffer_size() const override { return 1; }

  PsError decode(file_record* source, DecodeRun& run) override {
    // A rendering dictionary is some hundred thousand such pairs.
    if (started_ && hex_ && source->count >= 2) {
      const int high = kHexValues[source->pointer[0]], low = kHexValues[source->pointer[1]];
      if ((high | low) >= 0) {
        source->pointer += 2;
        source->count -= 2;
        run.bytes[run.count++] = cipher_.decrypt(high << 4 | low);
        return PsError::none;
      }
    }
    return decode_any(source, run);
  }

 private:
  [[gnu::noinline]] PsError decode_any(file_record* source, DecodeRun& run) {
    const TakingData taking(source);
    if (!started_) {
      PsError error = start(source);
      if (error != PsError::none) return error;
    }
    int byte = next(source);
    if (byte == kFileEnd) {
      run.ended = true;
      return source_ended(source, PsError::none);
    }
    run.bytes[run.count++] = cipher_.decrypt(byte);
    return PsError::none;
  }

  // Four random bytes come first.
  PsError start(file_record* source) {
    int first[8];
    hex_ = true;
    for (int i = 0; i < (hex_ ? 8 : 4); ++i) {
      first[i] = file_getc(source);
      if (first[i] == kFileEnd) return source_ended(source, PsError::ioerror);
      if (hex_value(first[i]) >= 0) continue;
      if (i >= 4) return PsError::ioerror;
      hex_ = false;
    }
    for (int i = 0; i < 4; ++i) {
      cipher_.decrypt(hex_ ? hex_value(first[2 * i]) << 4 | hex_value(first[2 * i + 1]) : first[i]);
    }
    started_ = true;
    return PsError::none;
  }

  static int next_digit(file_record* source) {
    int character;
    do {
      character = file_getc(source);
      if (may_end_job(character) && job_breaks_off(source)) return -1;
    } while (character != kFileEnd && hex_value(character) < 0);
    return hex_value(character);
  }
  int next(file_record* source) {
    if (!hex_) return file_getc(source);
    int high = next_digit(source);
    if (high < 0) return kFileEnd;
    int low = next_digit(source);
    return high << 4 | (low < 0 ? 0 : low);
  }

  bool started_ = false;
  bool hex_ = false;
  EexecCipher cipher_;
};

class EexecEncoder : public FilterCodec {
 public:
  PsError encode(file_record* target, EncodeRun& run) override {
    for (int32_t i = 0; i < run.count; ++i) {
      if (!file_putc(cipher_.encrypt(run.bytes[i]), target)) return target_failed(target);
    }
    return PsError::none;
  }

 private:
  EexecCipher cipher_;
};

// Delivers each byte as it is decrypted, without the look ahead of other filters.
int eexec_fill(file_record* file) {
  if ((file->flags & (kFileEof | kFileBusy)) || !file->codec) return kFileEnd;
  file_record* source = underlying_file(file);
  if (!source) {
    set_filter_error(file, PsError::ioerror);
    file->flags |= kFileIoError;
    return kFileEnd;
  }
  DecodeRun run{file->held_bytes, 1};
  file->flags |= kFileBusy;
  PsError error = file->codec->decode(source, run);
  file->flags &= ~kFileBusy;
  if (run.count == 0) {
    if (error != PsError::none) {
      set_filter_error(file, error);
      file->flags |= kFileIoError;
    } else {
      static_cast<void>(file->methods->close(file));
    }
    return kFileEnd;
  }
  file->pointer = &file->held_bytes[1];
  file->count = 0;
  file->last_fill = 1;
  return file->held_bytes[0];
}

// The operator has put systemdict on the dictionary stack for the program inside.
bool eexec_close(file_record* file) {
  bool first = file->codec != nullptr;
  bool closed = filter_close(file);
  if (first && !(file->flags & kFileBusy) && current_dictionary().dict == systemdict.dict &&
      dictionary_stack.count() > permanent_dictionaries()) {
    dictstack_pop();
  }
  return closed;
}

}  // namespace

const file_methods eexec_methods = [] {
  file_methods methods = decode_filter_methods;
  methods.fill = eexec_fill;
  methods.close = eexec_close;
  return methods;
}();

FilterCodec* make_eexec_decoder(const ps_object* parameters, PsError& error) {
  return make_plain<EexecDecoder>(parameters, error);
}
FilterCodec* make_eexec_encoder(const ps_object* parameters, PsError& error) {
  return make_plain<EexecEncoder>(parameters, error);
}

namespace op {

bool eexec() {
  if (operand_count() < 1) return raise_error(PsError::stackunderflow);
  const ps_object source = operand(0);
  if (!source.is(PsType::file) && !source.is(PsType::string)) {
    return raise_error(PsError::typecheck);
  }
  file_record* file = filter_record_alloc(*filter_table_find("%eexec"));
  if (!file) return false;
  int consumed = 0;
  const ps_object no_parameters = ps_null();
  bool made = file->methods->init(file, &no_parameters, &consumed) &&
              (filter_set_source(file, source) || set_filter_error(file, pending_error));
  filter_record_publish(file);
  if (!made) return file->methods->last_error(file);
  // White space behind the operator's name belongs to it.
  file_record* below = file->underlying;
  int byte;
  do {
    byte = file_getc(below);
  } while (byte == ' ' || byte == '\t' || byte == '\r' || byte == '\n');
  if (byte != kFileEnd) file_ungetc(below);
  below->flags &= ~(kFileSkipLf | kFileAfterCr);

  if (!dictstack_push(systemdict)) return file->methods->last_error(file);
  pop_operands(1);
  ps_object program = file_object(file, vm->global);
  program.set_executable(true);
  return push_execution(program);
}

}  // namespace op

}  // namespace rip
