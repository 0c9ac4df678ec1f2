// Directories that others have written, every kind of our own, and damaged ones.
#include "plugins/tiffout/tiff_reading.h"

#include <gtest/gtest.h>

#include <bit>
#include <filesystem>
#include <thread>

#include "plugins/tiffout/tiff_writer.h"
#include "tests/platform/test_folder.h"
#include "tests/plugins/tiff_reader.h"

namespace rip::plugin::tiffout {
namespace {

// Holds the reader of TIFF directories against libtiff's tools and against the project's own
// writer. read offers a string as the source of a file, and piped lets TiffWriter fill such a
// string through a Pipe that cannot seek, so a test can write, damage and read a file in memory.
// Where the tools have to judge, the fixture puts the bytes in its folder and runs them there with
// shell. The last test leaves the reader aside and compares files written with and without a
// StripCrew::Workshop.
TiffReadResult read(const std::string& file, TiffImage& image) {
  auto source = [&](int64_t position, std::span<uint8_t> bytes) {
    // copy returns fewer bytes than were asked for near the end of the file, which counts as a
    // failed read. It throws for a position beyond the end, so the reader has to compare positions
    // with the size it is given.
    return file.copy(reinterpret_cast<char*>(bytes.data()), bytes.size(), size_t(position)) ==
           bytes.size();
  };
  return read_tiff_directory(source, std::ssize(file), image);
}

// A pipe, more or less.
struct Pipe : OutputBackEnd {
  // The string stays with the caller and must outlive the pipe.
  explicit Pipe(std::string& its_bytes) : bytes(its_bytes) {}
  Mode start(Parameters& parameters) override {
    return parameters.add_text(0, "/FileName", "", 10) ? Mode::direct : Mode::failed;
  }
  void stop() override {}
  void begin(OutputRequest& request) override {
    if (request.first) request.channel_name = "pipe";
    // Without seeking, the writer cannot come back to fill in a directory, so it has to know the
    // places of the strips before it writes them.
    if (request.action == OutputRequest::Action::seek) request.status = kStatusError;
    bytes.append(request.data.begin(), request.data.end());
    // Requests are finished on the spot, which is why piped can expect the file to be closed right
    // after close.
    request.finished = true;
  }
  std::string& bytes;
};

// Five rows of seven pixels, two rows to a strip.
std::string piped(TiffKind kind, int samples, int planes, TiffDirectory tags = {},
                  bool big_endian = false) {
  std::string bytes;
  OutputFile file(std::make_unique<Pipe>(bytes));
  EXPECT_FALSE(file.create("pipe").failed());
  // The second number is the bits of a pixel within one plane: three samples make 24 bits in one
  // plane, or 8 in each of three.
  TiffWriter writer(
      {7, 8 * samples / planes, planes, 2, TiffCompression::none, big_endian, false, 5}, file);
  EXPECT_TRUE(writer.possible());
  // This replaces the whole directory, so the kind has to be set after it.
  writer.tags() = tags;
  writer.tags().set_kind(kind);
  for (int y = 0; y < 5; ++y) {
    std::vector<uint8_t> row;
    // A row holds its planes one after the other, 7 bytes apart. In the last row of three planes
    // the last pixel is 160 + 6, 160 + 13 and 160 + 20, or a6, ad and b4 in hexadecimal, which is
    // what the test of separate planes looks for.
    for (int i = 0; i < 7 * samples; ++i) row.push_back(uint8_t(40 * y + i));
    writer.write_row(row.data(), 7);
  }
  EXPECT_TRUE(writer.finish());
  file.close();
  EXPECT_TRUE(file.closed() && !file.result().failed());
  return bytes;
}

class TiffReading : public testing::Test {
 protected:
  std::string shell(const std::string& command) {
    return output_of("cd " + folder.path() + " && " + command);
  }
  TestFolder folder;
  TiffImage image;
};

TEST_F(TiffReading, WhatOtherProgramsWrite) {
  // The bytes of a row follow from its 33 pixels: one bit each makes 5 bytes, four bits make 17,
  // and eight bits in three samples make 99, or 33 for a plane on its own.
  const struct {
    const char *picture, *options;
    TiffKind kind;
    uint64_t row_bytes;
  } cases[] = {
      {"pbmmake -gray 33 20 | pnmtotiff", "-B -c g4", TiffKind::bilevel, 5},
      {"pgmramp -lr -maxval 15 33 20 | pnmtotiff", "-L -c lzw", TiffKind::gray, 17},
      {"ppmmake red 33 20 | pnmtotiff -quiet -color", "-B", TiffKind::palette, 33},
      {"ppmmake red 33 20 | pnmtotiff -quiet -color -truecolor", "-B", TiffKind::rgb, 99},
      {"ppmmake red 33 20 | pnmtotiff -quiet -color -truecolor", "-L -p separate", TiffKind::rgb,
       33},
      {"ppmmake red 33 20 | pnmtotiffcmyk", "-L", TiffKind::cmyk, 132},
  };
  for (const auto& [picture, options, kind, row_bytes] : cases) {
    SCOPED_TRACE(picture);
    shell(std::string(picture) +
          " > a.tif && tiffset -s 270 Words a.tif && tiffset -s 282 150.5 a.tif && tiffcp -r 8 " +
          options + " a.tif b.tif");
    ASSERT_EQ(read(folder.read("b.tif"), image), TiffReadResult::ok);
    EXPECT_EQ(image.tags.kind(), kind);
    EXPECT_EQ(image.row_bytes, row_bytes);
    EXPECT_EQ(image.tags.integer(TiffTag::image_length), 20u);
    EXPECT_EQ(image.tags.value(TiffTag::x_resolution), 150.5);
    EXPECT_EQ(image.tags.text(TiffTag::image_description), "Words");
    const std::string strips = shell("tiffinfo -s b.tif | tr -d ' '");
    // Twenty rows at 8 to a strip make three strips, so number 2 is the short one of 4 rows. tr
    // has taken the spaces out of what tiffinfo prints, and the text is built to match.
    const std::string third =
        "2:[" + std::to_string(*image.tags.integer(TiffTag::strip_offsets, 2)) + "," +
        std::to_string(*image.tags.integer(TiffTag::strip_byte_counts, 2)) + "]";
    EXPECT_NE(strips.find(third), std::string::npos) << strips;
  }
}

TEST_F(TiffReading, ADirectoryThatComesFirstLeadsToItsStrips) {
  TiffDirectory palette;
  // A palette for 8 bits has 256 entries for each of three colours, hence 768.
  palette.set_shorts(TiffTag::color_map, std::vector<uint16_t>(768, 0x8080));
  folder.write("a.tif", piped(TiffKind::palette, 1, 1, palette));
  folder.write("b.tif", piped(TiffKind::lab, 3, 1));
  folder.write("c.tif", piped(TiffKind::rgb, 3, 3));
  EXPECT_NE(shell("tiffinfo a.tif").find("palette color"), std::string::npos);
  EXPECT_NE(shell("tiffinfo b.tif").find("CIE L*a*b*"), std::string::npos);
  // The last pixel.
  EXPECT_EQ(shell("tifftopnm -quiet -byrow c.tif | tail -c 3"), "\xa6\xad\xb4");
  ASSERT_EQ(read(folder.read("b.tif"), image), TiffReadResult::ok);
  EXPECT_EQ(image.tags.kind(), TiffKind::lab);
  EXPECT_EQ(image.tags.integer(TiffTag::max_sample_value, 2), 255u);
  // Three samples have three values, at 0 to 2, and a fourth must not be made up.
  EXPECT_FALSE(image.tags.integer(TiffTag::max_sample_value, 3));
  EXPECT_EQ(image.tags.integer(TiffTag::resolution_unit), 2u);

  std::string bytes;
  OutputFile file(std::make_unique<Pipe>(bytes));
  // The size of a compressed strip is not known before it is packed, which is too late for a
  // directory that goes ahead of the strips.
  EXPECT_FALSE(TiffWriter({7, 8, 1, 0, TiffCompression::lzw, false, false, 5}, file).possible());
}

TEST_F(TiffReading, EveryTypeInBothByteOrders) {
  // Values are kept as unsigned bit patterns, and the text is what the last one means: 65533 as a
  // signed short is 65533 - 65536 = -3, and the pair 1, 4 is the one rational 0.25.
  const std::pair<TiffField, const char*> fields[] = {
      {{TiffType::byte, {1, 254}}, "254"},
      {{TiffType::ascii, {'a', 0}}, "0"},
      {{TiffType::short_, {1, 2, 65000}}, "65000"},
      {{TiffType::long_, {70000}}, "70000"},
      {{TiffType::rational, {1, 4}}, "0.25"},
      {{TiffType::signed_byte, {254}}, "-2"},
      {{TiffType::undefined, {1, 2, 3, 4, 5}}, "5"},
      {{TiffType::signed_short, {1, 65533}}, "-3"},
      {{TiffType::signed_long, {0xFFFFFFFC}}, "-4"},
      {{TiffType::signed_rational, {0xFFFFFFFF, 2}}, "-0.5"},
      {{TiffType::float_, {std::bit_cast<uint32_t>(1.5f)}}, "1.5"},
      {{TiffType::double_, {std::bit_cast<uint64_t>(-2.75)}}, "-2.75"},
  };
  TiffDirectory tags;
  for (auto& [field, last] : fields) tags.set(TiffTag(40000 + int(field.type)), field);
  for (bool big_endian : {false, true}) {
    folder.write("a.tif", piped(TiffKind::gray, 1, 1, tags, big_endian));
    ASSERT_EQ(read(folder.read("a.tif"), image), TiffReadResult::ok);
    const std::string dump = shell("tiffdump a.tif");
    for (auto& [field, last] : fields) {
      EXPECT_EQ(image.tags.value(TiffTag(40000 + int(field.type)), field.count() - 1),
                std::stod(last));
      if (field.word_size() > 1) {
        // The ">" closes the list of values in the dump, so it is the last value that has to
        // match.
        EXPECT_NE(dump.find(last + std::string(">")), std::string::npos) << last;
      }
    }
  }
}

TEST_F(TiffReading, DamageIsRefusedByName) {
  const std::string whole = piped(TiffKind::rgb, 3, 1);
  // The entries begin at 10: width, length, bits, ...
  const struct {
    // The position in a little-endian file whose directory is at 8. The third entry begins at 34,
    // so 38 is its count and 42 the offset of its values. A 5 at 10 or 22 turns the tag 256 or 257
    // into 261, and the width or length is missing.
    size_t at;
    std::string bytes;
    TiffReadResult result;
  } cases[] = {
      {1, "M", TiffReadResult::not_tiff},
      {2, "+", TiffReadResult::not_tiff},
      {4, "\xff\xff\xff\xff", TiffReadResult::cut_short},
      {8, std::string(2, 0), TiffReadResult::no_tags},
      {8, "\xff\xff", TiffReadResult::cut_short},
      {10, "\x05", TiffReadResult::no_width},
      {12, "\x0d", TiffReadResult::unknown_type},
      {22, "\x05", TiffReadResult::no_length},
      {38, "\xff\xff\xff\xff", TiffReadResult::cut_short},
      {42, "\xfe\xff\xff\xff", TiffReadResult::cut_short},
  };
  for (const auto& [at, bytes, result] : cases) {
    // Each case damages a fresh copy and replaces as many bytes as it puts in, so whatever lies
    // behind keeps its place.
    EXPECT_EQ(read(std::string(whole).replace(at, bytes.size(), bytes), image), result) << at;
  }
  EXPECT_EQ(read("II*", image), TiffReadResult::not_tiff);
}

TEST_F(TiffReading, ThreadsChangeNoByte) {
  // The workshop keeps what the pages before have left in it.
  StripCrew::Workshop workshop(5);
  auto written = [&](const TiffLayout& layout, StripCrew::Workshop* with) {
    const std::string name = with ? "with" : "without";
    // The file of the layout before has to go, so that create begins with a free name.
    std::filesystem::remove(folder / name);
    OutputFile file;
    EXPECT_FALSE(file.create(folder / name).failed());
    TiffWriter writer(layout, file, with);
    std::vector<uint8_t> row(layout.row_bytes() * size_t(layout.planes));
    for (size_t y = 0; y < 601; ++y) {
      // One byte changes at most from row to row, and none where y * 37 is a multiple of 256. The
      // rows are therefore much alike, which gives the codes that look at the row above something
      // to find.
      row[y * 977 % row.size()] ^= uint8_t(y * 37);
      writer.write_row(row.data(), layout.row_bytes());
    }
    EXPECT_TRUE(writer.finish());
    // This file is closed in its own time, and reading it earlier could miss its end.
    for (file.close(); !file.closed();) std::this_thread::yield();
    return folder.read(name);
  };
  using enum TiffCompression;
  const TiffLayout layouts[] = {// Strips in several pieces.
                                {60001, 1, 1, 0, group4},
                                {60001, 1, 1, 400, group3, false, true},
                                {60001, 1, 1, 0, huffman},
                                {8000, 8, 1, 0, lzw},
                                {2000, 8, 3, 0, packbits},
                                // Whole ones.
                                {9001, 1, 1, 45, group3, true, true},
                                {9001, 1, 1, 601, huffman},
                                {500, 8, 4, 50, lzw},
                                {500, 24, 1, 1, packbits}};
  for (const TiffLayout& layout : layouts) {
    {
      // A page that is given up half-way.
      OutputFile file;
      // The writer is left without finish and goes before the file it writes to, as it was
      // declared later. The workshop must still serve the next page.
      TiffWriter writer(layout, file, &workshop);
      const std::vector<uint8_t> row(layout.row_bytes() * size_t(layout.planes), 0x5a);
      for (int y = 0; y < 300; ++y) writer.write_row(row.data(), layout.row_bytes());
    }
    // A plain comparison keeps a failure from printing both files in full.
    EXPECT_TRUE(written(layout, nullptr) == written(layout, &workshop)) << int(layout.compression);
  }
}

}  // namespace
}  // namespace rip::plugin::tiffout
