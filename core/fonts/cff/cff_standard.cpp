// The strings and the charsets that no CFF font needs to bring with it.
#include "core/fonts/cff/cff_standard.h"

#include "core/fonts/name_list.h"

namespace rip {
namespace {

// Holds the constant tables that cff_font falls back on when a font refers to a predefined string
// or charset. A string's number, its SID, is its position in this list, counted from 0: space is
// 1, A is 34 and Semibold, the last, is 390. A charset is a list of runs of such numbers, first
// and last included, and take_standard_charset deals them out to the glyphs in turn. So the order
// of names and of runs carries the meaning, and a name put in or moved would rename the glyphs
// behind it.
constexpr auto kStrings = name_list<391>(
    "- space exclam quotedbl numbersign dollar percent ampersand quoteright parenleft parenright "
    "asterisk plus comma hyphen period slash zero one two three four five six seven eight nine "
    "colon semicolon less equal greater question at A B C D E F G H I J K L M N O P Q R S T U V W "
    "X Y Z bracketleft backslash bracketright asciicircum underscore quoteleft a b c d e f g h i "
    "j k l m n o p q r s t u v w x y z braceleft bar braceright asciitilde exclamdown cent "
    "sterling fraction yen florin section currency quotesingle quotedblleft guillemotleft "
    "guilsinglleft guilsinglright fi fl endash dagger daggerdbl periodcentered paragraph bullet "
    "quotesinglbase quotedblbase quotedblright guillemotright ellipsis perthousand questiondown "
    "grave acute circumflex tilde macron breve dotaccent dieresis ring cedilla hungarumlaut "
    "ogonek caron emdash AE ordfeminine Lslash Oslash OE ordmasculine ae dotlessi lslash oslash "
    "oe germandbls onesuperior logicalnot mu trademark Eth onehalf plusminus Thorn onequarter "
    "divide brokenbar degree thorn threequarters twosuperior registered minus eth multiply "
    "threesuperior copyright Aacute Acircumflex Adieresis Agrave Aring Atilde Ccedilla Eacute "
    "Ecircumflex Edieresis Egrave Iacute Icircumflex Idieresis Igrave Ntilde Oacute Ocircumflex "
    "Odieresis Ograve Otilde Scaron Uacute Ucircumflex Udieresis Ugrave Yacute Ydieresis Zcaron "
    "aacute acircumflex adieresis agrave aring atilde ccedilla eacute ecircumflex edieresis "
    "egrave iacute icircumflex idieresis igrave ntilde oacute ocircumflex odieresis ograve otilde "
    "scaron uacute ucircumflex udieresis ugrave yacute ydieresis zcaron exclamsmall "
    "Hungarumlautsmall dollaroldstyle dollarsuperior ampersandsmall Acutesmall parenleftsuperior "
    "parenrightsuperior twodotenleader onedotenleader zerooldstyle oneoldstyle twooldstyle "
    "threeoldstyle fouroldstyle fiveoldstyle sixoldstyle sevenoldstyle eightoldstyle nineoldstyle "
    "commasuperior threequartersemdash periodsuperior questionsmall asuperior bsuperior "
    "centsuperior dsuperior esuperior isuperior lsuperior msuperior nsuperior osuperior rsuperior "
    "ssuperior tsuperior ff ffi ffl parenleftinferior parenrightinferior Circumflexsmall "
    "hyphensuperior Gravesmall Asmall Bsmall Csmall Dsmall Esmall Fsmall Gsmall Hsmall Ismall "
    "Jsmall Ksmall Lsmall Msmall Nsmall Osmall Psmall Qsmall Rsmall Ssmall Tsmall Usmall Vsmall "
    "Wsmall Xsmall Ysmall Zsmall colonmonetary onefitted rupiah Tildesmall exclamdownsmall "
    "centoldstyle Lslashsmall Scaronsmall Zcaronsmall Dieresissmall Brevesmall Caronsmall "
    "Dotaccentsmall Macronsmall figuredash hypheninferior Ogoneksmall Ringsmall Cedillasmall "
    "questiondownsmall oneeighth threeeighths fiveeighths seveneighths onethird twothirds "
    "zerosuperior foursuperior fivesuperior sixsuperior sevensuperior eightsuperior ninesuperior "
    "zeroinferior oneinferior twoinferior threeinferior fourinferior fiveinferior sixinferior "
    "seveninferior eightinferior nineinferior centinferior dollarinferior periodinferior "
    "commainferior Agravesmall Aacutesmall Acircumflexsmall Atildesmall Adieresissmall Aringsmall "
    "AEsmall Ccedillasmall Egravesmall Eacutesmall Ecircumflexsmall Edieresissmall Igravesmall "
    "Iacutesmall Icircumflexsmall Idieresissmall Ethsmall Ntildesmall Ogravesmall Oacutesmall "
    "Ocircumflexsmall Otildesmall Odieresissmall OEsmall Oslashsmall Ugravesmall Uacutesmall "
    "Ucircumflexsmall Udieresissmall Yacutesmall Thornsmall Ydieresissmall 001.000 001.001 "
    "001.002 001.003 Black Bold Book Light Medium Regular Roman Semibold ");

// One unbroken run, so the glyph number and the SID are the same, for 229 glyphs.
constexpr CffRun kIsoAdobe[] = {{0, 228}};
// The runs follow the glyphs, not the SIDs, and so jump back and forth. Glyphs 0 and 1 get SIDs 0
// and 1, glyphs 2 to 11 get 229 to 238, glyphs 12 to 14 get 13 to 15 (comma, hyphen, period), and
// glyph 15 gets 99, fraction. Together they name 166 glyphs.
constexpr CffRun kExpert[] = {{0, 1},     {229, 238}, {13, 15},   {99, 99},   {239, 248},
                              {27, 28},   {249, 266}, {109, 110}, {267, 318}, {158, 158},
                              {155, 155}, {163, 163}, {319, 326}, {150, 150}, {164, 164},
                              {169, 169}, {327, 378}};
// Keeps the order of kExpert but leaves out some SIDs, among them 229, 230 and 252, and stops at
// 346. The glyph numbers therefore differ between the two: glyph 2 is SID 231 here and 229 there.
// The runs name 87 glyphs.
constexpr CffRun kExpertSubset[] = {
    {0, 1},     {231, 232}, {235, 238}, {13, 15},   {99, 99},   {239, 248}, {27, 28},   {249, 251},
    {253, 266}, {109, 110}, {267, 270}, {272, 272}, {300, 302}, {305, 305}, {314, 315}, {158, 158},
    {155, 155}, {163, 163}, {320, 326}, {150, 150}, {164, 164}, {169, 169}, {327, 346}};

}  // namespace

// The size of the result matters as much as its contents, for cff_sid_string takes it as the
// number at which the font's own strings begin.
std::span<const std::string_view> cff_standard_strings() {
  return kStrings;
}

std::span<const CffRun> cff_standard_charset(int number) {
  // The number is used as an index without a test, so it must be 0, 1 or 2; read_charset passes on
  // no other. The spans point to the tables above, so the result stays valid after the return.
  constexpr std::span<const CffRun> kCharsets[] = {kIsoAdobe, kExpert, kExpertSubset};
  return kCharsets[number];
}

}  // namespace rip
