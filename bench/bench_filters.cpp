// The filters, by the byte of what is decoded or of what is encoded, beside the libraries that do
// the same work.
#include <stdlib.h>
#include <zlib.h>

#include <algorithm>
#include <cmath>
#include <memory>
#include <string>

#ifdef HAVE_JPEG
// jpeglib.h wants them before it.
#include <jpeglib.h>
#include <stddef.h>
#include <stdio.h>
#endif

#include "bench/bench.h"
#include "core/devices/filters/filter.h"
#include "memory/mm.h"

namespace {

using namespace rip;

// Text in memory as a file: all of it in the buffer, or collected as it is written.
std::string written;

// An input file holds all its data from the start, so fill only reports the end. An output file
// passes a full buffer to flush, which moves it to `written`; what comes in after the last flush
// is still in the buffer when encoding ends.
const file_methods memory_methods = {
    .fill = [](file_record*) { return kFileEnd; },
    .flush =
        [](int byte, file_record* file) {
          *file->pointer++ = static_cast<uint8_t>(byte);
          written.append(reinterpret_cast<char*>(file->buffer),
                         static_cast<size_t>(file->pointer - file->buffer));
          file->pointer = file->buffer;
          file->room = file->buffer_size - 1;
          return true;
        },
    .init = nullptr,
    .close = nullptr,
    .dispose = nullptr,
    .bytes_available = nullptr,
    .reset = nullptr,
    .position = nullptr,
    .set_position = nullptr,
    .flush_buffer = nullptr,
    .last_error = nullptr,
};

using Codec = std::unique_ptr<FilterCodec>;

Codec make(const char* name) {
  PsError error = PsError::none;
  Codec codec(filter_table_find(name)->make(nullptr, error));
  if (!codec) abort();
  return codec;
}

// Returns how many bytes came out and drops the bytes themselves, as each run overwrites the one
// before.
size_t decode(const char* name, const std::string& data) {
  file_record source{};
  source.methods = &memory_methods;
  source.flags = kFileInput | kFileOpen;
  source.buffer = source.pointer = reinterpret_cast<uint8_t*>(const_cast<char*>(data.data()));
  source.count = source.last_fill = static_cast<int32_t>(data.size());
  Codec codec = make(name);
  std::string buffer(static_cast<size_t>(codec->buffer_size()) + 1, '\0');
  size_t total = 0;
  for (bool ended = false; !ended;) {
    DecodeRun run{reinterpret_cast<uint8_t*>(buffer.data()) + 1, codec->buffer_size()};
    if (codec->decode(&source, run) != PsError::none) abort();
    total += static_cast<size_t>(run.count);
    // An empty run stops the loop too, or a codec that yields nothing without reporting its end
    // would be asked forever.
    ended = run.ended || run.count == 0;
  }
  return total;
}

// Returns `written` itself, which the next call clears, so a caller that wants to keep the result
// has to copy it.
const std::string& encode(const char* name, const std::string& data) {
  uint8_t buffer[16384];
  file_record target{};
  target.methods = &memory_methods;
  target.flags = kFileOutput | kFileOpen;
  target.buffer = target.pointer = buffer;
  target.buffer_size = sizeof buffer;
  target.room = sizeof buffer - 1;
  written.clear();
  Codec codec = make(name);
  // Rounded down to a multiple of four, 1,027 to 1,024 for example, so that only the last run can
  // break a group of four bytes, the unit of ASCII85. The codec's buffer must hold at least four,
  // as a step of 0 would not advance.
  size_t step = static_cast<size_t>(codec->buffer_size()) / 4 * 4;
  // The bound includes the size itself, so that exactly one run is marked as the last: 8,192 bytes
  // in steps of 4,096 give two full runs and an empty last one, 10,000 give a last one of 1,808,
  // and no data give a single empty run.
  for (size_t at = 0; at <= data.size(); at += step) {
    size_t size = std::min(step, data.size() - at);
    uint8_t* bytes = reinterpret_cast<uint8_t*>(const_cast<char*>(data.data())) + at;
    EncodeRun run{bytes, static_cast<int32_t>(size), at + step > data.size()};
    if (codec->encode(&target, run) != PsError::none) abort();
  }
  // Flush has taken only full buffers, so the rest, up to the pointer, is added here.
  written.append(reinterpret_cast<char*>(buffer), static_cast<size_t>(target.pointer - buffer));
  return written;
}

// Half a picture, half a text, which is what jobs are made of.
std::string sample_data(size_t size) {
  std::string data;
  for (int x = 0; data.size() < size / 2; ++x) {
    data += static_cast<char>(std::lround(120 + 90 * std::sin(x / 300.0) + x * x % 5));
  }
  for (int i = 0; data.size() < size; ++i) data += std::to_string(i * 7 % 1000) + " 0 rlineto\n";
  data.resize(size);
  return data;
}

void bench_pair(const char* encoder, const char* decoder, const std::string& data) {
  // A copy, since the encoder timed below writes over `written`.
  const std::string coded = encode(encoder, data);
  if (decode(decoder, coded) != data.size()) abort();
  bench(encoder, data.size(), [&] { encode(encoder, data); });
  bench(decoder, data.size(), [&] { decode(decoder, coded); });
}

void bench_inflate(const std::string& data) {
  const std::string coded = encode("FlateEncode", data);
  std::string out(data.size(), '\0');
  bench("zlib inflate", data.size(), [&] {
    // uncompress reads the room from `size` and leaves the length there, so it is set anew in each
    // round.
    uLongf size = out.size();
    uncompress(reinterpret_cast<Bytef*>(out.data()), &size,
               reinterpret_cast<const Bytef*>(coded.data()), coded.size());
  });
}

#ifdef HAVE_JPEG
constexpr int kWidth = 2000, kHeight = 1500;

std::string jpeg_file() {
  jpeg_compress_struct info;
  jpeg_error_mgr errors;
  info.err = jpeg_std_error(&errors);
  jpeg_create_compress(&info);
  // Given a null pointer and a size of 0, libjpeg allocates the output itself; destroying the
  // struct does not free it, so this function does.
  unsigned char* bytes = nullptr;
  unsigned long size = 0;
  jpeg_mem_dest(&info, &bytes, &size);
  info.image_width = kWidth;
  info.image_height = kHeight;
  info.input_components = 3;
  info.in_color_space = JCS_RGB;
  jpeg_set_defaults(&info);
  jpeg_set_quality(&info, 80, TRUE);
  jpeg_start_compress(&info, TRUE);
  std::string line(kWidth * 3, '\0');
  for (int y = 0; y < kHeight; ++y) {
    for (int x = 0; x < kWidth * 3; ++x) {
      // 128 plus or minus 60, with 0 to 10 added, stays between 68 and 198, so the value fits a
      // byte without clamping.
      double value = 128 + 60 * std::sin(x / 40.0) * std::cos(y / 17.0) + (x * 7 + y * 13) % 11;
      line[static_cast<size_t>(x)] = static_cast<char>(std::lround(value));
    }
    JSAMPROW row = reinterpret_cast<JSAMPROW>(line.data());
    jpeg_write_scanlines(&info, &row, 1);
  }
  jpeg_finish_compress(&info);
  std::string file(reinterpret_cast<char*>(bytes), size);
  jpeg_destroy_compress(&info);
  free(bytes);
  return file;
}

void libjpeg_decode(const std::string& file) {
  jpeg_decompress_struct info;
  jpeg_error_mgr errors;
  info.err = jpeg_std_error(&errors);
  jpeg_create_decompress(&info);
  jpeg_mem_src(&info, reinterpret_cast<const unsigned char*>(file.data()), file.size());
  jpeg_read_header(&info, TRUE);
  jpeg_start_decompress(&info);
  std::string line(kWidth * 3, '\0');
  JSAMPROW row = reinterpret_cast<JSAMPROW>(line.data());
  while (info.output_scanline < info.output_height) jpeg_read_scanlines(&info, &row, 1);
  jpeg_finish_decompress(&info);
  jpeg_destroy_decompress(&info);
}

void bench_jpeg() {
  const std::string file = jpeg_file();
  constexpr size_t kSize = static_cast<size_t>(kWidth) * kHeight * 3;
  if (decode("DCTDecode", file) != kSize) abort();
  bench("DCTDecode", kSize, [&] { decode("DCTDecode", file); });
  bench("libjpeg-turbo without its assembler", kSize, [&] { libjpeg_decode(file); });
}
#else
void bench_jpeg() {}
#endif

}  // namespace

