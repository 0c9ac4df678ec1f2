// Page buffers as pictures that every viewer shows, or as digests.
#pragma once

#include <string>

enum class PictureFormat {
  pnm,     // PBM, PGM, PPM, or PAM for CMYK
  png,     // CMYK is turned into RGB
  digest,  // no file
};

// Writes `name` with the ending that fits, and answers the file's name or the digest. Throws
// std::runtime_error with a message.
std::string write_picture(const std::string& page_buffer, const std::string& name,
                          PictureFormat format);
