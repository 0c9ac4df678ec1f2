// The device through which page buffers are read and written: each is a file whose unit is a band.
// A seek selects a band, a read gives its raster, a write stores it.
#pragma once

#include "core/devices/device.h"
#include "core/pagedev/buffers/page_description.h"

namespace rip {

// Its parameter IODevice names the device that has the files.
extern device_type page_buffer_device_type;  // 30
// The same, but a run-length page is read as its blocks and not as a raster. A read fills a buffer
// that lies in the pool of the band_descriptor, and answers the bytes that it has taken.
extern device_type run_buffer_device_type;  // 31

// The device that has the files of such a device; the device itself when it is of another type.
device_entry* page_buffer_files(device_entry* device);

// What its ioctl understands, and the type of the argument. Other codes do nothing.
enum PageBufferControl : int32_t {
  pgb_ioctl_get_description = 128,    // const PageDescription**: stays the page buffer's own
  pgb_ioctl_set_description = 129,    // const PageDescription*; the first makes a new file's header
  pgb_ioctl_set_scratch = 130,        // band_descriptor*: for the reads of device type 31
  pgb_ioctl_set_compression = 131,    // const double*: the share of its size that a band may keep
  pgb_ioctl_stored_size = 132,        // double*: bytes of all bands
  pgb_ioctl_header_version = 133,     // int32_t*: of the file
  pgb_ioctl_format_version = 134,     // int32_t*: of the description
  pgb_ioctl_format_subversion = 135,  // int32_t*
  pgb_ioctl_line_complete = 136,      // const bool*: whether the writes of run lines end their line
  pgb_ioctl_get_screens = 137,        // const rle_screen_record**: those that type 31 has read
  // "pagebuffer" knows these too.
  pgb_ioctl_get_coding = 140,  // std::optional<BandCoding>*: stays empty when it takes only rasters
  pgb_ioctl_write_coded = 141,  // const CodedBand*, coded that way: in place of a write
  // Only "pagebuffer" knows these. What it is given coded has been converted before.
  pgb_ioctl_get_conversion = 142,   // std::shared_ptr<const BandConversion>*: null without one
  pgb_ioctl_write_converted = 143,  // const std::span<const uint8_t>*: in place of a write
};

}  // namespace rip
