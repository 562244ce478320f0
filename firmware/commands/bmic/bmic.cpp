// The management command set (BMIC): the table of its commands.
#include "firmware/commands/bmic/bmic.h"

#include <array>
#include <strings.h>

#include "firmware/bkgnd/background.h"
#include "firmware/bkgnd/drive_firmware/drive_firmware.h"
#include "firmware/bkgnd/erase/erase.h"
#include "firmware/bkgnd/expand/expand.h"
#include "firmware/bkgnd/health/drive_test.h"
#include "firmware/bkgnd/rebuild/rebuild.h"
#include "firmware/commands/bmic/cache_commands.h"
#include "firmware/commands/bmic/configuration/clear_config.h"
#include "firmware/commands/bmic/configuration/layout_map.h"
#include "firmware/commands/bmic/configuration/surface_status.h"
#include "firmware/commands/bmic/configuration/volume_commands.h"
#include "firmware/commands/bmic/controller_parameters.h"
#include "firmware/commands/bmic/debug_options.h"
#include "firmware/commands/bmic/event_commands.h"
#include "firmware/commands/bmic/flush_cache.h"
#include "firmware/commands/bmic/identify/box_information.h"
#include "firmware/commands/bmic/identify/identify.h"
#include "firmware/commands/bmic/maintenance/background_commands.h"
#include "firmware/commands/bmic/maintenance/blink_commands.h"
#include "firmware/commands/bmic/maintenance/component_flash.h"
#include "firmware/commands/bmic/maintenance/drive_firmware_commands.h"
#include "firmware/commands/bmic/maintenance/erase_commands.h"
#include "firmware/commands/bmic/maintenance/expand_commands.h"
#include "firmware/commands/bmic/maintenance/fault_commands.h"
#include "firmware/commands/bmic/maintenance/firmware_debug.h"
#include "firmware/commands/bmic/maintenance/tape_inquiry.h"
#include "firmware/commands/bmic/management_processor/host_wellness.h"
#include "firmware/commands/bmic/management_processor/sampling_command.h"
#include "firmware/commands/bmic/message_request.h"
#include "firmware/commands/bmic/nvram_commands.h"
#include "firmware/commands/bmic/pass_through_commands.h"
#include "firmware/commands/bmic/statistics/monitor_commands.h"
#include "firmware/commands/bmic/statistics/performance_commands.h"
#include "firmware/commands/diags/diagnostics.h"
#include "firmware/commands/parse/pass_through.h"
#include "firmware/commands/parse/read_write.h"
#include "firmware/commands/scsi_targets/scsi_target.h"
#include "firmware/drives/drive/identify/tape.h"
#include "firmware/protocol/ciss.h"
#include "firmware/records/drives/drive_statistics.h"
#include "firmware/records/events/event_notifier.h"
#include "firmware/records/performance_statistics.h"
#include "firmware/records/requests/logical_request.h"
#include "firmware/runtime/resource/console_output.h"

