// Jobs that call remote objects, and that wait in such a call while their dials are shown.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "Probe.hh"
#include "tests/remote/stand_ins.h"

namespace rip {
namespace {

using namespace testing;

template <typename Value>
Value rotated(Value a, Value& b, Value& c) {
  b = std::exchange(c, a);
  return a;
}
#define ROTATES(name, Type)                                                  \
  CORBA::Type name(CORBA::Type a, CORBA::Type& b, CORBA::Type& c) override { \
    return rotated(a, b, c);                                                 \
  }

struct ProbeServant : POA_Bridged::Probe {
  ROTATES(SignedShort, Short)
  ROTATES(SignedLong, Long)
  ROTATES(UnsignedShort, UShort)
  ROTATES(UnsignedLong, ULong)
  ROTATES(Float, Float)
  ROTATES(Double, Double)
  ROTATES(Boolean, Boolean)
  ROTATES(Char, Char)
  ROTATES(Octet, Octet)

  char* String(const char* a, CORBA::String_out b, char*& c) override {
    b = std::exchange(c, CORBA::string_dup(a));
    return CORBA::string_dup(a);
  }
  char* spell(const Bridged::Point& one, const Bridged::Points& many,
              const Bridged::Rows& rows) override {
    std::ostringstream text;
    text << one.x << "," << one.xy << "," << one.label.in();
    for (ULong i = 0; i < many.length(); ++i) text << " " << many[i].label.in();
    for (ULong i = 0; i < rows.length(); ++i) {
      text << " |";
      for (ULong k = 0; k < rows[i].length(); ++k) text << rows[i][k];
    }
    return CORBA::string_dup(text.str().c_str());
  }
  CORBA::Long give(Bridged::Point_out one, Bridged::Points& many) override {
    one = new Bridged::Point{1, 2, "given"};
    return many.length();
  }
  void note(const char* text) override { journal.write(text); }
  void refuse() override { throw Bridged::Refused(); }
  void hold() override {
    const int mine = ++holds;
    journal.write("held", mine);
    gate.wait_for("\n", mine);
  }

  Journal journal, gate;
  std::atomic<int> holds = 0;
};

constexpr const char* kProcedures = R"(
  /dev (%bridge%) def
  dev devmount pop dev << /DeviceType 1007 /Enable true /Searchable false >> setdevparams
  /param { 3 dict begin /ParamValue exch def /ParamStyle exch def /ParamType exch def currentdict end } def
  /errors { (%bridge%Error) (r) file dup 999 string readstring pop print closefile } def
  /point << /TypeKind /Struct /RepositoryID (IDL:example/Bridged/Point:1.0) /Members [
    << /MemberName (x) /MemberType /SignedLong >> << /MemberName (xy) /MemberType /SignedLong >>
    << /MemberName (label) /MemberType /String >> ] >> def
  /many { << /TypeKind /Sequence /ContentType 5 -1 roll >> } def
  /outcome {
    dev currentdevparams [ /ReturnValue /0 /1 /2 /ExceptionName /Success ] {
      2 copy known { 1 index exch get =print ( ) print } { pop } ifelse
    } forall pop
  } def
  /call {  % key value ... in a dictionary: what differs from the usual; null takes a key away
    /described << /Version 2 /CallType /TwoWay /Interface (probe) /MethodName (hold)
                  /ReturnType /Void /Parameters [] /ExceptionList [] >> def
    { described 3 1 roll dup null eq { pop undef } { put } ifelse } forall
    { dev << /InvokeMethod described >> setdevparams } stopped
    { clear $error /errorname get =print errors } { outcome } ifelse
  } def
  /rotate3 {  % type a c
    /c exch def /a exch def /t exch def
    << /MethodName t /ReturnType t /Parameters [ t /In a param t /Out 0 param t /InOut c param ] >> call
  } def
  /with { /value exch def /t exch def << /Parameters [ t /In value param ] >> call } def
)";

struct Bridge : Test, Site {
  Bridge() { start(); }

  std::string prolog() {
    return kProcedures + ("dev << /IORRegistry << /probe (" + reference_of(probe)) +
           ") /name (corbaname::127.0.0.1#x) >> >> setdevparams ";
  }
  // Each program, and what it has to print.
  void expect(const std::vector<std::pair<std::string, std::string>>& cases) {
    std::string job = prolog();
    for (const auto& one : cases) job += "(\n<) print " + one.first + " (>\n) print\n";
    queue("calls", job);
    run_one_more();
    const std::string said = server.said();
    size_t at = 0;
    for (const auto& [program, printed] : cases) {
      at = said.find("\n<", at);
      ASSERT_NE(at, said.npos) << said;
      at += 2;
      EXPECT_EQ(said.substr(at, said.find(">\n", at) - at), printed) << program;
    }
  }

