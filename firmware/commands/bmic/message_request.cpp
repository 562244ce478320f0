// CISS messages: resets, scans and task management. Each routine here answers with a ciss_status.
#include "firmware/commands/bmic/message_request.h"

#include "firmware/bkgnd/background.h"
#include "firmware/bkgnd/discovery/discovery.h"
#include "firmware/board/halapi/controller_memory.h"
#include "firmware/commands/bmic/controller_reset.h"
#include "firmware/commands/bmic/handler.h"
#include "firmware/commands/cli/drives/device_report.h"
#include "firmware/commands/parse/ciss_transport.h"
#include "firmware/commands/parse/dispatch.h"
#include "firmware/commands/scsi_targets/scsi_target.h"
#include "firmware/commands/scsi_targets/volume_commands.h"
#include "firmware/drives/core/timeouts.h"
#include "firmware/drives/drive/host_direct.h"
#include "firmware/drives/drive/monitor_data.h"
#include "firmware/drives/encl/drive_leds.h"
#include "firmware/ports/pal/pal_events.h"
#include "firmware/ports/pal/task_management.h"
#include "firmware/project_varkel/hooks.h"
#include "firmware/protocol/lun_reports.h"
#include "firmware/records/drives/device_lookup.h"
#include "firmware/records/drives/drive_address.h"
#include "firmware/records/drives/drive_parms.h"
#include "firmware/records/drives/drive_statistics.h"
#include "firmware/records/io_path.h"
#include "firmware/records/requests/host_transport.h"
#include "firmware/records/requests/physical_request.h"
#include "firmware/records/sampling_state.h"
#include "firmware/records/volumes/ris.h"
#include "firmware/records/volumes/unit_attention.h"
#include "firmware/runtime/resource/console_output.h"
#include "firmware/runtime/tasks/wait.h"

