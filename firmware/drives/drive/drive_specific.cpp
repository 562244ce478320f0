// Reads and writes the per-drive record.
#include "firmware/drives/drive/drive_specific.h"

#include "firmware/base/crc32.h"
#include "firmware/drives/drive/drive_commands.h"
#include "firmware/drives/drive/identify/device_info.h"
#include "firmware/drives/drive/metadata.h"
#include "firmware/records/drives/device_table.h"
#include "firmware/records/drives/drive_parms.h"
#include "firmware/records/volumes/membership.h"
#include "firmware/runtime/resource/buffers.h"
#include "firmware/runtime/resource/console_output.h"

namespace tarvo {
namespace {

// Moves one record between memory and a drive's metadata area, sealed with a CRC, a magic number
// and a version. Both public functions first let keeps_record() judge the index, then go through
// transfer(), which finds the buffer and the requests and waits for the drive. The writer computes
// the CRC as its last step, and the reader computes it again before it hands anything out.
constexpr unsigned MAX_PHYSICAL_DRIVES = 255;

bool keeps_record(unsigned drive)
{
    // Both range tests come before drive_params is indexed, so 300, say, is turned away without a
    // look at the table.
    if (drive >= MAX_PHYSICAL_DRIVES)
        UART_Print(0, "%u is greater than MAX_PHYSICAL_DRIVES %u\n", drive, MAX_PHYSICAL_DRIVES);
    else if (drive >= PALMGR.MaxDrivesOnCtlr || !drive_params[drive].drive_present)
        UART_Print(0, "D%03u is not present\n", drive);
    else
        return is_device_raid_mode(drive);
    return false;
}

u32 crc_of(const drive_specific_record &record)
{
    // Covers everything behind the CRC, which must stay the first field with magic right after it;
    // otherwise this length would not fit the range.
    return crc32(&record.header.magic, sizeof(record) - sizeof(record.header.crc));
}

enum direction { READING, WRITING };

// `record` is what to write, or takes what was read.
bool transfer(direction way, unsigned drive, drive_specific_record &record)
{
    const sector_buffer buffer = XRRAM_buffer(DRIVE_SPECIFIC_BLOCKS, MEM_NO_WAIT);
    if (!buffer) {
        sob_error("No memory\n");
        return false;
    }
    buffer.clear();
    buffer.as<drive_specific_record>() = record;

    const pooled_logical lreq;
    // Made only for its paired physical request, which is given back before lreq is freed, as
    // locals are destroyed in reverse order.
    const drive_commands commands(drive, lreq);
    constexpr u32 BYTES = DRIVE_SPECIFIC_BLOCKS * BLOCK_BYTES;
    const request_status status =
        way == WRITING ? metadata_write(drive, METADATA_DRIVE_SPECIFIC, BYTES, buffer, commands.physical, lreq, 1)
                       : metadata_read_wait(drive, METADATA_DRIVE_SPECIFIC, BYTES, buffer, commands.physical, lreq);
    if (!status_succeeded(status))
        UART_Print(0, "Drive Specific command failed on D%03u, status = %u, validate_inputs = %s\n", drive, status.bits,
                   drive_params[drive].drive_present ? "true" : "false");
    // Copied back even after a failure, so the result must be checked before the record is used.
    record = buffer.as<drive_specific_record>();
    return status_succeeded(status);
}

}  // namespace

drive_specific_result drive_specific_read(unsigned drive, drive_specific_record *record)
{
    if (!keeps_record(drive))
        return drive_specific_result::not_for_this_drive;
    // Read into a local, so the caller's record stays untouched unless all checks pass.
    drive_specific_record stored{};
    if (!transfer(READING, drive, stored))
        return drive_specific_result::failed;

    if (stored.header.crc != crc_of(stored) || stored.header.magic != DRIVE_SPECIFIC_MAGIC ||
        stored.header.version != DRIVE_SPECIFIC_VERSION) {
        UART_Print(0, "Drive Specific data was invalid on D%03u\n", drive);
        return drive_specific_result::failed;
    }
    *record = stored;
    return drive_specific_result::done;
}

drive_specific_result drive_specific_bw_write(unsigned drive, const stored_bandwidth &bandwidth)
{
    if (!keeps_record(drive) || !configured(drive))
        return drive_specific_result::not_for_this_drive;

    drive_specific_record record = {.header = {.magic = DRIVE_SPECIFIC_MAGIC,
                                               .version = DRIVE_SPECIFIC_VERSION,
                                               .valid_length = sizeof(record),
                                               .drive_id = drive},
                                    .bandwidth = bandwidth};
    // Any field changed after this would make the record invalid when it is read back.
    record.header.crc = crc_of(record);
    return transfer(WRITING, drive, record) ? drive_specific_result::done : drive_specific_result::failed;
}

}  // namespace tarvo