int main() {
  setenv("JSIMD_FORCENONE", "1", 1);  // libjpeg-turbo looks once, at its first image
  if (!mm_init({size_t{1} << 30, size_t{1} << 29, 0, true})) return 1;
  const std::string data = sample_data(8'000'000);
  bench_pair("FlateEncode", "FlateDecode", data);
  bench_inflate(data);
  bench_pair("LZWEncode", "LZWDecode", data);
  bench_pair("ASCII85Encode", "ASCII85Decode", data);
  bench_pair("ASCIIHexEncode", "ASCIIHexDecode", data);
  std::string runs;  // as the encoder writes them, which has an operand of its own
  // Each round is a literal run and a repeated one: 0x20 is 32 and announces 33 bytes to copy,
  // 0xe0 is 224 and repeats the z 257 - 224 = 33 times. So 36 coded bytes give 66, and 6,600,000
  // in all; the 0x80 added below ends the data.
  for (int i = 0; i < 100'000; ++i)
    runs += "\x20" + data.substr(static_cast<size_t>(i), 33) + "\xe0z";
  bench("RunLengthDecode", decode("RunLengthDecode", runs + "\x80"),
        [&] { decode("RunLengthDecode", runs + "\x80"); });
  bench_jpeg();
  mm_shutdown();
}
