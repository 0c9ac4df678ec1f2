// An ICC profile in memory: its header, its directory of tags, and what it says about itself. Every
// tag of the directory lies inside the file, and is reached only through a view of its own bytes.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "calibration/lighting.h"

namespace rip {

enum class IccResult {
  ok = 0,
  io_error = 1,
  not_found = 2,
  not_a_profile = 3,
  not_an_input_profile = 4,
  bad_version = 5,
  no_memory = 6,
  not_open = 7,
  incomplete = 8,
  unsuitable_data = 9,
  unsuitable_type = 10,
  inconsistent = 11,
  load_failed = 12,
};

using IccSignature = uint32_t;
consteval IccSignature operator""_icc(const char* text, size_t) {
  return uint32_t(text[0]) << 24 | uint32_t(text[1]) << 16 | uint32_t(text[2]) << 8 |
         uint32_t(text[3]);
}
// 'abcd', or where a byte is not printable 61626300h.
std::string icc_signature_text(IccSignature signature);

using IccDate = std::array<int32_t, 6>;  // year, month, day, hour, minute, second

// Big-endian numbers at their places in a part of the file. What lies beyond its end reads as 0.
struct IccBytes {
  size_t size() const { return bytes.size(); }
  uint8_t u8(size_t at) const { return at < size() ? uint8_t(bytes[at]) : 0; }
  uint16_t u16(size_t at) const { return uint16_t(u8(at) << 8 | u8(at + 1)); }
  uint32_t u32(size_t at) const { return uint32_t(u16(at)) << 16 | u16(at + 2); }
  double fixed(size_t at) const { return int32_t(u32(at)) / 65536.0; }
  XyzColor xyz(size_t at) const { return {fixed(at), fixed(at + 4), fixed(at + 8)}; }
  IccDate date(size_t at) const;

  std::string_view bytes;
};

struct icc_tag_entry {
  IccSignature signature;
  uint32_t offset, size;
};

struct IccHeader {
  IccSignature cmm, device_class, data_space;
  IccSignature connection_space;  // of a link: the space that it leads to
  IccSignature platform, manufacturer;
  uint32_t version, flags, intent;
  IccDate date;
  XyzColor illuminant;
};

struct IccProfile {
  static constexpr size_t kLargest = 64 << 20;

  // Reads header and directory, settles the whites and takes the texts.
  IccResult open(std::string file);

  const icc_tag_entry* icc_find_tag(IccSignature signature) const;
  // Nothing when it is missing, has another type or fewer bytes.
  std::optional<IccBytes> tag(IccSignature signature, IccSignature type, size_t least_size) const;
  std::optional<XyzColor> icc_read_xyz_tag(IccSignature signature) const;
  std::optional<std::string> icc_read_text_tag(IccSignature signature) const;
  bool is_link() const { return header.device_class == "link"_icc; }

  std::string bytes;
  IccHeader header = {};
  std::vector<icc_tag_entry> tags;
  int data_channels = 0, connection_channels = 0;
  XyzColor illuminant = {}, media_white = {};
  const char* illuminant_name = "D50";
  std::optional<std::string> description, manufacturer, model, copyright;
};

}  // namespace rip
