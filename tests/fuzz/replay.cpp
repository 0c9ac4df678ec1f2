// Runs a fuzz target without a fuzzer: over each file of a folder, whole, cut short and with bytes
// changed, the same way every time. A file in the place of the folder is run once, as it is.
#include <cstdint>
#include <cstdio>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <random>
#include <set>
#include <vector>

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size);
extern "C" __attribute__((weak)) int LLVMFuzzerInitialize(int* count, char*** arguments);

namespace {

namespace fs = std::filesystem;
using Bytes = std::vector<uint8_t>;

constexpr int kVariations = 8;

Bytes contents(const fs::path& path) {
  std::ifstream file(path, std::ios::binary);
  return {std::istreambuf_iterator<char>(file), {}};
}

// By value, so that the sanitizers see a read past the end.
void run(Bytes data) {
  LLVMFuzzerTestOneInput(data.data(), data.size());
}

void run_with_variations(const Bytes& seed) {
  run(seed);
  std::minstd_rand random;
  for (int i = 0; i < kVariations && !seed.empty(); ++i) {
    Bytes changed = seed;
    size_t place = random() % seed.size();
    changed[place] = static_cast<uint8_t>(random());
    if (i % 2) changed.resize(place);
    run(changed);
  }
}

}  // namespace

int main(int count, char** arguments) {
  if (LLVMFuzzerInitialize) LLVMFuzzerInitialize(&count, &arguments);
  if (count == 2 && fs::is_regular_file(arguments[1])) {
    run(contents(arguments[1]));
    return 0;
  }
  std::error_code missing;
  std::set<fs::path> seeds(fs::directory_iterator(count == 2 ? arguments[1] : "", missing), {});
  for (const fs::path& seed : seeds) {
    std::fprintf(stderr, "%s\n", seed.c_str());
    run_with_variations(contents(seed));
  }
  if (seeds.empty()) std::fprintf(stderr, "no seeds: give a folder with files in it\n");
  return seeds.empty();
}
