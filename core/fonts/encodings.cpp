// StandardEncoding and ISOLatin1Encoding.
#include "core/fonts/encodings.h"

#include "core/interp/dict.h"
#include "core/interp/vm.h"

namespace rip {
namespace {

// Glyph names by code from 0, "-" for .notdef.
constexpr std::string_view kStandard =
    "- - - - - - - - - - - - - - - - - - - - - - - - - - - - - - - - space exclam quotedbl "
    "numbersign dollar percent ampersand quoteright parenleft parenright asterisk plus comma "
    "hyphen period slash zero one two three four five six seven eight nine colon semicolon "
    "less equal greater question at A B C D E F G H I J K L M N O P Q R S T U V W X Y Z "
    "bracketleft backslash bracketright asciicircum underscore quoteleft a b c d e f g h i j k "
    "l m n o p q r s t u v w x y z braceleft bar braceright asciitilde - - - - - - - - - - - - "
    "- - - - - - - - - - - - - - - - - - - - - - exclamdown cent sterling fraction yen florin "
    "section currency quotesingle quotedblleft guillemotleft guilsinglleft guilsinglright fi "
    "fl - endash dagger daggerdbl periodcentered - paragraph bullet quotesinglbase "
    "quotedblbase quotedblright guillemotright ellipsis perthousand - questiondown - grave "
    "acute circumflex tilde macron breve dotaccent dieresis - ring cedilla - hungarumlaut "
    "ogonek caron emdash - - - - - - - - - - - - - - - - AE - ordfeminine - - - - Lslash "
    "Oslash OE ordmasculine - - - - - ae - - - dotlessi - - lslash oslash oe germandbls - - - "
    "- ";

constexpr std::string_view kIsoLatin1 =
    "- - - - - - - - - - - - - - - - - - - - - - - - - - - - - - - - space exclam quotedbl "
    "numbersign dollar percent ampersand quoteright parenleft parenright asterisk plus comma "
    "minus period slash zero one two three four five six seven eight nine colon semicolon less "
    "equal greater question at A B C D E F G H I J K L M N O P Q R S T U V W X Y Z bracketleft "
    "backslash bracketright asciicircum underscore quoteleft a b c d e f g h i j k l m n o p q "
    "r s t u v w x y z braceleft bar braceright asciitilde - - - - - - - - - - - - - - - - - "
    "dotlessi grave acute circumflex tilde macron breve dotaccent dieresis - ring cedilla - "
    "hungarumlaut ogonek caron space exclamdown cent sterling currency yen brokenbar section "
    "dieresis copyright ordfeminine guillemotleft logicalnot hyphen registered macron degree "
    "plusminus twosuperior threesuperior acute mu paragraph periodcentered cedilla onesuperior "
    "ordmasculine guillemotright onequarter onehalf threequarters questiondown Agrave Aacute "
    "Acircumflex Atilde Adieresis Aring AE Ccedilla Egrave Eacute Ecircumflex Edieresis Igrave "
    "Iacute Icircumflex Idieresis Eth Ntilde Ograve Oacute Ocircumflex Otilde Odieresis "
    "multiply Oslash Ugrave Uacute Ucircumflex Udieresis Yacute Thorn germandbls agrave aacute "
    "acircumflex atilde adieresis aring ae ccedilla egrave eacute ecircumflex edieresis igrave "
    "iacute icircumflex idieresis eth ntilde ograve oacute ocircumflex otilde odieresis divide "
    "oslash ugrave uacute ucircumflex udieresis yacute thorn ydieresis ";

ps_object standard;

bool define_encoding(int name, std::string_view glyphs, ps_object& encoding) {
  VmMode global(true);
  if (!make_array(256, encoding)) return false;
  for (int code = 0; code < 256; ++code) {
    size_t end = glyphs.find(' ');
    std::string_view glyph = glyphs.substr(0, end);
    glyphs.remove_prefix(end + 1);
    name_record* record = cache_name(glyph == "-" ? ".notdef" : glyph);
    if (!record) return false;
    ps_object& slot = encoding.array[code];
    uint8_t flags = slot.flags;
    slot = ps_name(record);
    slot.flags = flags;
  }
  encoding.set_access(kReadOnly);
  return dict_insert_name(systemdict, name, encoding);
}

}  // namespace

bool encodings_init() {
  ps_object latin;
  return define_encoding(sys::StandardEncoding, kStandard, standard) &&
         define_encoding(sys::ISOLatin1Encoding, kIsoLatin1, latin);
}

name_record* standard_encoding(uint8_t code) {
  return standard.array[code].name;
}

}  // namespace rip
