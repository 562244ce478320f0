// The CISS transport: the queue that the host's commands wait in, their completion, and the configuration table.
#include "firmware/commands/parse/ciss_transport.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "driver/entry_points.h"
#include "firmware/board/nvram/local_nvram.h"
#include "firmware/commands/bmic/management_processor/periodic_sampling.h"
#include "firmware/commands/parse/ciss_parse.h"
#include "firmware/commands/parse/dispatch.h"
#include "firmware/entry_points.h"
#include "firmware/protocol/devices/scsi.h"
#include "firmware/records/events/event_notifier.h"
#include "firmware/records/io_path.h"
#include "firmware/records/requests/physical_request.h"
#include "firmware/records/sampling_state.h"
#include "firmware/runtime/console/dump.h"
#include "firmware/runtime/resource/console_output.h"
#include "firmware/runtime/resource/memory.h"
#include "firmware/runtime/tasks/task_control.h"
#include "platform/log.h"

namespace tarvo {

ciss_cfg_tbl *HAL_cfg_table;
shared<u8> PerformantMode;
shared<u8> TimeoutScaleMode;
shared<u8> VXEER_enabled;
shared<u8> unmask_on_chip_sep;
shared<u8> verbose_VXEER_output;

namespace {

constexpr u32 TRANSPORTS_ALWAYS_SUPPORTED = 0x86000042;
constexpr u32 DRIVER_SUPPORT_DEFAULT = 0x20;
constexpr u32 TASK_MANAGEMENT_ANNOUNCED = 0x383DF;
constexpr u8 VXEER_NO_DETAIL = 0xFF;

ciss_cfg_tbl config_table;
bool intake_closed;  // under the inbound lock

listbuff *record_of(const host_part *host)
{
    return host ? host->parent : nullptr;
}

ErrorInfo *host_error_info(const CommandList_struct *command)
{
    return static_cast<ErrorInfo *>(OS_GetCissBufferVirtAddr(command->Tag, CISS_BUFFER_ERROR_INFO, 0));
}

// CMD_SUCCESS, or the status with which the command goes back at once.
ciss_status queue_for_parse(CommandList_struct *command, u32 *event)
{
    spin_guard guard(IoPathVars.inbound_lock);
    if (intake_closed)
        return CMD_CONNECTION_LOST;
    listbuff *record = IoPathVars.free_listbuff_pool.pop_front();
    if (!record)
        return CMD_UNSOLICITED_ABORT;

    IoPathVars.listbuff_pool_index--;
    record->command = command;
    record->host_address = address_of(command);
    IoPathVars.inbound.push_back(record);
    *event = claim_intake_event();
    return CMD_SUCCESS;
}

// Returns the commands that were waiting.
list_queue<&listbuff::next> close_inbound_list()
{
    spin_guard guard(IoPathVars.inbound_lock);
    intake_closed = true;
    return std::exchange(IoPathVars.inbound, {});
}

void notify_ciss_completion(host_part *host)
{
    if (host->parent->error_data_flags != 0)
        update_ciss_req_error_data(host);
    HAL_API_CISS_ReturnCompletion(host->parent);
}

void ciss_set_cmd_status(host_part *host, u16 status, u32 residual)
{
    if (listbuff *record = record_of(host)) {
        record->error_info.CommandStatus = status;
        record->error_info.ResidualCnt = residual;
    }
}

u8 *ciss_set_scsi_resp_data(host_part *host, u8 scsi_status, u8 sense_length)
{
    listbuff *record = record_of(host);
    if (!record)
        return nullptr;

    const bool default_length = sense_length == 0 && scsi_status == SCSI_STATUS_CHECK_CONDITION;
    record->error_info.ScsiStatus = scsi_status;
    record->error_info.SenseLength = default_length ? sizeof(fixed_sense) : sense_length;
    return record->error_info.SenseData;
}

void HAL_CO_CISS_ConfigTableInit()
{
    const bool vxeer_offered = local_nvram_contents.more_nvram_flags.has(MORE_NVRAM_CISS_TRANSPORT);
    config_table = {
        .Signature = {'C', 'I', 'S', 'S'},
        .interface_level = 3,
        .transports_supported = TRANSPORTS_ALWAYS_SUPPORTED | (vxeer_offered ? CISS_TRANSPORT_VXEER : 0u),
        .max_outstanding_commands = MAX_COMMAND_LISTS - 1,
        .bus_types = 0x200000,
        .driver_support = DRIVER_SUPPORT_DEFAULT,
        .Max_SG_Elements = HOST_SG_ELEMENTS,
        .capability_72 = 10,
        .capability_76 = 32,
        .capability_80 = 32,
        .capability_92 = 9,
        .task_management = TASK_MANAGEMENT_ANNOUNCED,
        .sampling_state = SAMPLING_STATE_STOPPED,
        .capability_120 = 0x1BF,
        .capability_156 = 2048,
        .error_info_bytes = sizeof(ErrorInfo),
    };
    HAL_cfg_table = &config_table;
    HAL_CO_CISS_ConfigTableUpdate();
}

transport_status HAL_API_CISS_Init()
{
    constexpr size_t bytes = MAX_COMMAND_LISTS * sizeof(listbuff);
    auto *records = static_cast<listbuff *>(mem_alloc_aligned(MEM_LPRAM, MEM_NO_WAIT, bytes, alignof(listbuff)));
    if (!records)
        return TRANSPORT_REFUSED;

    OS_InitializeSpinLock(&IoPathVars.inbound_lock, RANK_INNER);
    IoPathVars.free_listbuff_pool = {};
    for (listbuff &record : std::span(records, MAX_COMMAND_LISTS)) {
        record = {};
        IoPathVars.free_listbuff_pool.push_front(&record);
    }
    IoPathVars.listbuff_pool_index = MAX_COMMAND_LISTS;
    HAL_CO_CISS_ConfigTableInit();
    return TRANSPORT_OK;
}

transport_status ciss_shutdown()
{
    return TRANSPORT_OK;
}

// A host that shares its processors with the firmware has no register in which to watch for any of these.
void nothing_to_tell_the_host() {}

}  // namespace

const pcie_transport_api_tbl ciss_transport_api = {
    .type = HOST_TRANSPORT_CISS,
    .parse_request = parse_ciss_request,
    .notify_completion = notify_ciss_completion,
    .set_cmd_status = ciss_set_cmd_status,
    .set_scsi_resp_data = ciss_set_scsi_resp_data,
    .init = HAL_API_CISS_Init,
    .shutdown = ciss_shutdown,
    .heartbeat = nothing_to_tell_the_host,
    .lockup = nothing_to_tell_the_host,
    .notify_host_rescan = nothing_to_tell_the_host,
};

// ---- In

void CISS_NewCommand(CommandList_struct *command)
{
    if (IoPathVars.diags_options & DIAGS_RETURN_COMMANDS_AT_ONCE)
        return HAL_CO_CISS_ReturnCompletion(command);

    u32 event = INTAKE_AWAKE;
    if (const ciss_status refusal = queue_for_parse(command, &event)) {
        if (refusal == CMD_UNSOLICITED_ABORT)
            printk("selmo: HAL_CO_CISS_NewCommand: none of the %u command records is free\n", MAX_COMMAND_LISTS);
        host_error_info(command)->CommandStatus = refusal;
        return HAL_CO_CISS_ReturnCompletion(command);
    }

    // Outside the lock, which is the first thing that the task will want.
    wake_intake(event);
}

void HAL_CO_CISS_NewCommand(listbuff *record)
{
    assert_spin_held(IoPathVars.inbound_lock);
    IoPathVars.inbound.push_back(record);
    wake_intake();
}

void ciss_close_intake()
{
    assert_task_context();
    raid_shutting_down = 1;
    auto waiting = close_inbound_list();
    while (listbuff *record = waiting.pop_front()) {
        if (record == ps.obel_cmd_parent)
            continue;
        record->error_info = {.CommandStatus = CMD_CONNECTION_LOST};
        HAL_API_CISS_ReturnCompletion(record);
    }
    _log_event(EVENT_CONTROLLER_RESET);
}

// ---- Out

void HAL_CO_CISS_ReturnCompletion(CommandList_struct *command)
{
    ciss_cmd_completion(command);
}

void HAL_API_CISS_ReturnCompletion(listbuff *record)
{
    CommandList_struct *command = record->command;
    if (record->error_info.CommandStatus != CMD_SUCCESS) {
        const u32 bytes = std::min(CISS_RETURNED_ERROR_BYTES, command->ErrorInfoLength.get());
        memcpy(host_error_info(command), &record->error_info, bytes);
        command->Tag |= CISS_TAG_ERROR;
    }
    {
        spin_guard guard(IoPathVars.inbound_lock);
        IoPathVars.free_listbuff_pool.push_front(record);
        IoPathVars.listbuff_pool_index++;
    }
    HAL_CO_CISS_ReturnCompletion(command);
}

void handle_invalid_ciss_request(host_part *host)
{
    assert_context(serves_host_requests());
    if (!host->parent->answered_by_parser)
        host->parent->error_data_flags = ERROR_DATA_INVALID_REQUEST | ERROR_DATA_PARSE_REFUSED;
    IoPathVars.logical_io_submitted++;
    host_transport_notify_completion(host);
}

void update_ciss_req_error_data(host_part *host)
{
    listbuff *record = host->parent;
    if (record->error_info.CommandStatus != CMD_SUCCESS)
        return;

    if (record->error_data_flags & (ERROR_DATA_BAD_REQUEST | ERROR_DATA_INVALID_REQUEST))
        record->error_info.CommandStatus = CMD_INVALID;
    else if (record->error_data_flags & ERROR_DATA_MEDIUM_ERROR)
        host_set_check_condition(host, SENSE_MEDIUM_ERROR, ASC_UNRECOVERED_READ_ERROR);

    if (record->error_data_flags & ERROR_DATA_BAD_REQUEST) {
        const u8 *cdb = record->command->Cdb;
        const u8 *lun = record->command->LunAddrBytes.bytes;
        UART_Print(0, "BadReq:CDB0-15=0x%08X%08X%08X%08X,LUN=0x%08X%08X\n", load_be32(cdb), load_be32(cdb + 4),
                   load_be32(cdb + 8), load_be32(cdb + 12), load_le32(lun + 4), load_le32(lun));
    }
}

void BuildInvalidCISSCmdInfo(const char *text, listbuff *record, u8 offset, u8 width, u32 value)
{
    if (!record)
        return;
    record->error_info.MoreErrorInfo.invalid = {.width = width, .offset = offset, .value = value};
    if (!text)
        return;

    const u64 tag = record->command->Tag;
    sob_alert("BAD Command: %s (CL=0x%08lx HA=0x%X%08X Tag=0x%X%08X)\n", text, address_of(record),
              u32(record->host_address >> 32), u32(record->host_address), u32(tag >> 32), u32(tag));
}

void Update_VXEER_ErrorInfo(const preq_struct *preq, logical_request *lreq)
{
    const bool for_the_host = preq->originator_code == ORIG_HOST_IO || preq->originator_code == ORIG_PASS_THROUGH;
    if (IoPathVars.transport.type != HOST_TRANSPORT_CISS || !for_the_host ||
        preq->iop_scsi_status <= SCSI_STATUS_TASK_ABORTED || !lreq->host.parent)
        return;

    ErrorInfo &staged = lreq->host.parent->error_info;
    const u8 *detail = preq->PALPhyReq.VXEER_detail;
    staged.MoreErrorInfo.vxeer = {
        .detail = {detail[0] ? detail[0] : preq->iop_scsi_status, detail[0] ? detail[1] : VXEER_NO_DETAIL},
        .command_status = staged.CommandStatus,
        .iop_error = preq->iop_error,
    };

    if (verbose_VXEER_output) {
        UART_Print(0, "VXEER: lreq=0x%08lX, preq=0x%08lX\nErrorInfo:\n", address_of(lreq), address_of(preq));
        dump_hex(&staged, sizeof(staged), DUMP_OFFSETS);
        UART_Print(0, "MoreErrorInfo:\n");
        dump_hex(&staged.MoreErrorInfo, sizeof(staged.MoreErrorInfo), DUMP_OFFSETS);
        UART_Print(0, "\n");
    }
}

// ---- The configuration table

void HAL_CO_CISS_ConfigTableUpdate()
{
    PerformantMode = (config_table.transport_active & CISS_TRANSPORT_PERFORMANT) != 0;
    TimeoutScaleMode = (config_table.transport_request & CISS_TRANSPORT_TIMEOUT_SCALE) != 0;
    VXEER_enabled = (config_table.transport_request & CISS_TRANSPORT_VXEER) != 0;
    unmask_on_chip_sep = (config_table.driver_support & CISS_DRIVER_UNMASK_ON_CHIP_SEP) != 0;
    IoPathVars.unit_attentions_enabled = (config_table.driver_support & CISS_DRIVER_UNIT_ATTENTIONS) != 0;
    IoPathVars.host_long_timeouts = (config_table.driver_support & CISS_DRIVER_LONG_TIMEOUTS) != 0;
    periodic_sampling_cfgtable_updated(config_table.sampling_control);
}

void get_ciss_config_table(void *destination, size_t length)
{
    spin_guard guard(IoPathVars.inbound_lock);
    memcpy(destination, &config_table, std::min(length, sizeof(config_table)));
}

void ciss_show_sampling(u32 state, u32 interval_code)
{
    spin_guard guard(IoPathVars.inbound_lock);
    config_table.sampling_state = state;
    config_table.sampling_control = interval_code;
}

void ciss_show_server_name(const u8 (&name)[CISS_SERVER_NAME_BYTES])
{
    spin_guard guard(IoPathVars.inbound_lock);
    if (std::ranges::all_of(config_table.server_name, [](u8 byte) { return byte == 0; }))
        std::ranges::copy(name, config_table.server_name);
}

transport_status host_transport_initialize(host_transport_type type)
{
    if (IoPathVars.transport.type != HOST_TRANSPORT_NONE) {
        sob_error("Cannot initialize new transport %u because current transport %u is still active\n", type,
                  IoPathVars.transport.type);
        return TRANSPORT_REFUSED;
    }
    if (type != HOST_TRANSPORT_CISS) {
        sob_error("Specified transport %u not implemented in this FW version\n", type);
        return TRANSPORT_REFUSED;
    }

    IoPathVars.transport = ciss_transport_api;
    return IoPathVars.transport.init();
}

}  // namespace tarvo
