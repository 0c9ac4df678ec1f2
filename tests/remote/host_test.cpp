// The RIP as a client of host servers and of the job logger.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "remote/host/read_ahead.h"
#include "tests/remote/stand_ins.h"

namespace rip {
namespace {

using namespace RIPInterface;
using namespace testing;
using Names = std::vector<std::string>;

struct Hosts : Test, Site {
  ULong queue_file(HostInterface::File_ptr file) {
    return rip->uni_queue_hostserver_file_8(file, uni_string("Proof"), {});
  }
  void queue_content(const FileContent& content) {
    queue_file(Served<HostFileServant>(far, Names{"job"}, content));
  }

  const Process near{"near", names.root}, far{"far"};
  const Served<HostServant> host{near};
};

TEST_F(Hosts, AFileOfOurHostIsReadFromDiskAndAnyOtherInChunks) {
  NamingService parent, elsewhere;
  names.set_parent(parent);
  parent.offer(host, "HostInterface", "HostServer");
  const Process other("other", elsewhere.root);
  elsewhere.offer(Served<HostServant>(other), "HostInterface", "HostServer");
  server.dv.write("ä", "(\nread from disk) = showpage");
  start();
  const std::string job = "(\nread in chunks) =" + std::string(700'000, ' ') + "showpage";
  const Served<HostFileServant> ours(near, Names{"a", "ours"}, FileContent::of(job),
                                     server.dv / "ä");
  queue_file(ours);
  queue_file(
      Served<HostFileServant>(other, Names{"a/b%c\\d"}, FileContent::of(job), server.dv / "ä"));
  queue_file(Served<HostFileServant>(near, Names{"hidden"}, FileContent::of(job), "/nothing"));
  queue_content(FileContent::of("(\nread in crumbs as ) print statusdict /jobname get =", 3));
  queue_content(FileContent::of("(%hostserver%) << /Enable false >> setdevparams"));
  queue_content(FileContent::of(""));
  std::string sum = "0 ";  // more than is read ahead, in chunks that fit nothing
  for (int i = 0; i < 500'000; ++i) sum += std::to_string(i % 1000) + " add ";
  queue_content(FileContent::of(sum + "(\nread a sum of ) print =", 100'003));
  queue("mounted", "(\nread by type ) print (%hostserver%) currentdevparams /DeviceType get =");
  run_one_more();
  server.wait_for_all();
  EXPECT_EQ(lines_after(server.said(), "read "),
            "from disk; in chunks; in chunks; in crumbs as job; a sum of 249750000; by type 1010");
  EXPECT_THAT(server.said(), Not(HasSubstr("Error")));
  EXPECT_EQ(ours->reads, 0);
  EXPECT_THAT(server.files("Output"), SizeIs(3));

  EXPECT_EQ(raised_by([&] { queue_file(Served<HostFileServant>(far, Names{}, FileContent{})); }),
            "FileNotFound_1");
  EXPECT_EQ(
      raised_by([&] {
        queue_file(Served<HostFileServant>(far, Names{std::string(3000, 'x')}, FileContent{}));
      }),
      "IMP_LIMIT");
  ours.withdraw();
  EXPECT_EQ(raised_by([&] { queue_file(ours); }), "OBJECT_NOT_EXIST");
}

TEST_F(Hosts, AHugeFileIsSoughtAndLittleOfItIsReadAhead) {
  start();
  const int64_t size = (int64_t{1} << 32) + (40 << 20);
  const Served<HostFileServant> huge(
      far, Names{"huge"}, FileContent{size, [](int64_t position, ULong& count) {
                                        std::string text = std::to_string(position) + "\n";
                                        text.resize(count, ' ');
                                        return octets(text);
                                      }});
  queue_content(
      FileContent::of("/name (%hostserver%" + reference_of(huge) +
                      "/huge) def /f name (r) file def "
                      "/tell { (\nat ) print f 99 string readline pop = } def tell "
                      "f 2000000000 setfileposition tell f 7 setfileposition tell "
                      "{ name (w) file } stopped { (\nat ) print $error /errorname get = } if "
                      "{ (%hostserver%" +
                      reference_of(host) +
                      ") (r) file } stopped "
                      "{ (\nat ) print $error /errorname get = } if"));
  run_one_more();
  EXPECT_EQ(lines_after(server.said(), "at "), "0; 2000000000; 7; invalidaccess; undefinedfilename")
      << server.said();
  EXPECT_LT(huge->reads, 40);

  // No integer of PostScript reaches so far.
  ReadAhead ahead(HostInterface::File::_duplicate(huge), UINT32_MAX, size);
  std::vector<uint8_t> chunk(ReadAhead::kChunkSize);
  for (const int64_t position : {int64_t{UINT32_MAX}, UINT32_MAX + std::ssize(chunk)}) {
    ASSERT_TRUE(ahead.wait(std::chrono::minutes(1)));
    ASSERT_EQ(ahead.take(chunk), chunk.size());
    EXPECT_EQ(std::stoll(std::string(chunk.begin(), chunk.end())), position);
  }
}

TEST_F(Hosts, AHostThatMisbehavesFailsItsJobAlone) {
  start();
  // All is well with the first ten bytes.
  auto then = [](std::function<TsnTypes::OctetString(ULong&)> answer) {
    return FileContent{20, [=](int64_t position, ULong& count) {
                         return position == 0 ? (count = 10, octets("          ")) : answer(count);
                       }};
  };
  auto blanks = [](size_t count) { return octets(std::string(count, ' ')); };
  const auto tries = std::make_shared<std::atomic<int>>(0);
  const std::pair<FileContent, const char*> kCases[] = {
      {then([=](ULong& count) { return blanks(count = 0); }), "ioerror"},
      {then([=](ULong& count) { return blanks(++count); }), "ioerror"},
      {then([=](ULong& count) { return blanks(count - 1); }), "ioerror"},
      {then([=](ULong&) -> TsnTypes::OctetString { throw CORBA::COMM_FAILURE(); }), "ioerror"},
      {then([=](ULong&) -> TsnTypes::OctetString { throw CORBA::TRANSIENT(); }), "ioerror"},
      {then([=](ULong&) { return ++*tries < 2 ? throw CORBA::TRANSIENT() : octets(" nonsense "); }),
       "undefined"},
      {{-1}, "ioerror"},
      {{.before_size = [] { throw HostInterface::PermissionDenied_1(); }}, "invalidaccess"},
      {{.before_size = [] { throw HostInterface::FileNotFound_1(); }}, "undefinedfilename"},
      {{.before_size = [] { throw HostInterface::IOError_1(); }}, "ioerror"},
  };
  std::string expected;
  for (const auto& [content, error] : kCases) {
    queue_content(content);
    expected += std::string(".*Error: ") + error + "[; ]";
  }
  run_one_more();
  EXPECT_THAT(server.said(), ContainsRegex(expected));
}

TEST_F(Hosts, AJobIsKilledWhileItsHostHangs) {
  start();
  const auto gate = std::make_shared<Journal>();
  gate->hold();
  queue_content({.before_size = [=] { gate->write("size"); }});
  gate->wait_for("size");
  rip->kill_job_1();
  const auto threads = [&] {
    return std::distance(
        fs::directory_iterator("/proc/" + std::to_string(server.process()) + "/task"), {});
  };
  const auto usual = threads();
  constexpr int kReads = 7;
  for (int i = 1; i <= kReads; ++i) {
    queue_content({9, [=](int64_t, ULong&) { return gate->write("read"), octets(); }});
    gate->wait_for("read", i);
    rip->kill_job_1();
  }
  queue_content(FileContent::of("(\nanother file) ="));
  server.wait_for("another file");
  EXPECT_EQ(count_of(server.said(), "failed after 0 pages: interrupt"), 1 + kReads)
      << server.said();
  EXPECT_EQ(count_of(server.said(), "%%[ Error: interrupt ]%%"), 1 + kReads) << server.said();
  // No call goes on waiting by itself.
  server.wait_until([&] { return threads() <= usual; });
  EXPECT_EQ(server.stop(), 0);
  gate->hold(false);
}

TEST_F(Hosts, AHostThatNeverAnswersCostsAJobItsTimeAndTheNextPrints) {
  server.set("ConfigureRIP", "/JobTimeout 15");
  start();
  const auto gate = std::make_shared<Journal>();
  gate->hold();
  queue_content({.before_size = [=] { gate->write("size"); }});
  queue_content({2'000'000, [=](int64_t position, ULong& count) {
                   if (position > 0) gate->write("read");
                   std::string text = "<< /JobTimeout 1 >> setuserparams ";
                   text.resize(count, ' ');
                   return octets(text);
                 }});
  queue("next", "(\nthe next job) =");
  server.wait_for("the next job");
  EXPECT_EQ(count_of(server.said(), "failed after 0 pages: timeout"), 2) << server.said();
  EXPECT_EQ(server.stop(), 0);
  gate->hold(false);
}

TEST_F(Hosts, PageBuffersAreOfferedOnceThereIsAHost) {
  NamingService parent;
  names.set_parent(parent);
  parent.set_parent(names);
  server.set(Server::kProof, "/HWResolution [72 144]");
  start();
  const Served<JobListener> listener(far);
  jobs->register_consumer_2(listener, sequence_of<JobEventList>({2, 5}));
  const std::string lost = queue("lost", "showpage showpage");
  EXPECT_EQ(listener->journal.wait_for("finished"), "finished " + lost + " 0\n");
  run_one_more();
  EXPECT_EQ(count_of(server.said(), "Could not find a host server in the local Naming Service.  "),
            1);

  names.offer(host, "HostInterface", "HostServer");
  const std::string job = queue("offered", "showpage");
  EXPECT_THAT(listener->journal.wait_for("finished " + job),
              ContainsRegex("buffer " + job + " 1 " + server.dv / "PageBuffers" +
                            "/+[0-9A-F]{8}.PGB 1. offered 72 144 72 144 [A-Za-z]+\nfinished"));
}

TEST_F(Hosts, EveryPageAndItsBufferHaveTheNumberInTheirJob) {
  names.offer(host, "HostInterface", "HostServer");
  server.set("Page Setups/Plates", "/PageSize [1 1] /HWResolution [72 72]");
  start();
  const Served<JobListener> listener(far);
  jobs->register_consumer_2(listener, sequence_of<JobEventList>({1, 2, 5}));
  const std::string two = "showpage showpage", aside = "(%pagebuffer%) << /OutputRedirect true ";
  const struct {
    const char* setup;
    std::string override_ps, job;
    std::vector<std::pair<int, const char*>> buffers;  // the page, and what tells its buffer
  } kCases[] = {
      {"Proof", "", two, {{1, "PageBuffers/"}, {2, "PageBuffers/"}}},
      {"Proof", aside + ">> setdevparams", two, {{1, "PageBuffers/+two-1"}, {2, "two-2"}}},
      {"Proof",
       aside + "/RasterRedirectRDWR (mediaredirect) /RedirectFileNamedWithJobname false >> "
               "setdevparams",
       two,
       {{1, "MediaSavingDir/+[0-9A-F]+-0001-01"}, {2, "-0002-01"}}},
      {"Plates",
       "",
       "1 0 1 0 setcmykcolor 0 0 9 9 rectfill showpage "
       "0 1 0 0 setcmykcolor 0 0 9 9 rectfill showpage",
       {{1, "Cyan"}, {1, "Yellow"}, {2, "Magenta"}}},
  };
  for (const auto& one : kCases) {
    const std::string job = queue("two", one.job, one.override_ps, one.setup);
    std::string expected;
    for (const auto& [number, sign] : one.buffers) {
      const std::string page = job + " " + std::to_string(number);
      expected += "buffer " + page + " [^\n]*" + sign + "[^\n]*\npage " + page + "\n";
    }
    EXPECT_THAT(listener->journal.wait_for("finished " + job),
                ContainsRegex(expected + "finished " + job + " 0"));
  }
}

TEST_F(Hosts, TheJobLoggerIsFoundBehindAParent) {
  NamingService parent;
  names.set_parent(parent);
  const Served<Registrar> logger;
  const Served<LogFactory> logs;
  parent.offer(logger, "JobLogger", "JobLogServer");
  parent.offer(logs, "LogServer", "LogServer");
  start();
  run_one_more();
  EXPECT_EQ(logger->journal.text(),
            platform::host_name() + ":RIPInterface_RIPControl:3 " + reference_of(rip) + "\n");
  EXPECT_EQ(logs->journal.text(), "alarm log\n");
  server.stop();

  auto failure_with = [&](CORBA::Object_ptr object) {
    names.offer(object, "JobLogger", "JobLogServer");
    server.start(switches());
    EXPECT_EQ(server.stop(0), 1);
    return server.said();
  };
  EXPECT_THAT(failure_with(logs), HasSubstr("Failed to narrow job logger RegisterServer object"));
  EXPECT_THAT(failure_with(Served<Registrar>(true)),
              HasSubstr("Failed to register RIP with job logger"));
}

}  // namespace
}  // namespace rip
