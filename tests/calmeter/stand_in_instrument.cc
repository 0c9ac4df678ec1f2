// Two instruments that do what the file "orders" in the folder $INSTRUMENT says, and note their
// calls in "calls" there. Its lines:
//   reading PATCH A B C D   the components
//   printed PATCH X Y TIFF  what a press that gains 18 % makes of the pixel at that place
//   slow N                  so many polls of each patch are in vain; -1: all
//   jam PATCH N             reading it fails so many times
//   fail SELECTOR
#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <set>
#include <sstream>

#include "tests/plugins/tiff_reader.h"
#include "tools/calmeter/instrument.h"

namespace {

using namespace rip;

constexpr const char* kTypes[] = {"StatusT", "Plus Dot", nullptr};
constexpr const char* kFilters[] = {"Visual", "Cyan", "Magenta", "Yellow", nullptr};
constexpr const char* kOneFilter[] = {"Visual", nullptr};
constexpr InstrumentDescriptor kInstruments[] = {
    {"Strip reader", kTypes, 0, kFilters}, {"Film meter", kTypes + 1, 0, kOneFilter}, {}};

struct Orders {
  std::map<std::string, std::array<double, 4>> readings;
  std::map<std::string, int> jams;
  std::set<int> failing;
  int slow = 0;
} orders;

struct Context {
  const char** error_text;
  char patch[32];
  int polls;
};

std::string path_of(const char* name) {
  const char* folder = std::getenv("INSTRUMENT");
  return std::string(folder ? folder : "/nonexistent") + "/" + name;
}

void note(const std::string& call) {
  std::ofstream(path_of("calls"), std::ios::app) << call << '\n';
}

double printed_density(const TiffFile& tiff, size_t x, size_t y) {
  const double value = tiff.data().at((tiff.value(257) - 1 - y) * tiff.value(256) + x) / 255.0;
  const double ink = tiff.value(262) == 0 ? value : 1 - value;
  const double area = ink + 4 * 0.18 * ink * (1 - ink);
  return 0.07 - std::log10(1 - area * (1 - std::pow(10, -1.4)));
}

void read_orders() {
  orders = {};
  std::ifstream file(path_of("orders"));
  for (std::string line, word, patch; std::getline(file, line);) {
    std::istringstream words(line);
    words >> word >> patch;
    if (word == "slow") orders.slow = std::stoi(patch);
    if (word == "fail") orders.failing.insert(std::stoi(patch));
    if (word == "jam") words >> orders.jams[patch];
    for (size_t i = 0; word == "reading" && i < 4 && words >> line; ++i) {
      orders.readings[patch][i] = std::stod(line);
    }
    if (size_t x, y; word == "printed" && words >> x >> y >> std::ws && std::getline(words, line)) {
      orders.readings[patch].fill(printed_density(TiffFile(line), x, y));
    }
  }
}

std::string describe(const InstrumentStripSet& set) {
  std::ostringstream text;
  text << "begin " << set.target;
  for (int i = 0; i < set.strips; ++i) {
    text << " [" << set.labels[i] << ']' << set.patches[i] << ',' << set.gaps[i];
  }
  return text.str();
}

bool read_patch(Context& context, InstrumentReading& reading) {
  if (orders.jams[context.patch]-- > 0) return *context.error_text = "paper jam", false;
  if (orders.slow < 0 || context.polls++ < orders.slow) return true;
  std::ranges::copy(orders.readings[context.patch], reading.components);
  reading.complete = 1;
  return true;
}

}  // namespace

RIP_PLUGIN_EXPORT int16_t PLUGIN(int16_t selector, void* state, void* parameter) {
  auto& context = *static_cast<Context*>(state);
  const auto* opening = static_cast<const InstrumentOpening*>(parameter);
  switch (InstrumentSelector(selector)) {
    case InstrumentSelector::initialise:
      read_orders();
      break;
    case InstrumentSelector::describe:
      *static_cast<const InstrumentDescriptor**>(parameter) = kInstruments;
      break;
    case InstrumentSelector::open:
      context.error_text = opening->error_text;
      note(std::string("open ") + opening->instrument + " " + opening->channel);
      break;
    case InstrumentSelector::begin_strip:
      read_orders();
      note(describe(*static_cast<const InstrumentStripSet*>(parameter)));
      break;
    case InstrumentSelector::next_patch:
      std::snprintf(context.patch, sizeof context.patch, "%s", static_cast<const char*>(parameter));
      context.polls = 0;
      note(context.patch);
      break;
    case InstrumentSelector::read_patch:
      if (!read_patch(context, *static_cast<InstrumentReading*>(parameter))) return -1;
      break;
    case InstrumentSelector::end_strip:
      note("end " + std::to_string(*static_cast<const int32_t*>(parameter)));
      break;
    case InstrumentSelector::close:
      note("close");
      break;
    case InstrumentSelector::start:
      break;
  }
  return orders.failing.contains(selector) ? -1 : 0;
}
