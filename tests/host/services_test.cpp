// A plug-in's side of the interface: the program's services and messages to the operator.
#include "plugins/support/services.h"

#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "plugins/support/messages.h"

namespace rip::plugin {
namespace {

std::vector<std::string> reports;
uint32_t code_in_record;
int opened;

void report(uint32_t service, uint32_t code, const char* text) {
  reports.push_back(std::to_string(service) + " " + std::to_string(code) + " " + text);
}

// A program that has three services and no others beside those that every plug-in needs.
ServiceFunction resolve(uint32_t service, int64_t, int64_t) {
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
  EXPECT_EQ(pfi_bind(file_open, major, minor, nullptr),
            kPfiNoResolver | kPfiNoCallback | kPfiVersion);
  EXPECT_EQ(major, 14);
  pfi_set_resolver(resolve);
  EXPECT_EQ(pfi_bind(unknown, major, minor, report), kPfiUnresolved);
  EXPECT_EQ(pfi_bind(file_open, major, minor, report), 0u);
  EXPECT_EQ(pfi_bind(file_open, major, minor, report), kPfiAlreadyBound);

  int anything;
  auto* error = reinterpret_cast<fwError*>(&anything);
  EXPECT_EQ(host::FwFileOpen(error, "x", 1), 1);
  EXPECT_TRUE(reports.empty());
  EXPECT_EQ(host::FwFileOpen(error, "x", 256), -1);
  EXPECT_EQ(code_in_record, 0x81020200u);
  EXPECT_EQ(host::FwFileOpen(error, nullptr, 1), -1);
  EXPECT_EQ(code_in_record, 0x81010100u);
  EXPECT_EQ(host::FwFileClose(error, 1), 0);
  EXPECT_EQ(code_in_record, 0x83040000u);
  EXPECT_EQ(host::FwFileInfoKind(nullptr), 7);
  EXPECT_EQ(opened, 1);
  EXPECT_EQ(reports, (std::vector<std::string>{
                         "12289 501 Bad argument value", "12289 501 Bad argument value",
                         "12294 500 Function not loaded", "12294 501 Bad argument value",
                         "12325 500 Function not loaded"}));
  pfi_unbind();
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
    EXPECT_EQ(text, std::string(1000, 'a') + std::string(23, 'b'));
    ASSERT_TRUE(messages.exchange(fetch));
    EXPECT_STREQ(text, "");

    messages.print("caf\xC3\xA9");
    fetch.size = 5;
    ASSERT_TRUE(messages.exchange(fetch));
    EXPECT_STREQ(text, "caf") << "no half characters";
    fetch.type = 7;
    EXPECT_FALSE(messages.exchange(fetch));
  }
  EXPECT_EQ(call.message, MessageKind::none);
}

}  // namespace
}  // namespace rip::plugin
