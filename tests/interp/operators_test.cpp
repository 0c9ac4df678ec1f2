// The operators of the language: what they leave, and what they leave alone when they fail.
#include "core/interp/operators/random.h"
#include "tests/interp/fixture.h"

namespace rip {
namespace {

// A program and what `run` must report for it. After an error, the part behind the bar shows the
// operands as the failed operator left them.
struct OperatorCase {
  const char* program;
  const char* left;
};

class OperatorsTest : public InterpreterTest {
 protected:
  // N is deduced from the braced list, so a table needs no separate count.
  template <size_t N>
  void check(const OperatorCase (&cases)[N]) {
    // EXPECT lets the remaining rows run after a failure, and the program is printed to identify
    // the row.
    for (const OperatorCase& test : cases) EXPECT_EQ(run(test.program), test.left) << test.program;
  }
};

// Most failing rows show the operands still in place, so an operator has to check them before it
// changes the stack. `index` counts from the top, starting at 0: `1 2 3 4 2 index` pushes another
// 2.
TEST_F(OperatorsTest, OperandStack) {
  // The amount of a `roll` is taken modulo the count, in either direction. With three elements, 4
  // acts like 1 and -7 like -1, and the smallest integer, which can't be negated, also acts like
  // 1. In the long rows, 3000 numbers are rolled by one, so 2999 goes to the bottom and 2998 is
  // left on top.
  check({
      {"1 2 pop", "1"},
      {"pop", "stackunderflow: --pop--"},
      {"1 2 exch", "2 1"},
      {"1 exch", "stackunderflow: --exch-- | 1"},
      {"(a) dup", "(a) (a)"},
      {"1 2 3 4 2 index", "1 2 3 4 2"},
      {"1 2 1 index", "1 2 1"},
      {"1 2 2 index", "rangecheck: --index-- | 1 2 2"},
      {"1 -1 index", "rangecheck: --index-- | 1 -1"},
      {"1 0.0 index", "typecheck: --index-- | 1 0.0"},
      {"1 2 3 3 1 roll", "3 1 2"},
      {"1 2 3 3 -1 roll", "2 3 1"},
      {"1 2 3 3 4 roll", "3 1 2"},
      {"1 2 3 3 -7 roll", "2 3 1"},
      {"1 2 3 3 -2147483648 roll", "3 1 2"},
      {"1 2 3 4 5 6 7 5 2 roll", "1 2 6 7 3 4 5"},
      {"9 1 5 roll", "9"},
      {"9 0 5 roll", "9"},
      {"9 2 1 roll", "rangecheck: --roll-- | 9 2 1"},
      {"9 -1 1 roll", "rangecheck: --roll-- | 9 -1 1"},
      {"9 1 1.0 roll", "typecheck: --roll-- | 9 1 1.0"},
      {"1 2 clear count", "0"},
      {"1 2 count", "1 2 2"},
      {"1 mark 2 3 counttomark", "1 -mark- 2 3 2"},
      {"1 mark 2 [ 3 cleartomark", "1 -mark- 2"},
      {"1 counttomark", "unmatchedmark: --counttomark-- | 1"},
      {"1 cleartomark", "unmatchedmark: --cleartomark-- | 1"},
      {"1 2 3 2 copy", "1 2 3 2 3"},
      {"1 0 copy", "1"},
      {"1 2 copy", "rangecheck: --copy-- | 1 2"},
      {"1 -1 copy", "rangecheck: --copy-- | 1 -1"},
      // Beyond the first segment.
      {"0 1 2999 {} for 3000 1 roll 2999 index 3001 1 roll clear count", "0"},
      {"0 1 2999 {} for 3000 1 roll /top exch def 2998 index /bottom exch def clear top bottom",
       "2998 2999"},
      {"0 1 999 {} for 1000 copy 1999 index /first exch def count clear first", "0"},
  });
}

// Integer results that don't fit become reals: 65536 times 65536 gives 4.29497e+09, but 65536
// times 32767 is 2147418112 and stays an integer. `idiv` cuts towards zero and `mod` takes the
// sign of the dividend, so -7 and 2 give -3 and -1. The smallest integer with -1 needs separate
// care in both, because the C++ operators are undefined for it.
TEST_F(OperatorsTest, Arithmetic) {
  // Halves are rounded upwards: 2.5 becomes 3.0 and -2.5 becomes -2.0. A product too large for a
  // single-precision real becomes an infinity without an error. One below the smallest normal
  // number, such as 1.5e-39, becomes 0.0.
  check({
      {"2 3 add 2 3.0 add 2.5 3 add", "5 5.0 5.5"},
      {"2147483647 1 add", "2.14748e+09"},
      {"-2147483648 1 sub", "-2.14748e+09"},
      {"65536 65536 mul 65536 32767 mul", "4.29497e+09 2147418112"},
      {"7 2 div 6 2 div 1e38 1e-1 div type", "3.5 3.0 realtype"},
      {"1 0 div", "undefinedresult: --div-- | 1 0"},
      {"1 0.0 div", "undefinedresult: --div-- | 1 0.0"},
      {"-7 2 idiv 7 -2 idiv -7 2 mod 7 -2 mod", "-3 -3 -1 1"},
      {"-2147483648 10 mod -2147483648 -1 mod", "-8 0"},
      {"-2147483648 -1 idiv", "undefinedresult: --idiv-- | -2147483648 -1"},
      {"1 0 idiv", "undefinedresult: --idiv-- | 1 0"},
      {"1 0 mod", "undefinedresult: --mod-- | 1 0"},
      {"1.0 2 idiv", "typecheck: --idiv-- | 1.0 2"},
      {"1 2.0 mod", "typecheck: --mod-- | 1 2.0"},
      {"-2147483648 neg -2147483648 abs 3 neg -3.5 abs 0.0 neg",
       "2.14748e+09 2.14748e+09 -3 3.5 0.0"},
      {"-2.5 round 2.5 round -0.5 round 3 round", "-2.0 3.0 0.0 3"},
      {"-3.5 floor 3.2 ceiling -3.9 truncate -0.5 ceiling", "-4.0 4.0 -3.0 0.0"},
      {"1e20 floor 1e20 eq 8388609.0 round", "true 8.38861e+06"},
      {"1e38 10 mul type 1.5e-38 0.1 mul", "realtype 0.0"},
      // An infinity stays one.
      {"/i 1e38 10 mul def [i 1 add i i sub i neg i floor i sqrt i ln] {i eq} forall",
       "true true true true true true"},
      {"1 add", "stackunderflow: --add-- | 1"},
      {"1 (a) add", "typecheck: --add-- | 1 (a)"},
      {"true 1 mul", "typecheck: --mul-- | true 1"},
      {"(a) neg", "typecheck: --neg-- | (a)"},
      {"round", "stackunderflow: --round--"},
  });
}

// `atan` answers from 0 up to but not including 360. For -1e-30 over 1, adding 360 to the tiny
// negative angle would round to exactly 360, which the second row rules out. Quarter turns must
// give exact sines and cosines. An angle of 1e10 isn't reduced by whole turns, which would leave
// 280 degrees, but counts as 45.
TEST_F(OperatorsTest, Functions) {
  // Each `rand` multiplies the state by 16807 modulo 2147483647: from 1 it goes to 16807 and then
  // to 282475249. `rrand` reads the state without advancing it, hence the repeated number. A seed
  // of 0 is replaced by 1, since a state of zero would stay zero for ever.
  check({
      {"0 -1 atan 1 0 atan -1 0 atan 0 1 atan -1 1 atan", "180.0 90.0 270.0 0.0 315.0"},
      {"-1e-30 1 atan 360 lt", "true"},
      {"0 0 atan", "undefinedresult: --atan-- | 0 0"},
      {"90 sin -90 cos 270 sin 720 cos 30 sin 60 cos", "1.0 0.0 -1.0 1.0 0.5 0.5"},
      {"1e10 sin 45 sin eq -1e10 cos 45 cos eq", "true true"},
      {"9 sqrt 0 sqrt 2 10 exp 9 0.5 exp 0 0 exp -2 3 exp", "3.0 0.0 1024.0 3.0 1.0 -8.0"},
      {"-9 sqrt", "rangecheck: --sqrt-- | -9"},
      {"-1 0.5 exp", "undefinedresult: --exp-- | -1 0.5"},
      {"10 100 exp", "rangecheck: --exp-- | 10 100"},
      {"10 -100 exp", "0.0"},
      {"100 log 1 ln 10 ln", "2.0 0.0 2.30259"},
      {"0 log", "undefinedresult: --log-- | 0"},
      {"-1 ln", "undefinedresult: --ln-- | -1"},
      // One result also for an infinity.
      {"/i 1e38 10 mul def i 1 atan 1 i atan 0.5 i exp 2 i exp i eq", "90.0 0.0 0.0 true"},
      {"1 srand rand rand rrand", "16807 282475249 282475249"},
      {"0 srand rrand -2147483648 srand rrand 2147483647 srand rrand", "1 3 2147483646"},
      {"1 srand 10000 {rand pop} repeat rrand", "1043618065"},
      {"1.5 srand", "typecheck: --srand-- | 1.5"},
  });
}

// Needs no interpreter, so it is a plain TEST.
TEST(Random, SequencesFillTheUnitSquareEvenly) {
  double x = 0, y = 0;
  // The index -1 begins the sequence. Later calls are numbered from 0 and go on from the x and y
  // passed in, so the same two variables must be kept.
  sobol_next(-1, x, y);
  int in_cell[8][8] = {{1}};  // the first point is the one given
  for (int n = 0; n < 63; ++n) {
    sobol_next(n, x, y);
    // This has to be fatal: a coordinate outside the range would index beyond in_cell.
    ASSERT_TRUE(x >= 0 && x < 1 && y >= 0 && y < 1);
    ++in_cell[static_cast<int>(x * 8)][static_cast<int>(y * 8)];
  }
  // The given point and the 63 computed ones make 64, exactly one for each of the 8 by 8 cells.
  // Independent random points would hardly ever do that.
  for (int i = 0; i < 8; ++i) {
    for (int j = 0; j < 8; ++j) EXPECT_EQ(in_cell[i][j], 1) << i << ' ' << j;
  }
  double sum = 0;
  for (int n = 0; n < 1000; ++n) sum += uniform_random();
  // The mean of 1000 uniform numbers has a standard deviation of about 0.009, so a tolerance of
  // 0.05 leaves more than five of them.
  EXPECT_NEAR(sum / 1000, 0.5, 0.05);
}

// `eq` compares numbers by value and names and strings by their characters, but arrays and
// dictionaries by identity. Hence `[1] [1] eq` is false, and so is an array against its own first
// element taken as an interval. Strings are ordered by unsigned bytes, so \377 comes after a.
TEST_F(OperatorsTest, Comparison) {
  // A shift by 32 or more must not reach the C++ operator, which is undefined there. To the left
  // it gives 0. To the right the sign fills in, so 7 ends as 0 and -7 as -1.
  check({
      {"1 1.0 eq 1 2 eq 4 4 ne", "true false false"},
      {"/abc (abc) eq (abc) /abc eq (a) (b) ne /a /a eq /a /a cvx eq", "true true true true true"},
      {"[1] [1] eq [1] dup eq null null eq mark mark eq", "false true true true"},
      {"[1 2] dup 0 1 getinterval eq", "false"},
      {"1 true eq 1 (1) eq null 0 eq /add load /sub load eq /add load dup eq",
       "false false false false true"},
      {"5 dict dup eq 5 dict 5 dict eq", "true false"},
      {"(a) noaccess (a) eq", "invalidaccess: --eq-- | (a) (a)"},
      {"1 2 lt 2 1.5 lt 2 2 le 2.0 2 ge 3 2 gt", "true false true true true"},
      {"(abc) (abd) lt (ab) (abc) lt () (a) lt (a) (a) ge (\\377) (a) gt",
       "true true true true true"},
      {"2 longstring (ab) lt 0 longstring () eq", "true true"},
      {"1 (a) lt", "typecheck: --lt-- | 1 (a)"},
      {"/a /b lt", "typecheck: --lt-- | /a /b"},
      {"1 lt", "stackunderflow: --lt-- | 1"},
      {"12 10 and 12 10 or 12 10 xor 12 not", "8 14 6 -13"},
      {"true false and true false or true true xor true not", "false true false false"},
      {"1 true and", "typecheck: --and-- | 1 true"},
      {"1.0 2.0 or", "typecheck: --or-- | 1.0 2.0"},
      {"(a) not", "typecheck: --not-- | (a)"},
      {"1 31 bitshift -8 -1 bitshift 1 32 bitshift 7 -1 bitshift", "-2147483648 -4 0 3"},
      {"7 -32 bitshift -7 -40 bitshift -7 -2147483648 bitshift 1 2147483647 bitshift", "0 -1 -1 0"},
      {"1 1.0 bitshift", "typecheck: --bitshift-- | 1 1.0"},
  });
}

// `type` returns an executable name, which is why the results show no slash. An infinity is still
// a realtype, and its type serves as a dictionary key like that of another real.
TEST_F(OperatorsTest, TypesAndAccess) {
  // Access can be reduced but not regained: `readonly` fails on a string without access, and
  // leaves such a dictionary unreadable. A dictionary's access belongs to the dictionary itself,
  // so `readonly` on one copy of the object shows in the other.
  check({
      {"1 type 1.0 type 1e38 10 mul type true type mark type null type",
       "integertype realtype realtype "
       "booleantype marktype nulltype"},
      {"/a type (a) type {} type /add load type 1 dict type 1 longstring type",
       "nametype stringtype arraytype operatortype dicttype longstringtype"},
      {"1 1e38 10 mul type /realtype eq", "1 true"},
      {"<< /realtype 5 >> 1e38 10 mul type get", "5"},
      {"1 packedarray type", "stackunderflow: --packedarray-- | 1"},
      {"{a} cvlit [1] cvx /a cvx xcheck /a xcheck", "[a] {1} true false"},
      {"(a) readonly dup rcheck exch wcheck", "true false"},
      {"(a) executeonly dup rcheck exch wcheck", "false false"},
      {"[1] noaccess rcheck", "false"},
      {"(a) noaccess readonly", "invalidaccess: --readonly-- | (a)"},
      {"1 rcheck", "typecheck: --rcheck-- | 1"},
      {"1 readonly", "typecheck: --readonly-- | 1"},
      {"1 dict executeonly", "typecheck: --executeonly-- | -dict-"},
      {"1 dict dup readonly pop dup wcheck exch rcheck", "false true"},
      {"1 dict noaccess readonly rcheck", "false"},
      {"userdict noaccess", "invalidaccess: --noaccess-- | -dict-"},
      {"1 dict readonly /a 1 put", "invalidaccess: --put-- | -dict- /a 1"},
      {"(abc) readonly 0 1 put", "invalidaccess: --put-- | (abc) 0 1"},
      {"[1 2] executeonly 0 get", "invalidaccess: --get-- | [1 2] 0"},
  });
}

// `cvi` cuts towards zero, for strings as well, and a string must hold a number. Names end at 127
// characters. The substitute --nostringval-- has 15 characters, so a string of 14 is a rangecheck.
TEST_F(OperatorsTest, Conversions) {
  // `cvrs` keeps sign and fraction in base 10 only. In other bases the number is cut to an integer
  // and its 32 bits are written unsigned: -1 gives FFFFFFFF, 15.9 gives F, and 5e9 is held at
  // 7FFFFFFF. In the overlapping `cvs`, bcd is written over the start of abcd, giving bcdd.
  check({
      {"3.7 cvi -3.7 cvi (3.7) cvi (-3.7) cvi 5 cvi (16#ff) cvi", "3 -3 3 -3 5 255"},
      {"3000000000.0 cvi", "rangecheck: --cvi-- | 3e+09"},
      {"-2147483648.0 cvi", "-2147483648"},
      {"(abc) cvi", "typecheck: --cvi-- | (abc)"},
      {"() cvi", "typecheck: --cvi-- | ()"},
      {"({1}) cvi", "typecheck: --cvi-- | ({1})"},
      {"(\\() cvi", "typecheck: --cvi-- | (()"},
      {"5 cvr (3.5e10) cvr (7) cvr", "5.0 3.5e+10 7.0"},
      {"true cvr", "typecheck: --cvr-- | true"},
      {"(abc) cvn (abc) cvx cvn () cvn", "/abc abc /"},
      {"127 string cvn length", "127"},
      {"{128 string cvn} stopped 3 1 roll pop length", "true 128"},
      {"123 10 string cvs 5.0 10 string cvs .5 10 string cvs /abc 10 string cvs",
       "(123) (5.0) (0.5) (abc)"},
      {"true 5 string cvs /add load 5 string cvs (ab) 5 string cvs () 5 string cvs",
       "(true) (add) (ab) ()"},
      {"-1e-3 20 string cvs 1e10 20 string cvs 1e-7 20 string cvs", "(-0.001) (1e+10) (1e-07)"},
      {"1 dict 15 string cvs mark 15 string cvs [1] 15 string cvs",
       "(--nostringval--) (--nostringval--) (--nostringval--)"},
      {"1 dict (abcdefghijklmn) cvs", "rangecheck: --cvs-- | -dict- (abcdefghijklmn)"},
      {"123 (ab) cvs", "rangecheck: --cvs-- | 123 (ab)"},
      {"1e38 10 mul 20 string cvs", "limitcheck: --cvs--"},
      {"(abcd) dup dup 1 3 getinterval exch cvs", "(bcdd) (bcd)"},
      {"-1 16 8 string cvrs 255 2 8 string cvrs 35 36 8 string cvrs 0 16 8 string cvrs",
       "(FFFFFFFF) (11111111) (Z) (0)"},
      {"-12 10 8 string cvrs 1.5 10 8 string cvrs 15.9 16 8 string cvrs 5e9 16 8 string cvrs "
       "-5e9 16 8 string cvrs",
       "(-12) (1.5) (F) (7FFFFFFF) (FFFFFFFF)"},
      {"1 1 (abc) cvrs", "rangecheck: --cvrs-- | 1 1 (abc)"},
      {"1 37 (abc) cvrs", "rangecheck: --cvrs-- | 1 37 (abc)"},
      {"256 16 (ab) cvrs", "rangecheck: --cvrs-- | 256 16 (ab)"},
      {"(a) 16 (ab) cvrs", "typecheck: --cvrs-- | (a) 16 (ab)"},
  });
}

// An array holds at most 65535 elements. An interval may start right behind the last element if it
// is empty. The one with 2147483647 elements checks that index plus count doesn't overflow and
// slip past the test.
TEST_F(OperatorsTest, Arrays) {
  // `putinterval` must cope with overlap in both directions. Moving the first three of [1 2 3 4]
  // up by one gives [1 1 2 3], where a plain forward copy would repeat the 1 throughout.
  check({
      {"2 array 0 array", "[null null] []"},
      {"65536 array", "limitcheck: --array-- | 65536"},
      {"-1 array", "rangecheck: --array-- | -1"},
      {"mark 1 (a) ] [ ]", "[1 (a)] []"},
      {"1 ]", "unmatchedmark: --]-- | 1"},
      {"1 2 3 2 packedarray dup type exch wcheck", "1 packedarraytype false"},
      {"1 2 packedarray", "stackunderflow: --packedarray-- | 1 2"},
      {"-1 packedarray", "rangecheck: --packedarray-- | -1"},
      {"true setpacking currentpacking ({1 2}) token pop exch pop type false setpacking",
       "true packedarraytype"},
      {"[1 2 3] aload [] aload", "1 2 3 [1 2 3] []"},
      {"1 2 3 2 array astore", "1 [2 3]"},
      {"1 2 array astore", "stackunderflow: --astore-- | 1 [null null]"},
      {"1 1 array readonly astore", "invalidaccess: --astore-- | 1 [null]"},
      {"(abc) length [1 2] length /abcd length 5 dict length 7 longstring length", "3 2 4 0 7"},
      {"1 length", "typecheck: --length-- | 1"},
      {"[1 2 3] 1 2 getinterval {a b} 0 1 getinterval [1] 1 0 getinterval", "[2 3] {a} []"},
      {"[1 2] 1 2 getinterval", "rangecheck: --getinterval-- | [1 2] 1 2"},
      {"[1 2] 1 2147483647 getinterval", "rangecheck: --getinterval-- | [1 2] 1 2147483647"},
      {"[1 2] -1 1 getinterval", "rangecheck: --getinterval-- | [1 2] -1 1"},
      {"[1 2 3 4] dup 1 [8 9] putinterval", "[1 8 9 4]"},
      {"[1 2 3 4] dup dup 0 3 getinterval 1 exch putinterval", "[1 1 2 3]"},
      {"[1 2 3 4] dup dup 1 3 getinterval 0 exch putinterval", "[2 3 4 4]"},
      {"[1 2] 1 [8 9] putinterval", "rangecheck: --putinterval-- | [1 2] 1 [8 9]"},
      {"[1 2] 1 (ab) putinterval", "typecheck: --putinterval-- | [1 2] 1 (ab)"},
      // A large array comes and goes in one piece.
      {"[ 0 1 9999 {} for ] dup length exch aload length 10001 1 roll clear", ""},
  });
}

// `search` leaves what follows the match, the match, what precedes it and true. An empty pattern
// matches at the start of (abc), yet finds nothing in an empty string.
TEST_F(OperatorsTest, Strings) {
  // `token` swallows the one space that ends 12 and leaves (abc), but after a closing brace the
  // space stays, as in ( 3). The 5 below a failing `token` must survive.
  check({
      {"3 string length 0 string", "3 ()"},
      {"65536 string", "limitcheck: --string-- | 65536"},
      {"-1 string", "rangecheck: --string-- | -1"},
      {"-1 longstring", "rangecheck: --longstring-- | -1"},
      {"70000 longstring dup 69999 65 put dup 69999 get exch length", "65 70000"},
      {"(abcde) 1 3 getinterval (abc) 3 0 getinterval", "(bcd) ()"},
      {"(abc) 2 2 getinterval", "rangecheck: --getinterval-- | (abc) 2 2"},
      {"(abcd) dup 1 (xy) putinterval", "(axyd)"},
      {"(abcdef) dup dup 0 4 getinterval 2 exch putinterval", "(ababcd)"},
      {"(abcde) (cd) search", "(e) (cd) (ab) true"},
      {"(abc) (x) search", "(abc) false"},
      {"(abab) (ab) search", "(ab) (ab) () true"},
      {"(abc) () search", "(abc) () () true"},
      {"() () search () () anchorsearch", "() false () false"},
      {"(abc) (ab) anchorsearch", "(c) (ab) true"},
      {"(abc) (bc) anchorsearch", "(abc) false"},
      {"(a) (ab) anchorsearch", "(a) false"},
      {"(a) /a search", "typecheck: --search-- | (a) /a"},
      {"(12 abc) token", "(abc) 12 true"},
      {"(12) token ( ) token () token", "() 12 true false false"},
      {"({1 2} 3) token", "( 3) {1 2} true"},
      {"5 {({1 2) token} stopped", "5 () true"},
      {"1 token", "typecheck: --token-- | 1"},
  });
}

// Strings used as keys are the same as names, so `(a) 2` is found under /a. A missing key is also
// recorded as errorinfo for the error handler. Elements of a string must lie between 0 and 255.
TEST_F(OperatorsTest, ElementsAndCopies) {
  // `copy` returns just the part it has filled: (ab) copied into (xyz) returns (ab), while the
  // whole target becomes (abz). The target must be at least as long as the source and writable.
  check({
      {"[5 6 7] 1 get (abc) 0 get << /a 1 >> /a get << (a) 2 >> /a get", "6 97 1 2"},
      {"[1] 1 get", "rangecheck: --get-- | [1] 1"},
      {"[1] -1 get", "rangecheck: --get-- | [1] -1"},
      {"[1] 0.0 get", "typecheck: --get-- | [1] 0.0"},
      {"5 0 get", "rangecheck: --get-- | 5 0"},
      {"<< >> /nowhere get", "undefined: --get-- | -dict- /nowhere"},
      {"<< >> null get", "typecheck: --get-- | -dict- null"},
      {"{<< >> /nowhere get} stopped $error /ErrorParams get /errorinfo get 4 1 roll clear", ""},
      {"{<< >> /nowhere get} stopped clear $error /ErrorParams get /errorinfo get",
       "[/Info /nowhere]"},
      {"(abc) dup 1 65 put [1 2] dup 0 (x) put << >> dup /a 7 put /a get", "(aAc) [(x) 2] 7"},
      {"(abc) 0 256 put", "rangecheck: --put-- | (abc) 0 256"},
      {"(abc) 0 -1 put", "rangecheck: --put-- | (abc) 0 -1"},
      {"(abc) 3 0 put", "rangecheck: --put-- | (abc) 3 0"},
      {"(abc) 0 (a) put", "typecheck: --put-- | (abc) 0 (a)"},
      {"[1] 1 0 put", "rangecheck: --put-- | [1] 1 0"},
      {"1 2 packedarray 0 0 put", "stackunderflow: --packedarray-- | 1 2"},
      {"1 1 packedarray 0 0 put", "invalidaccess: --put-- | [1] 0 0"},
      {"5 0 0 put", "typecheck: --put-- | 5 0 0"},
      {"(ab) (xyz) dup 3 1 roll copy", "(abz) (ab)"},
      {"(abc) (xy) copy", "rangecheck: --copy-- | (abc) (xy)"},
      {"[1 2] 4 array copy {a b} 2 array copy", "[1 2] [a b]"},
      {"[1 2 3] dup 1 2 getinterval dup 0 2 getinterval exch copy", "[1 2 3] [2 3]"},
      {"[1 2] 1 1 packedarray copy", "invalidaccess: --copy-- | [1 2] [1]"},
      {"<< /a 1 >> << /b 2 >> copy dup /a get exch /b get", "1 2"},
      {"(a) 1 array copy", "typecheck: --copy-- | (a) [null]"},
      {"copy", "stackunderflow: --copy--"},
  });
}

}  // namespace
}  // namespace rip
