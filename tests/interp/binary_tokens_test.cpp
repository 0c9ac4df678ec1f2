// Binary tokens and binary object sequences, as a program meets them.
#include "tests/interp/fixture.h"

namespace rip {
namespace {

// The expected text lists the operands from the bottom up, after the error and its command if the
// program failed.
struct Case {
  const char* program;
  const char* left;
};

class BinaryTokensTest : public InterpreterTest {
 protected:
  template <size_t N>
  void check(const Case (&cases)[N]) {
    // The cases of one test share an interpreter: operands are cleared between them, but
    // definitions and settings stay. That is why a case that turns the object format off has to
    // set it back to 2.
    for (const Case& test : cases) EXPECT_EQ(run(test.program), test.left) << test.program;
  }
};

// Here token leaves the rest of the string, the object and true, so a leading () shows that every
// byte was used. 86 reads 8000 high byte first as -32768, 87 low byte first as 128. After 89 a
// representation byte gives size, order and scale: in 2800ff it means 16 bits with 8 of them
// fraction, so 255/256 = 0.996094, and 20ffff has no fraction and stays the integer -1.
TEST_F(BinaryTokensTest, Numbers) {
  check({
      {"<88ff> token", "() -1 true"},
      {"<8012> pop <868000> token <878000> token", "() -32768 true () 128 true"},
      {"<84000186a0> token <85a0860100> token", "() 100000 true () 100000 true"},
      {"<890800000100> token <898800010000> token", "() 1.0 true () 1.0 true"},
      {"<892800ff> token <8920ffff> token", "() 0.996094 true () -1 true"},
      {"<8a3f800000> token <8b0000803f> token <8c0000803f> token",
       "() 1.0 true () 1.0 true () 1.0 true"},
      {"<8d01> token <8d00> token", "() true true () false true"},
      {"<8a7f800000> token", "undefinedresult: ()"},
      {"<8d02> token", "syntaxerror: (binary token, type 157)"},
      {"<840001> token", "syntaxerror: (binary token, type 155)"},
      {"<893000000000> token", "syntaxerror: (binary token, type 158)"},
      {"<97> token", "syntaxerror: ()"},
      {"0 setobjectformat <88ff> token 2 setobjectformat", "() \210\377 true"},
  });
}

// Lengths follow the byte order of their token: 8f has 0001 and 90 has 0100, both for one byte. In
// a number array the representation byte decides this too, so a0 turns the count 0001 into 0100.
// 96 makes a longstringtype even for three bytes. Its length is signed, so ffffffff is -1 and
// refused, and 7fffffff must fail because the bytes aren't there.
TEST_F(BinaryTokensTest, StringsNamesAndArrays) {
  check({
      {"<8e03616263> token <8f000161> token <90010061> token",
       "() (abc) true () (a) true () (a) true"},
      {"<8e0361> token", "syntaxerror: (binary token, type 157)"},
      {"<9100> token <9201> token", "() /abs true () add true"},
      {"<91e2> token", "undefined: system226"},
      {"<9305> token", "undefined: user5"},
      {"<95200001ffff> token <95a00100ffff> token", "() [-1] true () [-1] true"},
      {"<95300002 3f800000 40000000> token <95080001 00000100> token",
       "() [1.0 2.0] true () [1.0] true"},
      {"<95200002ffff> token", "syntaxerror: (bin num array, rep=0, length=2, premature end)"},
      {"<95400002ffff> token",
       "syntaxerror: (bin num array, rep=64, length=2, bad representation)"},
      {"<9600000000000003616263> token pop dup length exch type", "() 3 longstringtype"},
      {"<96000000ffffffff> token",
       "syntaxerror: (bin num array, rep=0, length=-1, invalid length)"},
      {"<960000007fffffff61> token",
       "syntaxerror: (bin num array, rep=0, length=2147483647, premature end)"},
  });
}

// Barcode generators leave out the blank before a binary token; names in other scripts hold the
// same bytes.
TEST_F(BinaryTokensTest, EndNamesAndNumbersBeforeThem) {
  // A token byte ends the name or number before it and stays in the rest of the string: 2f6162
  // 9201 gives /ab and leaves 9201. In c39f8e the last byte belongs to the name, although 8e
  // starts a string elsewhere. With the object format at 0 nothing is cut off.
  check({
      {"<2f6162 9201> token", "(\222\001) /ab true"},
      {"<616263 8805> token", "(\210\005) abc true"},
      {"<3132 8805> token", "(\210\005) 12 true"},
      {"<2f 839383> token", "() /\203\223\203 true"},
      {"<2f6d c39f8e> token", "() /m\303\237\216 true"},
      {"<2f6d 9a62> token", "() /m\232b true"},
      {"0 setobjectformat <2f6162 9201> token 2 setobjectformat", "() /ab\222\001 true"},
  });
}

TEST_F(BinaryTokensTest, Sequences) {
  // Offsets count from the first object, after the header. In the first case the array's elements
  // start at 8, the name's text at 32 and the string's at 33; 4 + 4*8 + 3 bytes make the size
  // 0x27. A zero count byte means the longer header of 8 bytes, so one object needs size 16 and 15
  // is too short. A name of length ffff is an index into the system names: 1 is add. 40000000 with
  // scale 8 is 2^30/256 = 4194304.
  check({
      // [1 (ab) /c] as an element of the top-level array.
      {"<80010027 0900000300000008 0100000000000001 0500000200000021 0300000100000020 63 6162> "
       "token",
       "() {[1 (ab) /c]} true"},
      {"<80000001 0000000f 0100000000000005> token",
       "syntaxerror: (bin obj seq, type 128, elements 1, "
       "size 15, sequence too short)"},
      {"<80000001 00000010 0100000000000005> token", "() {5} true"},
      {"<81010c00 8300ffff 01000000> token", "() {add} true"},
      {"<8001000c 0200000840000000> token", "() {4.1943e+06} true"},
      {"<8001000c 020000003f800000> token <8001000c 0a00000000000000> token",
       "() {1.0} true () {-mark-} true"},
      {"/five 5 def <80010010 06000004 00000008 66697665> token", "() {5} true"},
      // Only what is read from a file runs at once.
      {"3 <8002 0014 0100000000000004 8300ffff00000001> cvx exec", "3 {4 add}"},
  });
}

TEST_F(BinaryTokensTest, BrokenSequences) {
  const struct {
    // The header put before it announces one object and 12 bytes, 4 of header and 8 of object, so
    // any offset of 8 or more already lies beyond the end.
    const char* body;  // one object and what it refers to
    const char* left;
  } cases[] = {
      {"0101000000000001", "syntaxerror: non-zero unused field"},
      {"0100000100000001", "syntaxerror: non-zero unused field"},
      {"0700000000000000", "syntaxerror: bad type"},
      {"0400000000000002", "syntaxerror: bad boolean value"},
      {"020000007f800000", "undefinedresult: illegal float"},
      {"0200002000000001", "syntaxerror: bad fixed scale"},
      {"05000002ffffffff", "syntaxerror: string out of bounds"},
      {"0500000200000007", "syntaxerror: string out of bounds"},
      {"0500000100000000", "syntaxerror: arrays/strings out of order"},
      {"0300000100000008", "syntaxerror: name string out of bounds"},
      {"0900000100000004", "syntaxerror: bad array offset"},
      {"0900000100000008", "syntaxerror: array out of bounds"},
      {"09000001fffffff8", "syntaxerror: array out of bounds"},
  };
  for (const auto& test : cases) {
    std::string program = std::string("<8001000c") + test.body + "> token";
    std::string report = run(program);
    std::string error = std::string(test.left);
    // The description of the sequence goes between the error's name and the detail: "syntaxerror:
    // bad type" becomes "syntaxerror: (bin obj seq, type 128, elements 1, size 12, bad type)".
    // Every case needs the ": ".
    size_t colon = error.find(": ");
    std::string expected = error.substr(0, colon) +
                           ": (bin obj seq, type 128, elements 1, size 12, " +
                           error.substr(colon + 2) + ")";
    EXPECT_EQ(report, expected) << test.body;
  }
  // An array that holds itself, and one that would hold 16^n objects at depth n.
  EXPECT_EQ(run("<8001000c0900000100000000> token"),
            "limitcheck: (bin obj seq, type 128, elements 1, size 12)");
  // Size 0x84 is 132: 4 bytes of header and 16 arrays of 8 bytes, each holding all sixteen.
  EXPECT_EQ(run("<80100084 0900001000000000 0900001000000000 0900001000000000 0900001000000000"
                "0900001000000000 0900001000000000 0900001000000000 0900001000000000"
                "0900001000000000 0900001000000000 0900001000000000 0900001000000000"
                "0900001000000000 0900001000000000 0900001000000000 0900001000000000> token"),
            "limitcheck: (bin obj seq, type 128, elements 16, size 132)");
}

}  // namespace
}  // namespace rip
