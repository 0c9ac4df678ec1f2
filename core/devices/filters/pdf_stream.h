// The streams of PDF files: reading one out of the file that it lies in, and collecting one that is
// being written until its length is known.
#pragma once

#include <span>

#include "core/devices/files/file_record.h"
#include "core/interp/names.h"

namespace rip {

// The StreamDecode or StreamEncode filter at the bottom of a chain of filters.
file_record* filter_base_file(const ps_object& object);
// Keys of a StreamDecode dictionary that are no part of the stream's own.
std::span<const sys::Number> stream_decode_param_keys();

// ---------------------------------------------------------------- writing, in this order

// Whether the data ends with a line end already, so that the end mark needs none before it.
void stream_set_ends_with_line_end(const ps_object& object, bool ends);
// Whether Length and Adler32 are written later, as objects of their own.
void stream_set_indirect_length(const ps_object& object, bool indirect);
bool stream_indirect_length(const ps_object& object);
bool stream_has_data(const ps_object& object);

// Closes every filter but the bottom one, which `object` then stands for, and puts Length and
// Adler32 into the stream's dictionary.
[[nodiscard]] bool stream_close_and_record_length(ps_object& object);
// Writes what was collected; from then on the stream goes straight to the target, and closing it
// writes the end mark.
[[nodiscard]] bool stream_write_collected(const ps_object& object, file_record* target);

}  // namespace rip
