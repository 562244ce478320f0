// The commands that the driver sends of its own accord.
#include "driver/internal_commands.h"

#include <cerrno>
#include <cstring>

#include "driver/host_command.h"
#include "firmware/core/scsi.h"
#include "firmware/entry_points.h"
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
    if (!command || (request.bytes != 0 && !command.add_buffer(request.bytes))) {
        printk("%s: Could not allocate a command\n", __func__);
        return false;
    }
    command->list.LunAddrBytes = request.lun;
    command->list.TypeAttrDir = ciss_type_attr_dir(request.type, CISS_ATTR_SIMPLE, request.direction);
    command->list.CdbLength = request.cdb_length;
    memcpy(command->list.Cdb, request.cdb, sizeof(request.cdb));
    return true;
}

bool command_succeeded(const waited_command &command, int error)
{
    if (error == -ETIMEDOUT)
        printk("%s: The command timed out\n", DRIVER_NAME);
    if (error != 0)
        return false;

    const u16 status = command->err_info.CommandStatus;
    if (status == CMD_SUCCESS || status == CMD_DATA_UNDERRUN)
        return true;
    printk("%s: cmdstatus = %d CMD_DATA_UNDERRUN = %d\n", DRIVER_NAME, status, CMD_DATA_UNDERRUN);
    return false;
}

bool send(ctlr_info *h, const internal_request &request, void *data, u64 deadline_ns)
{
    waited_command command(h);
    if (!populate_cmd(command, request) || !command_succeeded(command, command.execute(DMA_FROM_DEVICE, deadline_ns)))
        return false;
    if (data)
        memcpy(data, command->data[0].address, request.bytes);
    return true;
}

u64 usual_deadline()
{
    return clock_ns() + COMMAND_LIMIT_NS;
}

}  // namespace

bool send_inquiry(ctlr_info *h, const ciss_lun &lun, u8 page, void *data, u8 bytes)
{
    const internal_request request = {
        .lun = lun,
        .cdb_length = 6,
        .cdb = {SCSI_INQUIRY, page == STANDARD_INQUIRY ? u8{0} : INQUIRY_EVPD, page, 0, bytes},
        .direction = CISS_XFER_READ,
        .bytes = bytes,
    };
    return send(h, request, data, usual_deadline());
}

bool send_report_luns(ctlr_info *h, u8 opcode, void *data, u32 bytes)
{
    internal_request request = {.cdb_length = 12, .cdb = {opcode}, .direction = CISS_XFER_READ, .bytes = bytes};
    store_be32(request.cdb + 6, bytes);
    return send(h, request, data, NO_DEADLINE);
}

bool send_test_unit_ready(ctlr_info *h, const ciss_lun &lun)
{
    return send(h, {.lun = lun, .cdb_length = 6, .cdb = {SCSI_TEST_UNIT_READY}}, nullptr, usual_deadline());
}

bool send_device_reset(ctlr_info *h, const ciss_lun &lun)
{
    const internal_request request = {
        .lun = lun,
        .type = CISS_TYPE_MESSAGE,
        .cdb_length = CISS_CDB_BYTES,
        .cdb = {CISS_MSG_RESET, CISS_RESET_TARGET},
    };
    return send(h, request, nullptr, usual_deadline());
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
    if (!populate_cmd(command, request))
        return false;

    const flush_cache_buffer asked = {.disable_flag = 1, .system_power_action = POWER_ACTION_SHUTDOWN};
    memcpy(command->data[0].address, &asked, FLUSH_DATA_BYTES);
    return command_succeeded(command, command.execute_during_shutdown(DMA_TO_DEVICE));
}

}  // namespace tarvo
