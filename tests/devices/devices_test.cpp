// Devices by name: mounting, parameters, lists of files, and the periodic calls.
#include <atomic>

#include "core/devices/activation.h"
#include "core/devices/device_stubs.h"
#include "core/devices/monitor_output.h"
#include "core/devices/wildcard.h"
#include "core/interp/dict.h"
#include "core/interp/errors.h"
#include "core/interp/names.h"
#include "core/interp/parameters/system_params.h"
#include "core/interp/run.h"
#include "tests/devices/fixture.h"

namespace rip {
namespace {

TEST(DeviceFilenames, AreSplitAtPercentSigns) {
  // A percent sign behind a backslash does not end the device's name, and the backslash stays in
  // it. A device name may have 49 characters but not 50. A name with a zero byte is also reported
  // as too_long; its length is given because the literal would otherwise end at that byte.
  const struct {
    std::string name;
    DeviceFilename::Kind kind;
    std::string device, file;
  } cases[] = {
      {"", DeviceFilename::empty, "", ""},
      {"%os%", DeviceFilename::device_only, "os", ""},
      {"%os", DeviceFilename::device_only, "os", ""},
      {"%", DeviceFilename::device_only, "", ""},
      {"%os%a/b", DeviceFilename::device_and_file, "os", "a/b"},
      {"a/%b", DeviceFilename::file_only, "", "a/%b"},
      {"%a\\%b%c", DeviceFilename::device_and_file, "a\\%b", "c"},
      {"%" + std::string(49, 'x') + "%", DeviceFilename::device_only, std::string(49, 'x'), ""},
      {"%" + std::string(50, 'x') + "%", DeviceFilename::too_long, "", ""},
      {std::string(2049, 'x'), DeviceFilename::too_long, "", ""},
      {std::string("a\0b", 3), DeviceFilename::too_long, "", ""},
  };
  for (const auto& test : cases) {
    DeviceFilename parts = parse_device_filename(test.name);
    EXPECT_EQ(parts.kind, test.kind) << test.name;
    EXPECT_EQ(parts.device, test.device) << test.name;
    EXPECT_EQ(parts.file, test.file) << test.name;
  }
}

TEST(Wildcards, Match) {
  // A backslash makes the next character plain, and stands for itself at the end of a pattern. The
  // last pattern would take a matcher that tries each way of sharing out the letters an enormous
  // time, so it must fail without that.
  const struct {
    const char* pattern;
    const char* name;
    bool matches;
  } cases[] = {
      {"*", "", true},
      {"*", "a/b", true},
      {"", "", true},
      {"", "a", false},
      {"*.ps", "x.ps", true},
      {"*.ps", "x.ps2", false},
      {"a\\*", "a*", true},
      {"a\\*", "ab", false},
      {"?b*d", "abcd", true},
      {"a*b*c", "abcb", false},
      {"a*b*c", "axbbc", true},
      {"\\", "\\", true},
      {"*a*a*a*a*a*a*a*a*b", "aaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaa", false},
  };
  for (const auto& test : cases) {
    EXPECT_EQ(wildcard_match(test.pattern, test.name), test.matches)
        << test.pattern << " " << test.name;
  }
  // The name is escaped here, so "\b" counts as one character and "?" takes it whole.
  EXPECT_TRUE(wildcard_match_escaped("a?c", "a\\bc"));
}

class DeviceOperatorsTest : public DevicesTest {};

TEST_F(DeviceOperatorsTest, MountConfigureAndDismount) {
  // run gives the operands left on the stack as text, or a text that begins with the error's name,
  // so the cut is as long as that name. A device that is mounted but has no type yet refuses to
  // have its parameters read.
  EXPECT_EQ(run("(%d%) devmount (%d%) devmount (%d%) currentdevparams").substr(0, 13),
            "invalidaccess");
  EXPECT_EQ(run("(%d%x) devmount").substr(0, 17), "undefinedfilename");
  EXPECT_EQ(run("(%d%) <<>> setdevparams").substr(0, 13), "invalidaccess");
  EXPECT_EQ(run("(%d%) <</DeviceType 2>> setdevparams").substr(0, 10), "rangecheck");
  // The prefix is a folder below the test's own, so (%d%x) must end up as sub/x.
  EXPECT_EQ(run("(%d%) <</DeviceType 0 /Enable false /Mounted true /Prefix (sub)>> setdevparams "
                "(%d%x) (w) file dup (text) writestring closefile"),
            "");
  EXPECT_EQ(folder_.read("sub/x"), "text");
  EXPECT_EQ(run("(%d%) currentdevparams dup /Type get exch dup /Prefix get exch /DeviceType get"),
            "/FileSystem (sub) 0");
  // An open file holds its device: the same dismount succeeds once f is closed.
  EXPECT_EQ(run("/f (%d%x) (r) file def (%d%) devdismount").substr(0, 13), "invalidaccess");
  EXPECT_EQ(run("f closefile (%d%) devdismount (%d%) devstatus"), "false");
  EXPECT_EQ(run("(%os%) devdismount").substr(0, 13), "invalidaccess");
  // Free space and size depend on the disk and are dropped, and the place in the search order
  // becomes a comparison with 1. The rolls bring the final true and that result to the bottom. The
  // false at the top says that the device is not removable.
  EXPECT_EQ(run("(%os%) devstatus 9 1 roll pop pop 1 eq 6 1 roll"),
            "true true true true true true false");
}

TEST_F(DeviceOperatorsTest, WhatIsRefusedChangesNothing) {
  // make swallows any error and clears the stack, so that the checks after it see only the state
  // of the device.
  run("(%d%) devmount pop /make {{(%d%) exch setdevparams} stopped clear} def");
  // Without its type it must not be asked for files, nor stand in the way of another.
  run("<</DeviceType 0 /Enable true /Searchable 5>> make");
  EXPECT_EQ(run("(missing) (r) file").substr(0, 17), "undefinedfilename");
  // The second set has a value that could be taken, /Enable false, beside one that is refused. The
  // device must take neither, so it is still enabled.
  run("<</DeviceType 0 /Enable true>> make <</Enable false /Searchable 5>> make");
  EXPECT_EQ(run("(%d%) currentdevparams /Enable get"), "true");
  // All later jobs would read it in place of their own input.
  for (const char* name : {"stdin", "stdout", "stderr", "lineedit", "statementedit"}) {
    EXPECT_EQ(run("(%" + std::string(name) + "%) devmount").substr(0, 13), "invalidaccess") << name;
  }
}

TEST_F(DeviceOperatorsTest, EmulatorsReadOnlyAsFilters) {
  run("(%d%) devmount pop (%e%) devmount pop (%f%) devmount pop "
      "(%d%) <</DeviceType 1000 /Enable true>> setdevparams "
      "(%e%) <</DeviceType 1001 /Enable true>> setdevparams "
      "(%f%) <</DeviceType 1002 /Enable true>> setdevparams");
  // Mounting and enabling them raised no error, but opening them as files is refused.
  for (const char* name : {"(%d%)", "(%e%)", "(%f%)"}) {
    EXPECT_EQ(run(std::string(name) + " (r) file").substr(0, 13), "invalidaccess") << name;
  }
}

TEST_F(DeviceOperatorsTest, ParametersOfAnyShapeHaveAnEnd) {
  // An array that contains itself. Copying it into the parameters must stop at a limit and not
  // follow it for ever.
  run("(%d%) devmount pop (%d%) <</DeviceType 0>> setdevparams /a 1 array def a 0 a put");
  EXPECT_EQ(run("(%d%) <</X a>> setdevparams").substr(0, 10), "limitcheck");
  EXPECT_EQ(run("(%d%) <</X <</Y [1 2.5 (x) /y null true]>> >> setdevparams"), "");
  EXPECT_EQ(run("(%d%) <</Prefix 5>> setdevparams").substr(0, 9), "typecheck");
  run("(%p%) devmount pop (%p%) <</DeviceType 17 /X [1 null [(x) /y]]>> setdevparams");
  // The nested array comes back whole, except that the name /y has become a string.
  EXPECT_EQ(run("(%p%) currentdevparams /X get aload pop aload pop"), "1 null (x) (y)");
}

TEST_F(DeviceOperatorsTest, ListsOfNames) {
  for (const char* name : {"b.ps", "a.ps", "c.txt"}) folder_.write(name, "");
  // The 64 characters are used again for each name, so the procedures copy what they keep. Without
  // the copy all the strings on the stack would show the same characters.
  run("(sub/d.ps) (w) file closefile /all {64 string filenameforall} def");
  EXPECT_EQ(run("(*.ps) {dup length string copy} all"), "(sub/d.ps) (b.ps) (a.ps)");
  // Case does not matter in finding sub/d.ps, and the folder comes back as the pattern spells it.
  EXPECT_EQ(run("(%o*%SUB/*) {dup length string copy} all"), "(%os%SUB/d.ps)");
  EXPECT_EQ(run("(%*%) {dup length string copy} all"), "(%boot%) (%os%)");
  // exit ends the listing and not the job: the 1 behind it is still put on the stack.
  EXPECT_EQ(run("(*.ps) {exit} all 1"), "(sub/d.ps) 1");
  EXPECT_EQ(run("(*.ps) {} 4 string filenameforall").substr(0, 10), "limitcheck");
  EXPECT_EQ(run("{dup length string copy} 9 string devforall"), "(%boot%) (%os%)");
  EXPECT_EQ(run("{dup length string copy} (%o*%) 9 string devforall"), "(%os%)");
  // stop goes through devforall to the stopped around it, with nothing else left on the stack.
  EXPECT_EQ(run("{{pop stop} 9 string devforall} stopped"), "true");
}

TEST_F(DeviceOperatorsTest, FilesByName) {
  folder_.write("a", std::string(1500, 'x'));
  // 1500 bytes count as 2 pages. The two times vary and are dropped. The file is found although
  // its name was written in the other case.
  EXPECT_EQ(run("(A) status 5 1 roll pop pop"), "true 2 1500");
  EXPECT_EQ(run("(none) status (%os%) status"), "false false");
  EXPECT_EQ(run("(a) (b) renamefile (a) status (b) status 5 1 roll clear"), "");
  EXPECT_EQ(run("(b) (%os%sub/c) renamefile"), "");
  EXPECT_EQ(folder_.read("sub/c").size(), 1500u);
  folder_.write("d", "d");
  // A file that already has the new name is not replaced.
  EXPECT_EQ(run("(d) (sub/c) renamefile").substr(0, 13), "invalidaccess");
  run("(%e%) devmount pop (%e%) <</DeviceType 0 /Enable true /Prefix (other)>> setdevparams");
  // The two names are on different devices, so the file has to change its folder and be gone from
  // the first.
  EXPECT_EQ(run("(d) (%e%moved) renamefile"), "");
  EXPECT_EQ(folder_.read("other/moved"), "d");
  EXPECT_EQ(run("(d) deletefile").substr(0, 17), "undefinedfilename");
  EXPECT_EQ(run("(%e%moved) deletefile (%e%moved) status"), "false");
  EXPECT_EQ(run("(exit 3) system () system").substr(0, 10), "rangecheck");
}

// What one device keeps must not cost the file of that name on the next.
TEST_F(DeviceOperatorsTest, OnlyAFileThatIsNotThereIsLookedForElsewhere) {
  // repeat takes the names from the top of the stack, so three files are written. On the first
  // device "kept" is then a folder with a file in it, while on %e% it is a plain file.
  run("(%e%) devmount pop (%e%) <</DeviceType 0 /Enable true /Prefix (other)>> setdevparams "
      "(kept/x) (%e%y) (%e%kept) 3 {(w) file dup (text) writestring closefile} repeat");
  // The folder cannot be deleted, and this must end the search. If it went on, the file of that
  // name on %e% would be lost.
  EXPECT_EQ(run("(kept) deletefile").substr(0, 13), "invalidaccess");
  EXPECT_EQ(run("(kept) (moved) renamefile").substr(0, 17), "undefinedfilename");
  EXPECT_EQ(folder_.read("other/kept"), "text");
  // There is no y on the first device, so here the search does go on and deletes the one on %e%.
  EXPECT_EQ(run("(y) deletefile (%e%y) status"), "false");
}

TEST_F(DeviceOperatorsTest, InformationAboutFiles) {
  run("/f (x) (w) file def /s 20 string def");
  // The name %os%x has five characters, and a string of five is still refused.
  EXPECT_EQ(run("f filekind f s filename f 5 string filename").substr(0, 10), "rangecheck");
  // Once the file is closed its name is no longer known, and false stands there alone.
  EXPECT_EQ(run("f filekind f s filename f closefile f 6 string filename"),
            "/realfile true (%os%x) true (%os%x) false");
  EXPECT_EQ(run("(%stdin) (r) file dup filekind 3 -1 roll s filename"),
            "/stdfile true (%stdin) true");
}

TEST_F(DeviceOperatorsTest, OneFileAsADevice) {
  folder_.write("data.ps", "1 2 add");
  run("(%data.ps%) devmount pop (%data.ps%) <</DeviceType 10 /Enable true>> setdevparams");
  EXPECT_EQ(run("(%data.ps%) run (%data.ps%) devdismount").substr(0, 7), "ioerror");
  // Setting up a device for a file that does not exist raises no error. It is missed only when the
  // device is opened.
  run("(%none%) devmount pop (%none%) <</DeviceType 10 /Enable true>> setdevparams");
  EXPECT_EQ(run("(%none%) (r) file").substr(0, 17), "undefinedfilename");
}

// ---------------------------------------------------------------- what the operator sees

TEST_F(DeviceOperatorsTest, MessagesReachTheMonitorWhole) {
  std::string shown;
  host_services.monitor = [&](std::string_view text) { shown += text; };
  // %monitor% is not mounted yet, so this text must not be in `shown` later.
  monitor_printf("lost\n");
  run("(%monitor%) devmount pop (%monitor%) <</DeviceType 6 /Enable true>> setdevparams "
      "(%stdin) (r) file (%monitor%) (w) file setstdio (%monitor%) (w) file setstderr");
  // Much longer than a line, to show that the text is neither cut nor loses its end.
  monitor_printf("%s!\n", std::string(5000, 'x').c_str());
  EXPECT_EQ(shown, std::string(5000, 'x') + "!\n");
  run("(printed) print flush");
  EXPECT_TRUE(shown.ends_with("printed"));
}

TEST_F(DeviceOperatorsTest, ProgressOfJobsWithinJobs) {
  // open puts the device in front of a name, so (Output) open opens (%progress%Output) for
  // writing. concatstrings makes a string of both lengths, copies the first part in and puts the
  // second behind it.
  run("(%progress%) devmount pop (%progress%) <</DeviceType 9 /Enable true>> setdevparams "
      "/open {(%progress%) exch concatstrings (w) file} def "
      "/concatstrings {exch dup length 2 index length add string dup dup 4 2 roll copy length "
      "4 -1 roll putinterval} def");
  // Three jobs may be open within each other, and the fourth is refused. They have to be closed
  // from the inside out, c before b.
  EXPECT_EQ(
      run("/a (%os%a) open def /b (%os%b) open def /c (%os%c) open def (%os%d) open").substr(0, 10),
      "limitcheck");
  EXPECT_EQ(run("a closefile").substr(0, 7), "ioerror");  // only the innermost is at work
  EXPECT_EQ(run("c closefile b closefile (%os%procsets/x) open").substr(0, 17),
            "undefinedfilename");
  EXPECT_EQ(run("(Nothing) open").substr(0, 17), "undefinedfilename");

  // A device that listens goes without notice.
  run("(%log%) devmount pop (%log%) <</DeviceType 0 /Enable true /Prefix (log)>> setdevparams "
      "(%progress%) <</Slave (log)>> setdevparams (Output) open dup (half) writestring flushfile");
  // The flush alone has to bring the text to the listener, as the file is still open.
  EXPECT_EQ(folder_.read("log/Output"), "half");
  // The listener is gone, and writing must still raise no error.
  EXPECT_EQ(run("(%log%) devdismount (Throughput) open dup (x) writestring closefile"), "");
  EXPECT_EQ(run("(%progress%) <</Slave (progress)>> setdevparams").substr(0, 10), "rangecheck");

  // Nor does it matter by which way it is its own listener.
  run("(%p%) devmount pop (%p%) <</DeviceType 9 /Enable true>> setdevparams "
      "(%q%) devmount pop (%q%) <</DeviceType 17 /Enable true /AbsoluteDeviceType 9>> "
      "setdevparams");
  EXPECT_EQ(run("(%progress%) <</Slave (p)>> setdevparams").substr(0, 10), "rangecheck");
  // %q% is accepted as a listener although it answers for type 9. Writing has to come to an end
  // all the same, and the dismount shows that no file stayed open on it.
  EXPECT_EQ(run("(%progress%) <</Slave (q)>> setdevparams "
                "(Throughput) open dup (x) writestring closefile (%q%) devdismount"),
            "");
}

// ---------------------------------------------------------------- periodic calls

struct Tickled : device_type {
  // What the next call returns, and how often the device was called.
  int32_t answer = kTickleDone;
  int calls = 0;
};
// Installed only on Tickled devices, which makes the cast valid. It asks for the next call in 500
// and gives the prepared answer once; after that it is back to kTickleDone.
int32_t count_call(device_type* type, int32_t /*depth*/) {
  auto* tickled = static_cast<Tickled*>(type);
  ++tickled->calls;
  type->tick_countdown = 500;
  return std::exchange(tickled->answer, static_cast<int32_t>(kTickleDone));
}

TEST_F(DeviceOperatorsTest, DevicesAreCalledWhenTheyAreDue) {
  Tickled soon{DeviceStubs<struct Soon>::type(900, 0)},
      later{DeviceStubs<struct Later>::type(901, 0)};
  soon.tickle = later.tickle = count_call;
  later.tick_countdown = 1'000'000;  // the clock runs, and the machine may be slow
  device_type* types[] = {&soon, &later};
  activation_start(types);
  EXPECT_EQ(DvOftenActivateSafe(), 0);
  EXPECT_EQ(soon.calls, 1);
  EXPECT_EQ(later.calls, 0);
  // The next look at the devices is due no later than the nearest of them, which has just asked
  // for 500.
  EXPECT_LE(poll_countdown, 500);

  // Short memory calls for attention all the time. That must not use up a job's time.
  for (int i = 0; i < 3000; ++i) {
    call_attention();
    DvOftenActivateSafe();
  }
  EXPECT_EQ(later.calls, 0);

  // Both are due in the same round. The wish of `soon` to be called again must not hide the
  // timeout that `later` reports as -2.
  soon.tick_countdown = later.tick_countdown = 0;
  soon.answer = kTickleAgain;
  later.answer = kTickleTimeout;
  EXPECT_EQ(DvOftenActivateSafe(), -2);
  // Must come before the next line: the timeout is looked for as the pending error once
  // check_interrupt has refused.
  EXPECT_FALSE(check_interrupt());
  EXPECT_EQ(pending_error, PsError::timeout);

  later.tick_countdown = 0;
  later.answer = kTickleInterrupt;
  interrupts_enabled = true;
  EXPECT_EQ(often_activate(), -1);
  // The interrupt and the switch are global, so both are put back before another test runs.
  clear_interrupt();
  interrupts_enabled = false;
}

// A device may ask for a procedure, which runs between two objects and never inside native code.
TEST_F(DeviceOperatorsTest, ServiceProceduresWaitForTheLoop) {
  // Makes a dictionary with an entry for number 7 only. Requests are looked up there by their
  // number.
  run("systemdict /execdict 3 dict put execdict /serviceinterrupt 3 dict dup 7 {} put put "
      "/served 0 def");
  ps_object procedure;
  run_and_keep("{/served served 1 add def}");
  // The procedure is copied from the top of the stack before the pop takes it away.
  procedure = operand(0);
  pop_operands(1);
  ASSERT_TRUE(dict_insert_name(internaldict, sys::serviceinterrupt, procedure));
  // There is no entry for 8, so the request passes and nothing is run.
  request_service_interrupt(8);
  activate_between_objects();
  EXPECT_EQ(run("served"), "0");
  request_service_interrupt(7);
  // This is how native code lets the devices work. The request has to stay waiting, so `served` is
  // still 0 after it.
  often_activate();
  EXPECT_EQ(run("execdict /serviceinterrupt get 7 get xcheck pop served"), "0");
  // Now the procedure may run. It does so once, and the entry for 7 is executable afterwards.
  activate_between_objects();
  EXPECT_EQ(run("served execdict /serviceinterrupt get 7 get xcheck"), "1 true");
}

TEST_F(DeviceOperatorsTest, AFailingServiceProcedureLeavesTheJobAlone) {
  // The procedure leaves three numbers on the stack, an open dictionary and global allocation
  // behind, and then fails at a name that does not exist.
  run("systemdict /execdict 3 dict put execdict /serviceinterrupt 3 dict dup 7 {} put put "
      "1183615869 internaldict /serviceinterrupt "
      "{/served true def 1 2 3 1 dict begin true setglobal nosuchname} put "
      "<< /AsyncMemorySize 100000 >> setsystemparams");
  std::string shown;
  host_services.monitor = [&](std::string_view text) { shown += text; };
  run("(%monitor%) devmount pop (%monitor%) <</DeviceType 6 /Enable true>> setdevparams "
      "(%monitor%) (w) file setstderr");
  request_service_interrupt(7);
  // Makes the devices due at once, so the request is met while the line below is running.
  poll_countdown = 0;
  // 42 is still there and nothing lies above it, the dictionary stack is back at 3 and allocation
  // is local again. Only the definition of `served`, made before the failure, remains.
  EXPECT_EQ(run("42 served countdictstack currentglobal"), "42 true 3 false");
  // Error output goes to the monitor as well, so a message about nosuchname would show up here.
  EXPECT_EQ(shown, "Freeing async memory\nAllocated 100000 bytes for async memory\n");
  run("<< /AsyncMemorySize 0 >> setsystemparams");
}

}  // namespace
}  // namespace rip
