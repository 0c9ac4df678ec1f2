// Files in the folder of screens, on the os device. They only save time, so nothing that goes wrong
// with them is an error.
#pragma once

#include <bit>
#include <cstdint>
#include <span>
#include <string>
#include <vector>

namespace rip {

class CacheFile {
 public:
  CacheFile() = default;
  ~CacheFile() { close(); }
  CacheFile(const CacheFile&) = delete;
  CacheFile& operator=(const CacheFile&) = delete;

  [[nodiscard]] bool open(const std::string& name);
  // All of them.
  [[nodiscard]] bool read(std::span<uint8_t> bytes);
  void close();

 private:
  int32_t handle_ = -1;
};

// Whole, or no file is left.
bool cache_file_write(const std::string& name, std::span<const uint8_t> bytes);
void cache_file_delete(const std::string& name);
// Sorted.
std::vector<std::string> cache_files_matching(const std::string& pattern);

// Little-endian numbers, one after the other. Both take the same calls, so that a format is
// described once.
template <size_t kSize>
using FieldBits = std::conditional_t<
    kSize == 8, uint64_t,
    std::conditional_t<kSize == 4, uint32_t, std::conditional_t<kSize == 2, uint16_t, uint8_t>>>;

struct FieldReader {
  const uint8_t* next;

  template <typename... Fields>
  void operator()(Fields&... fields) {
    (read(fields), ...);
  }
  template <typename Field>
  void read(Field& field) {
    uint64_t bits = 0;
    for (size_t i = 0; i < sizeof field; ++i) bits |= uint64_t{*next++} << 8 * i;
    field = std::bit_cast<Field>(static_cast<FieldBits<sizeof field>>(bits));
  }
};

struct FieldWriter {
  std::vector<uint8_t> bytes;

  template <typename... Fields>
  void operator()(const Fields&... fields) {
    (write(fields), ...);
  }
  template <typename Field>
  void write(const Field& field) {
    uint64_t bits = std::bit_cast<FieldBits<sizeof field>>(field);
    for (size_t i = 0; i < sizeof field; ++i) bytes.push_back(static_cast<uint8_t>(bits >> 8 * i));
  }
};

}  // namespace rip
