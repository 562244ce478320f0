// What each disk was last given of the record, to tell whether one that is pulled and put back has been used elsewhere.
#include "firmware/volumes/ris/last_copies.h"

#include <cstring>

#include "firmware/base/checksum.h"
#include "firmware/records/drives/drive_parms.h"
#include "firmware/runtime/rtos_lin/rtos.h"

namespace tarvo {
namespace {

struct last_copies {
    u32 crc[2];  // of the latest record, and of the one before it
    u8 serial_number[sizeof(ris_device::identity)];
};
last_copies given[MAX_DRIVES];  // under the global lock

}  // namespace

void note_copy(unsigned drive, u32 crc)
{
    interrupts_off lock;
    last_copies &last = given[drive];
    last.crc[1] = last.crc[0];
    last.crc[0] = crc;
    memcpy(last.serial_number, drive_params[drive].serial_number, sizeof last.serial_number);
}

bool holds_last_copy(unsigned drive, const void *first_block)
{
    const u8 *header = static_cast<const u8 *>(first_block);
    const u32 crc = load_be32(header + offsetof(ris_header, entry) + offsetof(ris_entry_header, crc));

    interrupts_off lock;
    const last_copies &last = given[drive];
    return header[offsetof(ris_header, drive_id)] == drive && (crc == last.crc[0] || crc == last.crc[1]) &&
           !is_buffer_zero(last.serial_number, sizeof last.serial_number) &&
           memcmp(last.serial_number, drive_params[drive].serial_number, sizeof last.serial_number) == 0;
}

}  // namespace tarvo
