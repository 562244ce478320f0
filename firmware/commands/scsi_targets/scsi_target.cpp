// The table of the SCSI commands that the target executes.
#include "firmware/commands/scsi_targets/scsi_target.h"

#include "firmware/commands/parse/read_write.h"
#include "firmware/commands/scsi_targets/inquiry.h"
#include "firmware/commands/scsi_targets/mode_pages.h"
#include "firmware/commands/scsi_targets/replies.h"
#include "firmware/commands/scsi_targets/report_luns.h"
#include "firmware/commands/scsi_targets/verify.h"
#include "firmware/commands/scsi_targets/volume_commands.h"
#include "firmware/records/requests/scsi_opcodes.h"
#include "firmware/runtime/lockup.h"
#include "firmware/runtime/resource/console_output.h"

#include <array>

namespace tarvo {
namespace {

struct scsi_command {
    u8 opcode;
    command_handler handler = scsi_invalid_command;
};

handler_result scsi_drop_dead(logical_request *lreq)
{
    UART_Print(0, "DROP_DEAD received\n");
    LOCKUP(LU_DROP_DEAD, 0, nullptr);
    return HANDLER_IN_FLIGHT;
}

// The target refuses every command that is not listed.
constexpr scsi_command known_commands[] = {
    {SCSI_TEST_UNIT_READY, scsi_TestUnitReady},
    {SCSI_REZERO_UNIT, scsi_no_op},
    {SCSI_REQUEST_SENSE, scsi_RequestSense},
    {SCSI_READ_6, logical_read_write},
    {SCSI_WRITE_6, logical_read_write},
    {SCSI_INQUIRY, scsi_Inquiry},
    {SCSI_VERIFY_6, scsi_VerifyData},
    {SCSI_RESERVE, scsi_ReserveUnit},
    {SCSI_RELEASE, scsi_ReleaseUnit},
    {SCSI_MODE_SENSE_6, scsi_ModeSense},
    {SCSI_START_STOP_UNIT, scsi_StartUnit},
    {SCSI_PREVENT_REMOVAL, scsi_no_op},
    {SCSI_READ_CAPACITY_10, scsi_ReadCapacity},
    {SCSI_BMIC_DATA_IN, execute_bmic_request},
    {SCSI_BMIC_DATA_OUT, execute_bmic_request},
    {SCSI_READ_10, logical_read_write},
    {SCSI_WRITE_10, logical_read_write},
    {SCSI_VERIFY_10, scsi_VerifyData},
    {SCSI_SYNCHRONIZE_CACHE_10, scsi_SynchronizeCache},
    {SCSI_MODE_SENSE_10, scsi_ModeSense},
    {SCSI_READ_16, logical_read_write},
    {SCSI_WRITE_16, logical_read_write},
    {SCSI_VERIFY_16, scsi_VerifyData},
    {SCSI_SERVICE_ACTION_IN, scsi_ServiceActionIn},
    {SCSI_REPORT_LUNS, scsi_ReportLuns},
    {SCSI_MAINTENANCE_IN, scsi_MaintenanceIn},
    {SCSI_MAINTENANCE_OUT, scsi_MaintenanceOut},
    {SCSI_READ_12, logical_read_write},
    {SCSI_WRITE_12, logical_read_write},
    {SCSI_VERIFY_12, scsi_VerifyData},
    {SCSI_CISS_DATA_IN, execute_bmic_request},
    {SCSI_CISS_DATA_OUT, execute_bmic_request},
    {SCSI_CISS_REPORT_LOGICAL_LUNS, scsi_ReportLuns},
    {SCSI_CISS_REPORT_PHYSICAL_LUNS, ciss_report_physical_luns},
    {SCSI_DROP_DEAD, scsi_drop_dead},
};

constexpr std::array<scsi_command, SCSI_OPCODE_COUNT> scsi_cmd_table = [] {
    std::array<scsi_command, SCSI_OPCODE_COUNT> table = {};
    for (scsi_command &row : table)
        row = scsi_command{.opcode = 0};
    for (const scsi_command &command : known_commands)
        table[command.opcode] = command;
    return table;
}();

// An opcode that doesn't exist has the row of an unknown one.
const scsi_command &command_of(u32 opcode)
{
    static constexpr scsi_command unknown = {.opcode = 0};
    return opcode < SCSI_OPCODE_COUNT ? scsi_cmd_table[opcode] : unknown;
}

}  // namespace

handler_result execute_scsi_request(logical_request *lreq)
{
    return scsi_cmd_table[lreq->cdb[0]].handler(lreq);
}

handler_result scsi_no_op(logical_request *lreq)
{
    return HANDLER_FINISHED;
}

handler_result scsi_invalid_command(logical_request *lreq)
{
    sob_alert("Invalid command, req_type=0x%08X, cmd=0x%02X, opcode=0x%02X\n", lreq->request_type.get().bits,
              lreq->command, lreq->cdb[0]);
    return scsi_refuse(lreq, ASC_INVALID_OPCODE);
}

bool scsi_target_opcode_supported(u32 opcode)
{
    return command_of(opcode).handler != scsi_invalid_command;
}

bool scsi_opcode_is_read_or_write(u32 opcode)
{
    return command_of(opcode).handler == logical_read_write;
}

}  // namespace tarvo
