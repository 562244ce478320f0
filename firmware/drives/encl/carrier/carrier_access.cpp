// The two ways to a drive carrier, behind one set of operations.
#include "firmware/drives/encl/carrier/carrier_access.h"

#include <cstring>

#include "firmware/drives/encl/i2c_backplane/backplane.h"
#include "firmware/drives/encl/sep_command.h"
#include "firmware/records/drives/device_table.h"
#include "firmware/runtime/resource/console_output.h"

namespace tarvo {
namespace {

// Handle 0, which a cleared drive record has, is a backplane's NVRAM.
bool is_on_i2c(carrier_route carrier, const char *caller)
{
    if (carrier.kind != carrier_route::BY_I2C)
        return false;
    if (!is_carrier_handle(carrier.device))
        sob_error("%s: bad handle.. handle = %u\n", caller, carrier.device);
    return is_carrier_handle(carrier.device);
}

bool relay(carrier_route carrier, sep_relay_cdb cdb, void *buffer = nullptr, u32 length = 0)
{
    cdb.target = carrier.bay;
    cdb.length = static_cast<u16>(length);
    return carrier.kind == carrier_route::BY_SEP && relay_succeeds(carrier.device, cdb, buffer, length);
}

bool lies_in_tray(u32 offset, u32 length)
{
    return length != 0 && u64{offset} + length <= CARRIER_TRAY_BYTES;
}

bool select_page(carrier_route carrier, u32 offset)
{
    return write_backplane_register(carrier.device, VC_EEPROM_PAGE_REG, static_cast<u8>(offset / CARRIER_PAGE_BYTES));
}

u32 window_register(u32 offset)
{
    return VC_EEPROM_WINDOW + offset % CARRIER_PAGE_BYTES;
}

bool write_register(carrier_route carrier, carrier_register number, u8 value, const char *caller)
{
    if (is_on_i2c(carrier, caller))
        return write_backplane_register(carrier.device, number, value);
    return relay(
        carrier,
        {.opcode = SCSI_BMIC_DATA_OUT, .offset = number, .value = value, .command = RELAY_WRITE_CARRIER_REGISTER});
}

}  // namespace

carrier_route carrier_of_drive(u32 drive)
{
    interrupts_off lock;
    if (drive >= MAX_DRIVES || drive_params[drive].authentic_qv_vexal_carrier != CARRIER_AUTHENTIC)
        return {};
    const drive_parms &params = drive_params[drive];
    if (drive < PALMGR.MaxDirectAttachDevices)
        return carrier_at_handle(params.i2c_device_id);

    const box_record *box = present_box(params.box_index);
    if (!box || box->protocol != BOX_SES)
        return {};
    return {carrier_route::BY_SEP, box->drive, params.phys_bay_in_box};
}

carrier_route carrier_in_bay(u32 box, u32 bay)
{
    if (!present_box(box) || bay > UINT8_MAX)
        return {};
    if (sas_enclosure[box].protocol == BOX_I2C_CARRIERS)
        return carrier_at_handle(i2c_box_index_bay_to_handle(box, bay));
    if (!shelf_offers(box, SEP_FEATURE_CARRIERS))
        return {};
    return {carrier_route::BY_SEP, sas_enclosure[box].drive, static_cast<u8>(bay)};
}

carrier_route carrier_at_handle(u32 handle)
{
    return {carrier_route::BY_I2C, handle};
}

bool get_vexal_carrier_registers(carrier_route carrier, carrier_registers *registers)
{
    if (is_on_i2c(carrier, __func__))
        return i2c_backplane_read_device(carrier.device, 0, sizeof *registers, registers) == sizeof *registers;
    return relay(carrier, {.opcode = SCSI_BMIC_DATA_IN, .command = RELAY_READ_CARRIER_REGISTERS}, registers,
                 sizeof *registers);
}

bool write_vexal_carrier_register(carrier_route carrier, carrier_register number, u8 value)
{
    return write_register(carrier, number, value, __func__);
}

bool vexal_carrier_write_protect(carrier_route carrier, bool on)
{
    return write_register(carrier, VC_WRITE_PROTECT_REG, on, __func__);
}

bool get_tray_data(carrier_route carrier, void *buffer, u32 offset, u32 length)
{
    if (!lies_in_tray(offset, length))
        return false;
    if (is_on_i2c(carrier, "get_tray_data_i2c"))
        return select_page(carrier, offset) &&
               i2c_backplane_read_device(carrier.device, window_register(offset), length, buffer) == length;
    return relay(carrier, {.opcode = SCSI_BMIC_DATA_IN, .offset = static_cast<u8>(offset), .command = RELAY_READ_TRAY},
                 buffer, length);
}

bool put_tray_data(carrier_route carrier, const void *buffer, u32 offset, u32 length)
{
    if (!lies_in_tray(offset, length))
        return false;
    if (is_on_i2c(carrier, __func__))
        return select_page(carrier, offset) &&
               i2c_backplane_write_device(carrier.device, window_register(offset), length, buffer) == length;

    u8 copy[CARRIER_TRAY_BYTES];  // a relay writes its buffer back
    memcpy(copy, buffer, length);
    return relay(carrier,
                 {.opcode = SCSI_BMIC_DATA_OUT, .offset = static_cast<u8>(offset), .command = RELAY_WRITE_TRAY}, copy,
                 length);
}

bool get_logging_data_exp(carrier_route carrier, tray_enclosure_info *data)
{
    return relay(carrier, {.opcode = SCSI_BMIC_DATA_IN, .command = RELAY_READ_LOGGING_DATA}, data, sizeof *data);
}

bool test_write_led_control(carrier_route carrier, u32 pattern)
{
    constexpr u32 TICKS_BEFORE_I2C_WRITE = 2;
    static constexpr struct {
        bay_leds leds;
        u8 activity;
    } patterns[] = {{},
                    {BAY_LED_FAULT},
                    {BAY_LED_PREDICTED_FAILURE},
                    {BAY_LED_ONLINE},
                    {BAY_LED_REBUILD},
                    {{}, 1},
                    {{}, 2},
                    {{}, 3},
                    {{}, 4},
                    {BAY_LED_IDENTIFY},
                    {BAY_LED_DO_NOT_REMOVE}};

    interrupts_on unlocked;
    const auto write = [carrier](carrier_register number, u8 value) {
        if (carrier.kind == carrier_route::BY_I2C)
            OS_sleep(TICKS_BEFORE_I2C_WRITE);
        return write_register(carrier, number, value, "test_write_led_control");
    };
    const auto &chosen = patterns[pattern < count_of(patterns) ? pattern : 0];
    return write(VC_LED_REG, chosen.leds.bits) && write(VC_ACTIVITY_TEST_REG, chosen.activity);
}

void vc_reset_all_exp_devices()
{
    constexpr u32 RESTART_TICKS = 400;
    constexpr sep_relay_cdb RESET = {.opcode = SCSI_BMIC_DATA_OUT, .command = RELAY_RESET_CARRIERS};

    interrupts_on unlocked;
    bool sent = false;
    for (u32 box = 0; box < MAX_BOXES; box++) {
        if (!shelf_offers(box, SEP_FEATURE_CARRIERS))
            continue;
        const u32 sep = sas_enclosure[box].drive;
        if (const request_status status = send_command_to_expander(sep, &RESET, sizeof RESET, nullptr, 0);
            status_failed(status))
            sob_alert("diag_vc_reset_carriers: status from internal_command = 0x%02X sep_index = %u\n", status.bits,
                      sep);
        sent = true;
    }
    if (sent)
        OS_sleep(RESTART_TICKS);
}

}  // namespace tarvo
