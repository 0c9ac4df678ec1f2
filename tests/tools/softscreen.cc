// A screening board in software. It screens from the chunks and the runs that it is given, and from
// nothing else.
//
// Words in the environment variable SOFTSCREEN give it its moods:
//   slow      it takes every line and gives every band only when asked again
//   behind    it reads a line only when the next comes, or a band is asked for
//   stuck=N   it is never ready for selector N: 211, 212, 214 or 215; or not until the file is
//   there that
//             SOFTSCREEN_FREED names
//   small     it has room for four screens
//   refuse    it refuses each band twice
//   contone   it wants rasters
//   cache     it keeps rows of images
//   tell      after each page it says how many screens it was sent for it
//   fail=N    selector N fails, once
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <map>
#include <optional>
#include <set>
#include <stdexcept>
#include <string>
#include <utility>

#include "host/plugins/plugin.h"
#include "tests/tools/cell_lattice.h"
#include "tests/tools/run_line_decoder.h"

namespace rip {
namespace {

// Blanks are put around both texts so that whole words match: "fail=21" is not found in
// "fail=211". Without the variable no mood is on.
bool is(const std::string& mood) {
  const char* moods = std::getenv("SOFTSCREEN");
  return moods && (" " + std::string(moods) + " ").find(" " + mood + " ") != std::string::npos;
}

// Looks for the file anew at each call, so a stuck selector gets going as soon as the file is
// there.
bool is_freed() {
  const char* file = std::getenv("SOFTSCREEN_FREED");
  return file && std::filesystem::exists(file);
}

// Keeps no bitmaps. For each pixel of the cell it notes the first chunk with ink in either phase,
// and from these two numbers inks() works out the tint at which the pixel turns on.
class Screen {
 public:
  explicit Screen(const ScreenRequestBlock& request)
      : request(request),
        lattice_(request.cell[0], request.cell[1], request.cell[2], request.cell[3]),
        steps_(request.bits == 8 ? 16 : 32) {
    // Chunk numbers run from 0 to steps_ - 1, so steps_ itself marks a pixel that no chunk has
    // inked yet.
    for (auto& first : first_chunk_) first.assign(size_t(lattice_.pixels()), uint8_t(steps_));
  }

  // Each of the two phases brings steps_ chunks: 32 in all for 8 bits, 64 otherwise. They are
  // merely counted, so a chunk sent twice would count twice.
  bool complete() const { return chunks_ == 2 * steps_; }

  void take(const ScreenChunkBlock& chunk) {
    // Rows are padded to whole words: a width of 33 needs 2.
    if (chunk.rows != lattice_.rows || chunk.row_words != (lattice_.width + 31) / 32) {
      throw std::runtime_error("a chunk of another screen");
    }
    // In the first phase the sequence advances by steps_ from chunk to chunk: with 16 steps, 0, 16
    // and 32 become 0, 1 and 2. In the second it is the number already.
    const auto number = uint8_t(chunk.phase == 1 ? chunk.sequence / steps_ : chunk.sequence);
    uint8_t* first = first_chunk_[chunk.phase - 1].data();
    for (int64_t y = 0; y < lattice_.rows; ++y) {
      for (int64_t x = 0; x < lattice_.width; ++x, ++first) {
        // The leftmost pixel is the highest bit of its word: x = 33 is bit 30 of word 1.
        const bool ink = chunk.bitmap[y * chunk.row_words + x / 32] >> (31 - x % 32) & 1;
        // Keeping the smallest number makes the order of the chunks within a phase irrelevant.
        if (ink && number < *first) *first = number;
      }
    }
    ++chunks_;
  }

  // The first phase tells the stretch of tints in which a pixel gets ink, the second the step in
  // it.
  bool inks(int64_t x, int64_t y, int tint) const {
    const size_t place = lattice_.place_of(x + request.phase_x, y + request.phase_y);
    // With 16 steps, first chunks 3 and 5 give (3 - 1) * 16 + 5 = 37, so the pixel has ink from
    // tint 37 on. One that no chunk inked gives 15 * 16 + 16 = 256, above the highest tint of 255.
    return tint >= (first_chunk_[0][place] - 1) * steps_ + first_chunk_[1][place];
  }

  ScreenRequestBlock request;

