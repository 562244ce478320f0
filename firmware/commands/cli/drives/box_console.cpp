#include "firmware/commands/cli/drives/box_console.h"

#include <algorithm>
#include <cstring>

#include "firmware/records/drives/boxes.h"
#include "firmware/runtime/console/arguments.h"
#include "firmware/runtime/console/dump.h"
#include "firmware/runtime/console/numbers.h"

namespace tarvo {
namespace {

const field_description sas_local_alarm_data_fields[] = {
    FIELD(sas_local_alarm_data, alarm_status),
    FIELD(sas_local_alarm_data, temp_status),
    FIELD(sas_local_alarm_data, valid_alarm_bits),
    FIELD(sas_local_alarm_data, alarm_count),
    FIELD_ARRAY(sas_local_alarm_data, specific_alarm_counts),
    {},
};

const field_description expander_err_info_fields[] = {
    FIELD(expander_err_info, exp_dev_index),
    FIELD(expander_err_info, flags),
    {},
};

const field_description ses_page_fields[] = {
    FIELD(ses_page, bytes),
    FIELD(ses_page, size),
    {},
};

const field_description ses_config_pages_fields[] = {
    FIELD(ses_config_pages, ses_config_page, ses_page_fields),
    FIELD(ses_config_pages, ses_status_page, ses_page_fields),
    FIELD(ses_config_pages, ses_add_status_page, ses_page_fields),
    FIELD(ses_config_pages, ses_control_page, ses_page_fields),
    {},
};

const field_description enclosure_io_module_fields[] = {
    FIELD(enclosure_io_module, wwn_id),
    FIELD(enclosure_io_module, state),
    FIELD(enclosure_io_module, connector_name),
    FIELD(enclosure_io_module, parent_dev_index),
    FIELD(enclosure_io_module, sep_index),
    FIELD_ARRAY(enclosure_io_module, module_exp_dev_index),
    FIELD_ARRAY(enclosure_io_module, exp_err_info, expander_err_info_fields),
    FIELD(enclosure_io_module, ses_pages, ses_config_pages_fields),
    FIELD(enclosure_io_module, fatal_cmd_errors),
    {},
};

const field_description sas_enclosure_fields[] = {
    FIELD(box_record, present),
    FIELD(box_record, external),
    FIELD(box_record, bay_count),
    FIELD(box_record, protocol),
    FIELD(box_record, drive_present_map),
    FIELD(box_record, drive_installed_map),
    FIELD(box_record, internal_connector),
    FIELD(box_record, type),
    FIELD(box_record, num_enclosure_elem),
    FIELD(box_record, num_seps),
    FIELD(box_record, num_power_supplies),
    FIELD(box_record, num_fans),
    FIELD(box_record, num_temp_sensors),
    FIELD(box_record, num_expanders),
    FIELD(box_record, drive),
    FIELD(box_record, control_page_update_needed),
    FIELD(box_record, leds_lost),
    FIELD(box_record, box_on_port),
    FIELD(box_record, debug_enable),
    FIELD(box_record, first_bay_index),
    FIELD(box_record, num_drive_entries),
    FIELD(box_record, first_bay_phy_index),
    FIELD(box_record, flags),
    FIELD_ARRAY(box_record, exp_dev_index),
    FIELD_ARRAY(box_record, io_module, enclosure_io_module_fields),
    FIELD(box_record, io_module_present_map),
    FIELD(box_record, num_io_module),
    FIELD(box_record, active_io_module),
    FIELD(box_record, io_module_failed_map),
    FIELD(box_record, io_module_err_map),
    FIELD(box_record, num_hops),
    FIELD(box_record, group_id),
    FIELD(box_record, second_group_phy_index),
    FIELD(box_record, i2c_drive_bp_id),
    FIELD(box_record, quorin_bp_inventory_head),
    FIELD(box_record, tully_pic_application_firmware_version),
    FIELD(box_record, tully_pic_bootloader_firmware_version),
    FIELD(box_record, tully_pic_type),
    FIELD(box_record, tully_pic_in_bootloader),
    FIELD(box_record, tully_pic_product_string),
    FIELD(box_record, i2c_box_phy_rate),
    FIELD(box_record, ghost_bandwidth),
    FIELD(box_record, supported_pages_info),
    FIELD(box_record, qv_ses_2_sep_supported),
    FIELD(box_record, sep_mode),
    {},
};

void show_box_info(u32 index)
{
    if (index >= count_of(sas_enclosure)) {
        UART_Print(0, "Invalid enclosure specified E%03u (MAX E%03u)\n", index, count_of(sas_enclosure));
        return;
    }

    interrupts_off lock;
    const box_record &box = sas_enclosure[index];
    UART_Print(0, "E%03u:\n", index);
    dump_data_struct(&box, sizeof box, sas_enclosure_fields);
    for (unsigned bay = 0; box.bay_hotplug_cnt && bay < box.bay_count; bay++)
        UART_Print(0, "  bay_hotplug_cnt[%u]:%u\n", bay, box.bay_hotplug_cnt[bay]);
    UART_Print(0, "  connector_name: %.8s\n", box.connector_name);
    UART_Print(0, "  alarm_data:\n");
    if (box.alarm_data)
        dump_data_struct(box.alarm_data, sizeof *box.alarm_data, sas_local_alarm_data_fields, 1);
    else
        UART_Print(0, "    NULL\n");
}

}  // namespace

void show_box_info_all()
{
    for (u32 index = 0; index < count_of(sas_enclosure); index++)
        if (sas_enclosure[index].present)
            show_box_info(index);
}

cli_result cli_show_box_info(int argc, char **argv)
{
    if (argc != 1)
        return cli_refuse("   Usage: encl show <encl>\n");
    if (strcmp(argv[0], "all") == 0) {
        show_box_info_all();
        return cli_result::done;
    }
    const std::optional<u32> box = cli_value<u32>(argv[0], "Box");
    if (box)
        show_box_info(*box);
    return box ? cli_result::done : cli_result::refused;
}

}  // namespace tarvo