  const Served<ProbeServant> probe;
};

TEST_F(Bridge, PassesEveryTypeInOutAndBoth) {
  expect({
      {"/SignedShort -32768 32767 rotate3", "-32768 32767 -32768 true "},
      {"/SignedLong -70000 5 rotate3", "-70000 5 -70000 true "},
      {"/UnsignedShort 65535 0 rotate3", "65535 0 65535 true "},
      {"/UnsignedLong -1 7 rotate3", "-1 7 -1 true "},
      {"/Float 1.5 -2.0 rotate3", "1.5 -2.0 1.5 true "},
      {"/Double 0.25 8.0 rotate3", "0.25 8.0 0.25 true "},
      {"/Boolean true false rotate3", "true false true true "},
      {"/Char 321 200 rotate3", "65 200 65 true "},
      {"/Octet 255 256 rotate3", "255 0 255 true "},
      {"/String (grün) /name rotate3", "grün name grün true "},
      {"<< /MethodName (spell) /ReturnType << /TypeKind (Stri) >> /Parameters [ "
       "point /In << /x 1 /xy 2 /label (a) /extra 0 >> param "
       "point many /In [ << /x 0 /l (b) >> << /x 0 /l (c) >> ] param "
       "/Octet many many (In) [ [65 66] [] [67] ] param ] >> call",
       "1,2,a b c |AB | |C true "},
      {"<< /MethodName (give) /ReturnType /SignedLong /Parameters [ point /Out 0 param "
       "point many (InO) [ << /x 0 /l () >> ] param ] >> call",
       "1 InternalError: Invalid return type false "},
      {"outcome", ""},
      {"<< /CallType (One) /MethodName (note) /Parameters [ /String /In (noted) param ] "
       "/Interface (" +
           reference_of(probe) + ") >> call",
       "true "},
      {"<< /MethodName (refuse) /ExceptionList [ (IDL:example/Bridged/Refused:1.0) ] >> call",
       "IDL:example/Bridged/Refused:1.0 false "},
      {"<< /MethodName (unknown) >> call", "IDL:omg.org/CORBA/BAD_OPERATION:1.0 false "},
      // The main thread has to answer while it waits.
      {"<< /Interface (" + reference_of(progress) +
           ") /MethodName (_get_progress_update_time_2) "
           "/ReturnType /SignedLong >> call",
       "1000 true "},
  });
  probe->journal.wait_for("noted");
}

TEST_F(Bridge, SaysWhatIsWrongWithADescription) {
  std::vector<std::pair<std::string, std::string>> cases = {
      {"<< /Version 2.0 >> call", "Version not found in InvokeMethod dictionary"},
      {"<< /Version 3 >> call", "Cannot work with this version of the InvokeMethod dictionary"},
      {"<< /CallType /Sideways >> call", "Unknown CallType"},
      {"<< /Interface (IOR) >> call", "IOR parameter is not an IOR, nor a Registry name"},
      {"<< /MethodName null >> call", "MethodName not found in InvokeMethod dictionary"},
      {"<< /ReturnType (Str) >> call", "Composite Type where not expected"},
      {"<< /ReturnType () >> call", "Type value not recognized"},
      {"<< /ReturnType point >> call", "Cannot return Sequence or Struct type from method call"},
      {"<< /Parameters [ 1 ] >> call", "Parameter is not a dictionary"},
      {"<< /Parameters [ /Char /Up 1 param ] >> call", "ParamStyle value not recognized"},
      {"<< /ExceptionList [ (Refused:1.0) ] >> call", "Exception name not a Repository ID"},
      {"<< /ExceptionList [ << >> ] >> call", "Exceptions with members not supported yet"},
      {"/SignedShort 32768 with", "Out of range number for SignedShort parameter"},
      {"/UnsignedShort -1 with", "Out of range number for UnignedShort parameter"},
      {"/Double 1 with", "Wrong type given for Double parameter"},
      {"/String (a\\000b) with", "Wrong type given for String parameter"},
      {"point << /x 1 >> with", "Cannot find Member in structure"},
      {"/Octet many [ 1 (2) ] with", "Wrong type given for Char/Octet parameter"},
      {"7 many [] with", "Unknown type for Type description"},
      {"/String many [ 60000 string 999 { dup } repeat ] with", "Too much text in dictionary"},
      {"/long 60000 string def 0 1 59999 { long exch 65 put } for "
       "<< /TypeKind /Struct /RepositoryID (IDL:a/b:1.0) /Members [ 1000 1 1999 { "
       "<< exch (m    ) dup length string copy dup 1 4 -1 roll 4 string cvs putinterval "
       "/MemberName exch /MemberType /String >> } for ] >> << /m long >> with",
       "Too many values in parameter"},
      {"/Void many [] with", "Internal error parsing parameters"},
      {"{ dev << /I << /probe 1 >> >> setdevparams } stopped clear << >> call",
       "IOR parameter is not an IOR, nor a Registry name"},
  };
  for (auto& one : cases) {
    one.second = "configurationerror%%[Errors in CORBA invoke: ]%%\n  %%[" + one.second + "]%%\n";
  }
  cases.insert(cases.begin(), {{"<< /Interface (IOR:0) >> call", "configurationerror"},
                               {"<< /Interface (name) >> call", "configurationerror"}});
  cases.push_back({"errors outcome", ""});
  cases.push_back(
      {"{ (%bridge%Error) (w) file } stopped clear $error /errorname get =print", "ioerror"});
  expect(cases);
}

TEST_F(Bridge, AnInterruptEndsTheWaitAndSoDoesTheJobsTime) {
  queue("waits", prolog() + "disableinterrupt << >> call dev devdismount");
  probe->journal.wait_for("held");
  rip->kill_job_1();
  server.wait_for("Interrupt false");
  queue("late", prolog() + "<< /JobTimeout 1 >> setuserparams << >> call");
  server.wait_for("Error: timeout");
  for (int killed = 2; killed <= 8; ++killed) {  // at the very end of a job
    queue("last", prolog() + "/outcome { dev currentdevparams } def << >> call");
    probe->journal.wait_for("held", killed + 1);
    rip->kill_job_1();
    server.wait_for("Error: interrupt", killed - 1);
  }
  for (int held = 0; held < 9; ++held) probe->gate.write();
  run_one_more();
  EXPECT_EQ(server.stop(), 0);
}

TEST(BridgeAlone, RefusesWithoutTheInterfaceAndNoSocketIsOpen) {
  Server server;
  server.drop("job",
              kProcedures + std::string("{ dev << /IORRegistry << >> >> setdevparams } stopped "
                                        "$error /errorname get = errors flush"));
  server.start();
  server.wait_for(
      "unregistered\n%%[Errors in CORBA invoke: ]%%\n  %%[RIP PELORN Interface not booted]%%");
  std::error_code closed;
  for (const auto& file :
       fs::directory_iterator("/proc/" + std::to_string(server.process()) + "/fd")) {
    if (std::stoi(file.path().filename()) <= 2) continue;
    EXPECT_THAT(fs::read_symlink(file, closed).string(), Not(StartsWith("socket")));
  }
}

TEST_F(Bridge, EachTypeOfProgressArrivesFromItsDial) {
  const Process client("client");
  const Served<ProgressListener> all(client), some(client), none(client);
  using RIPInterface::ProgressTypeList;
  progress->register_consumer_1(all, sequence_of<ProgressTypeList>({0, 1, 2, 3, 4, 5, 6, 7, 8, 9}));
  progress->register_consumer_1(some, sequence_of<ProgressTypeList>({7}));
  progress->register_consumer_1(none, {});
  progress->progress_update_time_2(500);
  const std::string text = prolog() + R"(
    /dials [ [ (%progress%Publishing) (%progress%CRD Generation) (%progress%Recombining Separations)
      (%progress%HalftoneCaching) (%progress%Paint To Disk) (%progress%Output)
      (%progress%Reduced Roam) (%progress%Trapping transfer) ] { (w) file } forall ] def << >> call
    dials { closefile } forall << >> call
    /traps (%progress%Trap generation) (w) file def << >> call traps closefile
  )";
  const std::string job = queue("dials", text);
  Journal& heard = all->journal;
  for (const std::string& line :
       {"bound " + job + " dials ", "crd " + job + " 0", "recombination " + job + " 1 0",
        "screening " + job + " 1 0", "transfer " + job + " 1 0", "paint " + job + " 1 0 -1",
        "output " + job + " 1 0 0 -1", std::string("start 0")}) {
    heard.wait_for(line);
  }
  EXPECT_THAT(heard.text(), HasSubstr(" 0 " + std::to_string(text.size()) + " 0\n"));
  probe->gate.write();
  heard.wait_for("end 6");
  probe->gate.write();
  heard.wait_for("traps");
  probe->gate.write();
  heard.wait_for("end 7");
  for (char type : std::string("013456789")) {
    EXPECT_EQ(count_of(heard.text(), std::string("start ") + type), 1) << type;
    EXPECT_EQ(count_of(heard.text(), std::string("end ") + type), 1) << type;
  }
  EXPECT_EQ(some->journal.text(), "start 7\ntraps " + job + " 1 0\nend 7\n");
  EXPECT_EQ(none->journal.text(), "");
}

}  // namespace
}  // namespace rip
