// The tables of the active code page, made from the C library's conversions.
#include "framework/code_page.h"

#include <iconv.h>
#include <strings.h>

#include <cerrno>
#include <utility>

namespace rip {
namespace {

// Holds the tables that translate between the bytes of the chosen code page and 16-bit characters,
// in both directions. set_code_page asks iconv about single bytes and, after lead bytes, about
// pairs, and replaces this object only when the new tables are complete. code_page returns a
// reference to it, so a later change shows through references already held.
CodePage active;

class Converter {
 public:
  explicit Converter(const char* from) : handle_(iconv_open("UTF-16LE", from)) {}
  ~Converter() {
    if (is_open()) iconv_close(handle_);
  }
  Converter(const Converter&) = delete;
  Converter& operator=(const Converter&) = delete;

  bool is_open() const { return handle_ != reinterpret_cast<iconv_t>(-1); }

  // The one 16-bit character that these bytes are, or kNone; `is_lead` when there must follow more.
  char16_t convert(std::string bytes, bool& is_lead) {
    // Clears the state left by the previous conversion, which may have stopped in the middle of a
    // character.
    iconv(handle_, nullptr, nullptr, nullptr, nullptr);
    char16_t out[4] = {};
    char* source = bytes.data();
    char* target = reinterpret_cast<char*>(out);
    size_t left = bytes.size(), room = sizeof out;
    size_t result = iconv(handle_, &source, &left, &target, &room);
    is_lead = result == static_cast<size_t>(-1) && errno == EINVAL;
    // Two bytes of output are one UTF-16 unit; a surrogate pair takes four and counts as no
    // character.
    bool converted = result != static_cast<size_t>(-1) && sizeof out - room == 2;
    return converted ? out[0] : CodePage::kNone;
  }

 private:
  iconv_t handle_;
};

void add(CodePage& page, unsigned bytes, char16_t character) {
  page.characters[bytes] = character;
  // The first code added for a character keeps it, so duplicates convert back to that one. Zero
  // marks a free place.
  if (character != CodePage::kNone && page.bytes[character] == 0) {
    page.bytes[character] = static_cast<uint16_t>(bytes);
  }
}

void add_trails(CodePage& page, unsigned lead, Converter& converter) {
  for (unsigned trail = 1; trail < 256; ++trail) {
    bool more;
    std::string pair = {static_cast<char>(lead), static_cast<char>(trail)};
    char16_t character = converter.convert(pair, more);
    if (character == CodePage::kNone) continue;
    // Lead 0x81 with trail 0x40 goes to index 0x8140.
    add(page, lead << 8 | trail, character);
    page.leads[lead] = true;
  }
}

}  // namespace

const CodePage& code_page() {
  return active;
}

bool set_code_page(const std::string& name) {
  // UTF-8 and an unknown name both end with this default page active.
  active = CodePage();
  if (strcasecmp(name.c_str(), "UTF-8") == 0) return true;
  Converter converter(name.c_str());
  if (!converter.is_open()) return false;
  CodePage page{false, std::vector<char16_t>(65536), std::vector<bool>(256),
                std::vector<uint16_t>(65536)};
  bool has_leads = false;
  for (unsigned byte = 1; byte < 256; ++byte) {
    bool is_lead;
    char16_t character = converter.convert({static_cast<char>(byte)}, is_lead);
    add(page, byte, character);
    if (is_lead) add_trails(page, byte, converter);
    has_leads = has_leads || is_lead;
  }
  // A byte without a character still is one where no second byte could go wrong with it.
  for (unsigned byte = 1; byte < 256 && !has_leads; ++byte) {
    // Written directly and not through add, so 0xFFFD gets no byte to convert back to.
    if (page.characters[byte] == CodePage::kNone) page.characters[byte] = 0xFFFD;
  }
  active = std::move(page);
  return true;
}

}  // namespace rip
