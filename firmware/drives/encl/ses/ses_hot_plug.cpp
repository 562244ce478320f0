#include "firmware/drives/encl/ses/ses_hot_plug.h"

#include <algorithm>

#include "firmware/base/bit_set.h"
#include "firmware/board/hooks.h"
#include "firmware/drives/drive/identify/device_info.h"
#include "firmware/drives/encl/box_parts.h"
#include "firmware/drives/encl/cabling.h"
#include "firmware/drives/encl/carrier/tray_save.h"
#include "firmware/drives/encl/enclosures.h"
#include "firmware/drives/encl/ses/ses_alarms.h"
#include "firmware/drives/encl/ses/ses_inventory.h"
#include "firmware/drives/encl/ses/ses_poll.h"
#include "firmware/drives/encl/ses/ses_setup.h"
#include "firmware/drives/encl/ses/shelf_bays.h"
#include "firmware/records/drives/device_table.h"
#include "firmware/records/drives/drive.h"
#include "firmware/records/events/event_notifier.h"
#include "firmware/runtime/resource/console_output.h"

namespace tarvo {
namespace {

u32 working_drives_in(u32 index)
{
    return drives_where([=](u32 it) { return drive_params[it].box_index == index && drive_params[it].drive_present; });
}

// ---- A processor arrives

// The disks of a shelf that comes as a whole have waited with their own events until now.
void announce_module(u32 index, u32 sep)
{
    interrupts_off lock;
    box_record &box = sas_enclosure[index];
    const u32 module = get_io_module_index(index, sep);
    if (module == NO_IO_MODULE || !(box.flags & BOX_IO_MODULE_CHANGE_PENDING))
        return;

    const bool alone = box.num_io_module < MAX_IO_MODULES;
    const bool repaired = alone ? box.flags.has(BOX_IO_MODULE_LOSS_LOGGED) : box.io_module_failed_map >> module & 1;
    box.io_module_failed_map &= static_cast<u8>(~(1u << module));
    box.flags &= ~BOX_IO_MODULE_CHANGE_PENDING;
    if (alone)
        box.flags &= ~(BOX_IO_MODULE_LOSS_LOGGED | BOX_NO_LINK_ON_SECOND_MODULE);

    const u32 expander = box.io_module[module].parent_dev_index;
    _log_event(alone      ? (repaired ? EVENT_ENCLOSURE_REPAIRED : EVENT_ENCLOSURE_ADDED)
               : repaired ? EVENT_IO_MODULE_REPAIRED
                          : EVENT_IO_MODULE_ADDED,
               expander, std::ranges::find(box.exp_dev_index, expander) - box.exp_dev_index, module,
               pal_device(sep).ActivePath);
    for (const u32 drive : bits_in(alone ? working_drives_in(index) : 0))
        log_drive_event(EVENT_DRIVE_INSERTED, drive);
}

void add_processor(u32 index, u32 sep, u32 expander)
{
    if (!ses_initialize(index, sep)) {
        UART_Print(0, "Enclosure %u has non operational SEP D%03u\n", index, sep);
        if (index < MAX_BOXES && sas_enclosure[index].io_module_present_map == 0)
            initialize_encl_without_mgmt(expander);
        return;
    }

    update_box_on_port();
    announce_module(index, sep);
    for (const u32 drive : bits_in(sas_enclosure[index].drive == sep ? working_drives_in(index) : 0)) {
        ses_check_authentication(drive);
        note_carrier(drive);
    }
}

// ---- A processor fails or leaves

// Switches to the shelf's other I/O module. A drive can be failed in any context, so nobody waits here to hear whether
// that module works: the polls find out.
void set_new_active_iomodule(u32 index, u32 module)
{
    assert_interrupts_off();
    box_record &box = sas_enclosure[index];
    if (box.active_io_module != module)
        return;
    box.active_io_module = NO_IO_MODULE;
    box.debug_enable = 0;

    const u32 other = next_io_module(index, module);
    if (other == NO_IO_MODULE || box.io_module[other].state != IO_MODULE_IN_SERVICE ||
        box.io_module[other].sep_index == NO_SEP_INDEX)
        return;

    UART_Print(0, "SEP D%03u is primary for enclosure %u.\n", box.io_module[other].sep_index.get(), index);
    carry_over_status(box.io_module[module].ses_pages, box.io_module[other].ses_pages);
    set_active_sep(index, other);
    ses_adopt_active_module(index);
    ses_poll_soon(index);
}

// The disks keep their bays and go on serving. Nobody will tell when one that has no link is pulled.
void end_management(u32 index)
{
    box_record &box = sas_enclosure[index];
    box.protocol = BOX_UNMANAGED;
    box.present = 0;
    box.ghost_bandwidth = 0;
    box.i2c_detected_map = 0;
    for (u32 drive = PALMGR.MaxDirectAttachDevices; drive < MAX_DRIVES; drive++)
        if (drive_params[drive].box_index == index && !disk_has_link(drive))
            drive_params[drive].drive_installed = 0;
}

void fail_processor(u32 index, u32 sep)
{
    interrupts_off lock;
    const u32 module = get_io_module_index(index, sep);
    if (module == NO_IO_MODULE)
        return;
    box_record &box = sas_enclosure[index];
    box.io_module[module].state = IO_MODULE_FAILED_OVER;
    set_new_active_iomodule(index, module);
    if (box.active_module())
        return;

    UART_Print(0, "Enclosure %u has no SEP management\n", index);
    end_management(index);
    _log_event(EVENT_MANAGEMENT_LOST, sep);
}

void remove_processor(u32 index, u32 sep)
{
    interrupts_off lock;
    const u32 module = get_io_module_index(index, sep);
    if (module == NO_IO_MODULE)
        return;
    box_record &box = sas_enclosure[index];
    box.io_module[module].state = IO_MODULE_REMOVED;
    set_new_active_iomodule(index, module);
    if (!box.active_module()) {
        UART_Print(0, "Enclosure %u was removed\n", index);
        end_management(index);
        free_backplane_inventory(box);
    }
    free_io_module(index, module);
}

// ---- Disks

void disk_arrives(u32 drive, u32 index)
{
    {
        interrupts_off lock;
        drive_params[drive].drive_installed = 1;
        ses_update_drive_bay_info(index);
        sas_enclosure[index].i2c_detected_map &= ~slot_bit(drive_params[drive].ses_array_elem_index);
    }
    if (sas_enclosure[index].protocol == BOX_SES)
        ses_read_status_page(index);
    ses_check_authentication(drive);
}

// All drive I/O stands still while a removal is handled, so the shelf isn't asked here whether the slot is empty.
void disk_leaves(u32 drive, u32 index)
{
    interrupts_off lock;
    drive_parms &params = drive_params[drive];
    params.authentic_qv_vexal_carrier = CARRIER_NONE;
    forget_tray_note(drive);

    if (index < MAX_BOXES && sas_enclosure[index].protocol == BOX_SES)
        return ses_poll_soon(index);
    params.drive_installed = 0;
    if (index < MAX_BOXES)
        sas_enclosure[index].drive_present_map &= ~slot_bit(params.ses_array_elem_index);
}

}  // namespace

void ses_handle_sep_enclosure_hotplug(u32 sep, u32 change)
{
    const u32 index = drive_params[sep].box_index;
    const u32 expander = active_path(pal_device(sep)).ParentDevIndex;
    if (expander >= PAL_MAX_DEVICES)
        return;
    if (pal_device(expander).Flags & DEV_FLAG_SWITCH_EXPANDER) {
        if (is_ssp_initiator_mode() && change != ENCLOSURE_DEVICE_FAILED)
            _log_event(change == ENCLOSURE_DEVICE_ADDED ? EVENT_DEVICE_INSERTED : EVENT_DEVICE_REMOVED, sep, 0, 0,
                       drive_params[sep].phys_bay_in_box);
        return;
    }

    if (change == ENCLOSURE_DEVICE_ADDED)
        add_processor(index, sep, expander);
    else if (change == ENCLOSURE_DEVICE_FAILED)
        fail_processor(index, sep);
    else if (change == ENCLOSURE_DEVICE_REMOVED)
        remove_processor(index, sep);
    else
        UART_Print(0, "ses_handle_sep_enclosure_hotplug: unknown device_hotplug_state 0x%X\n", change);
}

void ses_forget_expander(u32 index, u32 expander)
{
    interrupts_off lock;
    box_record &box = sas_enclosure[index];
    for (u32 module = 0; module < MAX_IO_MODULES; module++)
        if (box.has_io_module(module) && box.io_module[module].sep_index == NO_SEP_INDEX &&
            box.io_module[module].parent_dev_index == expander)
            free_io_module(index, module);
    if (box.num_expanders == 0 && box.protocol == BOX_UNMANAGED)
        box.present = 0;
}

void ses_update_enclosure_drive_presentmap(u32 drive, u32 change)
{
    const u32 index = drive_params[drive].box_index;
    if (change == ENCLOSURE_DEVICE_REMOVED)
        disk_leaves(drive, index);
    else if (disk_has_link(drive) && index < MAX_BOXES && !sas_enclosure[index].is_backplane())
        disk_arrives(drive, index);
}

}  // namespace tarvo
