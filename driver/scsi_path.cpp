// The road of the mid-layer's commands: each becomes a CISS command list, and its answer a SCSI result.
#include "driver/scsi_path.h"

#include <algorithm>
#include <cstring>
#include <span>

#include "firmware/entry_points.h"
#include "firmware/protocol/devices/scsi.h"
#include "platform/log.h"

namespace tarvo {
namespace {

constexpr unsigned INQUIRY_LENGTH_BYTE = 4;
constexpr u32 INQUIRY_VERSION_OFFSET = 2;
constexpr u8 INQUIRY_VERSION_SCSI_2 = 0x02;
constexpr u32 MAX_PATCHED_INQUIRY_BYTES = 256;

// ---- In

u8 ciss_direction_for(dma_data_direction direction)
{
    switch (direction) {
    case DMA_TO_DEVICE:
        return CISS_XFER_WRITE;
    case DMA_FROM_DEVICE:
        return CISS_XFER_READ;
    case DMA_BIDIRECTIONAL:
        return CISS_XFER_BOTH;
    default:
        return CISS_XFER_NONE;
    }
}

bool is_inquiry_of_physical_device(const CommandList_struct &list)
{
    return list.Cdb[0] == SCSI_INQUIRY && is_exposed_device(list.LunAddrBytes);
}

// An ATAPI device moves whole words, and would overrun a buffer of odd length.
void make_lengths_even(CommandList_struct &list)
{
    list.Cdb[INQUIRY_LENGTH_BYTE] &= ~1;
    for (u32 i = 0; i < list.SgInList; i++)
        list.SgList[i].length &= ~1u;
}

// The record keeps its own copy of the list, since it may have to outlive the mid-layer's command.
bool tarvo_scatter_gather(host_command *command, const scsi_cmnd *cmd)
{
    command->data_count = cmd->sg_count;
    std::copy_n(cmd->sg, cmd->sg_count, command->data);
    return map_command_data(command, cmd->sc_data_direction);
}

// Fills the slot's command list. False when the data can't be mapped.
bool linux_scsi_middle_man(host_command *command, const scsi_cmnd *cmd)
{
    CommandList_struct &list = command->list;
    list.QueueByte = vmklnx_scsi_get_cmd_ioqueue_handle(cmd);
    list.TypeAttrDir =
        ciss_type_attr_dir(CISS_TYPE_COMMAND, CISS_ATTR_SIMPLE, ciss_direction_for(cmd->sc_data_direction));
    list.CdbLength = cmd->cmd_len;
    memcpy(list.Cdb, cmd->cmnd, cmd->cmd_len);

    if (!tarvo_scatter_gather(command, cmd))
        return false;
    if (is_inquiry_of_physical_device(list))
        make_lengths_even(list);
    return true;
}

// False for a device that isn't in the table. Otherwise `command` is null when the pool is empty.
bool take_slot(ctlr_info *h, scsi_cmnd *cmd, scsi_done_routine done, host_command **command)
{
    spinlock_guard guard(h->lock);
    const tarvo_scsi_dev *device = h->tarvo_scsi.find(*cmd->device);
    if (!device)
        return false;

    *command = take_pool_command(h);
    if (*command) {
        (*command)->list.LunAddrBytes = device->scsi3addr;
        (*command)->scsi_cmd = cmd;
        (*command)->scsi_done = done;
    }
    return true;
}

// ---- Out

// Optical drives report version 0, and would be treated as devices from before SCSI-2.
bool tarvo_report_scsi_rev2(const host_command *command)
{
    u8 *version = nullptr;
    u32 bytes = 0;
    for (const scatterlist &element : std::span(command->data, command->data_count)) {
        if (bytes <= INQUIRY_VERSION_OFFSET && INQUIRY_VERSION_OFFSET - bytes < element.length)
            version = static_cast<u8 *>(element.address) + (INQUIRY_VERSION_OFFSET - bytes);
        bytes += element.length;
    }
    if (!version || bytes > MAX_PATCHED_INQUIRY_BYTES)
        return false;
    *version |= INQUIRY_VERSION_SCSI_2;
    return true;
}

u32 result_of_target_status(const host_command *command)
{
    const u8 status = command->err_info.ScsiStatus;
    const auto &sense = reinterpret_cast<const fixed_sense &>(command->err_info.SenseData);
    const u8 key = sense.key & SENSE_KEY_MASK;

    if (status == SCSI_STATUS_GOOD) {
        printk("cmd %p SCSI status was 0. Returning no connection.\n", command);
        return scsi_result(DID_NO_CONNECT);
    }
    if (status != SCSI_STATUS_CHECK_CONDITION) {
        printk("cmd %p has status 0x%x Sense: 0x%x, ASC: 0x%x, ASCQ: 0x%x, Returning result: 0x%x\n", command, status,
               key, sense.asc, sense.ascq, status);
    } else if (key == SENSE_ILLEGAL_REQUEST) {
        if (sense.asc == ASC_LUN_NOT_SUPPORTED && sense.ascq == 0 && command->list.Cdb[0] != SCSI_REPORT_LUNS)
            printk("cmd %p has check condition\n", command);
    } else if (key == SENSE_NOT_READY) {
        if (sense.asc == ASC_NOT_READY && sense.ascq == ASCQ_MANUAL_INTERVENTION)
            printk("cmd %p has check condition:unit not ready, manual intervention required\n", command);
    } else if (key == SENSE_ABORTED_COMMAND && !(sense.asc == ASC_MEDIUM_MAY_HAVE_CHANGED && sense.ascq == 0)) {
        printk("cmd %p has check condition: aborted command: ASC: 0x%x, ASCQ: 0x%x\n", command, sense.asc, sense.ascq);
        return scsi_result(DID_SOFT_ERROR);
    }
    return scsi_result(DID_OK, status);
}

void print_bytes(const u8 *bytes, size_t count)
{
    for (size_t i = 0; i < count; i++)
        printk("%02x", bytes[i]);
}

u32 result_of_unknown_status(const host_command *command)
{
    const ErrorInfo &info = command->err_info;
    printk("<4>tarvo: cmd %p returned unknown status %x\n", command, info.CommandStatus.get());
    print_bytes(info.SenseData, info.SenseLength);
    printk("\nCDB:");
    print_bytes(command->list.Cdb, CISS_CDB_BYTES);
    printk("\n");
    return scsi_result(DID_ERROR);
}

u32 failure(const host_command *command, const char *what, u8 host_byte)
{
    printk("<4>tarvo: command %p %s\n", command, what);
    return scsi_result(host_byte);
}

u32 result_of(const host_command *command)
{
    switch (command->err_info.CommandStatus) {
    case CMD_DATA_OVERRUN:
        printk("cmd %p has completed with data overrun reported\n", command);
        [[fallthrough]];
    case CMD_SUCCESS:
    case CMD_DATA_UNDERRUN:
        return scsi_result(DID_OK, command->err_info.ScsiStatus);
    case CMD_TARGET_STATUS:
        return result_of_target_status(command);
    case CMD_INVALID:
        printk("tarvo: invalid scsi command\n");
        return scsi_result(DID_NO_CONNECT);
    case CMD_PROTOCOL_ERR:
        printk("tarvo: command %p has protocol error\n", command);
        return scsi_result(DID_ERROR);
    case CMD_HARDWARE_ERR:
        return failure(command, "had hardware error", DID_ERROR);
    case CMD_CONNECTION_LOST:
        return failure(command, "had connection lost", DID_ERROR);
    case CMD_ABORTED:
        return failure(command, "was aborted", DID_ABORT);
    case CMD_ABORT_FAILED:
        return failure(command, "reports abort failed", DID_ERROR);
    case CMD_UNSOLICITED_ABORT:
        printk("<4>tarvo: cmd %p aborted do to an unsolicited abort\n", command);
        return scsi_result(DID_RESET);
    case CMD_TIMEOUT:
        return failure(command, "timedout", DID_TIME_OUT);
    case CMD_UNABORTABLE:
        return scsi_result(DID_ERROR);
    default:
        return result_of_unknown_status(command);
    }
}

void answer(scsi_cmnd *cmd, const host_command *command)
{
    const ErrorInfo &info = command->err_info;
    cmd->result = result_of(command);
    cmd->resid = info.ResidualCnt;
    cmd->sense_length = std::min<u8>(info.SenseLength, CISS_RETURNED_ERROR_BYTES - offsetof(ErrorInfo, SenseData));
    memcpy(cmd->sense_buffer, info.SenseData, cmd->sense_length);

    if (is_inquiry_of_physical_device(command->list) && !(command->list.Cdb[1] & INQUIRY_EVPD) &&
        !tarvo_report_scsi_rev2(command))
        printk("tarvo: failed to change CD/DVD SCSI revision to 2.\n");
}

// Controller lock held.
host_command *slot_of(ctlr_info *h, const scsi_cmnd *cmd)
{
    const std::span pool(h->cmd_pool, POOL_COMMANDS);
    const auto slot = std::ranges::find(pool, cmd, &host_command::scsi_cmd);
    return slot == pool.end() ? nullptr : &*slot;
}

}  // namespace

int tarvo_scsi_queue_command(scsi_cmnd *cmd, scsi_done_routine done)
{
    ctlr_info *h = controller_of(cmd->device->host);
    const firmware_access access;
    host_command *command;
    if (!access || !take_slot(h, cmd, done, &command)) {
        cmd->result = scsi_result(DID_NO_CONNECT);
        done(cmd);
        return 0;
    }
    if (!command) {
        printk("tarvo%d: FIFO_FULL\n", h->ctlr);
        return SCSI_MLQUEUE_HOST_BUSY;
    }
    if (!linux_scsi_middle_man(command, cmd)) {
        spinlock_guard guard(h->lock);
        release_pool_command(command);
        return SCSI_MLQUEUE_HOST_BUSY;
    }

    raidstack.new_command(&command->list);
    return 0;
}

void finish_scsi_command(host_command *command)
{
    unmap_command_data(command);

    const scsi_done_routine done = command->scsi_done;
    scsi_cmnd *cmd;
    {
        spinlock_guard guard(command->h->lock);
        cmd = command->scsi_cmd;
        if (cmd)
            answer(cmd, command);
        release_pool_command(command);
    }
    if (cmd)
        done(cmd);
}

void fail_scsi_command(host_command *command, bool keep_record)
{
    scsi_cmnd *cmd;
    {
        spinlock_guard guard(command->h->lock);
        if (!command->with_firmware)
            return;
        cmd = command->scsi_cmd;
        command->scsi_cmd = nullptr;
    }
    if (!keep_record)
        finish_scsi_command(command);
    if (cmd) {
        cmd->result = scsi_result(DID_NO_CONNECT);
        cmd->abandoned = keep_record;
        command->scsi_done(cmd);
    }
}

bool tarvo_cmd_waiting(ctlr_info *h, const scsi_cmnd *cmd)
{
    spinlock_guard guard(h->lock);
    return slot_of(h, cmd) != nullptr;
}

bool tarvo_abandon_command(scsi_cmnd *cmd)
{
    ctlr_info *h = controller_of(cmd->device->host);
    spinlock_guard guard(h->lock);
    host_command *command = slot_of(h, cmd);
    if (command)
        command->scsi_cmd = nullptr;
    return command != nullptr;
}

}  // namespace tarvo
