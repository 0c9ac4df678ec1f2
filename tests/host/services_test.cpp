// A plug-in's side of the interface: the program's services and messages to the operator.
#include "plugins/support/services.h"

#include <gtest/gtest.h>

#include <cmath>
#include <string>
#include <vector>

#include "framework/errors.h"
#include "host/plugins/services.h"
#include "plugins/support/device_info.h"
#include "plugins/support/messages.h"

namespace rip::plugin {
namespace {

// Binds plug-in services first to a small fake resolver and then to the real one, and checks
// argument checking, wide arithmetic, error texts, text records, device info copies and message
// buffering. The fake services and the report callback leave their traces in three variables here,
// which the first test reads back. A binding outlasts the call that made it, so the tests that
// bind also unbind before and after.
std::vector<std::string> reports;
uint32_t code_in_record;
int opened;

void report(uint32_t service, uint32_t code, const char* text) {
  reports.push_back(std::to_string(service) + " " + std::to_string(code) + " " + text);
}

// A program that has three services and no others beside those that every plug-in needs.
ServiceFunction resolve(uint32_t service, int64_t, int64_t) {
  // A closure object cannot be reinterpreted as a function, so each caller puts a plus before its
  // lambda to turn it into a plain function pointer first.
  const auto function = [](auto* pointer) { return reinterpret_cast<ServiceFunction>(pointer); };
  switch (service) {
    case 0x2009:
      return function(
          +[](fwError*, uint32_t code, const FwTextArg*, int32_t) { code_in_record = code; });
    case 0x3001:
      return function(+[](fwError*, const char*, uint32_t) -> int32_t { return ++opened; });
    case 0x5001:
    case 0x7018:
      return function(+[] {});
  }
  return nullptr;
}

TEST(Services, AreBoundOnceAndCheckTheirArguments) {
  pfi_unbind();
  int64_t major = 15, minor = 0;
  const uint32_t file_open[] = {0x3001}, unknown[] = {0x3001, 0x8001};
  // One call gathers all its complaints as bits: no resolver, a null callback and major 15. It
  // also lowers major to 14, and the later calls pass the version check with that same variable.
  EXPECT_EQ(pfi_bind(file_open, major, minor, nullptr),
            kPfiNoResolver | kPfiNoCallback | kPfiVersion);
  EXPECT_EQ(major, 14);
  pfi_set_resolver(resolve);
  // 0x8001 resolves to null. The failed call must leave nothing bound, or the next one would
  // return kPfiAlreadyBound instead of 0.
  EXPECT_EQ(pfi_bind(unknown, major, minor, report), kPfiUnresolved);
  EXPECT_EQ(pfi_bind(file_open, major, minor, report), 0u);
  EXPECT_EQ(pfi_bind(file_open, major, minor, report), kPfiAlreadyBound);

  int anything;
  // The fake error service stores the code and ignores the record, so the address of an unrelated
  // int will do.
  auto* error = reinterpret_cast<fwError*>(&anything);
  EXPECT_EQ(host::FwFileOpen(error, "x", 1), 1);
  EXPECT_TRUE(reports.empty());
  // Bad arguments are stopped before the service is reached: both refused opens return -1, and
  // opened is still 1 at the end.
  EXPECT_EQ(host::FwFileOpen(error, "x", 256), -1);
  EXPECT_EQ(code_in_record, 0x81020200u);
  EXPECT_EQ(host::FwFileOpen(error, nullptr, 1), -1);
  EXPECT_EQ(code_in_record, 0x81010100u);
  EXPECT_EQ(host::FwFileClose(error, 1), 0);
  EXPECT_EQ(code_in_record, 0x83040000u);
  EXPECT_EQ(host::FwFileInfoKind(nullptr), 7);
  EXPECT_EQ(opened, 1);
  // Services appear here in decimal. 12289 is 0x3001, with one line for each refused open. 12294
  // is 0x3006, the close, which was not bound: it reports that and then the bad argument, yet
  // returns 0. 12325 is 0x3025, also unbound.
  EXPECT_EQ(reports, (std::vector<std::string>{
                         "12289 501 Bad argument value", "12289 501 Bad argument value",
                         "12294 500 Function not loaded", "12294 501 Bad argument value",
                         "12325 500 Function not loaded"}));
  pfi_unbind();
}

// With all that the program itself has.
class RealServices : public testing::Test {
 protected:
  RealServices() {
// Reduces each entry of the service list to its number, so that the array follows the list when
// services are added.
#define RIP_SERVICE(number, ...) number,
    static constexpr uint32_t kAll[] = {RIP_PLUGIN_SERVICES(RIP_SERVICE)};
#undef RIP_SERVICE
    int64_t major = 14, minor = 0;
    // Drops a binding that an earlier test may have left, since binding twice does not return 0.
    pfi_unbind();
    pfi_set_resolver(pfi_resolve);
    EXPECT_EQ(pfi_bind(kAll, major, minor, [](uint32_t, uint32_t, const char*) {}), 0u);
  }
  ~RealServices() override {
    pfi_unbind();
  }
};

TEST_F(RealServices, WideNumbersKeepTheirSigns) {
  // 4294967295 + 4294967295 - 1 is 0x1FFFFFFFD. The first addend has to be widened as unsigned and
  // the second as signed; either one widened the other way gives another sum.
  int64_t value = 0xFFFFFFFF;
  host::Ts32x2AddUint32(&value, &value, 0xFFFFFFFF);
  host::Ts32x2AddInt32(&value, &value, -1);
  EXPECT_EQ(value, 0x1FFFFFFFD);
  EXPECT_EQ(host::Ts32x2BoundToInt32(&value), INT32_MAX);
  EXPECT_EQ(host::Ts32x2BoundToUint32(&value), UINT32_MAX);

  // The fraction is cut off, which leaves -2147483648, the lowest value that still fits. Rounding
  // to the nearest would give -2147483649 and fail, as happens below once 1 is subtracted.
  host::Ts32x2FromDouble(&value, -2147483648.7);
  int32_t narrow = 0;
  EXPECT_TRUE(host::Ts32x2ToInt32(&value, &narrow));
  host::Ts32x2SubtractUint32(&value, &value, 1);
  EXPECT_FALSE(host::Ts32x2ToInt32(&value, &narrow));
  EXPECT_EQ(narrow, INT32_MIN);
  EXPECT_EQ(host::Ts32x2BoundToUint32(&value), 0u);
  EXPECT_EQ(host::Ts32x2CompareUint32(&value, 0xFFFFFFFF), -1);
  // The bits of -2147483649 read as unsigned make a number above 2^63, so the comparison turns
  // from -1 to 1 and the bound moves to the upper end.
  const uint64_t same_bits = value;
  EXPECT_EQ(host::TsU32x2CompareUint32(&same_bits, 0xFFFFFFFF), 1);
  EXPECT_EQ(host::TsU32x2BoundToInt32(&same_bits), INT32_MAX);

  // Doubles out of range stop at the limit, here -2^63, and NaN becomes 0.
  host::Ts32x2FromDouble(&value, -1e300);
  EXPECT_EQ(host::Ts32x2ToDouble(&value), -0x1p63);
  host::Ts32x2FromDouble(&value, NAN);
  EXPECT_EQ(host::Ts32x2Sign(&value), 0);
}

TEST_F(RealServices, ErrorsKeepTheirTextsAndNameWrongArguments) {
  fwError error;
  // The length 5 ends the second text before its extension, and the number adds no text, so the
  // three together read Fileplate.
  const FwTextArg texts[] = {"File", {"plate.tif", 5}, 7};
  host::FwErrorSetCode(&error, 0x82010000, texts, 3);
  EXPECT_EQ(error.texts[0] + error.texts[1] + error.texts[2], "Fileplate");

  int64_t position = 0;
  EXPECT_FALSE(host::FwFileSeek(&error, 2, &position, 3));
  EXPECT_TRUE(error.is(fwErrorOutOfRange));
  error = {};
  EXPECT_EQ(host::FwFileWrite(&error, 12346, "x", 1), 0u);
  EXPECT_TRUE(error.is(fwErrorParameter));
  EXPECT_EQ(host::FcMemAlloc(0, 2), nullptr);
}

TEST_F(RealServices, WrongSizesOfTextsTouchNothing) {
  FwStrRecord* record = host::FwStrRecordNew();
  char bytes[] = "ab";
  // A size of 0 leaves no room even for a terminator. One written all the same would turn "ab"
  // into "a".
  host::FwStrRecordOpenOn(record, bytes + 1, 0);
  const FwTextArg number = 7;
  EXPECT_EQ(host::FwStrPrintf(record, 0, "%d", &number, -1), 0);
  EXPECT_EQ(host::FwStrPrintf(record, 0, "%d", nullptr, 1), 0);
  EXPECT_STREQ(bytes, "ab");
  host::FwStrRecordFree(record);
}

TEST(DeviceInfo, IsAsLongAsTheProgramKnowsIt) {
  char first[] = "first", third[] = "third", buffers[2][DeviceInfo::kTextSize] = {};
  // The numbers are chosen so that their sum tells which fields were copied: 1 for major 14, 1 + 2
  // + 3 = 6 for 15, and 4 more for 18. The layout of 9 must stay behind, or each sum would be too
  // large.
  DeviceInfo source = {9, {1}, {2}, first, {3}, nullptr, third, 4};
  // The buffers keep their text from one pass to the next, so the versions have to come in rising
  // order.
  for (const auto& [major, sum, texts] :
       {std::tuple(14, 1, ""), {15, 6, "first"}, {18, 10, "firstthird"}}) {
    DeviceInfo to = {0, {}, {}, buffers[0], {}, nullptr, buffers[1], 0};
    pfi_device_info_copy(&to, source, major, 3);
    EXPECT_EQ(to.layout + to.words[0] + to.more_words[0] + to.further_words[0] + to.last_word, sum);
    EXPECT_EQ(std::string(buffers[0]) + buffers[1], texts);
  }
}

TEST(Messages, WaitUntilTheyAreFetched) {
  DeviceCall call;
  char text[kMessageSize];
  MessageBlock fetch = {.type = MessageBlock::kFetchText, .size = sizeof(text), .text = text};
  {
    PfiMessageBuffer messages(call);
    messages.post(std::string(1000, 'a'), MessageKind::alert);
    messages.print(std::string(1000, 'b'));
    EXPECT_EQ(call.message, MessageKind::monitor);
    EXPECT_EQ(call.answer, kAnswerPending);
    ASSERT_TRUE(messages.exchange(fetch));
    // A fetch fills the buffer across the border between messages: 1000 and 23 characters and a
    // terminator. The other 977 wait for the next fetch.
    EXPECT_EQ(text, std::string(1000, 'a') + std::string(23, 'b'));
    ASSERT_TRUE(messages.exchange(fetch));
    EXPECT_EQ(text, std::string(977, 'b'));

    messages.print("caf\xC3\xA9");
    // Five bytes hold four and a terminator, but the fourth would be the first half of a two-byte
    // character, so the fetch stops after three.
    fetch.size = 5;
    // Cleared by hand, so that the monitor kind expected below can only have been set by the
    // fetch.
    call.message = MessageKind::none;
    ASSERT_TRUE(messages.exchange(fetch));
    EXPECT_STREQ(text, "caf") << "no half characters";
    EXPECT_EQ(call.message, MessageKind::monitor) << "there is more to fetch";
    ASSERT_TRUE(messages.exchange(fetch));
    EXPECT_STREQ(text, "\xC3\xA9");
    fetch.type = 7;
    EXPECT_FALSE(messages.exchange(fetch));
  }
  // Checked after the buffer is destroyed: the call must not go on announcing messages that can no
  // longer be fetched.
  EXPECT_EQ(call.message, MessageKind::none);
}

}  // namespace
}  // namespace rip::plugin
