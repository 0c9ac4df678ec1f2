// Decodes run lines into pixels. Written from the format alone, without a line of the program; the
// stand-ins for devices and boards use it too.
#pragma once

#include <cstddef>
#include <cstdint>
#include <map>
#include <vector>

// Throws std::runtime_error for words that are no line.
class RunLineDecoder {
 public:
  struct Pixel {
    int ink = 0;      // of 255, or of 1023 where `ten_bits`
    int screen = -1;  // of the run that painted it last
    int tags = -1;    // a place in `tag_sets`
    bool painted = false;
  };
  using TagSet = std::map<int, std::vector<uint32_t>>;  // by slot

  // With `colours` a run has inks for several of the channels; else its screen tells its channel.
  RunLineDecoder(int width, int channels, int depth, bool colours);

  void decode(const std::vector<uint32_t>& words);

  bool ten_bits;
  std::map<int, int> channel_of_screen;    // needed for tints in more than one channel
  std::vector<std::vector<Pixel>> pixels;  // of the last line, by channel
  std::vector<TagSet> tag_sets;
  std::map<int, int> kinds;  // how often each kind of word has come

 private:
  struct Run {
    int length;
    std::vector<int> inks;
  };

  uint32_t take();
  std::vector<int> take_fields(size_t count);
  void paint(const Run& run);
  void put(int channel, int length, int ink, bool larger);
  std::vector<Run> take_row(int count);
  std::vector<Run> take_colour_row(int count);
  void define_colour(uint32_t word);
  void set_parameters(uint32_t word);
  void step(uint32_t word);

  int width_;
  bool colours_;
  std::map<int, std::vector<Run>> rows_;
  std::map<uint32_t, std::vector<uint32_t>> versions_;

  const std::vector<uint32_t>* words_ = nullptr;
  size_t at_ = 0;
  int x_ = 0, screen_ = -1, tags_ = -1;
  std::vector<int> named_, larger_;
  bool others_stay_ = false;
};
