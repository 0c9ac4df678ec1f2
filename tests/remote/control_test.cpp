// How a RIP is found, what it says of itself, what it takes into its queue, and how it ends.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <future>

#include "framework/ps_strings.h"
#include "tests/remote/stand_ins.h"
#include "tests/tools/places.h"

namespace rip {
namespace {

using namespace RIPInterface;
using namespace testing;

struct Control : Test, Site {};

TEST_F(Control, KillsAJobThatWaitsForAScreeningBoard) {
  server.add_plugin("softscreen", "Screenin");
  server.set("ConfigureRIP", "/PageBuffering (Single \\(if required\\))");
  setenv("SOFTSCREEN", "stuck=215", 1);
  start();
  unsetenv("SOFTSCREEN");
  const std::string board = "<< /ScreeningAccelerator (softscreen) /ScreeningLate ",
                    taken = "(%screeningaccelerator%) << /InUseLate true >> setdevparams ";
  int killed = 0;
  for (const auto& [job, sign] :
       {std::pair(taken + board + "false >> setpagedevice", "to be free (interpreter)"),
        {board + "false >> setpagedevice showpage", "Outputting page"},
        {board + "true >> setpagedevice showpage", "Page buffer size"}}) {
    queue("job", job);
    server.wait_for(sign);
    rip->kill_job_1();
    server.wait_for("Error: interrupt", ++killed);
  }
  run_one_more();
  EXPECT_EQ(server.stop(), 0);
  for (const char* folder : {"Output", "SCRDB"}) EXPECT_THAT(server.files(folder), IsEmpty());
  EXPECT_THAT(server.files("PageBuffers", ".PGB"), IsEmpty());
}

TEST_F(Control, IsBoundByNameAndKeepsItsReferenceFromRunToRun) {
  start();
  const int port = names.ports.base + 35;
  server.wait_for("Remote clients are served on 127.0.0.1:" + std::to_string(port) + "\n");
  EXPECT_FALSE(Socket().at(connect, port, "127.0.0.2"));
  const std::string reference = reference_of(rip);
  EXPECT_EQ(output_of("nameclt -ior " + names.address() +
                      " resolve Tessarine.company/PELORN.product/RIPInterface.module/"
                      "RIPControl.interface/3.identity"),
            reference + "\n");
  EXPECT_THAT(reference, HasSubstr("0c000000"
                                   "00000000"
                                   "04000000"
                                   "00000000"));
  const std::string record = server.dv.read("Config/RIPInstance");
  EXPECT_THAT(record, HasSubstr("(" + reference + ")"));
  EXPECT_EQ(text_of(TsnTypes::UniString_var(rip->uni_get_instance_name_7())),
            "Corvel RIP (" + platform::host_name() + ":3)");

  // A second one in that folder must not take the name.
  const std::string second = in_build("bin/ripserver -INSTANCE 4 -HOSTNAME ") +
                             "127.0.0.1 -BASEPORT " + std::to_string(names.ports.base);
  EXPECT_THAT(output_of(second), HasSubstr("is already using"));
  EXPECT_EQ(server.dv.read("Config/RIPInstance"), record);

  EXPECT_EQ(server.stop(), 0);
  server.dv.write("Config/RIPInstance", "/RIPInstanceDetails << /RemoteName (Süd) >>");
  server.start(switches());
  server.wait_for("Publishing");
  reconnect();
  EXPECT_EQ(text_of(TsnTypes::UniString_var(rip->uni_get_instance_name_7())), "Süd");
  EXPECT_THAT(server.dv.read("Config/RIPInstance"), HasSubstr(reference));
}

TEST(Start, WithAClientAloneNeedsNoNamingServiceAndFindsAnAddress) {
  const Served<Registrar> client;
  Server server;
  server.start({"-IOR", reference_of(client), "-BASEPORT", std::to_string(Ports().base)});
  std::istringstream told(client->journal.wait_for("\n"));
  std::string identity, reference;
  told >> identity >> reference;
  EXPECT_EQ(identity, platform::host_name() +
                          ":RIPInterface_RIPControl:" + std::to_string(server.process() + 1024));
  const RIPControl_var rip = object_at<RIPControl>(reference);
  EXPECT_THAT(texts_of(rip->uni_get_page_setup_names_6()), Contains("Proof"));
  rip->quit_1();
  EXPECT_EQ(server.stop(0), 0);
}

TEST(Start, ThatFailsSaysWhy) {
  const Served<Registrar> refusing(true);
  const Served<LogFactory> other;
  const Ports ports;
  const std::string base = std::to_string(ports.base);
  const std::pair<std::vector<std::string>, const char*> kCases[] = {
      {{"-INSTANCE3", "-BASEPORT", base}, "Could not register persistent RIP with its local"},
      {{"-INSTANCE3", "-BASEPORT65501"}, "Failed to start PELORN interface"},
      {{"-INSTANCE3", "-IIOPLOCALHOST0.0.0.0"}, "Failed to start PELORN interface"},
      {{"-INSTANCE3", "-IIOPLOCALHOST192.0.2.1"}, "Failed to start PELORN interface"},
      {{"-IOR", reference_of(refusing)}, "Failed to register RIP with client"},
      {{"-IOR", reference_of(other)}, "Failed to register RIP with client"},
      {{"-IOR", "IOR:xyz"}, "Failed to register RIP with client"},
  };
  Server server;
  for (auto [switches, message] : kCases) {
    switches.insert(switches.begin(), {"-HOSTNAME127.0.0.1", "-IIOPLOCALHOST127.0.0.1"});
    server.start(switches);
    EXPECT_EQ(server.stop(0), 1) << switches.back();
    EXPECT_THAT(server.said(), HasSubstr(message)) << switches.back();
  }
}

// Connections to it are accepted, and that is all.
struct SilentPort : Socket {
  explicit SilentPort(int port) { EXPECT_TRUE(at(bind, port) && listen(descriptor, 9) == 0); }
};

TEST(Start, EndsWhenOneWhomItNeedsNeverAnswers) {
  const Ports ports;
  const SilentPort naming(ports.base);
  const Served<Registrar> logger;
  logger->journal.hold();
  Site site;
  site.names.offer(logger, "JobLogger", "JobLogServer");
  site.server.start(site.switches());
  Server alone;
  alone.start({"-INSTANCE3", "-HOSTNAME127.0.0.1", "-IIOPLOCALHOST127.0.0.1", "-BASEPORT",
               std::to_string(ports.base)});
  EXPECT_EQ(alone.stop(0), 1);
  EXPECT_THAT(alone.said(), HasSubstr("Could not register persistent RIP with its local"));
  EXPECT_EQ(site.server.stop(0), 1);
  EXPECT_THAT(site.server.said(), HasSubstr("Failed to register RIP with job logger"));
  logger->journal.hold(false);
}

// A call of quit_1 as it travels, with a key of zeros; all numbers have their low bytes first.
std::string call_with_short_key(char key_size, char wants_answer) {
  auto word = [](char value) { return std::string{value, 0, 0, 0}; };
  const std::string key(size_t(key_size + 3) / 4 * 4, '\0');
  const std::string call = word(0) + word(0) + word(wants_answer) + word(key_size) + key + word(7) +
                           std::string("quit_1\0\0", 8) + word(0);
  return std::string("GIOP\1\0\1\0", 8) + word(char(call.size())) + call;
}

TEST_F(Control, TellsThoseWhoAskForAShortKeyThatThereIsNone) {
  start();
  for (const char key_size : {0, 1, 8, 9, 11}) {
    const Socket client;
    const timeval patience = {20, 0};
    setsockopt(client.descriptor, SOL_SOCKET, SO_RCVTIMEO, &patience, sizeof patience);
    ASSERT_TRUE(client.at(connect, names.ports.base + Ports::kRip));
    const std::string calls = call_with_short_key(key_size, 0) + call_with_short_key(key_size, 1);
    ASSERT_EQ(send(client.descriptor, calls.data(), calls.size(), 0), std::ssize(calls));
    char answer[999];
    const ssize_t size = recv(client.descriptor, answer, sizeof answer, 0);
    ASSERT_GT(size, 0) << int(key_size);
    EXPECT_THAT(std::string(answer, size_t(size)), HasSubstr("OBJECT_NOT_EXIST")) << int(key_size);
  }
}

TEST_F(Control, SaysWhatItIs) {
  start();
  const TsnSystem::ServerInfo_var info = rip->server_info_1();
  const TsnSystem::ServerProcess_ptr process = info->process;
  const std::vector<ULong> versions = {
      rip->rip_control_impl_version(),        rip->component_version_impl_version(),
      rip->server_module_impl_version(),      rip->served_by_process_impl_version(),
      process->server_process_impl_version(), process->served_by_process_impl_version(),
      monitor->monitor_admin_impl_version(),  progress->progress_admin_impl_version(),
      jobs->job_status_admin_impl_version(),  status->rip_status_admin_impl_version(),
      jobs->rip_admin_impl_version()};
  EXPECT_THAT(versions, ElementsAre(14, 1, 2, 1, 3, 1, 1, 2, 2, 1, 1));
  EXPECT_EQ(info->identity.in(), platform::host_name() + ":RIPInterface_RIPControl:3");
  EXPECT_NEAR(info->started.year_month & 0xFFFF,
              platform::utc_time(platform::seconds_since_1970()).year, 1);
  EXPECT_TRUE(
      TsnSystem::ServerInfo_var(process->server_info_1())->process->_is_equivalent(process));
  process->ping_1();
  const TsnSystem::ModuleInfoSeq_var modules = process->get_server_modules_2();
  ASSERT_EQ(modules->length(), 1u);
  EXPECT_STREQ(modules.in()[0].name, "RIPControl");
  EXPECT_STREQ(CORBA::String_var(modules.in()[0].module->name_2()), "RIPControl");
  for (int i = 0; i < 2; ++i) {
    naming_resolve_path({{"Tessarine", "company"}},
                        CosNaming::NamingContext_var(process->resolve_local_nameservice_3()));
  }
  rip->identify_rip_controller_11(octets("the test"));

  EXPECT_EQ(progress->progress_update_time_2(), 1000);
  for (auto [given, kept] : {std::pair{5000, 2000}, {-1, 500}, {700, 700}}) {
    progress->progress_update_time_2(given);
    EXPECT_EQ(progress->progress_update_time_2(), kept);
  }
}

TEST_F(Control, AnotherOrbGetsTheSameAnswers) {
  start();
  server.dv.write("job", "extra = showpage");
  const std::string said = output_of("tclsh " + in_project("tests/remote/other_orb.tcl ") +
                                     reference_of(rip) + " " + server.dv / "job");
  EXPECT_THAT(texts_of(rip->uni_get_page_setup_names_6()),
              ElementsAre("Proof", "Plates", "Default Page Setup"));
  const int next = std::stoi(queue("next", ""));
  EXPECT_EQ(
      said,
      "14\n5 5 1 4 {5.5 Revision 1c} {Corvel RIP}\n"
      "Proof Plates {Default Page Setup}\n1 1\nIDL:tessarine/RIPInterface/InvalidSetupName_1:1.0\n"
      "IDL:tessarine/RIPInterface/FileNotFound_1:1.0\n" +
          std::to_string(next - 1) + "\n1\nIDL:tessarine/RIPInterface/NoSuchJob_1:1.0\n");
  server.wait_for("from afar");
}

TEST_F(Control, PrintsAFileWithItsSetupAndAllOfItsOverride) {
  server.set("Page Setups/Plates", "/PageSize [1 1] /HWResolution [100 100]");
  start();
  const std::string filler(8191 - std::string("/extra () def").size(), 'x');
  const std::string job =
      "(told ) print extra length =print ( ) print "
      "currentpagedevice /HWResolution get 0 get cvi = 0 0 9 9 rectfill showpage";
  queue("Grüße (100%) \\ 𝄞", job, "/extra (" + filler + ") def");
  queue("plates", job, std::string("/extra (a\0b) def", 16), "Plates");
  queue("Config/../round about", job, "/extra () def");
  run_one_more();
  server.wait_for_all();
  EXPECT_EQ(lines_after(server.said(), "told "), "8178 72; 3 100; 0 72") << server.said();
  EXPECT_THAT(server.files("Output/Proof"), ElementsAre(HasSubstr("Grüße"), HasSubstr("round")));
  EXPECT_THAT(server.files("Output/Plates", ".TIF"), Not(IsEmpty()));
}

TEST_F(Control, PrintsTargetsAndSweeps) {
  server.set(Server::kProof, "/PageSize [8 11] /HWResolution [18 18]");
  start();
  const UniString proof = uni_string("Proof");
  rip->uni_queue_calibration_strip_2(UncalibratedTarget, GrayOnly, proof, octets("(\nstrip) ="));
  rip->uni_queue_exposure_sweep_2(GrayOnly, proof, octets(), 5, 2, 7);
  auto sweep = [&](const UniString& setup, int step, int end) {
    return raised_by(
        [&] { rip->uni_queue_exposure_sweep_2(GrayOnly, setup, octets(), 5, step, end); });
  };
  EXPECT_EQ(sweep(proof, 0, 9), "InvalidParameters_1");
  EXPECT_EQ(sweep(proof, 1, INT32_MIN), "InvalidParameters_1");
  EXPECT_EQ(sweep(uni_string("None"), 0, 9), "InvalidSetupName_1");
  run_one_more();
  server.wait_for_all();
  EXPECT_THAT(server.said(), AllOf(HasSubstr("\nstrip\n"), Not(HasSubstr("Error"))));
  EXPECT_THAT(server.files("Output"), UnorderedElementsAre(HasSubstr("Calibration"),
                                                           HasSubstr("Sweep"), HasSubstr("Sweep")));
}

TEST_F(Control, RefusesWhatItCannotTakeAsItIsGiven) {
  start();
  server.dv.write("job", "(wrongly run) =");
  fs::path deep = server.dv / "deep";
  while (deep.string().size() < 2100) deep /= std::string(200, 'd');
  fs::create_directories(deep);
  fs::copy_file(server.dv / "job", deep / "job");
  auto wide = [](const std::string& text) { return std::u16string(text.begin(), text.end()); };
  const std::u16string job = wide(server.dv / "job"), zero(1, 0), half(1, 0xD800);
  const std::tuple<std::u16string, std::u16string, size_t, const char*> kCases[] = {
      {job, u"Proof", 8192, "IMP_LIMIT"},
      {u"/nothing", u"Nothing", 0, "InvalidSetupName_1"},
      {job, u"", 0, "InvalidSetupName_1"},
      {job, u"Proof" + zero + u"x", 0, "InvalidSetupName_1"},
      {job, u"Proof" + half, 0, "InvalidSetupName_1"},
      {job, u"Proof" + std::u16string(5000, ' '), 0, "InvalidSetupName_1"},
      {job + zero, u"Proof", 0, "FileNotFound_1"},
      {job + half + u"x", u"Proof", 0, "FileNotFound_1"},
      {job + std::u16string(9000, 'x'), u"Proof", 0, "FileNotFound_1"},
      {u"", u"Proof", 0, "FileNotFound_1"},
      {u"/tmp", u"Proof", 0, "FileNotFound_1"},
      {u"/dev/zero", u"Proof", 0, "FileNotFound_1"},
      {wide(deep / "job"), u"Proof", 0, "IMP_LIMIT"},
  };
  for (const auto& one : kCases) {
    EXPECT_EQ(raised_by([&] {
                rip->uni_queue_local_file_1(sequence_of<UniString>(get<0>(one)),
                                            sequence_of<UniString>(get<1>(one)),
                                            octets(std::string(get<2>(one), ' ')));
              }),
              get<3>(one))
        << "case " << &one - kCases;
  }
  EXPECT_EQ(raised_by([&] { monitor->register_consumer_1(MonitorConsumer::_nil()); }), "BAD_PARAM");
  EXPECT_EQ(raised_by([&] {
              rip->uni_queue_hostserver_file_8(HostInterface::File::_nil(), uni_string("Proof"),
                                               {});
            }),
            "BAD_PARAM");
  EXPECT_THAT(
      raised_by([&] { rip->identify_rip_controller_11(octets(std::string(3 << 20, 'x'))); }),
      AnyOf("MARSHAL", "COMM_FAILURE"));
  run_one_more();
  EXPECT_THAT(server.said(), Not(HasSubstr("wrongly")));
}

// GIOP 1.0, low bytes first, to the object of instance 3.
std::string request(const std::string& operation, const std::vector<uint32_t>& arguments) {
  auto words = [](const std::vector<uint32_t>& all) {
    return std::string(reinterpret_cast<const char*>(all.data()), all.size() * 4);
  };
  std::string body = words({0, 1, 1, 12, 0, 4, 0, uint32_t(operation.size() + 1)}) + operation;
  body += std::string(4 - body.size() % 4, 0) + words({0}) + words(arguments);
  return std::string("GIOP\1\0\1\0", 8) + words({uint32_t(body.size())}) + body;
}

TEST_F(Control, MalformedRequestsCostOnlyTheirSender) {
  start();
  const int port = names.ports.base + 35;
  for (const std::string& bad : {request("uni_queue_local_file_1", {0x7FFFFFFF, 0, 0}),
                                 request("uni_queue_local_file_1", {0}),
                                 request("uni_queue_calibration_strip_2", {4, 0, 0, 0})}) {
    const Socket client;
    ASSERT_TRUE(client.at(connect, port));
    ASSERT_GT(write(client.descriptor, bad.data(), bad.size()), 0);
    std::string reply(60, 0);
    recv(client.descriptor, reply.data(), reply.size(), MSG_WAITALL);
    EXPECT_THAT(reply, HasSubstr("CORBA/MARSHAL"));
  }
  const Socket stalled;
  ASSERT_TRUE(stalled.at(connect, port));
  ASSERT_GT(write(stalled.descriptor, request("kill_job_1", {}).data(), 30), 0);
  run_one_more();
  EXPECT_EQ(server.stop(), 0);
}

TEST_F(Control, KillsTheRunningJobAndThoseThatWait) {
  start();
  rip->kill_job_1();
  const std::string endless = "(\nlooping) = flush { } loop";
  const ULong first = std::stoi(queue("first", endless));
  const ULong second = std::stoi(queue("second", "(wrongly run) ="));
  queue("third", endless);
  server.wait_for("looping");
  jobs->kill_job_1(second);
  for (ULong unknown : {second, 0u, ~0u})
    EXPECT_EQ(raised_by([&] { jobs->kill_job_1(unknown); }), "NoSuchJob_1");
  jobs->kill_job_1(first);
  server.wait_for("looping", 2);
  rip->kill_job_1();
  run_one_more();
  EXPECT_EQ(count_of(server.said(), "Error: interrupt"), 2);
  EXPECT_THAT(server.said(), Not(HasSubstr("wrongly")));
}

TEST_F(Control, ListsTheFontsWhetherOrNotAJobRuns) {
  start();
  auto other = std::async([&] { return texts_of(rip->uni_list_installed_fonts_13()); });
  const std::vector<std::string> idle = texts_of(rip->uni_list_installed_fonts_13());
  EXPECT_THAT(idle, IsSupersetOf({"Courier", "Times-Roman", "ZapfDingbats"}));
  EXPECT_THAT(idle, UnorderedElementsAreArray(server.files("fonts")));
  EXPECT_EQ(other.get(), idle);
  queue("hostile",
        "(Two\nlines) cvn /Courier findfont definefont pop "
        "<< /SystemParamsPassword (x) >> setsystemparams 1 2 /string 0 def /file 0 def "
        "(\nlooping) = flush { (%os%go) status { 4 { pop } repeat exit } if } loop "
        "(left ) print count =");
  server.wait_for("looping");
  EXPECT_THAT(texts_of(rip->uni_list_installed_fonts_13()), UnorderedElementsAreArray(idle));
  server.dv.write("go", "");
  server.wait_for("left 2");
  // What they took between jobs has come back.
  const std::string measure = "(\nused ) print vmstatus pop = pop";
  queue("measure", measure);
  for (int i = 0; i < 2; ++i) {
    run_one_more();
    if (i == 1) delete rip->uni_list_installed_fonts_13();
    queue("measure", measure);
  }
  server.wait_for("\nused ", 3);
  int used[3];
  sscanf(lines_after(server.said(), "used ").c_str(), "%d; %d; %d", used, used + 1, used + 2);
  EXPECT_LE(used[2] - used[1], used[1] - used[0] + 200);
}

TEST_F(Control, EndsInOrderThoughAConsumerHangs) {
  for (const bool by_signal : {false, true}) {
    start();
    const Process client("client"), stuck("stuck");
    const Served<StatusListener> listener(client), hanging(stuck);
    hanging->journal.hold();
    status->register_consumer_1(listener);
    status->register_consumer_1(hanging);
    queue("endless", "(\nlooping) = flush { } loop");
    server.wait_for("looping");
    if (!by_signal) rip->quit_1();
    EXPECT_EQ(server.stop(by_signal ? SIGTERM : 0), 0);
    EXPECT_THAT(listener->journal.text(), EndsWith("shutting down\n"));
    hanging->journal.hold(false);
  }
}

TEST_F(Control, TheRipWithWindowsServesClientsToo) {
#ifdef __SANITIZE_THREAD__
  GTEST_SKIP() << "ThreadSanitizer can't see the locks between the toolkit's own threads";
#endif
  server.use_riphost();
  start();
  queue("page", "showpage");
  run_one_more();
  server.wait_for_all();
  EXPECT_EQ(server.files("Output").size(), 1u);

  // Nobody is at its windows to be asked about a file that has come meanwhile.
  CORBA::Boolean active, running = true;
  rip->set_input_channels_running_4(false);
  server.wait_until([&] { return rip->get_input_channels_running_4(active, running), !running; });
  server.drop("waits", "%!\n(\nit has come) =");
  rip->set_input_channels_running_4(true);
  server.wait_for("it has come");
  raised_by([&] { TsnSystem::ServerInfo_var(rip->server_info_1())->process->kill_1(); });
  EXPECT_EQ(server.stop(0), 0);
}

TEST_F(Control, IsKilledInTheMiddleOfAJob) {
  start();
  queue("endless", "(\nlooping) = flush { } loop");
  server.wait_for("looping");
  raised_by([&] { TsnSystem::ServerInfo_var(rip->server_info_1())->process->kill_1(); });
  EXPECT_EQ(server.stop(0), 0);
}

}  // namespace
}  // namespace rip
