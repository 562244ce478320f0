// The field tables of the management commands' data.
#include "firmware/commands/cli/requests/bmic_fields.h"

#include <algorithm>
#include <iterator>

#include "firmware/commands/cli/drives/health_console.h"
#include "firmware/protocol/bmic/blink_record.h"
#include "firmware/protocol/bmic/cache_status.h"
#include "firmware/protocol/bmic/controller_parameters.h"
#include "firmware/protocol/bmic/erase_buffer.h"
#include "firmware/protocol/bmic/fault_buffers.h"
#include "firmware/protocol/bmic/flush_cache_buffer.h"
#include "firmware/protocol/bmic/identify_controller_reply.h"
#include "firmware/protocol/bmic/identify_physical_drive_reply.h"
#include "firmware/protocol/bmic/monitor_replies.h"
#include "firmware/protocol/bmic/nvram_buffers.h"
#include "firmware/protocol/bmic/opcodes.h"
#include "firmware/protocol/bmic/performance_record.h"
#include "firmware/protocol/bmic/surface_status_reply.h"
#include "firmware/protocol/bmic/volume_replies.h"
#include "firmware/protocol/drive_error_entry.h"

namespace tarvo {
namespace {

// clang-format off
constexpr field_description idu_fields[] = {
    FIELD(identify_unit_reply, bios_unit),
    FIELD(identify_unit_reply, block_size),
    FIELD(identify_unit_reply, block_count),
    FIELD(identify_unit_reply, inquiry_vpd_page_83_id),
    FIELD(identify_unit_reply, volume_label),
    {},
};

constexpr field_description idc_fields[] = {
    FIELD(identify_controller_reply, configured_logical_drive_count),
    FIELD(identify_controller_reply, configuration_signature),
    FIELD(identify_controller_reply, ctlr_flags),
    FIELD(identify_controller_reply, more_ctlr_flags),
    FIELD(identify_controller_reply, yet_more_ctlr_flags),
    FIELD(identify_controller_reply, swapped_cables),
    FIELD(identify_controller_reply, more_swapped_cables),
    FIELD(identify_controller_reply, yet_more_swapped_cables),
    FIELD(identify_controller_reply, encryption_status),
    {},
};

constexpr field_description sus_fields[] = {
    FIELD(unit_status_reply, unit_status),
    FIELD(unit_status_reply, spare_status),
    FIELD(unit_status_reply, unit_flags),
    FIELD(unit_status_reply, unit_encryption_flags),
    FIELD(unit_status_reply, no_access_yet_zones),
    FIELD(unit_status_reply, logical_drive_state_bits),
    FIELD(unit_status_reply, blocks_left_to_recover),
    FIELD_ARRAY(unit_status_reply, drive_rebuild_percentage),
    {},
};

constexpr field_description idp_fields[] = {
    FIELD(identify_physical_drive_reply, vendor),
    FIELD(identify_physical_drive_reply, model),
    {"serial_number", 1, 20, offsetof(identify_physical_drive_reply, serial_number)},
    FIELD(identify_physical_drive_reply, firmware_revision),
    FIELD(identify_physical_drive_reply, drive_type),
    FIELD(identify_physical_drive_reply, phys_connector),
    FIELD(identify_physical_drive_reply, phys_box_on_port),
    FIELD(identify_physical_drive_reply, phys_bay_in_box),
    FIELD(identify_physical_drive_reply, rpm),
    FIELD(identify_physical_drive_reply, total_blocks),
    FIELD(identify_physical_drive_reply, inquiry_support_bits),
    FIELD(identify_physical_drive_reply, last_failure_reason),
    FIELD(identify_physical_drive_reply, physical_drive_flags),
    FIELD(identify_physical_drive_reply, more_flags),
    FIELD(identify_physical_drive_reply, yet_more_flags),
    FIELD(identify_physical_drive_reply, even_more_flags),
    FIELD(identify_physical_drive_reply, extra_flags),
    FIELD(identify_physical_drive_reply, drive_key_flags),
    FIELD(identify_physical_drive_reply, temperature_current),
    FIELD(identify_physical_drive_reply, current_qdepth_limit),
    FIELD(identify_physical_drive_reply, phy_count),
    {"negotiated_link_rate", 2, 1, offsetof(identify_physical_drive_reply, negotiated_link_rate)},
    FIELD(identify_physical_drive_reply, path_present_map),
    FIELD(identify_physical_drive_reply, path_failure_map),
    FIELD(identify_physical_drive_reply, active_path_number),
    FIELD(identify_physical_drive_reply, phys_block_size_shift_factor),
    FIELD(identify_physical_drive_reply, hba_drive_encryption_flags),
    FIELD(identify_physical_drive_reply, sanitize_support_flags),
    {},
};

constexpr field_description blink_fields[] = {
    FIELD(blink_record, duration),
    FIELD(blink_record, elapsed),
    FIELD_ARRAY(blink_record, drive),
    {},
};

constexpr field_description param_table_fields[] = {
    FIELD_NAMED("cylinders", parameter_table, cylinders_shuffled),
    FIELD(parameter_table, heads),
    FIELD_NAMED("sectors", parameter_table, sectors_per_track),
    {},
};

constexpr field_description sc_fields[] = {
    FIELD_NAMED("cfg_sig", config_buffer, configuration_signature),
    FIELD_NAMED("cfg_flags", config_buffer, configuration_flags),
    FIELD_NAMED("drive_type_mix", config_buffer, drive_type_mix_flags),
    FIELD_NAMED("data_dist_mode", config_buffer, data_distribution_mode),
    FIELD_NAMED("parity_dist_mode", config_buffer, parity_distribution_mode),
    FIELD(config_buffer, parity_shift_factor),
    FIELD_NAMED("parity_groups", config_buffer, num_parity_groups),
    FIELD_NAMED("ft_mode", config_buffer, fault_tolerance_mode),
    FIELD_NAMED("strip_size", config_buffer, distribution_factor),
    FIELD_NAMED("sa_ctl", config_buffer, surface_analysis_control),
    FIELD_NAMED("drv_cnt_ctlr", config_buffer, controller_physical_drive_count),
    FIELD_NAMED("drv_cnt_unit", config_buffer, logical_unit_physical_drive_count),
    FIELD_NAMED("drv_cnt_parity", config_buffer, logical_unit_parity_drive_count),
    FIELD_NAMED("drv_cnt_bow", config_buffer, backed_out_write_drives),
    {"big_drive_bitmap", 8, 2, offsetof(config_buffer, big_drive_assignment_map)},
    {"drive_bitmap", 2, 2, offsetof(config_buffer, extended_drive_assignment_map)},
    {"spare_bitmap", 2, 2, offsetof(config_buffer, extended_spare_assignment_map)},
    FIELD_ARRAY_NAMED("drive_list", config_buffer, extended_physical_drive_list),
    FIELD_NAMED("offset_to_data_u32", config_buffer, offset_to_data),
    FIELD_NAMED("offset_to_data_u64", config_buffer, extended_offset_to_data),
    FIELD_NAMED("blocks_u32", config_buffer, blocks_on_volume),
    FIELD_NAMED("blocks_u64", config_buffer, big_blocks_on_volume),
    FIELD_NAMED("block_size", config_buffer, block_size_in_bytes),
    FIELD_NAMED("bios_flags", config_buffer, bios_disable),
    FIELD_NAMED("dpt", config_buffer, drive_parameter_table, param_table_fields),
    FIELD(config_buffer, split_up_flags),
    FIELD_NAMED("split_cfg_sig", config_buffer, split_config_sig),
    FIELD_NAMED("split_unit", config_buffer, split_volume_number),
    FIELD_NAMED("blocks_per_drive", config_buffer, extended_blocks_per_drive),
    FIELD(config_buffer, more_unit_flags),
    FIELD(config_buffer, rapid_parity_init),
    {},
};

constexpr field_description delay_field[] = {
    FIELD(surface_delay_request, delay),
    {},
};

constexpr field_description scp_fields[] = {
    FIELD(controller_parameter_buffer, validate_command_lists),
    FIELD(controller_parameter_buffer, misc_cfg_flags),
    FIELD(controller_parameter_buffer, more_cfg_flags),
    FIELD(controller_parameter_buffer, max_drive_queue_depth),
    FIELD(controller_parameter_buffer, disable_elevator),
    FIELD(controller_parameter_buffer, rebuild_priority),
    FIELD(controller_parameter_buffer, expand_priority),
    FIELD(controller_parameter_buffer, nvram_flags),
    FIELD(controller_parameter_buffer, more_nvram_flags),
    FIELD(controller_parameter_buffer, cache_nvram_flags),
    FIELD(controller_parameter_buffer, drive_cfg_flags),
    FIELD(controller_parameter_buffer, force_scan_complete),
    FIELD(controller_parameter_buffer, auto_drive_slamming),
    FIELD(controller_parameter_buffer, post_prompt_timeout),
    FIELD(controller_parameter_buffer, device_path_selection_method),
    FIELD(controller_parameter_buffer, primary_boot_unit_id),
    FIELD(controller_parameter_buffer, secondary_boot_unit_id),
    FIELD(controller_parameter_buffer, ram_drive_mb),
    FIELD(controller_parameter_buffer, ram_drive_number),
    {},
};

constexpr field_description ss_fields[] = {
    FIELD(surface_status_reply, timer_remaining),
    FIELD(surface_status_reply, surface_delay),
    FIELD(surface_status_reply, current_volume),
    FIELD(surface_status_reply, initialization_percent_complete),
    FIELD_ARRAY_NAMED("extended_s.a.-status", surface_status_reply, status),
    FIELD_ARRAY_NAMED("extended_s.a.-pass_time", surface_status_reply, pass_time),
    FIELD_ARRAY_NAMED("extended_s.a.-pass_count", surface_status_reply, pass_count),
    FIELD_ARRAY_NAMED("extended_controller_resets", surface_status_reply, controller_resets),
    FIELD_ARRAY_NAMED("extended_blocks_reassigned", surface_status_reply, blocks_reassigned),
    FIELD_ARRAY_NAMED("extended_inconsistent_sector", surface_status_reply, inconsistent_sector),
    FIELD_ARRAY(surface_status_reply, volume_inconsistencies_repaired),
    FIELD_ARRAY(surface_status_reply, drive_inconsistencies_repaired),
    FIELD_ARRAY_NAMED("extended_current_block", surface_status_reply, current_block),
    {},
};

constexpr field_description mp_ext_fields[] = {
    FIELD(monitor_reply, serial_number),
    FIELD(monitor_reply, fw_version),
    FIELD(monitor_reply, model),
    FIELD(monitor_reply, service_minutes),
    FIELD(monitor_reply, sectors_read),
    FIELD(monitor_reply, rd_errs_hard),
    FIELD(monitor_reply, rd_errs_retry_rec),
    FIELD(monitor_reply, rd_errs_ecc_rec),
    FIELD(monitor_reply, sectors_written),
    FIELD(monitor_reply, wr_errs_hard),
    FIELD(monitor_reply, wr_errs_rec),
    FIELD(monitor_reply, spin_up_cycles),
    FIELD(monitor_reply, reallocated_sects),
    FIELD(monitor_reply, timeouts),
    FIELD(monitor_reply, rebuilds),
    FIELD(monitor_reply, rebuild_read_errs),
    FIELD(monitor_reply, rebuild_write_errs),
    FIELD(monitor_reply, not_ready_failures),
    FIELD(monitor_reply, bus_faults),
    FIELD(monitor_reply, hot_plugs),
    FIELD(monitor_reply, remap_write_errs),
    FIELD(monitor_reply, media_failures),
    FIELD(monitor_reply, hardware_errors),
    FIELD(monitor_reply, abort_cmd_failures),
    FIELD(monitor_reply, spin_up_failures),
    FIELD(monitor_reply, bad_target_count),
    FIELD(monitor_reply, smart_errors),
    FIELD(monitor_reply, marked_bad_blocks),
    {},
};

constexpr field_description elh_fields[] = {
    FIELD(drive_error_log, error_parameter_length),
    FIELD(drive_error_log, error_log_size),
    FIELD(drive_error_log, error_param_offset),
    FIELD(drive_error_log, errors_logged),
    {},
};

constexpr field_description ell_fields[] = {
    FIELD(drive_error_entry, error_type),
    FIELD(drive_error_entry, scsi_operation),
    FIELD(drive_error_entry, scsi_status),
    FIELD(drive_error_entry, cam_status),
    FIELD(drive_error_entry, sense_key),
    FIELD(drive_error_entry, sense_code),
    FIELD(drive_error_entry, qualifier),
    FIELD(drive_error_entry, block_valid),
    FIELD(drive_error_entry, block),
    FIELD(drive_error_entry, reference_time),
    FIELD(drive_error_entry, additional_info),
    FIELD(drive_error_entry, fru_code),
    {},
};

constexpr field_description errlog_fields[] = {
    {"header", 1, 8, offsetof(drive_error_log, error_parameter_length), elh_fields},
    FIELD(drive_error_log, service_time),
    FIELD_ARRAY(drive_error_log, log, ell_fields),
    {},
};

constexpr field_description sch_fields[] = {
    FIELD(cache_settings, mbytes_for_read_cache),
    FIELD(cache_settings, mbytes_for_write_cache),
    FIELD(cache_settings, disable_flag),
    FIELD(cache_settings, cache_cfg_flags),
    FIELD(cache_settings, more_cache_cfg_flags),
    {},
};

constexpr field_description scb_fields[] = {
    FIELD_NAMED("header", cache_status_reply, settings, sch_fields),
    FIELD(cache_status_reply, status),
    FIELD(cache_status_reply, disable_code),
    FIELD(cache_status_reply, board_present),
    FIELD(cache_status_reply, cache_hw_rev),
    FIELD(cache_status_reply, cache_support_flags),
    FIELD_NAMED("total_memory_size (mb)", cache_status_reply, total_memory_size),
    FIELD(cache_status_reply, battery_count),
    FIELD(cache_status_reply, good_battery_count),
    FIELD_NAMED("failed_batteries (bitmap)", cache_status_reply, failed_batteries),
    FIELD_NAMED("installed_batteries (bitmap)", cache_status_reply, installed_batteries),
    FIELD_ARRAY(cache_status_reply, detailed_batt_status),
    FIELD_ARRAY(cache_status_reply, fbwc_hw_status),
    FIELD(cache_status_reply, extended_cache_disabled_unit_map),
    FIELD(cache_status_reply, extended_cache_failure_map),
    FIELD(cache_status_reply, required_backup_power_type),
    FIELD_NAMED("backup_power_needed (mW)", cache_status_reply, backup_power_needed),
    FIELD_NAMED("backup_time (ms)", cache_status_reply, backup_time),
    {},
};

constexpr field_description flush_fields[] = {
    FIELD(flush_cache_buffer, disable_flag),
    FIELD(flush_cache_buffer, system_power_action),
    {},
};

constexpr field_description mbb_fields[] = {
    FIELD(mark_bad_buffer, drive),
    FIELD(mark_bad_buffer, bytes),
    FIELD(mark_bad_buffer, pblock),
    {},
};

constexpr field_description inj_fault_fields[] = {
    FIELD(inject_faults_buffer, time_to_first_error),
    FIELD(inject_faults_buffer, time_between_errors),
    FIELD(inject_faults_buffer, error_types),
    FIELD(inject_faults_buffer, scsi_chip_bitmap),
    FIELD_ARRAY(inject_faults_buffer, drive_bitmap),
    FIELD(inject_faults_buffer, iop_error),
    FIELD(inject_faults_buffer, iop_scsi_status),
    FIELD(inject_faults_buffer, iop_sense_key),
    FIELD(inject_faults_buffer, iop_sense_code),
    FIELD(inject_faults_buffer, iop_sense_qual),
    FIELD(inject_faults_buffer, iop_sense_byte_0),
    FIELD(inject_faults_buffer, iop_info_dword),
    FIELD(inject_faults_buffer, rom_fault_bitmap),
    FIELD(inject_faults_buffer, rom_fault_sector),
    FIELD(inject_faults_buffer, ram_ecc_fault_bitmap),
    {},
};

constexpr field_description erase_fields[] = {
    {"physical_drive_erase_state", MAX_DRIVES, sizeof(le16), offsetof(erase_buffer, drives)},
    {},
};

constexpr field_description clear_controller_config_fields[] = {
    FIELD(clear_config_buffer, action_bits),
    FIELD(clear_config_buffer, drive),
    {},
};
// clang-format on

constexpr bmic_info cli_bmic_info[] = {
    {BMIC_ID_UNIT, idu_fields},
    {BMIC_ID_CTLR, idc_fields},
    {BMIC_SENSE_UNIT_STATUS, sus_fields},
    {BMIC_ID_PHYS_DRIVE, idp_fields},
    {BMIC_BLINK_DRIVE_LEDS, blink_fields},
    {BMIC_SENSE_BLINKING, blink_fields},
    {BMIC_SENSE_CONFIG, sc_fields},
    {BMIC_SET_CONFIG, sc_fields},
    {BMIC_SENSE_ORIG_CONFIG, sc_fields},
    {BMIC_SPLIT_RESYNC, sc_fields},
    {BMIC_SET_SURFACE_DELAY, delay_field},
    {BMIC_SET_MP_DELAY, delay_field},
    {BMIC_SET_CTLR_PARAMS, scp_fields},
    {BMIC_SENSE_CTLR_PARAMS, scp_fields},
    {BMIC_SENSE_SURFACE, ss_fields},
    {BMIC_MON_PERF, mp_ext_fields, MONITOR_REPLY << 8},
    {BMIC_DRV_ERRLOG, errlog_fields},
    {BMIC_PMS_READ, pms_fields, PMS_READ_LONGER | PMS_READ_LONGEST},
    {BMIC_SET_CACHE, scb_fields},
    {BMIC_SENSE_CACHE, scb_fields},
    {BMIC_FLUSH_CACHE, flush_fields},
    {BMIC_ERASE, erase_fields},
    {BMIC_SENSE_ERASE, erase_fields},
    {BMIC_MARK_BAD_SECTOR, mbb_fields},
    {BMIC_INJECT_FAULTS, inj_fault_fields},
    {BMIC_CLEAR_CONFIG, clear_controller_config_fields},
};

}  // namespace

bmic_info bmic_info_of(u8 opcode)
{
    const bmic_info *row = std::ranges::find(cli_bmic_info, opcode, &bmic_info::opcode);
    return row != std::end(cli_bmic_info) ? *row : bmic_info{opcode};
}

}  // namespace tarvo
