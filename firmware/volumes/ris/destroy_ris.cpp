// Taking the configuration record off a drive that no volume uses.
#include "firmware/volumes/ris/destroy_ris.h"

#include "firmware/drives/drive/drive_cache.h"
#include "firmware/drives/drive/drive_commands.h"
#include "firmware/drives/drive/metadata.h"
#include "firmware/records/drives/drive_parms.h"
#include "firmware/runtime/resource/buffers.h"
#include "firmware/volumes/raid/recovery/retry.h"

namespace tarvo {
namespace {

bool overwrite_copies(unsigned drive)
{
    constexpr u32 BLOCKS = 128;
    const sector_buffer zeros = XRRAM_buffer(BLOCKS);
    zeros.clear();

    const pooled_logical lreq;
    const drive_commands commands(drive, lreq, zeros);
    bool destroyed = true;
    for (u32 place : {METADATA_OLD_RIS, METADATA_RIS, METADATA_RIS_SECOND_COPY}) {
        const u64 block = drive_params[drive].metadata_start + place;
        internal_cmd write = commands.describe(write_opcode(block, BLOCKS), BLOCKS * BLOCK_BYTES);
        write.block = block;
        destroyed &= !status_failed(internal_command_wait(write));
    }
    return destroyed;
}

}  // namespace

bool corrupt_ris(unsigned drive)
{
    // What a drive has failed to flush is lost, whatever its next flush says, so it is written again.
    constexpr unsigned ATTEMPTS = 3;
    for (unsigned attempt = 1; attempt <= ATTEMPTS; attempt++) {
        const u32 losses = drive_cache_losses(drive);
        const bool destroyed = overwrite_copies(drive) && !status_failed(synchronize_drive_cache(drive, 0, 0));
        if (drive_cache_losses(drive) != losses)
            continue;
        if (destroyed)
            drive_params[drive].disk_has_RIS_present = 0;
        return destroyed;
    }
    return false;
}

}  // namespace tarvo