namespace tarvo {
namespace {

struct bmic_command {
    u8 opcode;
    const char *name;
    command_handler handler;
    bmic_direction direction;
    u8 sense_opcode;  // of the command that reads back what this one sets, or 0
};

constexpr bmic_command known_commands[] = {
    {BMIC_ID_UNIT, "ID_UNIT", bmic_identify_logical_drive, BMIC_TO_HOST},
    {BMIC_ID_CTLR, "ID_CTLR", bmic_identify_controller, BMIC_TO_HOST},
    {BMIC_SENSE_UNIT_STATUS, "SENSE_UNIT_STATUS", bmic_sense_logical_drive_status, BMIC_TO_HOST},
    {BMIC_START_REBUILD, "START_REBUILD", bmic_start_rebuild, BMIC_NO_DATA},
    {BMIC_GET_SENSE_DATA, "GET_SENSE_DATA", bmic_get_request_sense_data, BMIC_TO_HOST},
    {BMIC_ID_PHYS_DRIVE, "ID_PHYS_DRIVE", bmic_identify_physical_drive, BMIC_TO_HOST},
    {BMIC_BLINK_DRIVE_LEDS, "BLINK_DRIVE_LEDS", bmic_blink_drive_leds, BMIC_FROM_HOST, BMIC_SENSE_BLINKING},
    {BMIC_SENSE_BLINKING, "SENSE_BLINKING", bmic_sense_blinking_drive_leds, BMIC_TO_HOST},
    {BMIC_ID_UNIT_EXT, "ID_UNIT_EXT", bmic_identify_logical_drive, BMIC_TO_HOST},
    {BMIC_SENSE_ORIG_UNIT_STATUS, "SENSE_ORIG_UNIT_STATUS", bmic_sense_logical_drive_status, BMIC_TO_HOST},
    {BMIC_OBEL_INIT, "OBEL_INIT", bmic_initiate_period_sampling, BMIC_TO_HOST},
    {BMIC_GET_BP_INVENTORY, "GET_BP_INVENTORY", bmic_get_non_expander_bp_inventory, BMIC_TO_HOST},
    {BMIC_READ, "READ", logical_read_write, BMIC_TO_HOST},
    {BMIC_READ_DRIVE_FW_UPDATE, "READ_DRIVE_FW_UPDATE", bmic_read_deferred_update, BMIC_TO_HOST},
    {BMIC_SENSE_DRIVE_FW_STATUS, "SENSE_DRIVE_FW_STATUS", bmic_sense_deferred_update_status, BMIC_TO_HOST},
    {BMIC_WRITE, "WRITE", logical_read_write, BMIC_FROM_HOST, BMIC_READ},
    {BMIC_WRITE_TO_MEDIA, "WRITE_TO_MEDIA", logical_read_write, BMIC_FROM_HOST, BMIC_READ},
    {BMIC_WRITE_DRIVE_FW_UPDATE, "WRITE_DRIVE_FW_UPDATE", bmic_write_deferred_update, BMIC_FROM_HOST},
    {BMIC_SET_DRIVE_FW_STATUS, "SET_DRIVE_FW_STATUS", bmic_set_deferred_update_status, BMIC_FROM_HOST,
     BMIC_SENSE_DRIVE_FW_STATUS},
    {BMIC_RESET_CONTROLLER, "RESET_CONTROLLER", bmic_reset_command, BMIC_NO_DATA},
    {BMIC_DIAGS_PASS_THRU, "DIAGS_PASS_THRU", diag_main, BMIC_BOTH_WAYS},
    {BMIC_SENSE_LOCAL_NVRAM, "SENSE_LOCAL_NVRAM", bmic_SenseNVRAM, BMIC_TO_HOST},
    {BMIC_SENSE_FACTORY_NVRAM, "SENSE_FACTORY_NVRAM", bmic_SenseNVRAM, BMIC_TO_HOST},
    {BMIC_SENSE_CACHE_NVRAM, "SENSE_CACHE_NVRAM", bmic_SenseNVRAM, BMIC_TO_HOST},
    {BMIC_I2C_NVRAM_PASSTHRU, "I2C_NVRAM_PASSTHRU", bmic_i2c_nvram_passthru, BMIC_BOTH_WAYS},
    {BMIC_SET_FACTORY_NVRAM, "SET_FACTORY_NVRAM", bmic_SetNVRAM, BMIC_FROM_HOST, BMIC_SENSE_FACTORY_NVRAM},
    {BMIC_SENSE_CONFIG, "SENSE_CONFIG", bmic_sense_configuration, BMIC_TO_HOST},
    {BMIC_SET_CONFIG, "SET_CONFIG", bmic_set_configuration, BMIC_FROM_HOST, BMIC_SENSE_CONFIG},
    {BMIC_BYPASS_UNIT_STATE, "BYPASS_UNIT_STATE", bmic_bypass_volume_state, BMIC_NO_DATA},
    {BMIC_SENSE_ORIG_CONFIG, "SENSE_ORIG_CONFIG", bmic_sense_configuration, BMIC_TO_HOST},
    {BMIC_REORDER_UNITS, "REORDER_UNITS", bmic_reorder_logical_volumes, BMIC_FROM_HOST},
    {BMIC_LABEL_UNIT, "LABEL_UNIT", bmic_label_logical_volume, BMIC_FROM_HOST},
    {BMIC_SENSE_EXP_ABILITY, "SENSE_EXP_ABILITY", bmic_expand_sense_capability, BMIC_TO_HOST},
    {BMIC_SENSE_MIRROR_PAIRS, "SENSE_MIRROR_PAIRS", bmic_sense_mirror_drive_pair_info, BMIC_TO_HOST},
    {BMIC_SPLIT_RESYNC, "SPLIT_RESYNC", bmic_split_or_resync_mirrored_volumes, BMIC_FROM_HOST, BMIC_SENSE_CONFIG},
    {BMIC_SET_SURFACE_DELAY, "SET_SURFACE_DELAY", bmic_set_surface_delay, BMIC_FROM_HOST},
    {BMIC_SET_MP_DELAY, "SET_MP_DELAY", bmic_set_performance_delay, BMIC_FROM_HOST},
    {BMIC_SET_CTLR_PARAMS, "SET_CTLR_PARAMS", bmic_set_controller_parameters, BMIC_FROM_HOST, BMIC_SENSE_CTLR_PARAMS},
    {BMIC_SENSE_CTLR_PARAMS, "SENSE_CTLR_PARAMS", bmic_sense_controller_parameters, BMIC_TO_HOST},
    {BMIC_SENSE_BUS_PARAMS, "SENSE_BUS_PARAMS", bmic_sense_bus_parameters, BMIC_TO_HOST},
    {BMIC_SENSE_SUBSYS, "SENSE_SUBSYS", bmic_sense_subsystem_info, BMIC_TO_HOST},
    {BMIC_CSMI_PASS_THRU, "CSMI_PASS_THRU", bmic_csmi_pass_thru, BMIC_BOTH_WAYS},
    {BMIC_CLI_PASS_THRU, "CLI_PASS_THRU", bmic_cli_pass_through, BMIC_FROM_HOST},
    {BMIC_PAL_PASS_THRU, "PAL_PASS_THRU", bmic_pal_pass_thru, BMIC_BOTH_WAYS},
    {BMIC_COMPONENT_FLASH, "COMPONENT_FLASH", bmic_component_flash, BMIC_FROM_HOST},
    {BMIC_CLEAR_CONFIG, "CLEAR_CONFIG", bmic_clear_controller_config, BMIC_FROM_HOST},
    {BMIC_SENSE_SURFACE, "SENSE_SURFACE", bmic_sense_surface_status, BMIC_TO_HOST},
    {BMIC_SENSE_MP_STATUS, "SENSE_MP_STATUS", bmic_sense_mp_status, BMIC_TO_HOST},
    {BMIC_SCSI_OP, "SCSI_OP", bmic_CissScsiMapper, BMIC_BOTH_WAYS},
    {BMIC_TAPE_INQ, "TAPE_INQ", bmic_tape_special_inquiry, BMIC_TO_HOST},
    {BMIC_NO_OP, "NO_OP", scsi_no_op, BMIC_NO_DATA},
    {BMIC_RESET_DEVICE, "RESET_DEVICE", bmic_reset_device, BMIC_NO_DATA},
    {BMIC_MESSAGE_REQ, "MESSAGE_REQ", bmic_MessageRequest, BMIC_NO_DATA},
    {BMIC_BKGND_DISABLE, "BKGND_DISABLE", bmic_background_suspend, BMIC_NO_DATA},
    {BMIC_BKGND_ENABLE, "BKGND_ENABLE", bmic_background_resume, BMIC_NO_DATA},
    {BMIC_MON_PERF, "MON_PERF", bmic_monitor_and_performance, BMIC_BOTH_WAYS},
    {BMIC_SENSE_TH_STATUS, "SENSE_TH_STATUS", bmic_sense_threshold_status, BMIC_TO_HOST},
    {BMIC_MP_PARAM_CTL, "MP_PARAM_CTL", bmic_mp_parameter_control, BMIC_BOTH_WAYS},
    {BMIC_WRITE_WELLNESS, "WRITE_WELLNESS", bmic_write_host_wellness, BMIC_FROM_HOST},
    {BMIC_DRV_ERRLOG, "DRV_ERRLOG", bmic_get_error_log, BMIC_TO_HOST},
    {BMIC_PMS_START, "PMS_START", bmic_pms_start, BMIC_NO_DATA},
    {BMIC_PMS_READ, "PMS_READ", bmic_pms_read_record, BMIC_TO_HOST},
    {BMIC_PMS_STOP, "PMS_STOP", bmic_pms_stop, BMIC_NO_DATA},
    {BMIC_SET_CACHE, "SET_CACHE", bmic_set_cache_configuration, BMIC_FROM_HOST, BMIC_SENSE_CACHE},
    {BMIC_SENSE_CACHE, "SENSE_CACHE", bmic_sense_cache_status, BMIC_TO_HOST},
    {BMIC_FLUSH_CACHE, "FLUSH_CACHE", bmic_flush_dirty_cache_buffers, BMIC_FROM_HOST},
    {BMIC_GET_RAID_LAYOUT_MAP, "GET_RAID_LAYOUT_MAP", bmic_get_raid_layout_map, BMIC_TO_HOST},
    {BMIC_NOTIFY_ON_EVENT, "NOTIFY_ON_EVENT", bmic_notify_on_event, BMIC_TO_HOST},
    {BMIC_ASYNC_EVENT_NOTIFY, "ASYNC_EVENT_NOTIFY", bmic_async_event_notify, BMIC_BOTH_WAYS},
    {BMIC_ACCEPT_MEDIA, "ACCEPT_MEDIA", bmic_accept_media_exchange, BMIC_NO_DATA},
    {BMIC_ERASE, "ERASE", bmic_erase_invoke, BMIC_FROM_HOST, BMIC_SENSE_ERASE},
    {BMIC_SENSE_ERASE, "SENSE_ERASE", bmic_erase_sense, BMIC_TO_HOST},
    {BMIC_FAIL_DRIVE, "FAIL_DRIVE", bmic_fail_physical_drive, BMIC_FROM_HOST},
    {BMIC_FIRMWARE_DEBUG, "FIRMWARE_DEBUG", bmic_firmware_debug, BMIC_BOTH_WAYS},
    {BMIC_SET_MP_VALUES, "SET_MP_VALUES", bmic_set_mp_values, BMIC_FROM_HOST, BMIC_MON_PERF},
    {BMIC_SET_DIAGS_OPTIONS, "SET_DIAGS_OPTIONS", bmic_debug_set_diags_options, BMIC_FROM_HOST,
     BMIC_SENSE_DIAGS_OPTIONS},
    {BMIC_SENSE_DIAGS_OPTIONS, "SENSE_DIAGS_OPTIONS", bmic_debug_sense_diags_options, BMIC_TO_HOST},
    {BMIC_FLASH_VPP_ENABLE, "FLASH_VPP_ENABLE", scsi_no_op, BMIC_NO_DATA},
    {BMIC_MARK_BAD_SECTOR, "MARK_BAD_SECTOR", bmic_mark_bad_sector, BMIC_FROM_HOST},
    {BMIC_INJECT_FAULTS, "INJECT_FAULTS", bmic_inject_faults, BMIC_FROM_HOST},
    {BMIC_INIT_PERF_MODE, "INIT_PERF_MODE", scsi_no_op, BMIC_NO_DATA},
    {BMIC_LOW_LEVEL_FW_VERIFY, "LOW_LEVEL_FW_VERIFY", scsi_invalid_command, BMIC_BOTH_WAYS},
};

constexpr auto bmic_cmd_table = [] {
    std::array<bmic_command, BMIC_OPCODES> table{};
    table.fill({.handler = scsi_invalid_command, .direction = BMIC_NO_DATA});
    for (const bmic_command &command : known_commands)
        table[command.opcode] = command;
    return table;
}();

}  // namespace

handler_result execute_bmic_request(logical_request *lreq)
{
    return bmic_cmd_table[lreq->command].handler(lreq);
}

bool valid_bmic_unit(const logical_request *lreq)
{
    return lreq->unit < MAX_UNITS || (lreq->unit & PHYSICAL_UNIT_FLAG) || lreq->command == BMIC_NOTIFY_ON_EVENT ||
           lreq->command == BMIC_FIRMWARE_DEBUG;
}

bool bmic_command_supported(unsigned opcode)
{
    return opcode < BMIC_OPCODES && bmic_cmd_table[opcode].handler != scsi_invalid_command;
}

bool bmic_command_is_read_or_write(unsigned opcode)
{
    return opcode < BMIC_OPCODES && bmic_cmd_table[opcode].handler == logical_read_write;
}

const char *bmic_command_to_ascii(unsigned opcode)
{
    return opcode < BMIC_OPCODES && bmic_cmd_table[opcode].name ? bmic_cmd_table[opcode].name : "";
}

unsigned bmic_get_data_direction(unsigned opcode)
{
    return opcode < BMIC_OPCODES ? bmic_cmd_table[opcode].direction : 0;
}

unsigned bmic_matching_sense_command(unsigned opcode)
{
    const unsigned sense = opcode < BMIC_OPCODES ? bmic_cmd_table[opcode].sense_opcode : 0;
    return sense != 0 ? sense : BMIC_NO_OPCODE;
}

unsigned bmic_ascii_to_command(const char *name)
{
    for (const bmic_command &command : known_commands) {
        if (strcasecmp(command.name, name) == 0)
            return command.opcode;
    }
    return BMIC_NO_OPCODE;
}

bool bmic_is_transfer_length_correct(u8 opcode, u32 subcommand, u16 given_bytes, u16 needed_bytes)
{
    if (given_bytes < needed_bytes)
        sob_error("Cmd 0x%x subcommand 0x%x: transfer length was not large enough: "
                  "cmd transfer length = %u bytes and %u bytes was needed\n",
                  opcode, subcommand, given_bytes, needed_bytes);
    return given_bytes >= needed_bytes;
}

void bmic_set_cmd_error(logical_request *lreq, u8 sense_key, u8 asc, u8 ascq)
{
    host_set_check_condition(&lreq->host, sense_key, asc, ascq);
    host_set_cmd_status(&lreq->host, CMD_INVALID);
    lreq->status = STATUS_INVALID;
}

}  // namespace tarvo
