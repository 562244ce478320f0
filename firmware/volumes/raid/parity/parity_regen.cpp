// Makes a member's data again from the rest of its parity group.
#include "firmware/volumes/raid/parity/parity_regen.h"

#include "firmware/board/halapi/dma.h"
#include "firmware/drives/core/request_core.h"
#include "firmware/drives/core/request_retry.h"
#include "firmware/drives/core/sg.h"
#include "firmware/protocol/devices/scsi.h"
#include "firmware/protocol/failure_reason.h"
#include "firmware/records/drives/drive_parms.h"
#include "firmware/records/requests/physical_request.h"
#include "firmware/records/requests/scsi_opcodes.h"
#include "firmware/records/volumes/geometry.h"
#include "firmware/records/volumes/ris.h"
#include "firmware/runtime/lockup.h"
#include "firmware/runtime/resource/console_output.h"
#include "firmware/runtime/rtos_lin/rtos.h"
#include "firmware/volumes/raid/common/mapping.h"
#include "firmware/volumes/raid/parity/parity_layout.h"
#include "firmware/volumes/raid/recovery/error_task.h"
#include "firmware/volumes/raid/recovery/mark_bad.h"
#include "firmware/volumes/raid/recovery/regen_reads.h"
#include "firmware/volumes/raid/recovery/regenerate.h"
#include "firmware/volumes/raid/state/fail_drive.h"
#include "firmware/volumes/raid/state/spares.h"

