// The makers of the built-in codecs, as the filter table lists them.
#pragma once

#include "core/devices/filters/filter.h"

namespace rip {

// Declares makers with one common signature, so that a table can hold them as function pointers,
// and beside them the method tables of filters that need more than a codec.
FilterCodec* make_ascii_hex_decoder(const ps_object* parameters, PsError& error);
FilterCodec* make_ascii_hex_encoder(const ps_object* parameters, PsError& error);
FilterCodec* make_ascii85_decoder(const ps_object* parameters, PsError& error);
FilterCodec* make_ascii85_encoder(const ps_object* parameters, PsError& error);
FilterCodec* make_pcl_row_decoder(const ps_object* parameters, PsError& error);
FilterCodec* make_run_length_decoder(const ps_object* parameters, PsError& error);
FilterCodec* make_lzw_decoder(const ps_object* parameters, PsError& error);
FilterCodec* make_lzw_encoder(const ps_object* parameters, PsError& error);
FilterCodec* make_flate_decoder(const ps_object* parameters, PsError& error);
FilterCodec* make_flate_encoder(const ps_object* parameters, PsError& error);
// Null means failure. When the dictionary itself does not match, the error is left pending and
// `error` is not touched, so a caller has to allow for both.
FilterCodec* make_ccitt_decoder(const ps_object* parameters, PsError& error);
FilterCodec* make_ccitt_encoder(const ps_object* parameters, PsError& error);
FilterCodec* make_dct_decoder(const ps_object* parameters, PsError& error);
FilterCodec* make_dct_encoder(const ps_object* parameters, PsError& error);
FilterCodec* make_null_encoder(const ps_object* parameters, PsError& error);
FilterCodec* make_eexec_decoder(const ps_object* parameters, PsError& error);
// Encrypts just what it is given, as raw bytes. The decoder throws away the first four bytes it
// decrypts, so whoever writes a section must supply them.
FilterCodec* make_eexec_encoder(const ps_object* parameters, PsError& error);
FilterCodec* make_rc4_codec(const ps_object* parameters, PsError& error);
FilterCodec* make_stream_decoder(const ps_object* parameters, PsError& error);
FilterCodec* make_tagged_binary_decoder(const ps_object* parameters, PsError& error);
// These lie with the fonts.
FilterCodec* make_type1c_decoder(const ps_object* parameters, PsError& error);
FilterCodec* make_truetype_decoder(const ps_object* parameters, PsError& error);

// Those with operands or methods of their own.
extern const file_methods run_length_encode_methods;
extern const file_methods subfile_methods;
FilterCodec* make_ramdcs_decoder(const ps_object* parameters, PsError& error);
extern const file_methods line_work_methods;
// The usual decoding methods but for two: filling delivers a single byte each time, and closing
// takes systemdict off the dictionary stack if it is on top there.
extern const file_methods eexec_methods;
extern const file_methods stream_encode_methods;
extern const file_methods reusable_stream_methods;

}  // namespace rip
