// The published encodings, and the standard order of a TrueType font's glyphs.
#include "core/fonts/encodings.h"

#include <span>

#include "core/fonts/name_list.h"
#include "core/interp/dict.h"
#include "core/interp/vm.h"

namespace rip {
namespace {

// Holds tables of glyph names by character code, and one by glyph number, and turns the encodings
// among them into PostScript arrays. The tables are compile-time constants. encodings_init hands
// each of the encodings to define_encoding, which builds a read-only array of names in global VM
// and enters it in a dictionary. The array made from kStandard is also kept in a variable that
// standard_encoding reads, so that lookup works only after encodings_init has got that far. The
// Mac and Windows lookups and the glyph order come straight from the constants and need no setting
// up.
constexpr auto kStandard = name_list<256>(
    "- - - - - - - - - - - - - - - - - - - - - - - - - - - - - - - - space exclam quotedbl "
    "numbersign dollar percent ampersand quoteright parenleft parenright asterisk plus comma "
    "hyphen period slash zero one two three four five six seven eight nine colon semicolon less "
    "equal greater question at A B C D E F G H I J K L M N O P Q R S T U V W X Y Z bracketleft "
    "backslash bracketright asciicircum underscore quoteleft a b c d e f g h i j k l m n o p q r "
    "s t u v w x y z braceleft bar braceright asciitilde - - - - - - - - - - - - - - - - - - - - "
    "- - - - - - - - - - - - - - exclamdown cent sterling fraction yen florin section currency "
    "quotesingle quotedblleft guillemotleft guilsinglleft guilsinglright fi fl - endash dagger "
    "daggerdbl periodcentered - paragraph bullet quotesinglbase quotedblbase quotedblright "
    "guillemotright ellipsis perthousand - questiondown - grave acute circumflex tilde macron "
    "breve dotaccent dieresis - ring cedilla - hungarumlaut ogonek caron emdash - - - - - - - - - "
    "- - - - - - - AE - ordfeminine - - - - Lslash Oslash OE ordmasculine - - - - - ae - - - "
    "dotlessi - - lslash oslash oe germandbls - - - - ");

// In this and the other encodings the position in the list is the code, and a lone hyphen fills a
// code without a glyph: 32 of them put space at 32 and so A at 65. The compiler joins the pieces
// of the literal, so each has to end with a space; without it two names would run together and the
// later glyphs would all move down by one code. This list has minus at 45 and the glyph called
// hyphen at 173. Some names stand twice, such as dieresis at 152 and 168, so a name does not lead
// back to a single code.
constexpr auto kIsoLatin1 = name_list<256>(
    "- - - - - - - - - - - - - - - - - - - - - - - - - - - - - - - - space exclam quotedbl "
    "numbersign dollar percent ampersand quoteright parenleft parenright asterisk plus comma "
    "minus period slash zero one two three four five six seven eight nine colon semicolon less "
    "equal greater question at A B C D E F G H I J K L M N O P Q R S T U V W X Y Z bracketleft "
    "backslash bracketright asciicircum underscore quoteleft a b c d e f g h i j k l m n o p q r "
    "s t u v w x y z braceleft bar braceright asciitilde - - - - - - - - - - - - - - - - - "
    "dotlessi grave acute circumflex tilde macron breve dotaccent dieresis - ring cedilla - "
    "hungarumlaut ogonek caron space exclamdown cent sterling currency yen brokenbar section "
    "dieresis copyright ordfeminine guillemotleft logicalnot hyphen registered macron degree "
    "plusminus twosuperior threesuperior acute mu paragraph periodcentered cedilla onesuperior "
    "ordmasculine guillemotright onequarter onehalf threequarters questiondown Agrave Aacute "
    "Acircumflex Atilde Adieresis Aring AE Ccedilla Egrave Eacute Ecircumflex Edieresis Igrave "
    "Iacute Icircumflex Idieresis Eth Ntilde Ograve Oacute Ocircumflex Otilde Odieresis multiply "
    "Oslash Ugrave Uacute Ucircumflex Udieresis Yacute Thorn germandbls agrave aacute acircumflex "
    "atilde adieresis aring ae ccedilla egrave eacute ecircumflex edieresis igrave iacute "
    "icircumflex idieresis eth ntilde ograve oacute ocircumflex otilde odieresis divide oslash "
    "ugrave uacute ucircumflex udieresis yacute thorn ydieresis ");

// Here the familiar codes lead to other shapes: 48 to 57 are old-style digits, 65 is asuperior and
// 97 is Asmall, the small capital that takes the place of the letter a. A text shown with this
// encoding therefore needs a font that has these names. The gaps lie among the letters as well,
// for example at 70 to 72 between esuperior and isuperior, and their hyphens have to stay for
// isuperior to remain at 73.
constexpr auto kExpert = name_list<256>(
    "- - - - - - - - - - - - - - - - - - - - - - - - - - - - - - - - space exclamsmall "
    "Hungarumlautsmall - dollaroldstyle dollarsuperior ampersandsmall Acutesmall "
    "parenleftsuperior parenrightsuperior twodotenleader onedotenleader comma hyphen period "
    "fraction zerooldstyle oneoldstyle twooldstyle threeoldstyle fouroldstyle fiveoldstyle "
    "sixoldstyle sevenoldstyle eightoldstyle nineoldstyle colon semicolon commasuperior "
    "threequartersemdash periodsuperior questionsmall - asuperior bsuperior centsuperior "
    "dsuperior esuperior - - - isuperior - - lsuperior msuperior nsuperior osuperior - - "
    "rsuperior ssuperior tsuperior - ff fi fl ffi ffl parenleftinferior - parenrightinferior "
    "Circumflexsmall hyphensuperior Gravesmall Asmall Bsmall Csmall Dsmall Esmall Fsmall Gsmall "
    "Hsmall Ismall Jsmall Ksmall Lsmall Msmall Nsmall Osmall Psmall Qsmall Rsmall Ssmall Tsmall "
    "Usmall Vsmall Wsmall Xsmall Ysmall Zsmall colonmonetary onefitted rupiah Tildesmall - - - - "
    "- - - - - - - - - - - - - - - - - - - - - - - - - - - - - - exclamdownsmall centoldstyle "
    "Lslashsmall - - Scaronsmall Zcaronsmall Dieresissmall Brevesmall Caronsmall - Dotaccentsmall "
    "- - Macronsmall - - figuredash hypheninferior - - Ogoneksmall Ringsmall Cedillasmall - - - "
    "onequarter onehalf threequarters questiondownsmall oneeighth threeeighths fiveeighths "
    "seveneighths onethird twothirds - - zerosuperior onesuperior twosuperior threesuperior "
    "foursuperior fivesuperior sixsuperior sevensuperior eightsuperior ninesuperior zeroinferior "
    "oneinferior twoinferior threeinferior fourinferior fiveinferior sixinferior seveninferior "
    "eightinferior nineinferior centinferior dollarinferior periodinferior commainferior "
    "Agravesmall Aacutesmall Acircumflexsmall Atildesmall Adieresissmall Aringsmall AEsmall "
    "Ccedillasmall Egravesmall Eacutesmall Ecircumflexsmall Edieresissmall Igravesmall "
    "Iacutesmall Icircumflexsmall Idieresissmall Ethsmall Ntildesmall Ogravesmall Oacutesmall "
    "Ocircumflexsmall Otildesmall Odieresissmall OEsmall Oslashsmall Ugravesmall Uacutesmall "
    "Ucircumflexsmall Udieresissmall Yacutesmall Thornsmall Ydieresissmall ");

// Up to 126 this differs from kStandard in two places: 39 is quotesingle instead of quoteright,
// and 96 is grave instead of quoteleft. The accented letters begin at 128 with Adieresis. Space
// stands a second time at 202. Codes such as 173 and 176 are left empty here, although
// kMacintoshGlyphs has names, notequal and infinity, at the places that correspond to them.
constexpr auto kMacRoman = name_list<256>(
    "- - - - - - - - - - - - - - - - - - - - - - - - - - - - - - - - space exclam quotedbl "
    "numbersign dollar percent ampersand quotesingle parenleft parenright asterisk plus comma "
    "hyphen period slash zero one two three four five six seven eight nine colon semicolon less "
    "equal greater question at A B C D E F G H I J K L M N O P Q R S T U V W X Y Z bracketleft "
    "backslash bracketright asciicircum underscore grave a b c d e f g h i j k l m n o p q r s t "
    "u v w x y z braceleft bar braceright asciitilde - Adieresis Aring Ccedilla Eacute Ntilde "
    "Odieresis Udieresis aacute agrave acircumflex adieresis atilde aring ccedilla eacute egrave "
    "ecircumflex edieresis iacute igrave icircumflex idieresis ntilde oacute ograve ocircumflex "
    "odieresis otilde uacute ugrave ucircumflex udieresis dagger degree cent sterling section "
    "bullet paragraph germandbls registered copyright trademark acute dieresis - AE Oslash - "
    "plusminus - - yen mu - - - - - ordfeminine ordmasculine - ae oslash questiondown exclamdown "
    "logicalnot - florin - - guillemotleft guillemotright ellipsis space Agrave Atilde Otilde OE "
    "oe endash emdash quotedblleft quotedblright quoteleft quoteright divide - ydieresis "
    "Ydieresis fraction currency guilsinglleft guilsinglright fi fl daggerdbl periodcentered "
    "quotesinglbase quotedblbase perthousand Acircumflex Ecircumflex Aacute Edieresis Egrave "
    "Iacute Icircumflex Idieresis Igrave Oacute Ocircumflex - Ograve Uacute Ucircumflex Ugrave "
    "dotlessi circumflex tilde macron breve dotaccent ring cedilla hungarumlaut ogonek caron ");

// Not a variant of kExpert that could be derived from it, although both agree on long runs such as
// the digits at 48 to 57 and the small capitals from 97. Others have moved: centoldstyle is at 35
// here and at 162 there, onequarter at 71 here and at 188 there, and 95 is hypheninferior here but
// hyphensuperior there. A change to one list must not be carried over to the other unchecked.
constexpr auto kMacExpert = name_list<256>(
    "- - - - - - - - - - - - - - - - - - - - - - - - - - - - - - - - space exclamsmall "
    "Hungarumlautsmall centoldstyle dollaroldstyle dollarsuperior ampersandsmall Acutesmall "
    "parenleftsuperior parenrightsuperior twodotenleader onedotenleader comma hyphen period "
    "fraction zerooldstyle oneoldstyle twooldstyle threeoldstyle fouroldstyle fiveoldstyle "
    "sixoldstyle sevenoldstyle eightoldstyle nineoldstyle colon semicolon - threequartersemdash - "
    "questionsmall - - - - Ethsmall - - onequarter onehalf threequarters oneeighth threeeighths "
    "fiveeighths seveneighths onethird twothirds - - - - - - ff fi fl ffi ffl parenleftinferior - "
    "parenrightinferior Circumflexsmall hypheninferior Gravesmall Asmall Bsmall Csmall Dsmall "
    "Esmall Fsmall Gsmall Hsmall Ismall Jsmall Ksmall Lsmall Msmall Nsmall Osmall Psmall Qsmall "
    "Rsmall Ssmall Tsmall Usmall Vsmall Wsmall Xsmall Ysmall Zsmall colonmonetary onefitted "
    "rupiah Tildesmall - - asuperior centsuperior - - - - Aacutesmall Agravesmall "
    "Acircumflexsmall Adieresissmall Atildesmall Aringsmall Ccedillasmall Eacutesmall Egravesmall "
    "Ecircumflexsmall Edieresissmall Iacutesmall Igravesmall Icircumflexsmall Idieresissmall "
    "Ntildesmall Oacutesmall Ogravesmall Ocircumflexsmall Odieresissmall Otildesmall Uacutesmall "
    "Ugravesmall Ucircumflexsmall Udieresissmall - eightsuperior fourinferior threeinferior "
    "sixinferior eightinferior seveninferior Scaronsmall - centinferior twoinferior - "
    "Dieresissmall - Caronsmall osuperior fiveinferior - commainferior periodinferior Yacutesmall "
    "- dollarinferior - - Thornsmall - nineinferior zeroinferior Zcaronsmall AEsmall Oslashsmall "
    "questiondownsmall oneinferior Lslashsmall - - - - - - Cedillasmall - - - - - OEsmall "
    "figuredash hyphensuperior - - - - exclamdownsmall - Ydieresissmall - onesuperior twosuperior "
    "threesuperior foursuperior fivesuperior sixsuperior sevensuperior ninesuperior zerosuperior "
    "- esuperior rsuperior tsuperior - - isuperior ssuperior dsuperior - - - - - lsuperior "
    "Ogoneksmall Brevesmall Macronsmall bsuperior nsuperior msuperior commasuperior "
    "periodsuperior Dotaccentsmall Ringsmall - - - - ");

// From 32 up this list has no gaps. Codes that would otherwise be empty are given to bullet, which
// stands at 127, 129, 141, 143, 144 and 157 besides its own place at 149. Space is repeated at 160
// and hyphen at 173. Code 128 is Euro, and the quotation marks and dashes lie between 130 and 151,
// where kIsoLatin1 has accents or nothing.
constexpr auto kWinAnsi = name_list<256>(
    "- - - - - - - - - - - - - - - - - - - - - - - - - - - - - - - - space exclam quotedbl "
    "numbersign dollar percent ampersand quotesingle parenleft parenright asterisk plus comma "
    "hyphen period slash zero one two three four five six seven eight nine colon semicolon less "
    "equal greater question at A B C D E F G H I J K L M N O P Q R S T U V W X Y Z bracketleft "
    "backslash bracketright asciicircum underscore grave a b c d e f g h i j k l m n o p q r s t "
    "u v w x y z braceleft bar braceright asciitilde bullet Euro bullet quotesinglbase florin "
    "quotedblbase ellipsis dagger daggerdbl circumflex perthousand Scaron guilsinglleft OE bullet "
    "Zcaron bullet bullet quoteleft quoteright quotedblleft quotedblright bullet endash emdash "
    "tilde trademark scaron guilsinglright oe bullet zcaron Ydieresis space exclamdown cent "
    "sterling currency yen brokenbar section dieresis copyright ordfeminine guillemotleft "
    "logicalnot hyphen registered macron degree plusminus twosuperior threesuperior acute mu "
    "paragraph periodcentered cedilla onesuperior ordmasculine guillemotright onequarter onehalf "
    "threequarters questiondown Agrave Aacute Acircumflex Atilde Adieresis Aring AE Ccedilla "
    "Egrave Eacute Ecircumflex Edieresis Igrave Iacute Icircumflex Idieresis Eth Ntilde Ograve "
    "Oacute Ocircumflex Otilde Odieresis multiply Oslash Ugrave Uacute Ucircumflex Udieresis "
    "Yacute Thorn germandbls agrave aacute acircumflex atilde adieresis aring ae ccedilla egrave "
    "eacute ecircumflex edieresis igrave iacute icircumflex idieresis eth ntilde ograve oacute "
    "ocircumflex otilde odieresis divide oslash ugrave uacute ucircumflex udieresis yacute thorn "
    "ydieresis ");

// The glyphs begin earlier than in the other encodings: only 24 hyphens come first, and the eight
// accents from breve at 24 to tilde at 31 fill the codes up to space at 32. Codes 127, 159 and 173
// are empty. From 161 on the list agrees with kWinAnsi except for 173, but below that it goes its
// own way: Euro is at 160 here and at 128 there, and bullet is at 128 here.
constexpr auto kPdfDoc = name_list<256>(
    "- - - - - - - - - - - - - - - - - - - - - - - - breve caron circumflex dotaccent "
    "hungarumlaut ogonek ring tilde space exclam quotedbl numbersign dollar percent ampersand "
    "quotesingle parenleft parenright asterisk plus comma hyphen period slash zero one two three "
    "four five six seven eight nine colon semicolon less equal greater question at A B C D E F G "
    "H I J K L M N O P Q R S T U V W X Y Z bracketleft backslash bracketright asciicircum "
    "underscore grave a b c d e f g h i j k l m n o p q r s t u v w x y z braceleft bar "
    "braceright asciitilde - bullet dagger daggerdbl ellipsis emdash endash florin fraction "
    "guilsinglleft guilsinglright minus perthousand quotedblbase quotedblleft quotedblright "
    "quoteleft quoteright quotesinglbase trademark fi fl Lslash OE Scaron Ydieresis Zcaron "
    "dotlessi lslash oe scaron zcaron - Euro exclamdown cent sterling currency yen brokenbar "
    "section dieresis copyright ordfeminine guillemotleft logicalnot - registered macron degree "
    "plusminus twosuperior threesuperior acute mu paragraph periodcentered cedilla onesuperior "
    "ordmasculine guillemotright onequarter onehalf threequarters questiondown Agrave Aacute "
    "Acircumflex Atilde Adieresis Aring AE Ccedilla Egrave Eacute Ecircumflex Edieresis Igrave "
    "Iacute Icircumflex Idieresis Eth Ntilde Ograve Oacute Ocircumflex Otilde Odieresis multiply "
    "Oslash Ugrave Uacute Ucircumflex Udieresis Yacute Thorn germandbls agrave aacute acircumflex "
    "atilde adieresis aring ae ccedilla egrave eacute ecircumflex edieresis igrave iacute "
    "icircumflex idieresis eth ntilde ograve oacute ocircumflex otilde odieresis divide oslash "
    "ugrave uacute ucircumflex udieresis yacute thorn ydieresis ");

// The position here is a glyph number and not a character code, and there are 258 entries, so this
// list can't serve as an encoding. Up to asciitilde the number is the Mac code less 29: space is 3
// for code 32, and A is 36 for code 65. From Adieresis, 98 for code 128, it is the code less 30,
// because code 127 has no glyph. That goes on to caron at 225; the 32 names from Lslash at 226 to
// dcroat at 257 have no Mac code at all.
constexpr auto kMacintoshGlyphs = name_list<258>(
    "- .null nonmarkingreturn space exclam quotedbl numbersign dollar percent ampersand "
    "quotesingle parenleft parenright asterisk plus comma hyphen period slash zero one two three "
    "four five six seven eight nine colon semicolon less equal greater question at A B C D E F G "
    "H I J K L M N O P Q R S T U V W X Y Z bracketleft backslash bracketright asciicircum "
    "underscore grave a b c d e f g h i j k l m n o p q r s t u v w x y z braceleft bar "
    "braceright asciitilde Adieresis Aring Ccedilla Eacute Ntilde Odieresis Udieresis aacute "
    "agrave acircumflex adieresis atilde aring ccedilla eacute egrave ecircumflex edieresis "
    "iacute igrave icircumflex idieresis ntilde oacute ograve ocircumflex odieresis otilde uacute "
    "ugrave ucircumflex udieresis dagger degree cent sterling section bullet paragraph germandbls "
    "registered copyright trademark acute dieresis notequal AE Oslash infinity plusminus "
    "lessequal greaterequal yen mu partialdiff summation product pi integral ordfeminine "
    "ordmasculine Omega ae oslash questiondown exclamdown logicalnot radical florin approxequal "
    "Delta guillemotleft guillemotright ellipsis nonbreakingspace Agrave Atilde Otilde OE oe "
    "endash emdash quotedblleft quotedblright quoteleft quoteright divide lozenge ydieresis "
    "Ydieresis fraction currency guilsinglleft guilsinglright fi fl daggerdbl periodcentered "
    "quotesinglbase quotedblbase perthousand Acircumflex Ecircumflex Aacute Edieresis Egrave "
    "Iacute Icircumflex Idieresis Igrave Oacute Ocircumflex apple Ograve Uacute Ucircumflex "
    "Ugrave dotlessi circumflex tilde macron breve dotaccent ring cedilla hungarumlaut ogonek "
    "caron Lslash lslash Scaron scaron Zcaron zcaron brokenbar Eth eth Yacute yacute Thorn thorn "
    "minus multiply onesuperior twosuperior threesuperior onehalf onequarter threequarters franc "
    "Gbreve gbreve Idotaccent Scedilla scedilla Cacute cacute Ccaron ccaron dcroat ");

// The array that systemdict has as StandardEncoding, kept so that standard_encoding can index it
// without a dictionary lookup. It is set by encodings_init.
ps_object standard;

// Builds the array completely, then locks it and enters it last, so a failure on the way leaves no
// half-filled encoding in the dictionary. The array is also handed back in encoding, whose
// contents count only if the result is true.
bool define_encoding(const ps_object& dict, std::string_view name,
                     std::span<const std::string_view> glyphs, ps_object& encoding) {
  // The array has to be in global VM, since a global dictionary such as systemdict may not refer
  // to a composite object in local VM.
  VmMode global(true);
  name_record* key = cache_name(name);
  // The array gets as many elements as the table has names, which keeps the loop below within its
  // bounds.
  if (!key || !make_array(glyphs.size(), encoding)) return false;
  for (size_t code = 0; code < glyphs.size(); ++code) {
    name_record* record = cache_name(glyphs[code]);
    if (!record) return false;
    ps_object& slot = encoding.array[code];
    // The assignment that follows replaces the whole object, flags included. The flags that the
    // slot has had since make_array are therefore saved first and put back afterwards; only the
    // type and the value become those of the name.
    uint8_t flags = slot.flags;
    slot = ps_name(record);
    slot.flags = flags;
  }
  // In PostScript the access to an array belongs to the object that refers to it and not to the
  // elements. It must be set before the insertion, or the dictionary would hold an object through
  // which programs could still write.
  encoding.set_access(kReadOnly);
  return dict_insert_name(dict, ps_name(key), encoding);
}

}  // namespace

// The chain stops at the first failure, and what was entered before that stays in its dictionary.
// A false result thus means that an unknown number of the later encodings is missing.
bool encodings_init() {
  // Takes the arrays that nothing here needs again; each call overwrites the one before, and the
  // dictionaries keep them.
  ps_object other;
  return define_encoding(systemdict, "StandardEncoding", kStandard, standard) &&
         define_encoding(systemdict, "ISOLatin1Encoding", kIsoLatin1, other) &&
         define_encoding(internaldict, "ExpertEncoding", kExpert, other) &&
         define_encoding(internaldict, "MacRomanEncoding", kMacRoman, other) &&
         define_encoding(internaldict, "MacExpertEncoding", kMacExpert, other) &&
         define_encoding(internaldict, "WinAnsiEncoding", kWinAnsi, other) &&
         define_encoding(internaldict, "PDFDocEncoding", kPdfDoc, other);
}

// A uint8_t can't exceed 255, so no index lies outside the 256 elements. Code 65, for example,
// gives the record of the name A. There is no check that encodings_init has run.
name_record* standard_encoding(uint8_t code) {
  return standard.array[code].name;
}
// Gives the text of the name and not its record, and reads the constant table, so it works at any
// time and takes no VM. The characters are static, and the view may be kept.
std::string_view mac_roman_encoding(uint8_t code) {
  return kMacRoman[code];
}
// As for the Mac table, but with a name for each code from 32 up: 128 gives Euro, and 129 gives
// bullet.
std::string_view win_ansi_encoding(uint8_t code) {
  return kWinAnsi[code];
}
// The span stays valid for as long as the program runs. A glyph number comes from a font file and
// may be 258 or more, so it has to be compared with the size before it is used as an index.
std::span<const std::string_view> macintosh_glyph_names() {
  return kMacintoshGlyphs;
}

}  // namespace rip
