// The metadata area: the last METADATA_BLOCKS of every drive in RAID mode, which never hold a volume's data.
#pragma once
#include "firmware/base/records.h"
#include "firmware/protocol/record_signature.h"
#include "firmware/records/requests/request_status.h"

namespace tarvo {

// The map of the area, in blocks from the drive's `metadata_start`. The record is at METADATA_RIS.
constexpr u32 METADATA_OLD_RIS = 207;  // where older controllers kept the configuration
constexpr u32 METADATA_RIS_SECOND_COPY = 2724;
constexpr u32 METADATA_DRIVE_FIRMWARE = 16384;
constexpr u32 METADATA_MONITOR_DATA = 25088;
constexpr u32 METADATA_FAILED_DRIVE_RECORD = 25168;
constexpr u32 METADATA_REMAP_SLOTS = 25368;
constexpr u32 METADATA_HOST_WELLNESS = 25376;
constexpr u32 METADATA_DRIVE_SPECIFIC = 25480;
constexpr u32 METADATA_LINK_TEST = 65504;

// All of these take a block of the area and a buffer that a device can reach, and return the internal command's status.
// `copies` is that of internal_op: how many times in a row a write stores the buffer.

// Task context: these wait, and try up to three times. A write that succeeds is past the drive's write cache. A drive
// in HBA mode is not written.
[[nodiscard]] request_status metadata_write(unsigned drive, u32 block, u32 bytes, void *buffer, preq_struct *preq,
                                            logical_request *lreq, u8 copies);
[[nodiscard]] request_status metadata_read_wait(unsigned drive, u32 block, u32 bytes, void *buffer, preq_struct *preq,
                                                logical_request *lreq);

// This only queues the command. The caller has set the logical request's `physical_count` to the number of commands
// that he queues on it. Each stored image of a write begins with the prefix, when there is one.
[[nodiscard]] request_status metadata_write_no_wait(unsigned drive, u32 block, u32 prefix_bytes, void *prefix,
                                                    u32 bytes, void *buffer, preq_struct *preq, logical_request *lreq,
                                                    u8 copies);

// Task context. Whether the drive shows the signature of a configuration record, valid or not. The buffer takes a
// block.
bool drive_has_orlan_metadata(unsigned drive, logical_request *lreq, void *buffer);

}  // namespace tarvo
