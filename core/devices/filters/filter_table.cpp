// The filters that are always there, by name.
#include "core/devices/filters/codecs.h"

namespace rip {

namespace {

// Each entry ties a name to direction flags, the file methods to use and a function that makes the
// codec. Many filters share decode_filter_methods or encode_filter_methods and differ in their
// codec, while an entry with a null maker has file methods of its own. filter_table_find() is the
// way in and hands out pointers into the constant table.
constexpr uint32_t kCompressed = kFileInput | kFileCompressing;

// Names that stand for what a filter reads from, and are no filters.
FilterCodec* make_no_codec(const ps_object* /*parameters*/, PsError& error) {
  // These names are found like the others, so the refusal comes when a codec is asked for: null,
  // with ioerror as the reason.
  error = PsError::ioerror;
  return nullptr;
}

// The names differ from each other, so the order of the entries does not affect a search.
// RC4Encode and RC4Decode share one maker and differ only in direction and file methods.
const filter_table_entry kFilters[] = {
    {"%string", kFileInput, &decode_filter_methods, make_no_codec},
    {"%procedure", kFileInput, &decode_filter_methods, make_no_codec},
    {"%eexec", kFileInput, &eexec_methods, make_eexec_decoder},
    {"EExecEncode", kFileOutput, &encode_filter_methods, make_eexec_encoder},
    {"ASCIIHexEncode", kFileOutput, &encode_filter_methods, make_ascii_hex_encoder},
    {"ASCIIHexDecode", kFileInput, &decode_filter_methods, make_ascii_hex_decoder},
    {"ASCII85Encode", kFileOutput, &encode_filter_methods, make_ascii85_encoder},
    {"ASCII85Decode", kFileInput, &decode_filter_methods, make_ascii85_decoder},
    {"LZWEncode", kFileOutput, &encode_filter_methods, make_lzw_encoder},
    {"LZWDecode", kCompressed, &decode_filter_methods, make_lzw_decoder},
    {"RunLengthEncode", kFileOutput, &run_length_encode_methods, nullptr},
    {"RunLengthDecode", kCompressed, &decode_filter_methods, make_run_length_decoder},
    {"CCITTFaxEncode", kFileOutput, &encode_filter_methods, make_ccitt_encoder},
    {"CCITTFaxDecode", kCompressed, &decode_filter_methods, make_ccitt_decoder},
    {"DCTEncode", kFileOutput, &encode_filter_methods, make_dct_encoder},
    {"DCTDecode", kCompressed, &decode_filter_methods, make_dct_decoder},
    {"NullEncode", kFileOutput, &encode_filter_methods, make_null_encoder},
    {"SubFileDecode", kFileInput | kFileFraming, &subfile_methods, nullptr},
    {"StreamEncode", kFileOutput, &stream_encode_methods, nullptr},
    {"StreamDecode", kFileInput | kFileFraming, &decode_filter_methods, make_stream_decoder},
    {"ReusableStreamDecode", kFileInput | kFileReusableStream, &reusable_stream_methods, nullptr},
    {"FlateEncode", kFileOutput, &encode_filter_methods, make_flate_encoder},
    {"FlateDecode", kCompressed, &decode_filter_methods, make_flate_decoder},
    {"DecodeType1C", kFileInput, &decode_filter_methods, make_type1c_decoder},
    {"DecodeTrueType", kFileInput, &decode_filter_methods, make_truetype_decoder},
    {"RC4Encode", kFileOutput, &encode_filter_methods, make_rc4_codec},
    {"RC4Decode", kFileInput, &decode_filter_methods, make_rc4_codec},
    {"ramdcs", kFileInput, &decode_filter_methods, make_ramdcs_decoder},
    {"PCLRowDecode", kFileInput, &decode_filter_methods, make_pcl_row_decoder},
    {"TBCPDecode", kFileInput, &decode_filter_methods, make_tagged_binary_decoder},
    {"ZiredOZAZavEVID", kFileInput, &line_work_methods, nullptr},
};

}  // namespace

// Compares whole names, case included, one entry after the other: "flatedecode" finds nothing. The
// entry belongs to the table and stays valid for the whole run; an unknown name gives null.
const filter_table_entry* filter_table_find(std::string_view name) {
  for (const filter_table_entry& entry : kFilters) {
    if (entry.name == name) return &entry;
  }
  return nullptr;
}

}  // namespace rip
