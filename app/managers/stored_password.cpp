// Passwords in settings files.
#include "app/managers/stored_password.h"

#include <sodium.h>

#include <array>
#include <vector>

#include "framework/dv_paths.h"
#include "platform/files.h"

namespace rip {
namespace {

using Key = std::array<unsigned char, crypto_secretbox_KEYBYTES>;
// An encrypted password is laid out as nonce, MAC, then ciphertext of the password's own length.
// With 24 and 16 bytes added, 8 characters become 48 bytes, or 96 digits.
constexpr size_t kNonce = crypto_secretbox_NONCEBYTES, kAdded = kNonce + crypto_secretbox_MACBYTES;

std::string key_path() {
  return DvFolder() + "Config/PasswordKey";
}

bool read_key(Key& key) {
  using platform::Error;
  platform::File file;
  size_t got = 0;
  return open_file(key_path(), platform::kRead, file) == Error::none &&
         read_at(file, 0, key.data(), key.size(), got) == Error::none && got == key.size();
}

// It never replaces one that is there: that would lose every password made with it.
bool make_key(Key& key) {
  using namespace platform;
  crypto_secretbox_keygen(key.data());
  const std::string fresh = key_path() + ".new";
  // What an interrupted attempt left behind would make the exclusive creation fail.
  static_cast<void>(delete_file(fresh));
  File file;
  // The steps stop at the first failure, so the key gets its final name only after it is wholly
  // written and synced.
  return open_file(fresh, kWrite | kCreate | kExclusive | kPrivate, file) == Error::none &&
         write_at(file, 0, key.data(), key.size()) == Error::none &&
         sync_file(file) == Error::none && rename_path(fresh, key_path()) == Error::none;
}

}  // namespace

std::optional<std::string> EncryptPassword(std::string_view password) {
  Key key;
  // sodium_init() returns 1 when it has run before, so only a negative result is a failure. A key
  // is made only if none can be read.
  if (sodium_init() < 0 || !(read_key(key) || make_key(key))) return {};
  std::vector<unsigned char> box(kAdded + password.size());
  // A new nonce each time makes equal passwords give different texts. It is stored in front
  // because decrypting needs it.
  randombytes_buf(box.data(), kNonce);
  crypto_secretbox_easy(&box[kNonce], reinterpret_cast<const unsigned char*>(password.data()),
                        password.size(), box.data(), key.data());
  // The extra character is for the terminating zero that sodium_bin2hex() writes.
  std::string digits(2 * box.size() + 1, 0);
  return sodium_bin2hex(digits.data(), digits.size(), box.data(), box.size());
}

std::optional<std::string> DecryptPassword(std::string_view text) {
  Key key;
  std::vector<unsigned char> box(text.size() / 2);
  // The length test comes first, since the subtraction of kAdded below would wrap for a shorter
  // box. With a null end pointer, sodium_hex2bin() fails on trailing characters that are no
  // digits.
  if (box.size() < kAdded || sodium_init() < 0 || !read_key(key) ||
      sodium_hex2bin(box.data(), box.size(), text.data(), text.size(), nullptr, nullptr, nullptr) !=
          0) {
    return {};
  }
  std::string password(box.size() - kAdded, 0);
  // The MAC is checked before anything is decrypted, so another key or an altered text gives
  // nothing instead of garbage.
  if (crypto_secretbox_open_easy(reinterpret_cast<unsigned char*>(password.data()), &box[kNonce],
                                 box.size() - kNonce, box.data(), key.data()) != 0) {
    return {};
  }
  return password;
}

}  // namespace rip
