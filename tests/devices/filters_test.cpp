// Filters: chains in both directions, their ends, and their operands.
#include <fstream>
#include <iterator>
#include <regex>
#include <set>

#include "core/devices/device_stubs.h"
#include "core/devices/filters/external_filter.h"
#include "memory/mm.h"
#include "tests/devices/fixture.h"
#include "tests/tools/places.h"

namespace rip {
namespace {

class FiltersTest : public DevicesTest {};

// Whatever goes through an encoder and its decoder comes out as it was, and the file goes on behind
// the end mark.
TEST_F(FiltersTest, RoundTrips) {
  std::string data;
  uint32_t random = 1;
  for (int i = 0; i < 200'000; ++i) {
    random = random * 1664525 + 1013904223;
    // Blocks of 2,500 bytes alternate between a slow ramp, with runs of seven equal bytes, and the
    // top byte of the generator. Encoders thus meet data that shrink and data that hardly do. The
    // fixed seed makes the data the same on each run.
    data += static_cast<char>(i % 5000 < 2500 ? i / 7 : random >> 24);
  }
  folder_.write("data", data);
  // Decoding needs the same LZW options as encoding, but not the effort, and the rows of
  // predictors from 10 up carry their own tag, so 10 reads what 14 wrote. In the last row Flate
  // writes into ASCII85, so the decoders are stacked the other way round. There CloseTarget makes
  // closing the upper encoder close the lower one too, which writes its end mark.
  const struct {
    const char* encode;
    const char* decode;
  } filters[] = {
      {"/ASCIIHexEncode filter", "/ASCIIHexDecode filter"},
      {"/ASCII85Encode filter", "/ASCII85Decode filter"},
      {"0 /RunLengthEncode filter", "/RunLengthDecode filter"},
      {"1000 /RunLengthEncode filter", "/RunLengthDecode filter"},
      {"/LZWEncode filter", "/LZWDecode filter"},
      {"<</EarlyChange 0 /LowBitFirst true>> /LZWEncode filter",
       "<</EarlyChange 0 /LowBitFirst true>> /LZWDecode filter"},
      {"<</Predictor 2 /Columns 13 /Colors 3 /BitsPerComponent 4>> /LZWEncode filter",
       "<</Predictor 2 /Columns 13 /Colors 3 /BitsPerComponent 4>> /LZWDecode filter"},
      {"/FlateEncode filter", "/FlateDecode filter"},
      {"<</Effort 0>> /FlateEncode filter", "/FlateDecode filter"},
      {"<</Predictor 14 /Columns 100 /Colors 4>> /FlateEncode filter",
       "<</Predictor 10 /Columns 100 /Colors 4>> /FlateDecode filter"},
      {"<</Predictor 2 /Columns 33 /BitsPerComponent 1>> /FlateEncode filter",
       "<</Predictor 2 /Columns 33 /BitsPerComponent 1>> /FlateDecode filter"},
      {"/ASCII85Encode filter <</CloseTarget true>> /FlateEncode filter",
       "/ASCII85Decode filter /FlateDecode filter"},
  };
  // The piece is written before the flag is tested, because the last one comes together with
  // false: 200,000 bytes are 257 strings of 777 and a rest of 311.
  run("/copy {/to exch def /from exch def /s 777 string def"
      " {from s readstring exch to exch writestring not {exit} if} loop} def");
  for (const auto& filter : filters) {
    std::string encode = filter.encode;
    // The roll keeps a second reference to the encoder below the operands of copy, for closefile
    // to finish the coded data. The file t stays open under it and takes "next" behind the end
    // mark.
    std::string decode = filter.decode;
    EXPECT_EQ(run("/t (coded) (w) file def (data) (r) file t " + encode +
                  " dup 3 1 roll copy closefile t (next) writestring t closefile"),
              "")
        << encode;
    // Reading "next" from f afterwards shows that the decoder consumed its end mark and gave back
    // whatever it had read beyond it.
    EXPECT_EQ(run("/f (coded) (r) file def f " + decode +
                  " /t (back) (w) file def t copy t closefile f 9 string readstring"),
              "(next) false")
        << decode;
    // The comparison stands inside EXPECT_TRUE so that a failure names the filter without printing
    // both strings of 200,000 bytes.
    EXPECT_TRUE(folder_.read("back") == data) << decode;
  }
}

TEST_F(FiltersTest, KnownData) {
  // Some rows worked out: in run lengths, FE repeats the next byte 257 - 254 = 3 times, 00 copies
  // one byte and 80 ends the data. In ASCII85, z stands for four zero bytes and is an error inside
  // a group, a group of one character is an error, and s8W-" is one more than 32 bits hold. In
  // (aababac) the mark abac begins inside a failed match, so the search must not skip past it.
  const struct {
    const char* program;
    const char* result;
  } cases[] = {
      {"(4a 4>B) /ASCIIHexDecode filter 9 string readstring", "(J@) false"},
      {"(41G) /ASCIIHexDecode filter dup read pop exch read", "ioerror: --read-- | 65 -77-"},
      {"(z~>) /ASCII85Decode filter 9 string readstring exch length", "false 4"},
      {"(!z~>) /ASCII85Decode filter read", "ioerror: --read-- | -77-"},
      {"(!~>) /ASCII85Decode filter read", "ioerror: --read-- | -77-"},
      {"(s8W-\"~>) /ASCII85Decode filter read", "ioerror: --read-- | -77-"},
      {"(87cURD]j7BEbo80~>) /ASCII85Decode filter 20 string readstring", "(Hello world!) false"},
      {"<FE 41 00 42 80 43> /RunLengthDecode filter 9 string readstring", "(AAAB) false"},
      {"<FE> /RunLengthDecode filter read", "ioerror: --read-- | -77-"},
      {"<800B6050220C0C8501> /LZWDecode filter 20 string readstring exch length", "false 10"},
      {"<800B> /LZWDecode filter read", "ioerror: --read-- | -77-"},
      {"() /FlateDecode filter read", "ioerror: --read-- | -77-"},
      {"(a%%EOFb%%EOFc) 0 (%%EOF) /SubFileDecode filter 20 string readstring", "(a) false"},
      {"(a%%EOFb%%EOFc) 1 (%%EOF) /SubFileDecode filter 20 string readstring", "(a%%EOF) false"},
      {"(a%%EOFb%%EOFc) 2 (%%EOF) /SubFileDecode filter 20 string readstring",
       "(a%%EOFb%%EOF) false"},
      // A black row of 8 pixels and the end of the block.
      {"<26A280040040> <</K -1 /Columns 8 /BlackIs1 true>> /CCITTFaxDecode filter 9 string "
       "readstring",
       "(\xff) false"},
      // Pixels as they are: 00101100.
      {"<03CB0080040040> <</K -1 /Columns 8 /BlackIs1 true>> /CCITTFaxDecode filter 9 string "
       "readstring",
       "(,) false"},
      {"<98 00> <</Columns 8 /EndOfBlock false /Rows 2>> /CCITTFaxDecode filter 9 string "
       "readstring",
       "(\xff) false"},
      {"<001001001> <</Columns 8>> /CCITTFaxDecode filter read", "ioerror: --read-- | -77-"},
      {"<FFD8FFD9> /DCTDecode filter read", "ioerror: --read-- | -77-"},
      {"(aababac) <</EODCount 0 /EODString (abac)>> /SubFileDecode filter 20 string readstring",
       "(aab) false"},
      {"(abcdef) 4 () /SubFileDecode filter 20 string readstring", "(abcd) false"},
  };
  // Where a row expects an error, the good bytes in front of it must still arrive: (41G) gives 65
  // first and fails on the second read.
  for (const auto& test : cases) EXPECT_EQ(run(test.program), test.result) << test.program;
}

// Data in the middle of a job: once its last byte is read, the job goes on behind the end mark.
TEST_F(FiltersTest, TheJobGoesOnBehindTheData) {
  std::string data;
  for (int i = 0; data.size() < 64 * 300; ++i) data += std::to_string(i * 37 % 1001);
  // 64 * 300 = 19,200 bytes fit the picture filters exactly: 300 fax rows of 512 pixels at one
  // bit, or 300 rows of 64 gray samples.
  data.resize(64 * 300);
  folder_.write("data", data);
  const struct {
    const char* encode;
    const char* decode;
  } filters[] = {
      {"/ASCIIHexEncode", "/ASCIIHexDecode"},
      {"/ASCII85Encode", "/ASCII85Decode"},
      {"0 /RunLengthEncode", "/RunLengthDecode"},
      {"/LZWEncode", "/LZWDecode"},
      {"/FlateEncode", "/FlateDecode"},
      {"<</K -1 /Columns 512>> /CCITTFaxEncode", "<</K -1 /Columns 512>> /CCITTFaxDecode"},
      {"<</K 0 /Columns 512>> /CCITTFaxEncode", "<</K 0 /Columns 512>> /CCITTFaxDecode"},
      {"<</Columns 64 /Rows 300 /Colors 1>> /DCTEncode", "/DCTDecode"},
  };
  for (const auto& filter : filters) {
    // The work sits in a procedure so that the scanner has read just "go" and its line end when
    // the filter starts; the data must begin right there. The string takes exactly 19,200 bytes,
    // so the job does not ask for the end of the data itself.
    std::string job = std::string("/go {currentfile ") + filter.decode +
                      " filter 19200 string readstring /more exch def length /read exch def} def\n";
    folder_.write("job", job + "go\n");
    // Closing the encoder writes the end mark but leaves the job file open, so the line that sets
    // `after` can follow it.
    EXPECT_EQ(run(std::string("(job) (a) file dup ") + filter.encode +
                  " filter dup (data) (r) file 19200 string readstring pop writestring closefile "
                  "dup (\\n/after 1 def) writestring closefile"),
              "")
        << filter.encode;
    // `after` becomes 1 only if the scanner resumes behind the end mark. Lengths are compared, not
    // bytes, as DCT does not keep the bytes exact.
    EXPECT_EQ(run("/after 0 def (job) run read more after"), "19200 true 1") << filter.decode;
  }
}

TEST_F(FiltersTest, StringsAndProceduresAsEnds) {
  EXPECT_EQ(run("/s 5 string def s /NullEncode filter dup (hello) writestring closefile s"),
            "(hello)");
  // The sixth byte has no room in the string, yet writestring accepts it: the error appears when
  // closefile passes the data on.
  EXPECT_EQ(run("/s 5 string def s /NullEncode filter dup (hello!) writestring closefile"),
            "ioerror: --closefile-- | -109-");
  // The procedure is called again whenever its string is used up, and an empty string means the
  // end: three calls give AB, the fourth ends the data, so n is 4.
  EXPECT_EQ(run("/n 0 def {/n n 1 add def n 3 gt {()} {(4142)} ifelse} /ASCIIHexDecode filter "
                "20 string readstring n"),
            "(ABABAB) false 4");
  // The target procedure receives the filled string and a flag, and returns the string to be
  // filled next. It puts the pieces one behind the other at n. The length 11 is given because the
  // result contains zero bytes.
  EXPECT_EQ(run("/out 9 string def /n 0 def {exch out n 2 index putinterval length n add /n exch "
                "def pop 3 string} /ASCIIHexEncode filter dup (AB) writestring closefile out"),
            std::string("(4142>\0\0\0\0)", 11));
}

TEST_F(FiltersTest, SourcesAndTargetsThatAreGone) {
  folder_.write("x", "414243");
  // A source that has been closed counts as the end of the data for a reader, whereas a target
  // that has been closed is an error for a writer.
  EXPECT_EQ(run("/f (x) (r) file def /g f /ASCIIHexDecode filter def f closefile g read"), "false");
  EXPECT_EQ(run("/f (y) (w) file def /g f /ASCIIHexEncode filter def f closefile g (a) writestring "
                "g closefile")
                .substr(0, 7),
            "ioerror");
  // Closing a filter that is closed already must pass without an error.
  EXPECT_EQ(run("/g (x) (r) file <</CloseSource true>> /ASCIIHexDecode filter def g closefile "
                "g closefile g status"),
            "false");
}

TEST_F(FiltersTest, DataWithoutTheirEndMarkAreFollowedByWhatStandsThere) {
  folder_.write("x", "4142\n%-EOD-");
  // After the second byte the filter looks ahead for its end mark. It skips the line end, meets a
  // character that is no hex digit, and must leave that to the file without raising an error.
  EXPECT_EQ(run("/f (x) (r) file def f /ASCIIHexDecode filter 2 string readstring "
                "f 9 string readstring"),
            "(AB) true (%-EOD-) false");
}

// What a filter needed in memory serves the next one, however it ended.
TEST_F(FiltersTest, ManyFiltersTakeNoMoreMemoryThanOne) {
  // One round leaves a filter open after a read, one stopped by an error and one closed properly.
  // Ten rounds come before the first measurement, so that what is set up once is not counted as
  // growth.
  run("/one {(41) /ASCIIHexDecode filter read pop pop {(xx) /FlateDecode filter read} stopped clear"
      " 5 string /NullEncode filter closefile} def 10 {one} repeat");
  size_t before = mm_pool_size(mm_vm_local) - mm_pool_free_size(mm_vm_local);
  run("3000 {one} repeat");
  size_t after = mm_pool_size(mm_vm_local) - mm_pool_free_size(mm_vm_local);
  // The allowance is about 66 bytes for each of the 3,000 rounds, so a filter's buffers left
  // behind in every round would exceed it.
  EXPECT_LT(after, before + 200'000);  // the strings of 5 bytes
}

// Stops, errors and mischief inside a source procedure end the reading operator, not the program.
TEST_F(FiltersTest, ProceduresThatMisbehave) {
  // The number at the end of these programs is the proof that the interpreter went on after the
  // failure inside the procedure.
  EXPECT_EQ(run("{{1 0 div} /ASCIIHexDecode filter read} stopped clear 7"), "7");
  EXPECT_EQ(run("{{stop} /FlateDecode filter read} stopped {clear 8} if"), "8");
  EXPECT_EQ(run("{5} /ASCIIHexDecode filter read").substr(0, 9), "typecheck");
  // Here the procedure closes the very filter that is waiting for its string, and in the next case
  // it reads from it. Both must end in an error, not in the use of a closed filter or an endless
  // call.
  EXPECT_EQ(run("/f {f closefile (41)} /ASCIIHexDecode filter def f read").substr(0, 7), "ioerror");
  EXPECT_EQ(run("/f {f read (41)} /ASCIIHexDecode filter def {f read} stopped clear 9"), "9");
  // Reading calls deep as the source, which stacks 90 more filters and reads again. This has no
  // end of its own, so a limit must stop it with an error that `stopped` can catch.
  EXPECT_EQ(run("/deep {{deep} 90 {/FlateDecode filter} repeat read} def {deep} stopped clear 9"),
            "9");
}

// A string that a procedure left goes with the restore; what was not read of it can't be had.
TEST_F(FiltersTest, RestoreTakesWhatAProcedureLeft) {
  run("/s 5000 string def /f {5000 string} 10000 () /SubFileDecode filter def");
  // The string of 5,000 bytes is made after the save and goes with the restore. One byte was read
  // before it and 4,095 can still be had, so 4,096 had been copied into the filter.
  EXPECT_EQ(run("save f read pop pop restore f 4095 string readstring exch length"), "true 4095");
  // The remaining 904 bytes were in the lost string, so this read must fail and not touch memory
  // that was given back.
  EXPECT_EQ(run("f s readstring").substr(0, 7), "ioerror");
  // The string the procedure left for the next data is newer than the save too. `out` is older and
  // keeps its bytes, since a restore does not undo writes into strings.
  EXPECT_EQ(run("/out 9 string def /g {pop out copy pop 4 string} /NullEncode filter def "
                "save g (abc) writestring g flushfile restore out 0 3 getinterval"),
            "(abc)");
}

TEST_F(FiltersTest, EndsAndUngetc) {
  // The status is false directly after the third byte, because the filter has seen its end mark.
  // Even so, ungetc can put that byte back once more before the end is reported.
  EXPECT_EQ(run("/f (414243>) /ASCIIHexDecode filter def f read f read f read f status "
                "f ungetc f read f read"),
            "65 true 66 true 67 true false 67 true false");
  // With nothing read yet, ungetc has nothing to put back and must not disturb the first byte.
  EXPECT_EQ(run("/f (41>) /ASCIIHexDecode filter def f ungetc f ungetc f read"), "65 true");
  // The closed filter is used again; the old object stays closed.
  EXPECT_EQ(run("f read /g (42>) /ASCIIHexDecode filter def f status g read"),
            "false false 66 true");
  // A filter still reads through one that has closed itself below it.
  EXPECT_EQ(run("/f (343134323433>) /ASCIIHexDecode filter /ASCIIHexDecode filter def f read "
                "10 {(41>) /ASCIIHexDecode filter} repeat 10 {read pop pop} repeat f read f read"),
            "65 true 66 true 67 true");
}

// ---------------------------------------------------------------- filters of device types

// Shifts every byte by what the parameter `By` says, up to a full stop.
using Shift = DeviceStubs<struct ShiftDevice>;
// There is one value for the whole device type, so a new `By` also changes filters that are
// already open.
int shift_by = 0;

// Takes what the channel has buffered, converts as much as fits, and returns the rest. At a full
// stop it converts nothing more and returns 0, which ends the data.
int32_t shift_read(device_entry* device, int32_t /*handle*/, uint8_t* buffer, int32_t size) {
  auto* channel = static_cast<filter_channel*>(device);
  int32_t count;
  const uint8_t* bytes = channel_read_buffer(channel, &count);
  int32_t done = 0;
  while (done < std::min(size, count) && bytes[done] != '.') {
    buffer[done] = static_cast<uint8_t>(bytes[done] + shift_by);
    ++done;
  }
  // The unused bytes must go back, or the source would lose them. If all of (ABC.rest) is
  // buffered, 3 bytes are used and 5 returned, the full stop among them.
  if (bytes && channel_unread(channel, count - done) < 0) return -1;
  return done;
}

// The reverse of shift_read: it subtracts, so with `By` 1 the text BCD reaches the target as ABC.
// The bytes are shifted in a copy because the caller's buffer is const.
int32_t shift_write(device_entry* device, int32_t /*handle*/, const uint8_t* buffer, int32_t size) {
  std::string shifted(reinterpret_cast<const char*>(buffer), static_cast<size_t>(size));
  for (char& byte : shifted) byte = static_cast<char>(byte - shift_by);
  return channel_write(static_cast<filter_channel*>(device),
                       reinterpret_cast<const uint8_t*>(shifted.data()), size);
}

// The key is tested before the type, so parameters meant for others are passed over whatever their
// type. A wrong type for `By` reaches the job as a typecheck.
ParamResult shift_set(device_entry* /*device*/, const device_param* param) {
  if (param->key() != "By") return ParamResult::ignored;
  if (param->value_type != ParamType::integer) return ParamResult::wrong_type;
  shift_by = param->value.integer;
  return ParamResult::accepted;
}

// Registration takes the address of this object, so it has static lifetime. The lambda fills in
// the callbacks before the tests run.
device_type shift_type = [] {
  device_type type = Shift::type(950, 0);
  // One constant handle is enough, as the callbacks ignore it and work on the device they are
  // given.
  type.open_file = [](device_entry*, const char*, int32_t) { return Shift::accept(4); };
  type.read_file = shift_read;
  type.write_file = shift_write;
  type.close_file = type.abort_file = [](device_entry*, int32_t) { return Shift::accept(); };
  type.set_param = shift_set;
  type.dismount_device = [](device_entry*) { return Shift::accept(); };
  return type;
}();

TEST_F(FiltersTest, DeviceTypesMayBeFilters) {
  register_device_type(&shift_type);
  // 950 is the number given to the device type above, and is what ties the names to it. One type
  // serves both names: (d) makes the decoder, (e) the encoder.
  EXPECT_EQ(run("/Shift <</FilterType (d) /FilterNumber 950>> externalfilter clear "
                "/ShiftEncode <</FilterType (e) /FilterNumber 950>> externalfilter clear "
                "(ABC.rest) <</By 1>> /Shift filter 9 string readstring"),
            "(BCD) false");
  EXPECT_EQ(
      run("/s 3 string def s <</By 1>> /ShiftEncode filter dup (BCD) writestring closefile s"),
      "(ABC)");
  EXPECT_EQ(run("(A) <</By (x)>> /Shift filter").substr(0, 9), "typecheck");
  // Here -2 asks for a name and -1 removes it, so -3 lists just /ShiftEncode. The removal outlasts
  // the run: the next one finds /Shift undefined.
  EXPECT_EQ(run("/Shift -2 externalfilter /Shift -1 externalfilter -3 externalfilter"),
            "/Shift true /ShiftEncode");
  EXPECT_EQ(run("/ShiftEncode -1 externalfilter (A) /Shift filter").substr(0, 9), "undefined");
}

TEST_F(FiltersTest, Operands) {
  const struct {
    const char* program;
    const char* error;
  } cases[] = {
      {"/ASCIIHexDecode filter", "stackunderflow"},
      {"(a) /NoFilter filter", "undefined"},
      {"(a) 3 filter", "typecheck"},
      {"3 /ASCIIHexDecode filter", "typecheck"},
      {"(a) (%string) cvn filter", "ioerror"},
      {"(x) (w) file /ASCIIHexDecode filter", "ioerror"},
      {"(a) readonly /ASCIIHexEncode filter", "invalidaccess"},
      {"(a) <</CloseSource 1>> /ASCIIHexDecode filter", "typecheck"},
      {"(a) <</Predictor 3>> /FlateDecode filter", "rangecheck"},
      {"(a) <</Predictor 12 /Colors 5>> /FlateDecode filter", "rangecheck"},
      {"(a) -1 (x) /SubFileDecode filter", "rangecheck"},
      {"(a) <<>> /SubFileDecode filter", "undefined"},
      {"(a) 70000 /RunLengthEncode filter", "rangecheck"},
      {"(a) 1000 {/ASCIIHexDecode filter} repeat", "limitcheck"},
  };
  for (const auto& test : cases) {
    std::string result = run(test.program);
    // Only the name of the error in front of the colon is compared. A program that succeeds has no
    // such name, so its output fails the comparison and is shown.
    EXPECT_EQ(result.substr(0, result.find(':')), test.error) << test.program;
  }
}

// `resourcestatus` knows them from a list in the boot files.
TEST(FilterTable, JobsFindItsFiltersAsResources) {
  // A file that can't be read gives an empty string. The assertion on `end` catches that for the
  // boot file, and the count of rows for the table.
  auto contents = [](const char* file) {
    std::ifstream stream(in_project(file));
    return std::string(std::istreambuf_iterator<char>(stream), {});
  };
  // These names must be missing from the list in the boot file. A new filter in the table belongs
  // either here or there.
  const std::set<std::string> internal = {"EExecEncode",  "StreamEncode", "StreamDecode",
                                          "RC4Encode",    "RC4Decode",    "ramdcs",
                                          "PCLRowDecode", "TBCPDecode",   "ZiredOZAZavEVID"};
  const std::string table = contents("core/devices/filters/filter_table.cpp");
  const std::string boot = contents("resources/boot/resources.ps");
  const size_t end = boot.find("] /Filter addimplicit");
  ASSERT_NE(end, std::string::npos);
  // The list is cut out from the last bracket opened before its end, so an array nested in it
  // would cut it short.
  const std::string listed = boot.substr(boot.rfind('[', end), end - boot.rfind('[', end));
  // This depends on the layout of the table: a row starts on its own line with four spaces, a
  // brace and the quoted name.
  const std::regex row("\n    \\{\"(\\w+)\"");
  int rows = 0;
  for (std::sregex_iterator it(table.begin(), table.end(), row), last; it != last; ++it, ++rows) {
    const std::string name = (*it)[1];
    // Two truth values that must differ: a name is either internal or listed, not both and not
    // neither. The space or line end behind it keeps a longer name from passing for a shorter one,
    // so the last name too needs one before the bracket.
    EXPECT_NE(internal.contains(name), listed.find("/" + name + " ") != std::string::npos ||
                                           listed.find("/" + name + "\n") != std::string::npos)
        << name;
  }
  // Without this the test would pass with nothing checked if the rows no longer matched the
  // expression.
  EXPECT_GT(rows, 20);
}

}  // namespace
}  // namespace rip
