// Finding, loading and calling the plug-ins of a data folder.
#include "host/plugins/plugin_list.h"

#include <gtest/gtest.h>

#include <filesystem>

#include "core/host_services.h"
#include "tests/platform/test_folder.h"
#include "tests/tools/places.h"

namespace rip {
namespace {

// Copies built plug-ins into a temporary data folder, loads them and checks the lists, the monitor
// text and the results of calls. The fixture stands in for the host: what a plug-in reports
// gathers in monitor, and a question is recorded and gets the preset answer.
class PluginListTest : public testing::Test {
 protected:
  PluginListTest() {
    host_services.monitor = [this](std::string_view text) { monitor += text; };
    host_services.ask_yes_no = [this](std::string_view text) { return question = text, answer; };
  }
  ~PluginListTest() override {
    // Shutting down comes first, while the callbacks still lead to this fixture; they capture this
    // and must not outlive it.
    plugins_shutdown_all();
    host_services = {};
  }
  // A copy, since a library is loaded only once however often it is asked for.
  void install(const std::string& file, const std::string& path) {
    std::filesystem::create_directories(std::filesystem::path(data / path).parent_path());
    std::filesystem::copy_file(in_build("plugins/" + file), data / path);
  }

  TestFolder data;
  std::string monitor, question;
  bool answer = false;
};

TEST_F(PluginListTest, LoadsWhatIsUsableAndReportsTheRest) {
  install("sample_plugin.i32", "Inputs/Spool.i32");
  // The same library that loads as an input plug-in is refused here, since the folder decides
  // which type is expected.
  install("sample_plugin.i32", "Screenin/Wrong.i32");
  install("tiffout.i32", "Devices/Files/tiffout.i32");
  std::filesystem::create_directory(data / "Crdgen");
  data.write("Crdgen/broken.i32", "no library");
  data.write("Crdgen/readme.txt", "no plug-in");

  plugins_load_all(data.path() + "/");
  load_output_plugins(data.path() + "/");
  EXPECT_NE(monitor.find("! Sample\n"), monitor.npos);
  EXPECT_NE(monitor.find("Error loading plugin Wrong - unexpected plugin type."), monitor.npos);
  EXPECT_NE(monitor.find("Error loading plugin `broken' - "), monitor.npos);
  EXPECT_NE(monitor.find("! Tessarine TIFF Plugin\n\tPlugin Version 3.10r1"), monitor.npos);

  ASSERT_EQ(typed_plugins().size(), 1u);
  // An empty name finds the sole input plug-in; there is none for screening because Wrong was
  // refused.
  EXPECT_EQ(plugin_find(PluginKind::input, ""), plugin_find(PluginKind::input, "Spool"));
  EXPECT_EQ(plugin_find(PluginKind::screening, ""), nullptr);
  ASSERT_EQ(output_plugins().size(), 1u);
  EXPECT_EQ(output_plugins()[0]->devices().size(), 1u);
}

TEST_F(PluginListTest, QuestionsGetTheirAnswers) {
  install("sample_plugin.i32", "Inputs/Spool.i32");
  plugins_load_all(data.path() + "/");
  TypedPlugin* plugin = plugin_find(PluginKind::input, "Spool");
  ASSERT_TRUE(plugin);
  for (const bool yes : {true, false}) {
    answer = yes;
    // job_open succeeds with either answer and job_close gives it back as 0 or -1, so the order of
    // the two calls matters.
    EXPECT_EQ(plugin->call(Selector::job_open), 0);
    EXPECT_EQ(question, "Shall it?");
    EXPECT_EQ(plugin->call(Selector::job_close), yes ? 0 : -1);
  }
  EXPECT_TRUE(plugin->supports(Selector::job_open));
  EXPECT_FALSE(plugin->supports(Selector::channel_stop));
}

}  // namespace
}  // namespace rip
