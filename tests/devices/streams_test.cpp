// Reusable streams, streams of PDF files, encrypted sections, and copies of what is read.
#include "core/devices/filters/md5.h"
#include "core/devices/filters/pdf_stream.h"
#include "core/devices/filters/rc4.h"
#include "core/devices/filters/rsd_store.h"
#include "core/interp/string_text.h"
#include "tests/devices/fixture.h"

namespace rip {
namespace {

class StreamsTest : public DevicesTest {};

// Each number has a space after it, the last one too, so offsets can be worked out. The numbers
// below 1000 take 3890 bytes, those of four digits 5 bytes each up to 48890, and those of five
// digits 6 bytes each.
std::string numbers(int count) {
  std::string text;
  for (int i = 0; i < count; ++i) text += std::to_string(i) + " ";
  return text;
}

TEST_F(StreamsTest, ReusableStreamsAreReadAgainAndAgain) {
  folder_.write("data", numbers(20'000));
  std::string all = std::to_string(numbers(20'000).size());
  // `size` reads from the present position to the end and adds up the lengths, including the short
  // last piece. With 108890 bytes that is three full strings and one of 18890.
  run("/f (data) (r) file /ReusableStreamDecode filter def /s 30000 string def"
      " /size {0 {f s readstring exch length 3 -1 roll add exch not {exit} if} loop} def");
  // The status is still true after reading to the end, where an ordinary file would have closed
  // itself.
  EXPECT_EQ(run("f bytesavailable size f status"), all + " " + all + " true");
  EXPECT_EQ(run("f resetfile size f closefile f resetfile size"), all + " " + all);
  // Offset 40000 is 3890 + 5 * 7222, so the number there is 1000 + 7222. The token takes the space
  // behind it along, which leaves the position at 40005.
  EXPECT_EQ(run("f 40000 setfileposition f token pop f fileposition f fileseekable"),
            "8222 40005 true");
  // The end itself is a valid position with nothing to read, and one byte further is an error.
  EXPECT_EQ(run("f " + all + " setfileposition f read"), "false");
  EXPECT_EQ(run("f resetfile f " + all + " 1 add setfileposition").substr(0, 7), "ioerror");
}

// The last chunk may be full to its end.
TEST_F(StreamsTest, ReusableStreamsOfAnySize) {
  for (int size : {0, 1, 16383, 16384, 32768, 32769}) {
    folder_.write("data", std::string(static_cast<size_t>(size), 'x'));
    EXPECT_EQ(
        run("(data) (r) file /ReusableStreamDecode filter dup bytesavailable exch dup flushfile "
            "dup fileposition exch read"),
        std::to_string(size) + " " + std::to_string(size) + " false");
  }
}

// Chunks that have no room in memory come back from the disk.
TEST_F(StreamsTest, ReusableStreamsMakeRoom) {
  folder_.write("data", numbers(20'000));
  folder_.write("RSD/0009.RSD", "");
  run("/f (data) (r) file /ReusableStreamDecode filter def");
  EXPECT_FALSE(rsd_purge_for_memory(0));
  EXPECT_TRUE(rsd_purge_for_memory(1));
  // It is enough that one of the two files has data, so the test doesn't depend on which number
  // the store picked.
  EXPECT_FALSE(folder_.read("RSD/0001.RSD").empty() && folder_.read("RSD/0002.RSD").empty());
  // Offset 50000 is 48890 + 6 * 185, the start of 10185. Going back to 5, the space before the 3,
  // shows that early data can be had again as well.
  EXPECT_EQ(run("f 50000 setfileposition f token pop f token pop f 5 setfileposition f token pop"),
            "10185 10186 3");
  EXPECT_TRUE(rsd_purge_for_memory(0));
  EXPECT_EQ(run("f 50000 setfileposition f token pop"), "10185");
}

TEST_F(StreamsTest, ReusableStreamsTakeFilters) {
  // The first filter turns the digits into "414243>", and the second turns that into "ABC", with
  // the > as its end mark. The resetfile at the end checks that the stream is still usable after a
  // short read.
  EXPECT_EQ(run("(3431343234333E) <</Filter [/ASCIIHexDecode /ASCIIHexDecode]>> "
                "/ReusableStreamDecode filter dup 9 string readstring 3 -1 roll resetfile"),
            "(ABC) false");
  // A single filter name doesn't go with an array of parameters, and below, an array of one filter
  // doesn't go with an empty one.
  EXPECT_EQ(run("(4142) <</Filter /ASCIIHexDecode /DecodeParms [null]>> /ReusableStreamDecode "
                "filter")
                .substr(0, 9),
            "typecheck");
  EXPECT_EQ(run("(4142) <</Filter [/ASCIIHexDecode] /DecodeParms []>> /ReusableStreamDecode "
                "filter")
                .substr(0, 10),
            "rangecheck");
  // Nothing is read in this program, so the bad digit must show while the stream is being made,
  // when the source is taken in.
  EXPECT_EQ(run("(4x) <</Filter /ASCIIHexDecode>> /ReusableStreamDecode filter").substr(0, 7),
            "ioerror");
  // The procedure returns the same string at each call and so has no end of its own. The restore
  // must also succeed with the stream made after its save.
  EXPECT_EQ(run("save {(4142)} <</Filter /SubFileDecode /DecodeParms <</EODCount 6 /EODString ()>> "
                ">> /ReusableStreamDecode filter 9 string readstring pop pop restore"),
            "");
}

TEST_F(StreamsTest, PdfStreamsEndAtTheirMark) {
  // The first data is at 4 to 11, its line end at 12 and 13 and the mark at 14. The second is at
  // 27 to 29, with a line feed at 30 and the mark at 31. The "endst" inside the first looks like
  // the beginning of a mark and has to come through as data.
  folder_.write("pdf", "0123abcendst\r\nendstream----xyz\nendstream");
  run("/r {/n exch def exch /p exch def <</Length n /Position p>> /StreamDecode filter 99 string "
      "readstring} def /f (pdf) (r) file def");
  EXPECT_EQ(run("4 f 8 r"), "(abcendst) false");
  // A length that reaches right up to the mark is believed, so the line end counts as data.
  EXPECT_EQ(run("4 f 10 r"), "(abcendst\r\n) false");
  // After two bytes there is no mark, so reading goes on to the next one, and the line end before
  // it is dropped.
  EXPECT_EQ(run("4 f 2 r"), "(abcendst) false");
  EXPECT_EQ(run("27 f 0 r"), "(xyz) false");
  EXPECT_EQ(run("30 f 0 r").substr(0, 7), "() fals");
  // From 32 on the mark has lost its first letter, and no other follows.
  EXPECT_EQ(run("32 f 0 r").substr(0, 7), "ioerror");
  // Two streams of one file, read in turns.
  EXPECT_EQ(run("/a f <</Length 3 /Position 4>> /StreamDecode filter def "
                "/b f <</Length 3 /Position 27>> /StreamDecode filter def "
                "a read b read a read b read"),
            "97 true 120 true 98 true 121 true");
}

TEST_F(StreamsTest, CollectedStreamsKnowTheirLength) {
  ASSERT_EQ(run_and_keep("/d 9 dict def () d /StreamEncode filter pop (out) (w) file"), "-109-");
  // The pointer is kept while the object is popped, because the test hands the file to the C++
  // functions directly.
  file_record* target = operand(0).file;
  pop_operands(1);
  // The writer makes its streams without a target.
  run_and_keep("(x) 1 string exch pop d /StreamEncode filter");
  ps_object stream = operand(0);
  pop_operands(1);
  file_record* record = stream.file;
  record->underlying = nullptr;
  std::string data = numbers(1500);
  ASSERT_TRUE(file_write(record, data));
  ASSERT_TRUE(stream_close_and_record_length(stream));
  // The 1500 numbers take 6390 bytes and the entry says 6391. The output below likewise has one
  // line feed between the data and "endstream".
  EXPECT_EQ(run("d /Length get"), std::to_string(data.size() + 1));
  // The length is recorded first and the collected data written after it. The target is closed
  // last, so that its buffer is on disk before the comparison.
  ASSERT_TRUE(stream_write_collected(stream, target));
  ASSERT_TRUE(file_close_object(stream));
  ASSERT_TRUE(file_close_object(file_object(target, false)));
  EXPECT_EQ(folder_.read("out"), "\nstream\n" + data + "\nendstream");
}

// The program inside says where it ends; the rest of the file is read as it stands.
TEST_F(StreamsTest, EncryptedSections) {
  // eexec throws away the first four decrypted bytes, here "rand". The mark is set inside the
  // section and cleared by the plain text after it, together with the 0000. The final 3 is the
  // depth of the dictionary stack, which shows that what eexec pushed is gone.
  EXPECT_EQ(run("(job) (w) file dup (/x 1 def currentfile eexec\n) writestring "
                "dup /EExecEncode filter dup (rand/y 2 def mark currentfile closefile\n) "
                "writestring closefile dup (\n0000 cleartomark /z 3 def) writestring closefile"),
            "");
  EXPECT_EQ(run("(job) run x y z countdictstack"), "1 2 3 3");
}

TEST_F(StreamsTest, TeesCopyWhatIsDelivered) {
  folder_.write("in", numbers(9'000));
  // One byte is read before the tee is set, so the copy begins with the second. Each round opens
  // %stdin anew and must go on where the last one stopped.
  run("(in) (r) file dup read pop pop (%stdout) (w) file setstdio (copy) setteestream "
      "/s 999 string def {(%stdin) (r) file s readstring not {exit} if pop} loop clear");
  EXPECT_EQ(folder_.read("copy"), numbers(9'000).substr(1));
  // The copy holds the decoded digits and not the hex text they came from.
  run("(3132333435>) /ASCIIHexDecode filter (%stdout) (w) file setstdio (copy) setteestream "
      "(%stdin) (r) file s readstring");
  EXPECT_EQ(folder_.read("copy"), "12345");
}

TEST(Ciphers, PublishedVectors) {
  auto bytes = [](std::string_view text) {
    // The span borrows the text. The temporary strings below live until their whole statement
    // ends, which is long enough for the digest.
    return std::span(reinterpret_cast<const uint8_t*>(text.data()), text.size());
  };
  auto hex = [](std::span<const uint8_t> data) {
    std::string text;
    for (uint8_t byte : data) {
      text += "0123456789abcdef"[byte >> 4];
      text += "0123456789abcdef"[byte & 15];
    }
    return text;
  };
  uint8_t out[9];
  rc4_crypt(bytes("Key"), bytes("Plaintext"), out);
  EXPECT_EQ(hex(out), "bbf316e8d940af0ad3");
  EXPECT_EQ(hex(md5_digest({})), "d41d8cd98f00b204e9800998ecf8427e");
  EXPECT_EQ(hex(md5_digest(bytes("message digest"))), "f96b697d7cb7938d525a2f31aaf161d0");
  // These 80 bytes are more than one block of 64.
  EXPECT_EQ(hex(md5_digest(bytes("1234567890123456789012345678901234567890123456789012345678901234"
                                 "5678901234567890"))),
            "57edf4a22be3c955ac49da2e2107b67a");
  // MD5 adds at least one byte of padding and 8 of length. With 55 bytes that fills a block of 64
  // exactly, and with 56 it needs a second one.
  EXPECT_EQ(hex(md5_digest(bytes(std::string(55, 'a')))), "ef1772b6dff9a122358552954ad0df65");
  EXPECT_EQ(hex(md5_digest(bytes(std::string(56, 'a')))), "3b0c8ac703f828b04c6c197006d17218");
}

}  // namespace
}  // namespace rip
