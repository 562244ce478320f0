// A carrier's registers and its tray record, as the console shows them.
#include "firmware/commands/cli/bays/carrier_report.h"

#include <bit>
#include <initializer_list>

#include "firmware/drives/encl/carrier/carrier_access.h"
#include "firmware/runtime/resource/console_output.h"

namespace tarvo {
namespace {

struct bit_field {
    const char *name;
    unsigned mask;
};
using bit_fields = std::initializer_list<bit_field>;

unsigned value_in(u8 byte, bit_field field)
{
    return (byte & field.mask) >> std::countr_zero(field.mask);
}

void show_register(const char *name, u8 value, bit_fields fields = {})
{
    UART_Print(0, "%s: 0x%X\n", name, value);
    for (const bit_field field : fields)
        UART_Print(0, "\t%s: %u\n", field.name, value_in(value, field));
}

// ---- The lines of a tray record. SHOW names a field as the code does.

void show_field(const char *name, u64 value)
{
    UART_Print(0, "%s = 0x%lX\n", name, value);
}

template <size_t Bytes>
void show_field(const char *name, const char (&text)[Bytes])
{
    UART_Print(0, "%s = %.*s\n", name, int{Bytes}, text);
}

#define SHOW(field) show_field(#field, field)

void show_controller_part(const tray_controller_info &ctrl_info)
{
    SHOW(ctrl_info.info_type);
    SHOW(ctrl_info.save_reason);
    SHOW(ctrl_info.ctrl_id);
    SHOW(ctrl_info.ctrl_firmware_version);
    SHOW(ctrl_info.server_serial_number);
    SHOW(ctrl_info.logical_drive_counter);
    SHOW(ctrl_info.physical_drives_in_array);
    SHOW(ctrl_info.ctrl_bit_field);
    SHOW(ctrl_info.link_event_bit_field);
    SHOW(ctrl_info.total_drives_present);
    SHOW(ctrl_info.fault_tolerance);
    SHOW(ctrl_info.unit_number_of_largest_ld);
    SHOW(ctrl_info.strip_size_of_largest_ld);
    SHOW(ctrl_info.num_expanders);
    SHOW(ctrl_info.drive_failure_reason_code);
    SHOW(ctrl_info.connection_rate);
    SHOW(ctrl_info.hot_plug_count);
    SHOW(ctrl_info.mp_reference_time);
    SHOW(ctrl_info.mp_sectors_read);
    SHOW(ctrl_info.mp_recovered_read_errors);
    SHOW(ctrl_info.mp_recovered_read_errors_with_ecc);
    SHOW(ctrl_info.mp_hard_read_errors);
    SHOW(ctrl_info.mp_number_of_writes);
    SHOW(ctrl_info.mp_number_recoverd_writes);
    SHOW(ctrl_info.mp_number_write_hard_errors);
    SHOW(ctrl_info.mp_timeouts);
    SHOW(ctrl_info.mp_recovers_failed_reads);
    SHOW(ctrl_info.mp_recovers_failed_writes);
    SHOW(ctrl_info.mp_not_ready_failures);
    SHOW(ctrl_info.mp_hardware_errors);
    SHOW(ctrl_info.mp_aborted_command_failures);
}

void show_shelf_flags(u8 flags, std::initializer_list<const char *> names)
{
    unsigned bit = 0;
    for (const char *name : names)
        UART_Print(0, "exp_encl_info.%s = %u\n", name, flags >> bit++ & 1);
}

void show_shelf(tray_enclosure_type type, const tray_shelf_info &exp_encl_info)
{
    show_field("exp_encl_info.info_type", type);
    SHOW(exp_encl_info.pid);
    show_field("exp_encl_info.sep_a_fw", exp_encl_info.sep_fw[0]);
    show_field("exp_encl_info.sep_b_fw", exp_encl_info.sep_fw[1]);
    if (type == TRAY_SHELF)
        return;

    show_shelf_flags(exp_encl_info.valid_checks,
                     {"valid_power_check", "valid_cooling_check", "valid_temp_check", "valid_ses_check"});
    SHOW(exp_encl_info.highest_fan_speed);
    SHOW(exp_encl_info.highest_temperature);
    show_shelf_flags(exp_encl_info.temperature_flags,
                     {"ut_warning", "ut_failure", "ot_warning", "ot_failure", "overtemp_fail", "temp_warn"});
    show_shelf_flags(exp_encl_info.power_flags, {"power_off", "dc_overvoltage", "dc_undervoltage", "dc_overcurrent",
                                                 "fail", "rqsted_on", "ac_fail", "dc_fail"});
    SHOW(exp_encl_info.segment_display);
}

void show_enclosure_part(const tray_enclosure_info &part)
{
    if (part.info_type == TRAY_SHELF || part.info_type == TRAY_SHELF_LOG) {
        show_shelf(part.info_type, part.shelf);
    } else if (part.info_type == TRAY_BACKPLANE) {
        UART_Print(0, "direct_encl_info.info_type = %u\n", part.info_type);
        UART_Print(0, "direct_encl_info.backplane_id = 0x%X\n", part.backplane_id.get());
    } else {
        UART_Print(0, "no enclosure data: encl_info info_type = %u\n", part.info_type);
    }
}

void show_target_part(const tray_target_info &target_info)
{
    SHOW(target_info.info_type);
    SHOW(target_info.drive_model_number);
    SHOW(target_info.firmware_version);
    SHOW(target_info.serial_number);
    SHOW(target_info.controller_port_number);
    SHOW(target_info.box_number);
    SHOW(target_info.bay_number);
    SHOW(target_info.num_hops_to_target);
    SHOW(target_info.target_bit_field);
    SHOW(target_info.power_on_minutes);
    const tray_time &time = target_info.time_of_failure;
    UART_Print(0, "target_info.time_of_failure/exception (YR-MM-DD-HH-MM) = %02u-%02u-%02u-%02u-%02u\n", time.year,
               time.month, time.day, time.hour, time.minute);
    SHOW(target_info.last_temperature_read);
    SHOW(target_info.smart_trip_ascq);
    SHOW(target_info.phy_link_rate);
}

void show_size(const char *part, size_t bytes, size_t offset)
{
    UART_Print(0, "Size of %s = %zu and starts at %zu\n", part, bytes, offset);
}

}  // namespace

void display_carrier_registers(const carrier_registers &registers)
{
    show_register("I2C Address", registers.i2c_address);
    show_register("Carrier Type", registers.type);
    show_register("App FW Ver", registers.application_version);
    show_register("Control 1 RW", registers.leds.bits,
                  {{"Fault", 0x01},
                   {"Predictive Fail", 0x02},
                   {"Locate", 0x08},
                   {"Configured", 0x10},
                   {"DNR", 0x20},
                   {"Transformation", 0x40}});
    show_register("Control 2 RW", registers.control_2);
    show_register("Activity Test RW", registers.activity_test, {{"ACT Test Mode", 0x80}, {"Activity", 0x7F}});
    show_register("Status R", registers.status.bits,
                  {{"Boot Loader", 0x01},
                   {"Code Protect", 0x02},
                   {"Activity Input", 0x04},
                   {"Activity 1-Shot", 0x08},
                   {"Button 1-Shot", 0x10},
                   {"Enhanced BL", 0x80}});
    show_register("EEPROM Page RW", registers.eeprom_page);
    show_register("Strap Values R", registers.strap_taps, {{"Strap1 Taps", 0x0F}, {"Strap2 Taps", 0xF0}});
    show_register("Box Number R", registers.box_number);
    show_register("Capability R", registers.capability);
    show_register("EEPROM WP RW", registers.write_protect);
    show_register("BL FW Version", registers.bootloader_version);
    show_register("Control 3 RW", registers.control_3,
                  {{"Micro Reset", 0x01},
                   {"Activity Reset", 0x02},
                   {"Strap Update", 0x04},
                   {"Button Reset", 0x08},
                   {"PWR LED", 0x10},
                   {"PWR Test Mode", 0x20}});
    show_register("Slot Status RW1C", registers.slot_status, {{"Attention Button Pressed", 0x02}});
    show_register("Slot Control RW", registers.slot_control,
                  {{"Power Indicator Control", 0x03}, {"Attention Button Press Enabled", 0x80}});
}

void display_tray_data(u32 drive)
{
    VC_TRAY_DATA record;
    if (!get_tray_data(carrier_of_drive(drive), &record, 0, sizeof record))
        return UART_Print(0, "display_tray_data: error getting tray data!\n");

    UART_Print(0, "record_version = %u\n", record.record_version);
    UART_Print(0, "vc_firmware_version = %u\n", record.vc_firmware_version);
    show_controller_part(record.ctrl_info);
    UART_Print(0, "\n");
    show_enclosure_part(record.encl_info);
    UART_Print(0, "\n");
    show_target_part(record.target_info);
    UART_Print(0, "check_sum = 0x%02X\n", record.check_sum);
    UART_Print(0, "Size of VC_TRAY_DATA = %zu\n", sizeof record);
    show_size("controller_info", sizeof record.ctrl_info, offsetof(VC_TRAY_DATA, ctrl_info));
    show_size("encl_info", sizeof record.encl_info, offsetof(VC_TRAY_DATA, encl_info));
    show_size("drive_info", sizeof record.target_info, offsetof(VC_TRAY_DATA, target_info));
}

}  // namespace tarvo
