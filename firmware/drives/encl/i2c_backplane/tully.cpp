#include "firmware/drives/encl/i2c_backplane/tully.h"

#include <algorithm>

#include "firmware/drives/encl/drive_leds.h"
#include "firmware/drives/encl/i2c_backplane/backplane.h"
#include "firmware/drives/encl/i2c_backplane/tully_relay.h"
#include "firmware/records/drives/drive.h"
#include "firmware/runtime/resource/console_output.h"

namespace tarvo {
namespace {

constexpr u8 HIGHEST_BOX_NUMBER = 8;

u32 group_of(u32 drive)
{
    return drive / BAYS_PER_GROUP;
}

u8 handle_of(u32 drive)
{
    return tully_signal_group_to_handle_map[group_of(drive)];
}

u8 bay_bit(u32 drive)
{
    return static_cast<u8>(1 << drive % BAYS_PER_GROUP);
}

u32 led_register(u32 drive)
{
    return TULLY_FIRST_LED_REGISTER + drive % BAYS_PER_GROUP;
}

box_record *tully_box_of(u32 drive)
{
    box_record *box = backplane_of_drive(drive);
    return box && box->protocol == BOX_I2C_BACKPLANE_CONTROLLER ? box : nullptr;
}

// 0 when the phy leads to no bay.
u8 get_tully_pic_bay_numbering(u32 drive)
{
    const backplane_data &data = bp_data_cache[group_of(drive)];
    return data.image.port[data.position()].bay_of_phy[drive % BAYS_PER_GROUP];
}

void forget_carrier(drive_parms &params)
{
    params.authentic_qv_vexal_carrier = CARRIER_NONE;
    params.vc_fw_version = 0;
    params.vc_bootloader_fw_version = 0;
    params.vc_type = 0;
}

void take_identity(u32 index, u32 group, const tully_pic_registers &registers)
{
    box_record &box = sas_enclosure[index];
    box.tully_pic_application_firmware_version = registers.application_version;
    box.tully_pic_bootloader_firmware_version = registers.bootloader_version;
    box.tully_pic_type = registers.type;
    box.tully_pic_in_bootloader = registers.status & TULLY_STATUS_BOOTLOADER;
    std::ranges::copy(registers.id_string, box.tully_pic_product_string);

    if (box.tully_pic_in_bootloader)
        sob_alert("%s: PIC in Bootloader for box_index = %d internal_sig_grp_index = %d\n", "init_tully_bkpl_enclosure",
                  index, group);
    if (registers.box_number >= 1 && registers.box_number <= HIGHEST_BOX_NUMBER)
        box.box_on_port = registers.box_number;
    else if (!box.tully_pic_in_bootloader)
        sob_alert("Backplane PIC for box index %d reports an invalid box number of %d\n", index, registers.box_number);
}

}  // namespace

bool get_tully_pic_registers(u32 handle, tully_pic_registers *registers, int size)
{
    if (!registers)
        sob_error("%s registers pointer == NULL\n", __func__);
    else if (!validate_i2c_backplane_handle(handle))
        sob_error("%s: bad handle.. handle = %u\n", __func__, handle);
    else if (size < 1 || size > int{sizeof *registers})
        sob_error("%s: bad size input.. size = %d\n", __func__, size);
    else
        return i2c_backplane_read_device(handle, 0, sizeof *registers, registers) == sizeof *registers;
    return false;
}

void tully_place_drive(u32 drive)
{
    drive_parms &params = drive_params[drive];
    params.box_index = static_cast<u8>(group_of(drive));
    params.phys_bay_in_box = get_tully_pic_bay_numbering(drive);
    params.i2c_box_number = sas_enclosure[group_of(drive)].box_on_port.get();
    params.i2c_drive_bp_id = get_i2c_backplane_id(group_of(drive));
}

void init_tully_bkpl_enclosure(u32 first_drive, u32 group, u32 index)
{
    box_record &box = sas_enclosure[index];
    const u8 handle = tully_signal_group_to_handle_map[group];
    tully_pic_registers registers;
    const bool answered = get_tully_pic_registers(handle, &registers);

    interrupts_off lock;
    if (answered)
        take_identity(index, group, registers);
    else
        sob_alert("%s: PIC not responing for box_index = %d internal_sig_grp_index = %d\n", __func__, index, group);

    for (u32 drive = first_drive; drive < first_drive + box.bay_count; drive++) {
        drive_parms &params = drive_params[drive];
        forget_carrier(params);
        tully_place_drive(drive);
        params.i2c_device_id = answered && params.phys_bay_in_box != 0 ? handle : NO_BACKPLANE_HANDLE;

        // A disk that the scan has refused counts too: it is the one that has to be pulled.
        params.drive_installed = disk_has_link(drive);
        if (params.drive_installed)
            box.drive_present_map |= bay_bit(drive);
        if (answered)
            box.drive_installed_map |= registers.drive_install_bits & bay_bit(drive);
    }
}

void tully_application_started(u32 group, const tully_pic_registers &registers)
{
    interrupts_off lock;
    if (!tully_box_of(group * BAYS_PER_GROUP))
        return;
    take_identity(group, group, registers);
    for (u32 bay = 0; bay < sas_enclosure[group].bay_count; bay++)
        tully_place_drive(group * BAYS_PER_GROUP + bay);
    rewrite_box_leds(group);
}

void tully_update_enclosure_drive_presentmap(u32 drive, u32 change)
{
    interrupts_off lock;
    box_record *box = tully_box_of(drive);
    if (!box) {
        sob_error("%s: %3u >= %3u\n", __func__, drive,
                  group_of(drive) * BAYS_PER_GROUP + sas_enclosure[group_of(drive)].bay_count);
        return;
    }

    drive_parms &params = drive_params[drive];
    const bool added = change == ENCLOSURE_DEVICE_ADDED;
    forget_carrier(params);
    params.drive_installed = added;
    params.i2c_device_id = added ? handle_of(drive) : NO_BACKPLANE_HANDLE;
    if (added) {
        tully_place_drive(drive);
        box->drive_present_map |= bay_bit(drive);
        box->drive_installed_map |= bay_bit(drive);
        update_drive_leds(ALL_DRIVE_LEDS);
    } else {
        box->drive_present_map &= ~u64{bay_bit(drive)};
        box->drive_installed_map &= ~u64{bay_bit(drive)};
    }
}

// The LEDs belong to the bay and outlast the disk, so they are reached through the box: by the time that a pulled
// disk's are put out, its `i2c_device_id` has long been cleared.
bool tully_set_led_state(u32 drive, bay_leds leds)
{
    if (drive >= MAX_DRIVES)
        return true;
    const drive_parms &params = drive_params[drive];
    if (params.init_failure_reason == FAIL_HOT_REMOVED || !params.drive_installed)
        leds = {};

    bool taken = true;
    if (const box_record *box = tully_box_of(drive)) {
        if (!box->tully_pic_in_bootloader && get_tully_pic_bay_numbering(drive) != 0)
            taken = write_backplane_register(handle_of(drive), led_register(drive), leds.bits);
    } else if (const box_record *shelf = present_box(params.box_index); shelf && shelf->protocol == BOX_SES) {
        taken = tully_set_led_state_exp(drive, leds);
    }
    if (!taken)
        sob_alert("attempt to set led state (0x%X) for D%03u failed\n", leds.bits, drive);
    return taken;
}

bool get_tully_oneshot_val(u32 drive)
{
    if (!tully_box_of(drive))
        return get_tully_activity_oneshot_exp(drive);
    return read_backplane_register(handle_of(drive), TULLY_ONE_SHOT_REGISTER).value_or(0) & bay_bit(drive);
}

void tully_check_for_new_dead_drive(u32 drive)
{
    drive_parms &params = drive_params[drive];
    const box_record *box = tully_box_of(drive);
    if (!box || box->leds_lost || params.led.update_needed || params.init_failure_reason != FAIL_NO_LINK)
        return;

    const std::optional<u8> leds = read_backplane_register(handle_of(drive), led_register(drive));
    interrupts_off lock;
    if (leds && !bay_leds{*leds}.has(BAY_LED_FAULT) && params.init_failure_reason == FAIL_NO_LINK)
        params.drive_installed = 0;
}

}  // namespace tarvo
