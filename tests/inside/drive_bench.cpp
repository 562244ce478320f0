/*
 * Wraps each command in a logical request with one physical part and queues that on the drive's
 * elevator. The reads and writes build their CDB and go through send, which does not wait. On
 * completion the callback finds the drive_command through private_data, copies the verdict out of
 * the request and counts the completion, which is what wait polls for. Commands stay in a list,
 * whose elements do not move as others are added, until the destructor has waited for them all,
 * since a late completion would write to freed memory.
 */
#include "tests/inside/drive_bench.h"

#include "firmware/drives/core/elevator.h"
#include "firmware/protocol/devices/scsi.h"
#include "firmware/records/requests/logical_pool.h"

namespace tarvo::test {
namespace {

constexpr u32 TIMEOUT_S = 20;

callback_result record_completion(logical_request *logical, void *context, request_status)
{
    auto &command = *static_cast<drive_command *>(context);
    const preq_struct &preq = *logical->physical;
    const u8 *sense = preq.sense.bytes();
    const bool descriptor = (sense[0] & SENSE_RESPONSE_MASK) == SENSE_DESCRIPTOR_CURRENT;

    command.driver_status = preq.driver_status;
    command.scsi_status = preq.iop_scsi_status;
    command.residual = preq.iop_residual;
    command.sense.assign(sense, sense + PREQ_SENSE_BYTES);
    // Sense data counts only if the error is a SCSI status. Key, ASC and ASCQ are at bytes 1, 2
    // and 3 in descriptor format and at 2, 12 and 13 in fixed format.
    if (preq.iop_error != IOP_SCSI_STATUS)
        command.ended = ending(preq.iop_error);
    else if (descriptor)
        command.ended = ending(preq.iop_error, sense[1], sense[2], sense[3]);
    else
        command.ended = ending(preq.iop_error, sense[2], sense[12], sense[13]);
    command.sense_block = descriptor ? load_be64(&sense[12]) : load_be32(&sense[3]);
    command.finished_at = ++*command.clock;
    // Comes after all other fields, because a waiting test reads them as soon as this is above
    // zero.
    command.completions++;
    return CALLBACK_FREE;
}

}  // namespace

// The 10-byte form keeps 32 bits of the block and 16 of the count, so larger values need a 16-byte
// opcode. READ(10) of block 5 is 28 00 00 00 00 05 00 00 01 00.
bytes block_cdb(u8 opcode, u64 block, u32 count)
{
    bytes cdb(opcode >= 0x80 ? 16 : 10);
    cdb[0] = opcode;
    if (cdb.size() == 16) {
        store_be64(&cdb[2], block);
        store_be32(&cdb[10], count);
    } else {
        store_be32(&cdb[2], block);
        store_be16(&cdb[7], count);
    }
    return cdb;
}

drive_bench::~drive_bench()
{
    wait();
}

drive_command &drive_bench::send(unsigned drive, const bytes &cdb, u32 in_bytes, const bytes &out,
                                 const preparation &prepare)
{
    drive_command &command = commands_.emplace_back(drive);
    command.clock = &clock_;
    command.length = in_bytes + out.size();
    // The extra block leaves a command without data a valid buffer too.
    command.memory = XRRAM_buffer(command.length / BLOCK_BYTES + 1);
    // Bytes that the drive never fills stay 0xEE and can be told from data.
    std::fill_n(command.memory.data(), command.memory.size(), 0xEE);
    std::ranges::copy(out, command.memory.data());

    logical_request *logical;
    while (!(logical = alloc_logical_request_no_wait()))
        sleep_ns(NS_PER_MS);
    logical->unit = CONTROLLER_UNIT;
    logical->status = STATUS_GOOD;
    logical->physical_count = 1;
    logical->callback = record_completion;
    logical->private_data = &command;

    preq_struct &preq = *get_physical_from_logical(logical);
    preq.logical = logical;
    preq.originator_code = ORIG_PASS_THROUGH;
    preq.operation_type = DISK_OPERATION;
    preq.drive = preq.actual_drive = drive;
    preq.path = 0;
    preq.block = 0;
    preq.retry_count = retries;
    preq.timeout_value = TIMEOUT_S;
    std::ranges::fill(preq.cdb, 0);
    std::ranges::copy(cdb, preq.cdb);
    preq.cdb_length = cdb.size();

    transfer_description &transfer = preq.physical_transfer;
    transfer.flags = !out.empty() ? XFER_WRITE : in_bytes ? XFER_READ : xfer_flags{};
    transfer.bytes_to_transfer = command.length;
    transfer.sg_count = command.length != 0;
    transfer.sg[0] = {command.memory.address(), command.length, 0};

    // Runs after all defaults, so it can replace any of them. The block is read after it, as read
    // and write set it there.
    if (prepare)
        prepare(preq);
    command.block = preq.block;
    // The request may be completed and freed from here on, so nothing below touches it.
    queue_elevator_request(&preq, false);
    return command;
}

drive_command &drive_bench::read(unsigned drive, u64 block, u32 count)
{
    return send(drive, block_cdb(block >> 32 ? SCSI_READ_16 : SCSI_READ_10, block, count), count * BLOCK_BYTES, {},
                [=](preq_struct &preq) { preq.block = block; });
}

drive_command &drive_bench::write(unsigned drive, u64 block, const bytes &data)
{
    return send(drive, block_cdb(block >> 32 ? SCSI_WRITE_16 : SCSI_WRITE_10, block, data.size() / BLOCK_BYTES), 0,
                data, [=](preq_struct &preq) { preq.block = block; });
}

const drive_command &drive_bench::wait(const drive_command &command)
{
    if (!eventually([&] { return command.completions > 0; }, 300)) {
        ADD_FAILURE() << "a command for block " << command.block << " of drive " << command.drive << " never ended";
        std::abort();
    }
    return command;
}

void drive_bench::wait()
{
    for (const drive_command &command : commands_)
        wait(command);
    // A second pass, once every command has ended, catches those that ended twice.
    for (const drive_command &command : commands_)
        EXPECT_EQ(command.completions, 1u) << "block " << command.block << " of drive " << command.drive;
}

}  // namespace tarvo::test
