#include "firmware/bkgnd/bays/bay_checks.h"

#include <algorithm>

#include "firmware/drives/encl/carrier/carrier_box.h"
#include "firmware/drives/encl/carrier/tray_save.h"
#include "firmware/drives/encl/drive_leds.h"
#include "firmware/drives/encl/i2c_backplane/backplane.h"
#include "firmware/drives/encl/i2c_backplane/tully.h"
#include "firmware/drives/encl/sep_command.h"
#include "firmware/drives/encl/ses/ses_pages.h"
#include "firmware/drives/encl/ses/ses_setup.h"
#include "firmware/drives/encl/ses/shelf_bays.h"
#include "firmware/protocol/devices/carrier.h"
#include "firmware/records/drives/device_table.h"
#include "firmware/records/events/event_notifier.h"
#include "firmware/records/volumes/membership.h"
#include "firmware/runtime/resource/console_output.h"
#include "firmware/runtime/resource/rtc.h"
#include "firmware/volumes/ris/ris_update.h"
#include "firmware/volumes/ris/save_ris.h"

namespace tarvo {
namespace {

// A disk that has just been pushed in gets this long for its link.
constexpr u32 LINK_PATIENCE_TICKS = 30 * TICKS_PER_SECOND;

// When a bay of a backplane was first seen filled without a link, or 0.
u32 da_install_transition_time[MAX_DRIVES];

// Reports a disk without a link, unless that has come after all: then false.
bool drive_not_installed(u32 index, u32 drive, u8 bay)
{
    const box_record &box = sas_enclosure[index];
    {
        interrupts_off lock;
        if (pal_device(drive).DevPresStatus)
            return false;
        UART_Print(0, "Found drive installed but no SAS link: Connector=%*.8s box= %d bay= %d drive= D%03u\n",
                   int{sizeof box.connector_name}, box.connector_name, box.box_on_port.get(), bay, drive);
        drive_params[drive].drive_installed = 1;
        drive_params[drive].init_failure_reason = FAIL_NO_LINK;
        if (global_ris) {
            clear_dev_entry_in_ris(drive);
            global_ris->array_config.drive_failure_reason[drive] = FAIL_NO_LINK;
        }
    }

    _log_event(EVENT_DRIVE_FAILED, drive, FAIL_NO_LINK, configured(drive), spared(drive),
               event_bay_word(static_cast<u8>(index), bay));
    if (global_ris)
        save_ris();
    update_drive_leds(drive);
    return true;
}

// ---- Backplanes

bool is_detected(const box_record &box, u32 drive)
{
    return box.i2c_detected_map & drive_bit(drive);
}

// What is known of a bay whose disk, if it has one, has no link. Three records tell it together.
enum class linkless_bay {
    unknown,   // perhaps empty
    waiting,   // filled since da_install_transition_time: the link may still come
    found,     // to be reported: for the first time, or because another disk may be in the reported one's place
    reported,  // and shows its fault
};

linkless_bay state_of(const box_record &box, u32 drive)
{
    if (drive_params[drive].drive_installed)
        return linkless_bay::reported;
    if (is_detected(box, drive))
        return linkless_bay::found;
    return da_install_transition_time[drive] != 0 ? linkless_bay::waiting : linkless_bay::unknown;
}

void forget_bay(box_record &box, u32 drive)
{
    box.i2c_detected_map &= ~u64{drive_bit(drive)};
    da_install_transition_time[drive] = 0;
}

// For a bay that is filled. The first look starts the clock, and the one that says yes stops it.
bool has_waited_for_link(u32 drive)
{
    u32 &since = da_install_transition_time[drive];
    if (since != 0 && OS_time_get() - since > LINK_PATIENCE_TICKS) {
        since = 0;
        return true;
    }
    if (since == 0)
        since = OS_time_get();
    return false;
}

void put_out_fault_of_pulled_disk(u32 drive)
{
    interrupts_off lock;
    if (pal_device(drive).DevPresStatus)
        return;
    drive_params[drive].drive_installed = 0;
    update_drive_leds(drive);
}

void check_bay_of_controller(u32 index, u32 drive, bool filled)
{
    box_record &box = sas_enclosure[index];
    const drive_parms &params = drive_params[drive];
    if (pal_device(drive).DevPresStatus)
        return forget_bay(box, drive);

    tully_place_drive(drive);
    if (!filled || params.phys_bay_in_box == 0) {
        if (is_detected(box, drive))
            put_out_fault_of_pulled_disk(drive);
        return forget_bay(box, drive);
    }

    switch (state_of(box, drive)) {
    case linkless_bay::reported:
        return tully_check_for_new_dead_drive(drive);
    case linkless_bay::unknown:
    case linkless_bay::waiting:
        if (!has_waited_for_link(drive))
            return;
        box.i2c_detected_map |= drive_bit(drive);
        [[fallthrough]];
    case linkless_bay::found:
        drive_not_installed(index, drive, params.phys_bay_in_box);
    }
}

void look_for_carrier(u32 index, u32 drive)
{
    box_record &box = sas_enclosure[index];
    drive_parms &params = drive_params[drive];
    const u8 handle = i2c_box_index_bay_to_handle(index, params.phys_bay_in_box);
    if (handle == NO_BACKPLANE_HANDLE) {
        sob_error("%s: bad handle from i2c_box_index_bay_to_handle: box_index = %d i = %u drive = D%03u bay = %d\n",
                  "i2c_find_drive_installed_but_no_link", index, drive - box.first_bay_index, drive,
                  params.phys_bay_in_box.get());
    } else if (!read_backplane_register(handle, VC_I2C_ADDRESS_REG)) {
        forget_bay(box, drive);
    } else if (has_waited_for_link(drive) && vc_authenticate_without_drive(drive, handle)) {
        box.i2c_detected_map |= drive_bit(drive);
    }
}

void check_bay_with_carrier(u32 index, u32 drive)
{
    box_record &box = sas_enclosure[index];
    const drive_parms &params = drive_params[drive];
    if (pal_device(drive).DevPresStatus)
        return forget_bay(box, drive);

    if (params.phys_bay_in_box == 0)
        return;

    switch (state_of(box, drive)) {
    case linkless_bay::reported:
        da_install_transition_time[drive] = 0;
        return vc_check_for_new_dead_drive(drive);
    case linkless_bay::unknown:
    case linkless_bay::waiting:
        look_for_carrier(index, drive);
        if (!is_detected(box, drive))
            return;
        [[fallthrough]];
    case linkless_bay::found:
        if (params.authentic_qv_vexal_carrier == CARRIER_AUTHENTIC &&
            drive_not_installed(index, drive, params.phys_bay_in_box))
            save_vexal_carrier_tray_data(drive, FAIL_NO_LINK, TRAY_SAVE_FAILURE);
    }
}

void i2c_check_drive_install_state(u32 index)
{
    const box_record &box = sas_enclosure[index];
    const u32 first = box.first_bay_index;
    if (box.leds_lost || box.tully_pic_in_bootloader)
        return;

    if (box.protocol == BOX_I2C_CARRIERS) {
        for (u32 bay = 0; bay < box.bay_count; bay++)
            check_bay_with_carrier(index, first + bay);
        return;
    }

    const std::optional<u8> filled =
        read_backplane_register(tully_signal_group_to_handle_map[index], TULLY_INSTALL_REGISTER);
    for (u32 bay = 0; bay < box.bay_count; bay++) {
        if (filled)
            check_bay_of_controller(index, first + bay, *filled >> bay & 1);
        else
            da_install_transition_time[first + bay] = 0;
    }
}

// ---- Shelves

// The slots that have only now been seen with a disk that has no link. Their fault LEDs are lit from the map.
u64 find_slots_without_link(u32 index)
{
    interrupts_off lock;
    box_record &box = sas_enclosure[index];
    const ses_config_pages *pages = active_pages(index);
    const std::optional<ses_type> type = pages ? ses_types(pages->ses_config_page).find(SES_ARRAY_SLOT) : std::nullopt;
    if (!type || box.active_module()->module_exp_dev_index[1] != 0)
        return 0;

    box.flags &= ~BOX_NO_LINK_ON_SECOND_MODULE;
    const std::span<const ses_element> slots = elements_of(pages->ses_status_page, *type);
    u64 found = 0;
    for (u32 slot = 1; slot < slots.size(); slot++) {
        const ses_status status = slots[slot].status();
        if (status == SES_UNKNOWN || (status == SES_NONCRITICAL && sep_is_of_vx_family(box.drive)))
            found |= slot_is_ours(index, slot) ? slot_bit(slot) : 0;
    }

    const u64 known = box.i2c_detected_map.exchange(found);
    if (found != known)
        led_update_needed = 1;
    return found & ~known;
}

u32 unreported_drive_in_slot(u32 index, u32 slot)
{
    interrupts_off lock;
    const u32 drive = drive_in_slot(index, slot);
    return drive != MAX_DRIVES && drive_params[drive].drive_installed ? MAX_DRIVES : drive;
}

void check_slots_of_shelf(u32 index)
{
    box_record &box = sas_enclosure[index];
    for (const u32 bit : bits_in(find_slots_without_link(index))) {
        const u32 drive = unreported_drive_in_slot(index, bit + 1);
        if (drive == MAX_DRIVES || !drive_not_installed(index, drive, drive_params[drive].phys_bay_in_box))
            continue;
        if (shelf_offers(index, SEP_FEATURE_CARRIERS))
            save_vc_tray_data_inst_not_found(index, drive_params[drive].phys_bay_in_box);
        if (!box.has_io_module(0))
            box.flags |= BOX_NO_LINK_ON_SECOND_MODULE;
    }
}

bool holds_overheated_drive(const box_record &box)
{
    const unsigned end = std::min<unsigned>(box.first_bay_index + box.bay_count, MAX_DRIVES);
    for (unsigned drive = box.first_bay_index; drive < end; drive++)
        if (drive_params[drive].drive_present && drive_params[drive].overheated)
            return true;
    return false;
}

}  // namespace

void check_drive_install_state()
{
    if (!rtc_initialized())
        return;
    for (u32 index = 0; index < MAX_BOXES; index++)
        if (const box_record *box = present_box(index))
            box->is_backplane() ? i2c_check_drive_install_state(index) : check_slots_of_shelf(index);
}

void enclosure_drive_overheated_check(u32 index)
{
    interrupts_off lock;
    box_record &box = sas_enclosure[index];
    if (!box.alarm_data)
        return;
    sas_local_alarm_data &alarms = *box.alarm_data;

    const bool was_overheated = box.flags.has(BOX_DRIVE_OVERHEATED);
    const bool overheated = holds_overheated_drive(box);
    box.flags.set(BOX_DRIVE_OVERHEATED, overheated);

    if (overheated && !(alarms.alarm_status & ALARM_TEMPERATURE) && !(alarms.temp_status & TEMPERATURE_CRITICAL)) {
        alarms.alarm_status |= ALARM_TEMPERATURE;
        alarms.temp_status |= TEMPERATURE_CRITICAL;
        alarms.count(COUNT_TEMPERATURE_ALARMS);
        _log_event(EVENT_BOX_TEMPERATURE, 0, 0, index);
    } else if (!overheated && was_overheated && !(box.flags & BOX_TEMPERATURE_ALARM)) {
        alarms.alarm_status &= ~ALARM_TEMPERATURE;
        alarms.temp_status &= ~TEMPERATURE_CRITICAL;
        _log_event(EVENT_BOX_TEMPERATURE_NORMAL, 0, 0, index);
    }
}

}  // namespace tarvo