 private:
  CellLattice lattice_;
  int steps_, chunks_ = 0;
  std::vector<uint8_t> first_chunk_[2];  // by phase: the first that has the pixel
};

// Screens outlast a run and are reused by the next. Bands, gathered words and the decoder belong
// to the run that begin_run() starts, and the other band methods rely on it.
class Board {
 public:
  int64_t set_up(const ScreenRequestBlock& request) {
    const auto held = screens_.find(request.index);
    // A held screen is reused only if all its chunks came and its id and bits agree. One that is
    // half sent is started afresh, as its count of chunks would no longer come out right.
    if (held != screens_.end() && held->second.complete() &&
        held->second.request.id == request.id && held->second.request.bits == request.bits) {
      // The cell is the same, but phase and channel may have changed, and inks() and begin_run()
      // read them from the request.
      held->second.request = request;
    } else {
      screens_.insert_or_assign(request.index, Screen(request));
    }
    if (request.is_default) defaults_[request.channel] = request.index;
    // The answer tells the caller whether to send chunks: 1 for a new screen, 0 for one that is
    // complete.
    const bool wanted = !screens_.at(request.index).complete();
    sent_ += wanted;
    return wanted;
  }
  void take(const ScreenChunkBlock& chunk) {
    // set_up() has already entered the screen, so a size of 5 means that this is one too many. The
    // result 0 refuses the chunk.
    if (is("small") && screens_.size() > 4) return void(*chunk.result = 0);
    screens_.at(chunk.index).take(chunk);
  }
  void forget(int64_t index) {
    // A negative index forgets all screens.
    std::erase_if(screens_, [&](const auto& held) { return index < 0 || held.first == index; });
  }

  void begin_run(const BandRunBlock& run) {
    // Checked before anything is sized from these numbers. A row has to hold its pixels: 100 of
    // them need 4 words at one bit and 25 words at 8 bits.
    if (run.width < 1 || run.width > 1 << 16 || run.band_height < 1 || run.band_height > 512 ||
        run.height < 1 || run.channels < 1 || run.channels > 16 || run.row_words > 1 << 14 ||
        run.row_words * 32 < run.width * (run.depth == 8 ? 8 : 1)) {
      throw std::runtime_error("no page is so");
    }
    run_ = run;
    bands_.clear();
    words_.clear();
    waiting_ = {};
    decoder_.emplace(int(run.width), int(run.channels), int(run.ink_bits & 255), false);
    // The decoder was made without colours and so learns a run's channel from its screen. The
    // table is filled here alone, so screens have to be set up before the run begins.
    for (const auto& [index, screen] : screens_) {
      decoder_->channel_of_screen[int(index)] = int(screen.request.channel);
    }
  }
  void end_run() {
    if (is("tell")) std::printf("softscreen: %d screens sent\n", sent_);
    std::fflush(stdout);
    sent_ = 0;
    bands_.clear();
  }

  int32_t begin_band(int64_t band) {
    // Lets every third try through: the counter gives 1 and 2, which are refused, then 3.
    // take_bitmap() comes through here too, so bitmaps are refused in the same way.
    if (is("refuse") && ++refusals_ % 3) return 0;
    // The channels lie one after another, each with all its lines. assign() also wipes a band that
    // is begun again.
    bands_[band].assign(size_t(lines_of(band) * run_.channels * run_.row_words), 0);
    return 1;
  }
  int32_t take_bitmap(const BandBitmapBlock& block) {
    if (begin_band(block.band) == 0) return 0;
    std::vector<uint32_t>& band = bands_[block.band];
    // The size is in bytes and has to be that of the whole band; parts of a band are not taken.
    if (size_t(block.size) != band.size() * 4) throw std::runtime_error("a bitmap of another size");
    std::memcpy(band.data(), block.data, size_t(block.size));
    return int32_t(block.size);
  }

  int32_t take_line(const BandLineBlock& line) {
    // 0 tells the caller to offer the same line again; nothing has been stored yet.
    if (is_slow()) return 0;
    if (contone) return screen_raster(line), 1;
    // At most one line waits. The one before is read first, since its blocks are released only
    // then and its words must come ahead of the new ones.
    read_waiting_line();
    waiting_ = line;
    if (!is("behind")) read_waiting_line();
    return 1;
  }

  int32_t give_bitmap(const BandBitmapBlock& block) {
    if (is_slow()) return 0;
    // The waiting line may belong to this very band and would be missing from the bitmap.
    read_waiting_line();
    const std::vector<uint32_t> band = std::move(bands_.at(block.band));
    // A band is handed out once. Asking for it again, without a new begin_band(), throws at the
    // lookup.
    bands_.erase(block.band);
    if (size_t(block.size) < band.size() * 4) throw std::runtime_error("no room for the band");
    std::memcpy(block.data, band.data(), band.size() * 4);
    return int32_t(band.size() * 4);
  }

