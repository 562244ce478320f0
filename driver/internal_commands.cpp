// The commands that the driver sends of its own accord.
#include "driver/internal_commands.h"

#include <cerrno>
#include <cstring>

#include "driver/host_command.h"
#include "firmware/entry_points.h"
#include "firmware/protocol/bmic/flush_cache_buffer.h"
#include "firmware/protocol/bmic/opcodes.h"
#include "firmware/protocol/devices/scsi.h"
#include "platform/log.h"

namespace tarvo {
namespace {

constexpr u64 COMMAND_LIMIT_NS = 30 * NS_PER_SECOND;
constexpr u8 FLUSH_DATA_BYTES = 4;

struct internal_request {
    ciss_lun lun;
    u8 type = CISS_TYPE_COMMAND;
    u8 cdb_length;
    u8 cdb[CISS_CDB_BYTES];
    u8 direction = CISS_XFER_NONE;
    u32 bytes = 0;
};

// False without memory.
bool populate_cmd(waited_command &command, const internal_request &request)
{
    if (!command || (request.bytes != 0 && !command.add_buffer(request.bytes)))
        return false;
    command->list.LunAddrBytes = request.lun;
    command->list.TypeAttrDir = ciss_type_attr_dir(request.type, CISS_ATTR_SIMPLE, request.direction);
    command->list.CdbLength = request.cdb_length;
    memcpy(command->list.Cdb, request.cdb, sizeof(request.cdb));
    return true;
}

bool has_good_status(const waited_command &command)
{
    return command->err_info.CommandStatus == CMD_SUCCESS || command->err_info.CommandStatus == CMD_DATA_UNDERRUN;
}

// Sends a command that reads `request.bytes` into `data`, or has none, and gives it the usual time.
command_answer linux_tarvo_scsi_do_inquiry_one(ctlr_info *h, const internal_request &request, void *data = nullptr)
{
    waited_command command(h);
    if (!populate_cmd(command, request)) {
        printk("%s: Command is NULL\n", __func__);
        return command_answer::none;
    }
    if (const int error = command.execute(DMA_FROM_DEVICE, clock_ns() + COMMAND_LIMIT_NS)) {
        if (error == -ETIMEDOUT)
            printk("%s: The command timed out\n", __func__);
        return command_answer::none;
    }
    if (!has_good_status(command)) {
        printk("%s: cmdstatus = %d CMD_DATA_UNDERRUN = %d\n", __func__, command->err_info.CommandStatus.get(),
               CMD_DATA_UNDERRUN);
        return command_answer::refused;
    }
    if (data)
        memcpy(data, command->data[0].address, request.bytes);
    return command_answer::good;
}

}  // namespace

command_answer send_inquiry(ctlr_info *h, const ciss_lun &lun, u8 page, void *data, u8 bytes)
{
    const internal_request request = {
        .lun = lun,
        .cdb_length = 6,
        .cdb = {SCSI_INQUIRY, page == STANDARD_INQUIRY ? u8{0} : INQUIRY_EVPD, page, 0, bytes},
        .direction = CISS_XFER_READ,
        .bytes = bytes,
    };
    return linux_tarvo_scsi_do_inquiry_one(h, request, data);
}

bool send_report_luns(ctlr_info *h, u8 opcode, void *data, u32 bytes)
{
    internal_request request = {.cdb_length = 12, .cdb = {opcode}, .direction = CISS_XFER_READ, .bytes = bytes};
    store_be32(request.cdb + 6, bytes);

    waited_command command(h);
    if (!populate_cmd(command, request)) {
        printk("%s: Could not allocate a command\n", __func__);
        return false;
    }
    if (command.execute(DMA_FROM_DEVICE) != 0 || !has_good_status(command))
        return false;
    memcpy(data, command->data[0].address, bytes);
    return true;
}

bool send_test_unit_ready(ctlr_info *h, const ciss_lun &lun)
{
    return linux_tarvo_scsi_do_inquiry_one(h, {.lun = lun, .cdb_length = 6, .cdb = {SCSI_TEST_UNIT_READY}}) ==
           command_answer::good;
}

bool send_device_reset(ctlr_info *h, const ciss_lun &lun)
{
    const internal_request request = {
        .lun = lun,
        .type = CISS_TYPE_MESSAGE,
        .cdb_length = CISS_CDB_BYTES,
        .cdb = {CISS_MSG_RESET, CISS_RESET_TARGET},
    };
    return linux_tarvo_scsi_do_inquiry_one(h, request) == command_answer::good;
}

bool send_final_flush(ctlr_info *h)
{
    const internal_request request = {
        .cdb_length = 12,
        .cdb = {CISS_BMIC_WRITE, 0, 0, 0, 0, 0, BMIC_FLUSH_CACHE, 0, FLUSH_DATA_BYTES},
        .direction = CISS_XFER_WRITE,
        .bytes = FLUSH_DATA_BYTES,
    };
    waited_command command(h);
    if (!populate_cmd(command, request)) {
        printk("%s: Could not flush cache (oom)\n", __func__);
        return false;
    }

    const flush_cache_buffer asked = {.disable_flag = 1, .system_power_action = POWER_ACTION_SHUTDOWN};
    memcpy(command->data[0].address, &asked, FLUSH_DATA_BYTES);
    return command.execute_during_shutdown(DMA_TO_DEVICE) == 0 && has_good_status(command);
}

}  // namespace tarvo