namespace tarvo {

shared<u8> reset_command_pending;

namespace {

constexpr u8 LUN_PATH_MASK = 0x07;
constexpr u32 TMF_POLL_TICKS = 10;
constexpr unsigned TMF_POLLS = 49;
constexpr u8 HARD_RESET = 1;

// Not on the stack: the port driver may answer a query after the wait for it has been given up.
u8 query_response;
fixed_sense query_sense;

// The device that a message is for.
struct message_target {
    u32 drive;
    u8 lun;
    u8 path;  // PAL_ACTIVE_PATH when the address names none
};

const ciss_lun &lun_of(const logical_request *lreq)
{
    return lreq->host.parent->command->LunAddrBytes;
}

// False for a path that no device can have.
bool decode_target(const ciss_lun &lun, message_target *target)
{
    const bool names_path = lun[5] & LUN_NAMES_PATH;
    target->drive = extract_drive_from_lun_address(&lun[6]);
    target->lun = lun[4];
    target->path = names_path ? lun[5] & LUN_PATH_MASK : PAL_ACTIVE_PATH;
    return !names_path || target->path < PAL_MAX_PATHS;
}

bool is_disk(u32 drive)
{
    return drive < MAX_DRIVES && drive_params[drive].drive_present;
}

bool is_other_device(u32 drive)
{
    return drive < MAX_DRIVES && drive_params[drive].non_disk_device_present;
}

// A reset that is sent down a path which the device doesn't have fails, and would cost a good disk its membership.
bool path_exists(const message_target &target)
{
    return target.path == PAL_ACTIVE_PATH ||
           (target.drive < MAX_DRIVES && path_is_present(pal_device(target.drive), target.path));
}

// Only the first unit of a SAS disk has a task set that can be managed as a whole.
bool is_capable(const message_target &target, u32 capability)
{
    u32 offered = HAL_cfg_table->task_management;
    if (is_disk(target.drive) && !is_other_device(target.drive) &&
        (target.lun != 0 || pal_device(target.drive).DeviceType != PAL_DEV_SAS))
        offered &= ~(CISS_TMF_CAN_ABORT_TASK_SET | CISS_TMF_CAN_CLEAR_TASK_SET | CISS_TMF_CAN_QUERY_TASK_SET);
    return (offered & CISS_TMF_SUPPORTED) && (offered & capability);
}

// Waits for the port layer to clear a bit of the device's state, and tells whether it has in time.
template <typename State>
bool TMF_QueryWait(const shared_flags<State> &state, State busy_bit)
{
    for (unsigned polls = 0; state.has(busy_bit); polls++) {
        if (polls == TMF_POLLS)
            return false;
        OS_sleep(TMF_POLL_TICKS);
    }
    return true;
}

// ---- Resets

u16 refuse(logical_request *lreq)
{
    lreq->status = STATUS_INVALID;
    return CMD_INVALID;
}

u16 fail(logical_request *lreq)
{
    lreq->status = STATUS_FAILED;
    return CMD_HARDWARE_ERR;
}

// Nothing of a volume can be reset but the commands in flight, and those are let run to their end.
u16 reset_volume(logical_request *lreq)
{
    const ciss_lun &lun = lun_of(lreq);
    const u32 unit = (lun[1] & CISS_LUN_ADDRESS_MASK) << 8 | lun[0];
    lreq->unit = lun[0];
    UART_Print(0, "LUN Reset from host for unit U%02u (cmds=%u, logical_io_count=%u)\n", lreq->unit,
               IoPathVars.cmds.get(), logical_io_count());

    if (!global_ris || unit >= MAX_UNITS || global_ris->array_config.unit_count == 0 || !unit_cfg(unit)->in_use()) {
        lreq->status = STATUS_INVALID;
        host_set_check_condition(&lreq->host, SENSE_ILLEGAL_REQUEST, ASC_LUN_NOT_SUPPORTED);
        return CMD_TARGET_STATUS;
    }

    wait_for_earlier_host_requests(lreq);
    quiesce_unit_accel_path_io(unit);
    SetPendingUAcondition(unit, UA_LUN_RESET);
    return CMD_SUCCESS;
}

// Bus 0 stands for the first root, as bus 1 does.
u16 reset_bus(logical_request *lreq, u32 bus)
{
    if (bus > PALMGR.PALRootCount)
        return refuse(lreq);
    if (PALMGR.PALRootCount == 0)
        return CMD_SUCCESS;

    const u32 root = bus == 0 ? 0 : bus - 1;
    UART_Print(0, "vScsiReset: Adapter %u bus reset on SCSI_RESET\n", root);
    if (PAL_API_ResetAllPorts(static_cast<u8>(root)) == PAL_SUCCESS)
        return CMD_SUCCESS;
    sob_passfail(true, "vScsiReset: PAL_API_ResetAllPorts for %sbus=%u\n", bus == 0 ? "" : "one ", root);
    return fail(lreq);
}

bool accepts_target_reset(u32 drive)
{
    if (!is_other_device(drive))
        return is_disk(drive);

    interrupts_off lock;
    const u8 type = drive_params[drive].inquiry_data.peripheral & SCSI_TYPE_MASK;
    return pal_device(drive).DeviceType == PAL_DEV_SES || type == SCSI_TYPE_TAPE || type == SCSI_TYPE_OPTICAL;
}

u16 reset_target(logical_request *lreq, const message_target &target)
{
    if (!accepts_target_reset(target.drive)) {
        sob_passfail(true, "vScsiReset: RESET_TARGET drive and LUN check\n");
        return refuse(lreq);
    }
    if (PAL_API_ResetDevice(target.drive, target.path) == PAL_SUCCESS)
        return CMD_SUCCESS;
    sob_passfail(true, "vScsiReset: PAL_API_ResetDevice failure on D%03u\n", target.drive);
    return fail(lreq);
}

u16 reset_logical_unit(logical_request *lreq, const message_target &target)
{
    const bool exists = is_other_device(target.drive) ? target.lun < drive_params[target.drive].lun_cnt
                                                      : is_disk(target.drive) && target.lun == 0;
    if (!exists || !is_capable(target, CISS_TMF_CAN_RESET_LUN)) {
        sob_passfail(true, "vScsiReset: RESET_LOGUNIT Drive and LUN check\n");
        return refuse(lreq);
    }
    if (PAL_API_ResetLU(target.drive, target.path, target.lun) == PAL_SUCCESS)
        return CMD_SUCCESS;
    sob_passfail(true, "vScsiReset: PAL_API_ResetLU failure on D%03u LUN=%u\n", target.drive, target.lun);
    return fail(lreq);
}

u16 reset_nexus(logical_request *lreq, const message_target &target)
{
    if ((!is_disk(target.drive) && !is_other_device(target.drive)) || !is_capable(target, CISS_TMF_CAN_RESET_NEXUS))
        return refuse(lreq);
    if (PAL_API_DeviceITNexusReset(target.drive, target.path) != PAL_SUCCESS) {
        sob_passfail(true, "vScsiReset: PAL_API_DeviceITNexusReset D%03u\n", target.drive);
        return fail(lreq);
    }

    const PALDeviceInfo &device = pal_device(target.drive);
    const bool ended = TMF_QueryWait(device.DevState, DEV_RESETTING);
    if (device.ExtdDevState & DEV_NEXUS_RESET_FAILED)
        return fail(lreq);
    return ended ? CMD_SUCCESS : CMD_TIMEOUT;
}

u16 reset_device(logical_request *lreq)
{
    const ciss_lun &lun = lun_of(lreq);
    message_target target;
    if (!decode_target(lun, &target))
        return refuse(lreq);
    if (!lun.names_physical_device())
        target.drive = load_be16(lreq->cdb + 6);
    if (lreq->cdb[1] != CISS_RESET_BUS && !path_exists(target))
        return refuse(lreq);

    switch (lreq->cdb[1]) {
    case CISS_RESET_BUS:
        return reset_bus(lreq, target.drive);
    case CISS_RESET_TARGET:
        return reset_target(lreq, target);
    case CISS_RESET_LUN:
        return reset_logical_unit(lreq, target);
    case CISS_RESET_NEXUS:
        return reset_nexus(lreq, target);
    default:
        sob_passfail(true, "vScsiReset: Bad reset type=%u\n", lreq->cdb[1]);
        return refuse(lreq);
    }
}

// ---- Scans

// A scan can find something new only if hot-plug events were dropped while the host had them held.
void MsgReq_ScanAll()
{
    if (!is_device_discovery_complete() || disable_hot_plug_events != HOT_PLUG_EVENTS_MISSED)
        return;

    (void)release_hot_plug_events();  // some were dropped: see above
    UART_disable_timestamps();
    UART_Print(0, "%s: Scanning devices\n", __func__);
    if (scan_devices()) {
        read_monitor_data_for_all_drives();
        display_discovered_device_info();
        update_drive_leds(ALL_DRIVE_LEDS);
        sep_scan_flag = 1;
    } else {
        UART_Print(0, "Scanning devices failed; aborting...\n");
    }
    UART_enable_timestamps();
    disable_hot_plug_events = HOT_PLUG_EVENTS_MISSED;
}

u16 scan(u8 kind)
{
    switch (kind) {
    case CISS_SCAN_ALL:
        MsgReq_ScanAll();
        return CMD_SUCCESS;
    case CISS_SCAN_BUS:
        UART_Print(0, "MsgReq_ScanSpecifiedBus NOT IMPLEMENTED YET\n");
        break;
    case CISS_SCAN_TARGET:
        UART_Print(0, "MsgReq_ScanTarget NOT IMPLEMENTED YET\n");
        break;
    case CISS_SCAN_LUN:
        UART_Print(0, "MsgReq_ScanLun NOT IMPLEMENTED YET\n");
        break;
    }
    return CMD_INVALID;
}

// ---- Task management

u64 significant_bits(u64 tag)
{
    return HAL_cfg_table->task_management & CISS_TMF_HAS_TAG_MASK ? tag & ~HAL_cfg_table->tag_mask : tag;
}

u64 wanted_tag(const logical_request *lreq)
{
    return significant_bits(load_le64(lreq->cdb + 4));
}

// Global lock held, which keeps the request from completing. The management processor chooses its own tags, so one of
// them may equal the host's without naming the same command.
preq_struct *find_task(u32 drive, u64 tag)
{
    assert_interrupts_off();
    spin_guard guard(preq_timeout_Lock);
    for (preq_struct *preq : IoPathVars.outstanding_physicals) {
        const listbuff *record = preq->actual_drive == drive && preq->logical ? preq->logical->host.parent : nullptr;
        if (record && record != ps.obel_cmd_parent && significant_bits(record->command->Tag) == tag)
            return preq;
    }
    return nullptr;
}

u16 abort_task(const logical_request *lreq, const message_target &target)
{
    if (wanted_tag(lreq) == 0)
        return CMD_INVALID;

    interrupts_off lock;
    preq_struct *preq = find_task(target.drive, wanted_tag(lreq));
    if (!preq) {
        UART_Print(0, "TAG not match D%03u! :", target.drive);
        return CMD_SUCCESS;
    }

    // SATA has no way to take one command back.
    const bool aborted = pal_device(target.drive).DeviceType != PAL_DEV_SATA &&
                         PAL_API_AbortTask(target.drive, target.path, target.lun, &preq->PALPhyReq) == PAL_SUCCESS;
    return aborted ? CMD_SUCCESS : CMD_UNABORTABLE;
}

// A query that the port layer refuses has found nothing.
u16 await_query(const char *name, pal_status refusal, u32 drive, extended_state_flags busy_bit)
{
    if (refusal != PAL_SUCCESS) {
        UART_Print(0, "%s returned UNSUCCESSFUL\n", name);
        return CMD_SUCCESS;
    }
    if (!TMF_QueryWait(pal_device(drive).ExtdDevState, busy_bit))
        return CMD_TIMEOUT;
    return query_response != 0 ? CMD_TMF_STATUS : CMD_SUCCESS;
}

u16 query_task(const logical_request *lreq, const message_target &target)
{
    pal_status refusal;
    {
        interrupts_off lock;
        preq_struct *preq = find_task(target.drive, wanted_tag(lreq));
        if (!preq) {
            UART_Print(0, "Tag not found D%03u\n", target.drive);
            return CMD_SUCCESS;
        }
        refusal = PAL_API_QueryTask(target.drive, target.path, target.lun, &preq->PALPhyReq, &query_response);
    }
    return await_query("PAL_API_QueryTask", refusal, target.drive, DEV_QUERYING_TASK);
}

u16 query_task_set(const message_target &target)
{
    const pal_status refusal = PAL_API_QueryTaskSet(target.drive, target.path, target.lun, &query_response);
    return await_query("PAL_API_QueryTaskSet", refusal, target.drive, DEV_QUERYING_TASK_SET);
}

u16 query_async_event(logical_request *lreq, const message_target &target)
{
    query_sense = {};
    const pal_status refusal =
        PAL_API_QueryAsyncEvent(target.drive, target.path, target.lun, &query_response, &query_sense.response_code);
    const u16 result = await_query("PAL_API_QueryAsyncEvent", refusal, target.drive, DEV_QUERYING_ASYNC_EVENT);

    u8 *sense = host_set_scsi_resp_data(&lreq->host, query_response, sizeof(fixed_sense));
    build_internal_scsi_response_data(sense, query_response, query_sense.asc, query_sense.ascq);
    return result;
}

// 0 for a function that doesn't exist.
u32 capability_for(u8 function)
{
    switch (function) {
    case CISS_TMF_ABORT_TASK_SET:
        return CISS_TMF_CAN_ABORT_TASK_SET;
    case CISS_TMF_CLEAR_ACA:
        return CISS_TMF_CAN_CLEAR_ACA;
    case CISS_TMF_CLEAR_TASK_SET:
        return CISS_TMF_CAN_CLEAR_TASK_SET;
    case CISS_TMF_QUERY_TASK:
        return CISS_TMF_CAN_QUERY_TASK;
    case CISS_TMF_QUERY_TASK_SET:
        return CISS_TMF_CAN_QUERY_TASK_SET;
    case CISS_TMF_QUERY_ASYNC_EVENT:
        return CISS_TMF_CAN_QUERY_ASYNC_EVENT;
    case CISS_TMF_ABORT_TASK:
        return CISS_TMF_CAN_ABORT_TASK;
    default:
        sob_alert("FAILED: Illegal TMF Type=0x%X\n", function);
        return 0;
    }
}

u16 manage_tasks(logical_request *lreq)
{
    const u8 function = lreq->cdb[1];
    message_target target;
    if (!decode_target(lun_of(lreq), &target) || !path_exists(target) ||
        (!is_disk(target.drive) && !is_other_device(target.drive)) || !is_capable(target, capability_for(function)))
        return CMD_INVALID;

    query_response = 0;
    switch (function) {
    case CISS_TMF_ABORT_TASK_SET:
        return PAL_API_AbortTaskSet(target.drive, target.path, target.lun) == PAL_SUCCESS ? CMD_SUCCESS
                                                                                          : CMD_ABORT_FAILED;
    case CISS_TMF_CLEAR_TASK_SET:
        return PAL_API_ClearTaskSet(target.drive, target.path, target.lun) == PAL_SUCCESS ? CMD_SUCCESS
                                                                                          : CMD_ABORT_FAILED;
    case CISS_TMF_QUERY_TASK:
        return query_task(lreq, target);
    case CISS_TMF_QUERY_TASK_SET:
        return query_task_set(target);
    case CISS_TMF_QUERY_ASYNC_EVENT:
        return query_async_event(lreq, target);
    case CISS_TMF_ABORT_TASK:
        return abort_task(lreq, target);
    default:
        sob_passfail(true, "CLEAR ACA not implemented\n");
        return CMD_INVALID;
    }
}

// ---- Every message

u16 serve_message(logical_request *lreq)
{
    const u8 message = lreq->cdb[0];
    const u8 kind = lreq->cdb[1];
    if (lun_of(lreq).mode() == CISS_ADDRESS_VOLUME) {
        const bool resets_it = message == CISS_MSG_RESET && (kind == CISS_RESET_LUN || kind == CISS_RESET_TARGET);
        return resets_it ? reset_volume(lreq) : u16{CMD_INVALID};
    }

    switch (message) {
    case CISS_MSG_TASK_MANAGEMENT:
        return manage_tasks(lreq);
    case CISS_MSG_RESET:
        return reset_device(lreq);
    case CISS_MSG_SCAN:
        return scan(kind);
    case CISS_MSG_NO_OP:
        return CMD_SUCCESS;
    default:
        return CMD_INVALID;
    }
}

}  // namespace

handler_result bmic_MessageRequest(logical_request *lreq)
{
    if (!(lreq->request_type & RT_MESSAGE) || lreq->host.transport != HOST_TRANSPORT_CISS)
        return finish_command(lreq, STATUS_INVALID);

    const u8 *cdb = lreq->cdb;
    if (cdb[0] == CISS_MSG_RESET && cdb[1] == CISS_RESET_CONTROLLER && lun_of(lreq).mode() != CISS_ADDRESS_VOLUME)
        return bmic_reset_command(lreq);

    const u16 result = serve_message(lreq);
    if (result != CMD_SUCCESS && result != CMD_TARGET_STATUS) {
        UART_Print(0, "Failed Message Request: Opcode=0x%02X Message_type=0x%02X status=0x%02X\n", cdb[0], cdb[1],
                   result);
        BuildInvalidCISSCmdInfo("Message Request failed", lreq->host.parent, offsetof(CommandList_struct, Cdb), 1,
                                cdb[0]);
    }
    host_set_cmd_status(&lreq->host, result);
    return HANDLER_FINISHED;
}

handler_result bmic_reset_command(logical_request *lreq)
{
    reset_command_pending = 1;
    const host_io_held hold;
    (void)quiesce_other_host_requests(lreq, false);  // only the flush can fail

    // A task that still needed a drive after the reset would wait for it for ever, and the unload for that task.
    stop_background_ios();
    ciss_close_intake();
    if (!(lreq->request_type & RT_TASK_WAITS))
        host_transport_notify_completion(&lreq->host);
    reset_controller(HARD_RESET, false);
    return HANDLER_IN_FLIGHT;
}

}  // namespace tarvo