  bool contone = false;

 private:
  // Says no three times out of four: the count gives 1, 2, 3 and then 4, which passes. Lines and
  // bitmaps share the counter.
  bool is_slow() { return is("slow") && ++calls_ % 4; }
  int64_t top_of(int64_t band) const {
    return band % ((run_.height + run_.band_height - 1) / run_.band_height) * run_.band_height;
  }
  int64_t lines_of(int64_t band) const {
    // The last band may be shorter: in the same example band 3 starts at 900 and has 100 lines.
    return std::min(run_.band_height, run_.height - top_of(band));
  }

  // `row` counts the lines of all channels of the band.
  void put(std::vector<uint32_t>& band, int64_t row, int64_t x, bool ink) const {
    const int64_t depth = run_.depth == 8 ? 8 : 1;
    // At 8 bits pixel 0 is the lowest byte of the word, but at one bit it is the highest bit. So x
    // = 5 is bits 8 to 15 of word 1 in the one case and bit 26 of word 0 in the other.
    const uint32_t mask = depth == 8 ? 0xFFu << x % 4 * 8 : 0x80000000u >> x % 32;
    uint32_t& word = band.at(size_t(row * run_.row_words + x * depth / 32));
    word = ink ? word | mask : word & ~mask;
  }

  void read_waiting_line() {
    // Taking the line out leaves an empty one behind, so it is not read twice, and a call with
    // nothing waiting does nothing.
    const BandLineBlock line = std::exchange(waiting_, {});
    for (auto* block = static_cast<const RunBlock*>(line.data); block; block = block->next) {
      words_.insert(words_.end(), block->words, block->words + block->count());
      block->release();
    }
    // Words gather in words_ over several calls until a line is marked complete; only then can
    // they be decoded.
    if (line.complete) screen_runs(line);
  }

  void screen_runs(const BandLineBlock& line) {
    decoder_->decode(std::exchange(words_, {}));
    std::vector<uint32_t>& band = bands_.at(line.band);
    // Counted from the top of the page, so that the cells run on from one band to the next without
    // a seam.
    const int64_t y = top_of(line.band) + line.line;
    for (int64_t channel = 0; channel < run_.channels; ++channel) {
      for (int64_t x = 0; x < run_.width; ++x) {
        const RunLineDecoder::Pixel& pixel = decoder_->pixels[size_t(channel)][size_t(x)];
        // A pixel that no run painted keeps what the band already holds.
        if (!pixel.painted) continue;
        put(band, channel * lines_of(line.band) + line.line, x,
            screens_.at(pixel.screen).inks(x, y, pixel.ink));
      }
    }
  }

  void screen_raster(const BandLineBlock& line) {
    const int64_t lines = lines_of(line.band), y = top_of(line.band) + line.line % lines;
    // Bands beyond the first page's worth belong to later frames. The frame is added to the
    // channel below to find the default screen: of 4 bands a page, band 5 is in frame 1.
    const int64_t frame = line.band / ((run_.height + run_.band_height - 1) / run_.band_height);
    const Screen& screen = screens_.at(defaults_.at(frame + line.line / lines));
    std::vector<uint32_t>& band = bands_.at(line.band);
    for (int64_t x = 0; x < run_.width; ++x) {
      put(band, line.line, x, screen.inks(x, y, static_cast<const uint8_t*>(line.data)[x]));
    }
  }

