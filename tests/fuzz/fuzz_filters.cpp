// Hostile data for every decoder, through the filter operator as a job would read it. The first
// byte chooses from the table below.
#include <cstdint>
#include <cstdlib>
#include <cstring>

#include "core/interp/names.h"
#include "core/interp/operators.h"
#include "core/interp/run.h"
#include "core/interp/vm.h"
#include "tests/devices/fixture.h"

namespace {

using namespace rip;

// Runs one of these filters over the input and reads it to the end. Before the first input Session
// defines a procedure for each entry, decode0, decode1 and so on; decode then puts the data on the
// operand stack and executes the one chosen. Errors in the data are caught inside the procedure,
// so only a failure to push or execute aborts.
constexpr const char* kFilters[] = {
    "/FlateDecode filter",
    "<</Predictor 15 /Columns 10 /Colors 3 /TsnErrorOnChecksumFailure false>> /FlateDecode filter",
    "/LZWDecode filter",
    "<</Predictor 2 /Columns 9 /BitsPerComponent 4 /EarlyChange 0 /LowBitFirst true>> "
    "/LZWDecode filter",
    "/DCTDecode filter",
    "<</K -1 /Columns 100>> /CCITTFaxDecode filter",
    "<</K 0 /Columns 1728 /EncodedByteAlign true>> /CCITTFaxDecode filter",
    "<</K 4 /Columns 33 /EndOfBlock false /Rows 1000>> /CCITTFaxDecode filter",
    "/RunLengthDecode filter",
    "/ASCII85Decode filter",
    "/ASCIIHexDecode filter",
    "(%eexec) cvn filter",
    "/PCLRowDecode filter",
    "/TBCPDecode filter",
};

class Session : public DevicesTest {
 public:
  Session() {
    // The parameters are made once; what a run leaves in memory is used again by the next.
    for (size_t i = 0; i < std::size(kFilters); ++i) {
      std::string text = kFilters[i], number = std::to_string(i);
      // Only the dictionary moves out: entry 1 becomes "parameters1 /FlateDecode filter", and
      // decode1 uses the same dictionary every time.
      if (size_t end = text.rfind(">>"); end != std::string::npos) {
        run("/parameters" + number + " " + text.substr(0, end + 2) + " def");
        text.replace(0, end + 2, "parameters" + number);
      }
      run("/decode" + number + " {{" + text + " flushfile} stopped clear} def");
    }
    if (!make_string(65535, data_)) abort();
  }
  void TestBody() override {}

  void decode(size_t filter, const uint8_t* data, size_t size) {
    std::memcpy(data_.string, data, size);
    // The copy shares the memory of data_ but is cut to this input, so the filter doesn't read
    // bytes left by a longer one.
    ps_object input = data_;
    input.length = static_cast<uint16_t>(size);
    ps_object decoder = ps_name(cache_name("decode" + std::to_string(filter)), true);
    if (!push_operand(input) || !execute_object(decoder, true)) abort();
  }

 private:
  ps_object data_;
};

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  static Session& session = *new Session;
  // The limit keeps the length within 16 bits. With 14 entries, a first byte of 15 chooses entry
  // 1.
  if (size && size <= 65535) session.decode(data[0] % std::size(kFilters), data + 1, size - 1);
  return 0;
}
