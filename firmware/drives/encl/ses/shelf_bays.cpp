#include "firmware/drives/encl/ses/shelf_bays.h"

#include <algorithm>
#include <bit>

#include "firmware/base/bit_set.h"
#include "firmware/drives/encl/ses/ses_pages.h"
#include "firmware/ports/pal/links/expander_identity.h"
#include "firmware/records/drives/device_table.h"
#include "firmware/records/drives/drive.h"
#include "firmware/runtime/resource/console_output.h"

namespace tarvo {
namespace {

constexpr u8 BAYS_OF_LARGE_SHELF = 35;

bool is_present_expander(u32 device)
{
    return device != 0 && device <= PAL_TOP_MGMT_INDEX && pal_device(device).DevPresStatus &&
           is_expander(pal_device(device));
}

// The phy's drive index, or MAX_DRIVES when it has none or leads to an expander or an enclosure processor.
u32 drive_on_phy(u32 expander, u32 phy)
{
    const u32 index = pal_expander(expander).PhyToIndex[phy];
    return index < PALMGR.MgmtDevEndIndex ? index : MAX_DRIVES;
}

// ---- The order of the expanders

bool is_attached_to(u32 expander, u32 device)
{
    const PALDeviceInfo &entry = pal_device(expander);
    return is_present_expander(expander) && std::count(entry.PhytoIndex, entry.PhytoIndex + entry.NumPhys, device);
}

// The box's next expander from this one, toward the controller or away from it; or 0.
u16 neighbour_of(const box_record &box, u32 expander, bool upstream)
{
    const u32 path = std::countr_zero(pal_device(expander).PathPresentMap.get());
    if (path >= PAL_MAX_PATHS) {
        UART_Print(0, "\npath too large\n\n");
        return 0;
    }

    const u16 hops = pal_device(expander).Path[path].NumHops;
    for (const u16 other : box.exp_dev_index) {
        if (!is_attached_to(other, expander))
            continue;
        const u16 other_hops = pal_device(other).Path[path].NumHops;
        if (upstream ? other_hops < hops : other_hops > hops)
            return other;
    }
    return 0;
}

void order_expanders(const box_record &box, enclosure_io_module &module)
{
    u16 top = module.parent_dev_index;
    for (unsigned steps = 0; steps < MAX_MODULE_EXPANDERS; steps++)
        if (const u16 above = neighbour_of(box, top, true))
            top = above;

    u16 next = top;
    for (u16 &expander : module.module_exp_dev_index) {
        expander = next;
        next = next ? neighbour_of(box, next, false) : 0;
    }
}

// ---- Slots

template <typename Visitor>
void for_each_slot_descriptor(ses_page page, Visitor visit)
{
    constexpr u32 HEAD_BYTES = offsetof(ses_slot_descriptor, index_flags);
    for (u32 at = sizeof(ses_page_head); at + sizeof(ses_slot_descriptor) <= page.size;) {
        const auto &descriptor = *reinterpret_cast<const ses_slot_descriptor *>(page.bytes + at);
        if (descriptor.describes_slot() && HEAD_BYTES + descriptor.length >= sizeof descriptor)
            visit(descriptor);
        at += HEAD_BYTES + descriptor.length;
    }
}

// Shelves count their elements from 0 or from 1, and with or without the overall ones. The standard has them count
// through all types, but some begin anew at the slots: those have an index that would otherwise be another type's.
u16 slot_of_bay(const box_record &box, const ses_config_pages &pages, u8 bay)
{
    const ses_type slots = ses_types(pages.ses_config_page).find(SES_ARRAY_SLOT).value_or(ses_type{});
    const auto number_of = [&](const ses_slot_descriptor &it) {
        return it.element_index + u32{!it.counts_overall_elements() && box.sep_mode != SEP_MODE_CONTROLLER};
    };
    const auto before_slots = [&](const ses_slot_descriptor &it) {
        return it.counts_overall_elements() ? slots.overall : slots.parts_before;
    };

    bool counts_all_types = true;
    const ses_slot_descriptor *found = nullptr;
    for_each_slot_descriptor(pages.ses_add_status_page, [&](const ses_slot_descriptor &it) {
        counts_all_types &= number_of(it) > before_slots(it);
        if (!found && it.bay == bay)
            found = &it;
    });
    return found ? static_cast<u16>(number_of(*found) - (counts_all_types ? before_slots(*found) : 0)) : bay;
}

void place_drives_of_expander(u32 index, u32 expander)
{
    box_record &box = sas_enclosure[index];
    const ses_config_pages *pages = active_pages(index);
    for (u32 phy = 0; phy < pal_device(expander).NumPhys; phy++) {
        const u32 drive = drive_on_phy(expander, phy);
        if (drive == MAX_DRIVES)
            continue;

        drive_parms &params = drive_params[drive];
        const u8 bay = pal_expander(expander).PhyConnInfo[phy].physical_link;
        params.box_index = static_cast<u8>(index);
        params.phys_bay_in_box = bay;
        params.ses_array_elem_index = pages ? slot_of_bay(box, *pages, bay) : bay;

        // A disk that is still on its way in is installed by its own arrival.
        if (disk_has_link(drive) && (params.drive_present || params.init_failure_reason != FAIL_NONE))
            params.drive_installed = 1;
        if (params.drive_installed)
            box.drive_present_map |= slot_bit(params.ses_array_elem_index);
    }
}

// The direct phys have consecutive indexes, the enclosure processor's among them.
void note_first_bay(box_record &box, u32 expander, bool is_first)
{
    const PALExpInfo &info = pal_expander(expander);
    u32 direct_phys = 0;
    for (u32 phy = 0; phy < pal_device(expander).NumPhys; phy++) {
        const u32 drive = drive_on_phy(expander, phy);
        if (drive == MAX_DRIVES) {
            direct_phys += info.PhyRouteAttr[phy] == ROUTE_DIRECT;
            continue;
        }
        const u32 first =
            std::max(drive - std::min(drive, direct_phys), std::min(drive, PALMGR.MaxDirectAttachDevices));
        if (is_first || first < box.first_bay_index) {
            box.first_bay_index = static_cast<u8>(first);
            box.first_bay_phy_index = static_cast<u8>(phy);
        }
        return;
    }
}

}  // namespace

u32 drives_behind_expander(u32 expander)
{
    assert_interrupts_off();
    u32 drives = 0;
    for (u32 phy = 0; is_present_expander(expander) && phy < pal_device(expander).NumPhys; phy++)
        if (const u32 drive = drive_on_phy(expander, phy); drive != MAX_DRIVES)
            drives |= drive_bit(drive);
    return drives;
}

void update_io_module_exp_info(u32 index)
{
    assert_interrupts_off();
    box_record &box = sas_enclosure[index];
    for (u32 module = 0; module < MAX_IO_MODULES; module++)
        if (box.has_io_module(module))
            order_expanders(box, box.io_module[module]);
}

void ses_update_misc_encl_params(u32 index)
{
    assert_interrupts_off();
    box_record &box = sas_enclosure[index];
    u32 counted = 0;
    box.num_drive_entries = 0;
    for (const u32 expander : box.exp_dev_index) {
        if (drives_behind_expander(expander) == 0)
            continue;
        note_first_bay(box, expander, counted == 0);
        if (!(counted >> PAL_API_GetMirrorExpIndex(expander) & 1))
            box.num_drive_entries += pal_expander(expander).MappedPhyCount;
        counted |= 1u << expander;
    }
    box.type = box.bay_count == BAYS_OF_LARGE_SHELF ? BOX_TYPE_35_BAYS : 0;
}

void ses_update_drive_bay_info(u32 index)
{
    assert_interrupts_off();
    box_record &box = sas_enclosure[index];
    const enclosure_io_module *active = active_pages(index) ? box.active_module() : nullptr;
    for (const u32 expander : active ? std::span<const u16>(active->module_exp_dev_index) : box.exp_dev_index)
        if (is_present_expander(expander))
            place_drives_of_expander(index, expander);
}

bool slot_is_ours(u32 index, u32 slot)
{
    assert_interrupts_off();
    const ses_config_pages *pages = active_pages(index);
    if (!pages || !(PALMGR.Flags & PALMGR_ZONING))
        return pages != nullptr;

    box_record &box = sas_enclosure[index];
    for (const u32 expander : box.active_module()->module_exp_dev_index) {
        for (u32 phy = 0; is_present_expander(expander) && phy < pal_device(expander).NumPhys; phy++) {
            const PALExpInfo &info = pal_expander(expander);
            if (info.PhyRouteAttr[phy] == ROUTE_DIRECT &&
                slot_of_bay(box, *pages, info.PhyConnInfo[phy].physical_link) == slot)
                return true;
        }
    }
    return false;
}

u32 drive_in_slot(u32 index, u32 slot)
{
    assert_interrupts_off();
    for (const u32 expander : sas_enclosure[index].exp_dev_index)
        for (const u32 drive : bits_in(drives_behind_expander(expander)))
            if (drive_params[drive].ses_array_elem_index == slot)
                return drive;
    return MAX_DRIVES;
}

}  // namespace tarvo
