// The carriers of a backplane: finding and authenticating them, and their LEDs.
#include "firmware/drives/encl/carrier/carrier_box.h"

#include "firmware/drives/encl/carrier/carrier_access.h"
#include "firmware/drives/encl/carrier/carrier_authentication.h"
#include "firmware/drives/encl/carrier/tray_save.h"
#include "firmware/drives/encl/drive_leds.h"
#include "firmware/drives/encl/i2c_backplane/backplane.h"
#include "firmware/records/drives/device_table.h"
#include "firmware/records/drives/drive.h"
#include "firmware/runtime/resource/console_output.h"

namespace tarvo {
namespace {

constexpr const char *PRESENCE_UPDATE = "vc_update_enclosure_drive_presentmap";

u32 group_of(u32 drive)
{
    return drive / BAYS_PER_GROUP;
}

u8 handle_of(u32 drive)
{
    const unsigned first = bp_data_cache[group_of(drive)].position() * BAYS_PER_GROUP;
    return signal_group_to_handle_map[group_of(drive)][first + drive % BAYS_PER_GROUP];
}

u64 bay_bit(u32 drive)
{
    return u64{1} << drive % BAYS_PER_GROUP;
}

// Null when its backplane has no carriers, or can't be believed.
const box_record *carrier_box_of(u32 drive)
{
    const box_record *box = backplane_of_drive(drive);
    return box && box->protocol == BOX_I2C_CARRIERS && bp_data_cache[group_of(drive)].valid ? box : nullptr;
}

bool carrier_answers(u32 handle)
{
    return read_backplane_register(handle, VC_I2C_ADDRESS_REG).has_value();
}

// The backplane itself doesn't know its number: the first carrier to tell is believed.
void take_box_number(u32 drive, const carrier_registers &registers)
{
    box_record &box = sas_enclosure[group_of(drive)];
    const u32 bay = get_i2c_bay_numbering(handle_of(drive));
    const u8 number = get_vc_box_number(registers, bay);
    if (box.box_on_port == 0)
        box.box_on_port = number;
    else if (number != 0 && number != box.box_on_port)
        sob_alert("Box %u mismatch: Vexal Carrier in bay %u reports %u\n", box.box_on_port.get(), bay, number);
}

void place_drive(u32 drive)
{
    drive_parms &params = drive_params[drive];
    params.box_index = static_cast<u8>(group_of(drive));
    params.phys_bay_in_box = get_i2c_bay_numbering(handle_of(drive));
    params.i2c_drive_bp_id = get_i2c_backplane_id(group_of(drive));
    params.i2c_box_number = sas_enclosure[group_of(drive)].box_on_port.get();
}

void forget_carrier(u32 drive, carrier_state state)
{
    interrupts_off lock;
    drive_parms &params = drive_params[drive];
    params.authentic_qv_vexal_carrier = state;
    params.i2c_device_id = NO_BACKPLANE_HANDLE;
    params.vc_fw_version = 0;
    params.vc_bootloader_fw_version = 0;
    params.vc_type = 0;
}

// Only an authentic carrier gets a handle, and so only such a one is ever written to.
void adopt_carrier(const carrier_verdict &verdict)
{
    const u32 drive = verdict.drive;
    const bool authentic = verdict.state == CARRIER_AUTHENTIC;
    carrier_registers registers;
    const bool identified = authentic && get_vexal_carrier_registers(carrier_at_handle(verdict.handle), &registers);

    interrupts_off lock;
    drive_parms &params = drive_params[drive];
    forget_carrier(drive, verdict.state);
    if (authentic)
        params.i2c_device_id = static_cast<u8>(verdict.handle);
    if (identified) {
        params.vc_fw_version = registers.application_version;
        params.vc_bootloader_fw_version = registers.bootloader_version;
        params.vc_type = registers.type;
        take_box_number(drive, registers);
    }
}

void authenticate_carrier(u32 drive, u32 handle)
{
    carrier_verdict verdict = {drive, handle};
    authenticate_vexal_carriers({&verdict, 1});
    adopt_carrier(verdict);
}

// A carrier that has just been pushed in may have jammed its bus, or not have started.
bool arriving_carrier_answers(u32 drive)
{
    constexpr unsigned RETRIES = 5, RETRY_AFTER_RESET = 3;
    const u32 handle = handle_of(drive);
    for (unsigned retry = 1; !carrier_answers(handle); retry++) {
        if (retry > RETRIES) {
            sob_alert("%s: error reading VC_I2C_ADDRESS_REG, D%03u\n", PRESENCE_UPDATE, drive);
            return false;
        }
        if (retry == RETRY_AFTER_RESET) {
            sob_info("%s: Resetting I2C bus %u\n", PRESENCE_UPDATE, i2c_backplane_i2c_bus[group_of(drive)]);
            i2c_reset_signal_group(group_of(drive));
        }
        UART_Print(0, "iuedp: retry read. count = %u  vc_carrier_handle = %u\n", retry, handle);
    }
    return true;
}

void carrier_arrives(u32 drive, box_record &box)
{
    forget_carrier(drive, CARRIER_NOT_ANSWERING);
    place_drive(drive);
    box.drive_present_map |= bay_bit(drive);

    drive_params[drive].drive_installed = arriving_carrier_answers(drive);
    if (drive_params[drive].drive_installed) {
        box.drive_installed_map |= bay_bit(drive);
        authenticate_carrier(drive, handle_of(drive));
        place_drive(drive);
    }
    update_drive_leds(ALL_DRIVE_LEDS);
}

void carrier_leaves(u32 drive, box_record &box)
{
    forget_carrier(drive, CARRIER_NONE);
    drive_params[drive].drive_installed = 0;
    box.drive_present_map &= ~bay_bit(drive);
    box.drive_installed_map &= ~bay_bit(drive);
}

}  // namespace

u8 get_vc_box_number(const carrier_registers &registers, u32 bay)
{
    constexpr u8 LAST_COUNTED_BOX = 4;
    constexpr unsigned BOX_5_TAPS = 3, BOX_6_TAPS = 2;

    const unsigned taps = registers.strap_taps >> 4;
    if (registers.box_number >= 1 && registers.box_number <= LAST_COUNTED_BOX)
        return registers.box_number;
    if (taps == BOX_5_TAPS || taps == BOX_6_TAPS)
        return taps == BOX_5_TAPS ? 5 : 6;
    sob_alert("Vexal Carrier in bay %u reports invalid box number [tap=0x%X, box=%u]\n", bay, taps,
              registers.box_number);
    return 0;
}

void init_vc_enclosure(u32 first_drive, u32 group, u32 index)
{
    box_record &box = sas_enclosure[index];
    const u32 end = first_drive + box.bay_count;
    for (u32 drive = first_drive; drive < end; drive++)
        forget_carrier(drive, bp_data_cache[group].valid ? CARRIER_NOT_ANSWERING : CARRIER_NONE);
    if (!bp_data_cache[group].valid)
        return;

    for (u32 drive = first_drive; drive < end; drive++) {
        const bool seated = carrier_answers(handle_of(drive));
        drive_params[drive].drive_installed = seated && disk_has_link(drive);
        if (!seated)
            continue;
        box.drive_installed_map |= bay_bit(drive);
        if (disk_has_link(drive))
            box.drive_present_map |= bay_bit(drive);
    }
}

void authenticate_seated_carriers()
{
    carrier_verdict verdicts[MAX_I2C_SIGNAL_GROUPS * BAYS_PER_GROUP];
    unsigned seated = 0;
    for (u32 drive = 0; drive < PALMGR.MaxDirectAttachDevices; drive++)
        if (const box_record *box = carrier_box_of(drive); box && box->drive_installed_map & bay_bit(drive))
            verdicts[seated++] = {drive, handle_of(drive)};

    authenticate_vexal_carriers({verdicts, seated});
    for (unsigned i = 0; i < seated; i++)
        adopt_carrier(verdicts[i]);
    for (u32 drive = 0; drive < PALMGR.MaxDirectAttachDevices; drive++)
        if (carrier_box_of(drive))
            place_drive(drive);
}

void vc_update_enclosure_drive_presentmap(u32 drive, u32 change)
{
    interrupts_off lock;
    forget_tray_note(drive);
    box_record *box = backplane_of_drive(drive);
    if (!box)
        sob_alert("No Backplane NVRAM found on I2C for signal group %u\n", group_of(drive));
    else if (change == ENCLOSURE_DEVICE_ADDED)
        carrier_arrives(drive, *box);
    else if (change == ENCLOSURE_DEVICE_REMOVED)
        carrier_leaves(drive, *box);
}

// A carrier that is simply gone fails at once, and is no reason to neglect its neighbours: one of them may just have
// become the disk that must not be pulled.
bool vexal_carrier_set_led_state(u32 drive, bay_leds leds)
{
    constexpr u32 HANGING_TICKS = 10;
    const carrier_route carrier = carrier_of_drive(drive);
    if (carrier.kind != carrier_route::BY_I2C || drive_params[drive].init_failure_reason == FAIL_HOT_REMOVED)
        return true;
    if (!drive_params[drive].drive_installed)
        leds = {};

    const u32 start = OS_time_get();
    if (write_vexal_carrier_register(carrier, VC_LED_REG, leds.bits))
        return true;

    // The next pass tries again, but not for a dead disk: there the missing fault LED tells that it has been pulled.
    if (drive_params[drive].init_failure_reason != FAIL_NO_LINK)
        drive_params[drive].led.update_needed = 1;
    sob_alert("attempt to set led state (0x%X) for D%03u failed\n", leds.bits, drive);
    return OS_time_get() - start < HANGING_TICKS;
}

bool vc_authenticate_without_drive(u32 drive, u32 handle)
{
    authenticate_carrier(drive, handle);
    if (drive_params[drive].authentic_qv_vexal_carrier != CARRIER_AUTHENTIC)
        return false;
    place_drive(drive);
    return true;
}

// A carrier that has been pulled and pushed in again has lost its fault LED.
void vc_check_for_new_dead_drive(u32 drive)
{
    drive_parms &params = drive_params[drive];
    box_record *box = backplane_of_drive(drive);
    const carrier_route carrier = carrier_of_drive(drive);
    if (!box || box->leds_lost || params.led.update_needed || params.init_failure_reason != FAIL_NO_LINK ||
        carrier.kind != carrier_route::BY_I2C)
        return;

    const std::optional<u8> leds = read_backplane_register(carrier.device, VC_LED_REG);
    interrupts_off lock;
    if (params.init_failure_reason != FAIL_NO_LINK || (leds && bay_leds{*leds}.has(BAY_LED_FAULT)))
        return;
    params.drive_installed = 0;
    if (!leds) {
        forget_carrier(drive, CARRIER_NOT_ANSWERING);
        box->i2c_detected_map &= ~(u64{1} << drive);
    }
}

}  // namespace tarvo