namespace tarvo {

namespace {

constexpr u8 READ_PLAIN = 0;
constexpr u8 READ_WITH_XOR = 1;

constexpr unsigned BACK_OUT_ATTEMPTS = 2;

// A drive may take seconds over each block that it can't read, and the host waits.
constexpr u32 LONGEST_SORTING_TICKS = 5 * TICKS_PER_SECOND;

// Regenerations into an XOR target are not expected. Some of the first are reported.
constexpr int XOR_PATH_REPORT_LIMIT = 100;
constexpr int XOR_PATH_REPORT_INTERVAL = 10;
int xor_path_count;

u16 wait_for_moves(const dma_status &record)
{
    while (record.sequence_count != 0)
        OS_StallExecution(1);
    return record.status;
}

u16 move_now(u32 flags, u64 source, u64 destination, u32 bytes)
{
    dma_status record = {};
    record.sequence_count = 1;
    DMA_SimpleMove(flags, source, destination, bytes, &record);
    return wait_for_moves(record);
}

void clear_recovery_buffer(u32 blocks)
{
    dma_status record = {};
    record.sequence_count = 1;
    // A fill with zeros is never refused.
    (void)XOR_ZeroFill(address_of(recovery_buffer_address), blocks * BLOCK_BYTES, &record);
    wait_for_moves(record);
}

// Links a read of the failed request's blocks from each other member of its group. False when one can't be read.
bool prepare_source_reads(const preq_struct *failed, const logical_data *ld)
{
    u64 block;
    u32 blocks;
    scsi_cdb_to_lba(failed->cdb, &block, &blocks);

    for (u32 index = 0, count = 0; count < ld->primary_drive_count; index++) {
        const u8 member = group_member(ld, failed->parity_group_number, index);
        if (member == failed->drive)
            continue;
        const u8 source = source_of_blocks(ld, member, block, blocks);
        if (source == NO_READABLE_DRIVE)
            return false;

        preq_struct *read = regen_request[count];
        prepare_regen_read(read, failed, source);
        describe_buffer(read, recovery_read_address + count * blocks * BLOCK_BYTES, blocks);
        read->drive = member;
        read->physical_transfer.flags = XFER_READ_TO_BUFFER;
        read->xor_read = 1;
        read->parity_buffer_address = address_of(recovery_buffer_address);
        if (count != 0)
            regen_request[count - 1]->next_request = read;
        count++;
    }
    return true;
}

// Leaves the failed request's data in the recovery buffer. Sets `*met_unreadable` if a medium error prevented it.
bool xor_sources(const preq_struct *failed, u8 unit, logical_data *ld, unsigned attempts, bool *met_unreadable)
{
    const u32 blocks = get_block_count(failed);
    while (attempts-- != 0 && prepare_source_reads(failed, ld)) {
        clear_recovery_buffer(blocks);
        run_regen_reads(regen_request[0], ld->primary_drive_count, failed, unit, ld);

        bool complete = true;
        for (u32 i = 0; i < ld->primary_drive_count; i++) {
            if (status_succeeded(regen_request[i]->driver_status))
                continue;
            complete = false;
            *met_unreadable |= get_sense_info(regen_request[i]).key == SENSE_MEDIUM_ERROR;
        }
        if (complete)
            return true;
    }
    return false;
}

bool read_for(const preq_struct *failed, unsigned drive, u64 block, u32 blocks, const u8 *buffer)
{
    preq_struct *read = regen_request[0];
    prepare_regen_read(read, failed, drive);
    build_cdb(BMIC_READ, read, block, blocks, XFER_READ_TO_BUFFER);
    read->block = block;
    describe_buffer(read, buffer, blocks);
    run_regen_reads(read, 1, failed, failed->logical->unit, failed->logical->volume);
    return !status_failed(read->driver_status);
}

// Gets these blocks of the failed read from the drive itself after all. Those that it can't read are encircled, as long
// as there is time for that.
void take_back(const preq_struct *failed, u64 block, u64 end, u32 deadline)
{
    const u32 blocks = static_cast<u32>(end - block);
    if (blocks == 0 || static_cast<s32>(deadline - OS_time_get()) < 0)
        return;

    if (read_for(failed, failed->actual_drive, block, blocks, recovery_read_address)) {
        const u8 *place = recovery_buffer_address + (block - failed->block) * BLOCK_BYTES;
        move_now(0, address_of(recovery_read_address), address_of(place), blocks * BLOCK_BYTES);
    } else if (blocks > 1) {
        const u64 middle = block + blocks / 2;
        take_back(failed, block, middle, deadline);
        take_back(failed, middle, end, deadline);
    }
}

// In a row that a power cut has torn, what is regenerated from the other members is wrong. So it replaces only the
// blocks that the drive itself can't read, and the rest is read from there, unless another drive has taken its place by
// now and doesn't have the data yet.
void take_back_readable_blocks(const preq_struct *failed, const logical_data *ld)
{
    const sense_info sense = get_sense_info(failed);
    const u64 first = failed->block, end = first + get_block_count(failed);
    if (failed->originator_code != ORIG_HOST_IO || failed->iop_error != IOP_SCSI_STATUS ||
        sense.key != SENSE_MEDIUM_ERROR ||
        source_of_blocks(ld, failed->drive, first, get_block_count(failed)) != failed->actual_drive)
        return;

    const u32 sector_blocks = 1u << drive_params[failed->actual_drive].physical_block_size_shift_factor;
    const u64 bad = sense.information, sector = bad / sector_blocks * sector_blocks;
    const auto take = [=](u64 from, u64 to, u32 deadline) {
        take_back(failed, std::clamp(from, first, end), std::clamp(to, first, end), deadline);
    };
    const u32 now = OS_time_get();
    take(first, sector, now + LONGEST_SORTING_TICKS);
    take(sector + sector_blocks, end, now + LONGEST_SORTING_TICKS);

    if (!failed_quickly(failed))
        return;
    const u32 soon = OS_time_get() + QUICK_ANSWER_TICKS;
    take(sector, bad, soon);
    take(bad + 1, sector + sector_blocks, soon);
}

void report_xor_path(const preq_struct *failed, u8 unit)
{
    if (xor_path_count < XOR_PATH_REPORT_LIMIT && xor_path_count % XOR_PATH_REPORT_INTERVAL == 0)
        UART_Print(0, "\nRRP: XOR path. failed=%p, unit=%d, cnt=%d\n", static_cast<const void *>(failed), unit,
                   xor_path_count);
    xor_path_count++;
    DBGBREAKPOINT();
}

void deliver(const preq_struct *failed, u8 unit)
{
    const transfer_description &transfer = failed->physical_transfer;
    const u32 bytes = get_block_count(failed) * BLOCK_BYTES;
    const u64 data = address_of(recovery_buffer_address);

    if (transfer.flags & XFER_CONTROLLER_BUFFER) {
        move_now(0, data, transfer.sg[0].address, bytes);
    } else if (transfer.host_sg_flags == 0 && transfer.sg_count == 1) {
        if (failed->xor_read)
            report_xor_path(failed, unit);
        move_now(failed->xor_read ? DMA_XOR : 0, data, transfer.sg[0].address, bytes);
    } else {
        MEM_SGHostCopy(failed->logical, recovery_buffer_address, bytes, transfer.sg_offset, SGCOPY_TO_HOST);
    }
}

// Regeneration has met an unreadable block on another member. If `failed` was to read the old data of a member that is
// missing, or not rebuilt yet, for a parity update, that data is lost, but the update can do without: RECOVER_OPERATION
// on its writes has `regen_parity_strip` make the parity sector by sector.
void note_unreadable_source(const preq_struct *failed, const logical_data *ld)
{
    recover_status |= RECOVER_MET_UNREADABLE_BLOCK;
    if (failed->iop_error == IOP_NOT_SENT && readable_drive(ld, failed->drive) == NO_READABLE_DRIVE &&
        failed->sequence && is_write_command(failed->sequence)) {
        failed->sequence->operation_type = RECOVER_OPERATION;
        UART_Print(0, "RRP: URE overwrite handling triggered\n");
    }
}

[[nodiscard]] request_status regenerate_read(const preq_struct *failed, u8 unit, logical_data *ld)
{
    u64 first;
    u32 blocks;
    scsi_cdb_to_lba(failed->cdb, &first, &blocks);
    const u32 source_blocks = blocks * ld->primary_drive_count;
    if (source_blocks > recovery_read_buffer_size || blocks > RECOVERY_BUFFER_BLOCKS) {
        UART_Print(0, "RRP: Insufficient recovery buffer size for RAID 5 regen! (%u > %u)\n", source_blocks,
                   recovery_read_buffer_size);
        return STATUS_FAILED;
    }

    // A read of a parity update (XFER_CONTROLLER_BUFFER) is regenerated only when it was never sent, its member being
    // absent. If the drive itself has failed it, the whole logical request starts over instead.
    const bool for_controller = failed->physical_transfer.flags.has(XFER_CONTROLLER_BUFFER);
    if (for_controller && failed->iop_error != IOP_NOT_SENT)
        return STATUS_FAILED;

    // If the member was retired while the read waited there, its spare has the blocks. The other members would yield
    // something else in a row whose parity has yet to be built, or that a power cut has torn. If the spare can't read
    // all of them, the host's request starts over there, and only the unreadable ones are made from the others. The
    // repair of a physical block has no other attempt.
    const u8 source = source_of_blocks(ld, failed->drive, first, blocks);
    const bool is_elsewhere = source != NO_READABLE_DRIVE && source != failed->actual_drive;
    const bool starts_over = is_elsewhere && failed->originator_code == ORIG_HOST_IO;

    bool met_unreadable = false;
    if ((is_elsewhere && read_for(failed, source, first, blocks, recovery_buffer_address)) ||
        (!starts_over && xor_sources(failed, unit, ld, for_controller ? 1 : 2, &met_unreadable))) {
        take_back_readable_blocks(failed, ld);
        deliver(failed, unit);
        return STATUS_RECOVERED;
    }
    if (met_unreadable)
        note_unreadable_source(failed, ld);
    return STATUS_FAILED;
}

[[nodiscard]] request_status read_member_sector(const logical_data *ld, u32 member, u64 block, u8 how)
{
    const u8 source = source_of_blocks(ld, member, block, 1);
    return source == NO_READABLE_DRIVE ? STATUS_FAILED : regen_read_sector(source, block, 0, how);
}

[[nodiscard]] request_status xor_new_sector(u64 address, const preq_struct *write_sequence)
{
    constexpr u16 DMA_WORST_HARMLESS_STATUS = 3;
    const u32 hint = write_sequence->logical->request_type & RT_CACHE_ADDRESSES ? HAL_DMAXOR_XFER_FROM_PCI_WC : 0;
    const u16 status = move_now(DMA_XOR | hint, address, address_of(recovery_buffer_address), BLOCK_BYTES);
    if (status <= DMA_WORST_HARMLESS_STATUS)
        return STATUS_GOOD;

    UART_Print(0, "XOR DMA error. Status: %X\n", status);
    LOCKUP(HAL_BAD_DMA_CDB, 0, nullptr);
    return STATUS_FAILED;
}

// Leaves in the recovery buffer what the others have, or are getting.
[[nodiscard]] request_status xor_members(const logical_data *ld, u8 group, u32 left_out, u64 block,
                                         const preq_struct *write_sequence)
{
    clear_recovery_buffer(1);
    request_status status = STATUS_GOOD;
    for (u32 index = 0; index <= ld->primary_drive_count && !status_failed(status); index++) {
        const u8 member = group_member(ld, group, index);
        if (left_out & drive_bit(member))
            continue;

        u64 new_data;
        if (write_sequence && is_block_in_write_sequence(member, block, write_sequence, &new_data))
            status = xor_new_sector(new_data, write_sequence);
        else
            status = read_member_sector(ld, member, block, READ_WITH_XOR);
    }
    return status;
}

[[nodiscard]] request_status back_out_sector(u32 parity_member, u64 block, const logical_data *ld,
                                             const preq_struct *write_sequence)
{
    request_status status = read_member_sector(ld, parity_member, block, READ_PLAIN);
    for (const preq_struct *write = write_sequence; write && !status_failed(status); write = write->next_request) {
        u64 new_data;
        if (!is_block_in_write_sequence(write->drive, block, write_sequence, &new_data))
            continue;
        status = xor_new_sector(new_data, write_sequence);
        if (!status_failed(status))
            status = read_member_sector(ld, write->drive, block, READ_WITH_XOR);
    }
    return status;
}

// The new parity from the old parity, the old data and the new data, for when a strip that is not written can't be
// read.
[[nodiscard]] request_status regenerate_parity_sector_using_bow(u32 member, u64 block, u8 group, const logical_data *ld,
                                                                const preq_struct *write_sequence)
{
    const u32 parity_index = get_parity_drive_index(ld, (block - ld->offset_to_data) >> strip_shift(ld));
    if (group_member(ld, group, parity_index) != member) {
        UART_Print(0, "RPSUBOW: Didn't find drive in volume!!\n");
        LOCKUP(LU_UNEXPECTED_PROGRAM_ERROR, 0, nullptr);
        return STATUS_FAILED;
    }

    request_status status = STATUS_FAILED;
    for (unsigned attempt = 0; attempt < BACK_OUT_ATTEMPTS && status_failed(status); attempt++)
        status = back_out_sector(member, block, ld, write_sequence);
    return status;
}

// Writes the new parity sector from the recovery buffer. If none could be made (`have_sector` is false), or the drive
// refuses it and the volume can't do without that, the old parity no longer fits the data. So its block is made
// unreadable, lest anything be regenerated from it. Tells whether the sector is there.
bool store_parity_sector(const logical_data *ld, u32 drive, u64 block, bool have_sector)
{
    if (ld->drive_state[drive] == MEMBER_FAILED)
        return have_sector;
    if (have_sector && !status_failed(regen_write_sector(drive, block)))
        return true;

    const bool must_go =
        (have_sector && can_do_without(ld, drive)) ||
        status_failed(mark_bad_permanently(drive, block, 0, 0, recover_logical, recovery_non_xor_buffer));
    if (must_go && ld->drive_state[drive] != MEMBER_FAILED)
        fail_drive(drive, recover_physical, FAIL_REMAP);
    return false;
}

// Whether the members that are written at this drive block will all serve it. What is written to a member that is
// missing, or not rebuilt yet, can only be kept in the parity.
bool members_keep_new_data(const logical_data *ld, u64 block, const preq_struct *data_writes)
{
    for (const preq_struct *write = data_writes; write; write = write->next_request) {
        u64 new_data;
        if (source_of_blocks(ld, write->drive, block, 1) == NO_READABLE_DRIVE &&
            is_block_in_write_sequence(write->drive, block, write, &new_data))
            return false;
    }
    return true;
}

// The members whose block lies behind the end of the volume, in the last row.
u32 members_without_data(const logical_data *ld, u8 group, u64 block)
{
    const u32 parity_index = get_parity_drive_index(ld, (block - ld->offset_to_data) >> strip_shift(ld));
    const u64 first = map_physical_block_to_stripe_logical_block(block, ld) + u64{group} * ld->blocks_per_row +
                      (block - ld->offset_to_data) % ld->distribution_factor;
    u32 members = 0;
    for (u32 position = 0; position < ld->primary_drive_count; position++)
        if (first + u64{position} * ld->distribution_factor >= ld->blocks_on_volume)
            members |= drive_bit(group_member(ld, group, data_drive_index(ld, position, parity_index)));
    return members;
}

// `unused` are the members whose block lies behind the end of the volume. No host ever writes those blocks, so if one
// is missing or can't be read, the row would be without parity for good. They are taken as zeros: members that are
// there get zeros written, and a missing one gets them from the parity when it is rebuilt.
[[nodiscard]] bool make_parity_without(u32 unused, const preq_struct *parity_write, const logical_data *ld, u64 block)
{
    for (unsigned member : bits_in(unused)) {
        const u8 drive = source_of_blocks(ld, member, block, 1);
        clear_recovery_buffer(1);
        if (drive != NO_READABLE_DRIVE && status_failed(regen_write_sector(drive, block)))
            return false;
    }
    return unused != 0 &&
           !status_failed(xor_members(ld, parity_write->parity_group_number, unused | drive_bit(parity_write->drive),
                                      block, parity_write->sequence));
}

// False when data of the host's is now kept nowhere.
[[nodiscard]] bool rewrite_parity_sector(const preq_struct *parity_write, logical_data *ld, u64 block)
{
    const u8 member = parity_write->drive;
    const u8 group = parity_write->parity_group_number;
    preq_struct *data_writes = parity_write->sequence;

    const bool have_sector =
        !status_failed(regen_sector_parity(member, block, group, ld, data_writes)) ||
        !status_failed(regenerate_parity_sector_using_bow(member, block, group, ld, data_writes)) ||
        (ld->volume_state != VOL_FAILED &&
         make_parity_without(members_without_data(ld, group, block), parity_write, ld, block));
    if (ld->volume_state == VOL_FAILED)
        return false;

    // While a member is being copied onto its spare, or back, both must get the new sector.
    bool stored = store_parity_sector(ld, parity_write->actual_drive, block, have_sector);
    if (member != parity_write->actual_drive)
        stored &= store_parity_sector(ld, member, block, have_sector);
    return stored || members_keep_new_data(ld, block, data_writes);
}

}  // namespace

void regen_request_parity(preq_struct *failed, u8 unit, logical_data *ld, bool *done_if_drive_fails)
{
    if (ld->fault_tolerance_mode != FT_RAID4 && ld->fault_tolerance_mode != FT_RAID5)
        failed->driver_status = STATUS_FAILED;
    else if (is_read_command(failed))
        failed->driver_status = regenerate_read(failed, unit, ld);
    else
        settle_failed_write(failed, ld, done_if_drive_fails);
}

request_status regen_sector_parity(u32 drive, u64 block, u8 parity_group, logical_data *ld, preq_struct *write_sequence)
{
    if (!in_data_area(ld, block))
        return STATUS_FAILED;

    const u32 replaced = spare_to_replaced_drive(ld, drive);
    const u32 wanted = replaced == NO_DRIVE ? drive : replaced;

    // A member that is being copied back from its spare has the sector there.
    const u8 holder = readable_drive(ld, wanted);
    if (!write_sequence && holder != NO_READABLE_DRIVE && holder != wanted && holder != drive) {
        const request_status status = regen_read_sector(holder, block, 0, READ_PLAIN);
        if (!status_failed(status))
            return status;
    }

    return xor_members(ld, parity_group, drive_bit(wanted), block, write_sequence);
}

void regen_parity_strip(preq_struct *parity_write)
{
    if (!is_write_command(parity_write) || parity_write->drive != parity_write->parity_drive)
        return;

    logical_data *ld = parity_write->logical->volume;
    const u64 end = parity_write->block + get_block_count(parity_write);
    UART_Print(0, "RPS: Regenerating parity, D%03u phys-strip=0x%lX\n", parity_write->actual_drive,
               parity_write->block);

    bool all_kept = true;
    for (u64 block = parity_write->block; block < end && ld->volume_state != VOL_FAILED; block++) {
        u64 new_data;
        if (is_block_in_write_sequence(ANY_DRIVE, block, parity_write->sequence, &new_data))
            all_kept &= rewrite_parity_sector(parity_write, ld, block);
    }

    // The data writes go ahead all the same, because the new parity is made for them. But the host must not be told
    // that all of its data has been written.
    if (!all_kept) {
        parity_write->driver_status = STATUS_FAILED;
        update_parent_status(parity_write);
    }
    parity_write->driver_status = ld->volume_state == VOL_FAILED ? STATUS_FAILED : STATUS_RECOVERED;
    UART_Print(0, "RPS: Status: %X\n", parity_write->driver_status.bits);
}

}  // namespace tarvo