  std::map<int64_t, Screen> screens_;
  std::map<int64_t, int64_t> defaults_;  // by channel
  BandRunBlock run_ = {};
  // An entry lives from begin_band() until give_bitmap() hands it out or the run ends.
  std::map<int64_t, std::vector<uint32_t>> bands_;
  std::optional<RunLineDecoder> decoder_;
  BandLineBlock waiting_ = {};
  std::vector<uint32_t> words_;
  int sent_ = 0, calls_ = 0, refusals_ = 0;
};

template <typename Block>
Block& as(void* parameters) {
  return *static_cast<Block*>(parameters);
}

void open(const ScreeningOpenBlock& block, Board*& board) {
  // `board` refers to the pointer in the instance's private block, so the later calls find the
  // object there. The board lives until screening_close deletes it.
  board = new Board;
  *block.contone = board->contone = is("contone");
  if (!is("cache")) return;
  *block.run_cache_size = 1024;
  *block.run_cache_number = 200;
}

bool answer_for_board(Selector selector, void* parameters) {
  // Before screening_open the pointer is not yet a board, so the open call has to come first.
  Board*& board = as<Board*>(as<ScreeningBlock>(parameters).instance->private_block);
  switch (selector) {
    case Selector::screening_open:
      return open(as<ScreeningOpenBlock>(parameters), board), true;
    case Selector::screening_close:
      return delete board, true;
    case Selector::screen_query:
      return true;
    case Selector::screen_forget:
      return board->forget(as<ScreenForgetBlock>(parameters).index), true;
    case Selector::screen_set_up:
      // The request is copied into the board before the answer is written into the caller's block.
      as<ScreenRequestBlock>(parameters).answer = board->set_up(as<ScreenRequestBlock>(parameters));
      return true;
    case Selector::screen_chunk:
      return board->take(as<ScreenChunkBlock>(parameters)), true;
    case Selector::band_run_begin:
      return board->begin_run(as<BandRunBlock>(parameters)), true;
    case Selector::band_run_end:
    case Selector::band_run_abort:
      return board->end_run(), true;
    case Selector::band_begin:
    case Selector::band_again:
      *as<BandBeginBlock>(parameters).result =
          board->begin_band(as<BandBeginBlock>(parameters).band);
      return true;
    case Selector::band_line:
      *as<BandLineBlock>(parameters).result = board->take_line(as<BandLineBlock>(parameters));
      return true;
    case Selector::band_bitmap_write:
      *as<BandBitmapBlock>(parameters).result = board->take_bitmap(as<BandBitmapBlock>(parameters));
      return true;
    case Selector::band_bitmap_read:
      *as<BandBitmapBlock>(parameters).result = board->give_bitmap(as<BandBitmapBlock>(parameters));
      return true;
    default:
      return false;
  }
}

// Picks the block type by selector; whatever is neither a line nor a band's begin is read as a
// bitmap block. It therefore fits just the selectors that the mood "stuck" is meant for.
int32_t& result_in(Selector selector, void* parameters) {
  return selector == Selector::band_line    ? *as<BandLineBlock>(parameters).result
         : selector == Selector::band_begin ? *as<BandBeginBlock>(parameters).result
                                            : *as<BandBitmapBlock>(parameters).result;
}

bool answer(Selector selector, void* parameters) {
  // Static, so a selector that has failed once works from then on, for all boards of the process.
  static std::set<Selector> failed;
  const std::string number = std::to_string(int(selector));
  if (is("fail=" + number) && failed.insert(selector).second) {
    // The board is deleted even though the call reports failure; otherwise it would be left
    // behind, since this close returns without reaching the usual path.
    if (selector == Selector::screening_close) answer_for_board(selector, parameters);
    return false;
  }
  // The call itself succeeds and the result 0 says "not ready", which is different from the
  // failure above.
  if (is("stuck=" + number) && !is_freed()) return result_in(selector, parameters) = 0, true;
  switch (selector) {
    case Selector::supports:
      return as<SupportsBlock>(parameters).selector != int64_t(Selector::messages);
    case Selector::identify:
      as<IdentifyBlock>(parameters).kind = PluginKind::screening;
      as<IdentifyBlock>(parameters).compatible = true;
      return true;
    case Selector::initialise:
    case Selector::start:
    case Selector::stop:
      return true;
    case Selector::screening_probe:
      // The private block has to hold one pointer, the Board* that answer_for_board() keeps there.
      as<ScreeningProbeBlock>(parameters) = {1, sizeof(Board*)};
      return true;
    default:
      // Relies on the order of the enumeration: what lies behind screening_probe, up to
      // band_bitmap_read, goes to the board.
      return selector > Selector::screening_probe && selector <= Selector::band_bitmap_read &&
             answer_for_board(selector, parameters);
  }
}

}  // namespace
}  // namespace rip

RIP_PLUGIN_EXPORT int16_t PLUGIN(int16_t selector, void*, void* parameters) {
  // No exception may leave through the plug-in's entry. A bad chunk, an unknown screen or a line
  // that cannot be decoded throws further down and becomes -1, the same as a selector that is not
  // answered.
  try {
    return rip::answer(rip::Selector(selector), parameters) ? 0 : -1;
  } catch (const std::exception&) {
    return -1;
  }
}
