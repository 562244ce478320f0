// INJECT_FAULTS and MARK_BAD_SECTOR.
#include "firmware/commands/bmic/maintenance/fault_commands.h"

#include "firmware/bkgnd/fault_injection.h"
#include "firmware/commands/bmic/handler.h"
#include "firmware/records/drives/device_table.h"
#include "firmware/records/drives/drive_parms.h"
#include "firmware/runtime/resource/console_output.h"
#include "firmware/volumes/raid/recovery/mark_bad.h"

namespace tarvo {
namespace {

constexpr const char *MARK_BAD = "bmic_mark_bad_sector";
constexpr u32 RAW_SECTOR_ROOM = MARK_BAD_BUFFER_BLOCKS * BLOCK_BYTES;

bool is_acceptable(const mark_bad_buffer &asked, u64 block)
{
    if (asked.drive >= PALMGR.MaxDrivesOnCtlr)
        sob_error("%s: bad drive index (%u >= %u)\n", MARK_BAD, asked.drive, unsigned{PALMGR.MaxDrivesOnCtlr});
    else if (u32{asked.first_byte} + asked.bytes > RAW_SECTOR_ROOM)
        sob_error("%s: bytes to invert invalid (%u+%u >= 1024)\n", MARK_BAD, asked.first_byte.get(), asked.bytes);
    else if (!drive_params[asked.drive].drive_present)
        sob_error("%s: target drive (D%03u) is not present\n", MARK_BAD, asked.drive);
    else
        return block < drive_params[asked.drive].blocks && drive_params[asked.drive].offline != OFFLINE_FOR_ERASE;
    return false;
}

}  // namespace

handler_result bmic_inject_faults(logical_request *lreq)
{
    arm_fault_injection(fetch_command_data<inject_faults_buffer>(lreq));
    return HANDLER_FINISHED;
}

handler_result bmic_mark_bad_sector(logical_request *lreq)
{
    // What the host has not sent reads as zeros, and those would name block 0.
    const auto asked = fetch_command_data<mark_bad_buffer>(lreq);
    const u64 block = lreq->cdb[2] & MARK_BAD_LONG_BLOCK ? asked.pblock.get() : static_cast<u32>(asked.pblock);
    if (command_data_bytes(lreq) < offsetof(mark_bad_buffer, pblock) + sizeof(u32) || !is_acceptable(asked, block))
        return finish_command(lreq, STATUS_INVALID);

    const marking_result result = mark_bad_with_stripe_locking(asked.drive, block, asked.bytes, asked.first_byte);
    if (result == marking_result::no_memory)
        sob_warning("%s: unable to allocate required memory\n", MARK_BAD);
    else if (result == marking_result::stripe_is_moving)
        sob_warning("%s: desired stripe is invalid or expanding\n", MARK_BAD);
    else if (result == marking_result::stripe_is_locked)
        sob_warning("%s: desired stripe is already locked\n", MARK_BAD);
    return finish_command(lreq, result == marking_result::marked ? STATUS_GOOD : STATUS_FAILED);
}

}  // namespace tarvo
