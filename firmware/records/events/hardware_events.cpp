// The texts and detail fields of events about hardware: cables, fans, the cache, and links.
#include <algorithm>
#include <cstring>

#include "firmware/board/hooks.h"
#include "firmware/records/drives/boxes.h"
#include "firmware/records/drives/device_table.h"
#include "firmware/records/drives/drive_parms.h"
#include "firmware/records/events/event_writer.h"
#include "firmware/runtime/resource/console_output.h"

namespace tarvo {
namespace {

constexpr u8 NOT_APPLICABLE = 255;
constexpr u8 TYPE_SWITCH = 16;
constexpr u8 TYPE_UNKNOWN = 17;
constexpr u8 TYPE_NO_DEVICE = 254;
enum : u8 { EXPANDER_IN_BOX = 0, EXPANDER_IN_SWITCH = 1 };
enum : u8 { CONNECTOR_DRIVE_BAY = 0, CONNECTOR_INTERNAL = 1, CONNECTOR_EXTERNAL = 2 };

// ---- Devices and their neighbours.

bool is_drive(unsigned device)
{
    return pal_device(device).DeviceType == PAL_DEV_SATA || pal_device(device).DeviceType == PAL_DEV_SAS;
}

u8 reported_type(unsigned device)
{
    return pal_device(device).Flags & DEV_FLAG_SWITCH_EXPANDER ? TYPE_SWITCH : u8{pal_device(device).DeviceType.get()};
}

u8 expander_kind(unsigned device)
{
    const PALDeviceInfo &entry = pal_device(device);
    if (device >= PAL_MAX_DEVICES || !is_expander(entry))
        return NOT_APPLICABLE;
    if (entry.Flags & DEV_FLAG_SWITCH_EXPANDER)
        return EXPANDER_IN_SWITCH;
    return entry.Flags & DEV_FLAG_ONBOARD_EXPANDER ? NOT_APPLICABLE : u8{EXPANDER_IN_BOX};
}

u8 connector_kind(unsigned device)
{
    if (device >= PAL_MAX_DEVICES)
        return NOT_APPLICABLE;
    if (is_drive(device))
        return CONNECTOR_DRIVE_BAY;
    return pal_device(device).External ? CONNECTOR_EXTERNAL : CONNECTOR_INTERNAL;
}

event_port port_through_switch(unsigned device)
{
    return port_named(get_switch_connector_name(device, active_path(pal_device(device)).connector_number));
}

// ---- An expander's phy.

// The path of a device that hangs on the expander, or PAL_NO_PATH.
unsigned path_through(unsigned device, unsigned expander)
{
    for (unsigned path = 0; path < PAL_MAX_PATHS; path++)
        if (pal_device(device).Path[path].ParentDevIndex == expander ||
            pal_device(expander).Path[path].ParentDevIndex == device)
            return path;
    return PAL_NO_PATH;
}

void fill_attached_phy_error_info(expander_phy_fields &fields, unsigned attached, unsigned expander)
{
    const unsigned path = attached < MAX_DRIVES ? path_through(attached, expander) : PAL_NO_PATH;
    if (path == PAL_NO_PATH) {
        sob_error("fill_attached_phy_error_info: attached device path invalid (%03u, %03u)\n", attached, expander);
        return;
    }

    const pal_dev_path_info &link = pal_device(attached).Path[path];
    memcpy(fields.attached_wwn, link.WWN, sizeof fields.attached_wwn);
    fields.attached_type = pal_device(attached).DeviceType;
    fields.attached_expander_kind = expander_kind(attached);
    fields.attached_connector_kind = connector_kind(attached);
    fields.attached_bay = is_drive(attached) ? drive_params[attached].phys_bay_in_box.get() : NOT_APPLICABLE;
    fields.attached_box_index = drive_params[attached].box_index;

    // Boxes on a port are numbered from the controller outwards.
    if (fields.attached_box_index >= MAX_BOXES)
        fields.attached_io_module = NOT_APPLICABLE;
    else if (fields.attached_box_index == fields.box_index)
        fields.attached_box = fields.box;
    else
        fields.attached_box =
            link.NumHops > active_path(pal_device(expander)).NumHops ? fields.box + 1 : fields.box - 1;
}

void fill_phy_in_box(const event_writer &event, expander_phy_fields &fields)
{
    fields.box_index = event.p1 <= MAX_BOXES ? static_cast<u8>(event.p1) : NO_BOX;
    fields.phy = static_cast<u8>(event.p3);
    fields.first = event.p4;
    fields.second = event.p5;
    if (event.p1 > MAX_BOXES)
        return;

    const box_record &box = sas_enclosure[event.p1];
    const size_t place =
        std::find(box.exp_dev_index, box.exp_dev_index + MAX_BOX_EXPANDERS, event.p2) - box.exp_dev_index;
    fields.box = box.box_on_port;
    fields.expander = place < MAX_BOX_EXPANDERS ? static_cast<u8>(place + 1) : 0;
}

// False when the parameters name no expander's phy.
bool fill_both_ends(const event_writer &event, expander_phy_fields &fields)
{
    if (event.p2 >= MAX_DRIVES || event.p3 >= PAL_MAX_EXPANDER_PHYS)
        return false;

    const unsigned expander = static_cast<unsigned>(event.p2);
    if (event.id != EVENT_EXPANDER_PHY_ERRORS)
        fields.box_index = drive_params[expander].box_index;
    if (const u32 module =
            event.p1 < MAX_BOXES ? get_io_module_index_of_exp(static_cast<u32>(event.p1), expander) : NO_IO_MODULE;
        module != NO_IO_MODULE)
        fields.io_module = static_cast<u8>(module + 1);

    fields.port = port_of_device(expander, PAL_ACTIVE_PATH);
    fields.device_type = pal_device(expander).DeviceType;
    fields.expander_kind = expander_kind(expander);
    fields.connector_kind = connector_kind(expander);
    fields.port_on_module = NOT_APPLICABLE;
    fields.attached = pal_device(expander).PhytoIndex[event.p3];
    fill_attached_phy_error_info(fields, fields.attached, expander);
    return true;
}

void describe_expander_errors(const event_writer &event, expander_phy_fields &fields)
{
    const PALExpInfo *expander = fill_both_ends(event, fields) ? PALMGR.ExpInfo[event.p2] : nullptr;
    const u8 route = expander ? expander->PhyRouteAttr[event.p3] : u8{ROUTE_VACANT};
    const bool inside_box = fields.attached_type == PAL_DEV_EXP && fields.attached_box_index == fields.box_index;

    event.say("Expander Phy Err Thresh Exceeded, Port=%s Box=%u", printable(fields.port).text,
              expander ? fields.box : 0);
    if (route == ROUTE_DIRECT)
        event.say(" IO Mod=%u Bay=%u", fields.io_module, expander->PhyConnInfo[event.p3].physical_link);
    else if (route > ROUTE_TABLE || inside_box)
        event.say(" Exp=%u Phy=%u", fields.expander, event.p3);
    else
        event.say(" IO Mod=%u %s Connector", fields.io_module, route == ROUTE_SUBTRACTIVE ? "IN" : "OUT");
}

void describe_switch_errors(const event_writer &event, expander_phy_fields &fields)
{
    for (u32 connector = board_get_external_connector_count(); connector-- > 0;)
        if (event.p3 < PAL_MAX_CTLR_PHYS && (board_get_external_connector_logical_phy_map(connector) >> event.p3 & 1))
            fields.port = port_named(board_get_connector_name(connector, true));

    fields.device_type = PAL_DEV_THIS_CONTROLLER;
    fields.expander_kind = fields.port_on_module = fields.attached_bay = NOT_APPLICABLE;
    fields.connector_kind = fields.attached_connector_kind = CONNECTOR_EXTERNAL;
    fields.attached_type = PAL_DEV_EXP;
    fields.attached_expander_kind = EXPANDER_IN_SWITCH;
    event.say("Controller to Switch Expander Phy Err Thresh Exceeded; Port=%s Phy=%u", printable(fields.port).text,
              fields.phy);
}

void describe_link_change(const event_writer &event, expander_phy_fields &fields)
{
    if (fill_both_ends(event, fields) && board_reports_switch_connector_instead_of_board_connector())
        fields.port = port_through_switch(static_cast<unsigned>(event.p2));
    event.say("%s, Port=%s Box=%u Exp=%u Phy=%u Port on module=%u",
              event.id == EVENT_EXPANDER_LINK_DOWN ? "Expander Link Down" : "Expander Link Up",
              printable(fields.port).text, fields.box, fields.expander, fields.phy, fields.port_on_module);
}

// The caller gives the place: the expander may be out of reach by now.
void describe_disabled_phy(const event_writer &event, expander_phy_fields &fields)
{
    fields.box = static_cast<u8>(event.p4);
    fill_both_ends(event, fields);
    store_be16(&fields.port, static_cast<u16>(event.p5));
    event.say("Expander Phy Disabled: Excessive Link Errors, Port=%s Box=%u Device=%lu Phy=%u",
              printable(fields.port).text, event.p4, event.p2, event.p3);
}

void describe_device_phy(const event_writer &event)
{
    if (event.p1 >= MAX_DRIVES || event.p2 >= PAL_MAX_PATHS) {
        sob_alert("%s detected input parameter error: dev_index = %lu path = %lu event = 0x%08x\n",
                  "fill_detail_hardware", event.p1, event.p2, event.id.detail);
        return;
    }

    const unsigned device = static_cast<unsigned>(event.p1);
    const u32 path = static_cast<u32>(event.p2);
    const auto bay_of = [](unsigned index) {
        return is_drive(index) ? drive_params[index].phys_bay_in_box.get() : u8{0};
    };
    auto &fields = event.fields<device_phy_fields>();
    fields = {reported_type(device), port_of_device(device, path), box_of_device(device, path), bay_of(device),
              TYPE_UNKNOWN};

    const unsigned attached = event.p3 < PAL_MAX_EXPANDER_PHYS ? pal_device(device).PhytoIndex[event.p3] : MAX_DRIVES;
    if (attached == PAL_ATTACHED_CONTROLLER || attached == PAL_ATTACHED_NOTHING) {
        fields.attached_type = TYPE_NO_DEVICE;
    } else if (attached < MAX_DRIVES) {
        fields.attached_type = reported_type(attached);
        fields.attached_box = box_of_device(attached, PAL_ACTIVE_PATH);
        fields.attached_bay = bay_of(attached);
    }
    event.say("Phy Err Thresh Exceeded, DeviceType=%u Port=%s Box=%u Bay=%u", fields.device_type,
              printable(fields.port).text, fields.box, fields.bay);
}

void describe_link(const event_writer &event)
{
    if (event.id == EVENT_DEVICE_PHY_ERRORS)
        describe_device_phy(event);
    if (event.id.detail >= EVENT_DEVICE_PHY_ERRORS.detail)
        return;

    auto &fields = event.fields<expander_phy_fields>();
    fill_phy_in_box(event, fields);
    if (event.id == EVENT_EXPANDER_PHY_ERRORS)
        describe_expander_errors(event, fields);
    else if (event.id == EVENT_SWITCH_PHY_ERRORS)
        describe_switch_errors(event, fields);
    else if (event.id == EVENT_EXPANDER_LINK_DOWN || event.id == EVENT_EXPANDER_LINK_UP)
        describe_link_change(event, fields);
    else if (event.id == EVENT_EXPANDER_PHY_DISABLED)
        describe_disabled_phy(event, fields);
}

// ---- The rest.

void describe_fan(const event_writer &event)
{
    static constexpr const char *texts[] = {"Fan failure", "Fan degraded", "Fan is now operational"};
    describe_box_part(event, event.by_detail(texts));
    event.fields<box_part_fields>().fan = static_cast<u8>(event.p4);
}

void describe_cache(const event_writer &event)
{
    static constexpr const char *texts[] = {"",
                                            "",
                                            "Cache battery/Super cap is missing",
                                            "",
                                            "Cache module is missing",
                                            "Cache module flash memory is missing (but Super cap is attached)",
                                            "Cache module is incompatible with controller"};

    event.fields<cache_status_fields>() = {static_cast<u16>(event.p1), static_cast<u32>(event.p2)};
    if (event.id == EVENT_CACHE_DISABLED)
        event.say("Cache disabled, disable_code=0x%04lX status=0x%08lX", event.p1, event.p2);
    else if (event.id == EVENT_CACHE_ENABLED)
        event.say("Cache enabled, status=0x%08lX", event.p2);
    else
        event.say("%s", event.by_detail(texts));
}

void describe_cabling(const event_writer &event)
{
    auto &fields = event.fields<cabling_fields>();
    fields.box_index = static_cast<u8>(event.p1);
    fields.problem = static_cast<u8>(event.p3);
    store_be16(&fields.port, static_cast<u16>(event.p2));

    event.say("Unsupported Redundant Cabling detected, Port=%s", printable(fields.port).text);
    if (event.p1 <= MAX_BOXES) {
        fields.box = sas_enclosure[event.p1].box_on_port;
        event.say(" Box=%u", fields.box);
    }
}

void describe_management_module(const event_writer &event)
{
    if (event.id.detail > EVENT_MANAGEMENT_LOST.detail) {
        sob_alert("Invalid hardware event Sub:%u Det:%u Drv:%lu\n", event.id.subclass, event.id.detail, event.p1);
        return;
    }

    const event_port port =
        event.p1 < MAX_DRIVES ? port_through_switch(static_cast<unsigned>(event.p1)) : port_named(nullptr);
    const u8 box = box_of_device(event.p1, PAL_ACTIVE_PATH);
    event.fields<management_module_fields>() = {.old_port = port, .box = box, .port = port};

    if (event.id == EVENT_MANAGEMENT_LOST)
        event.say("Enclosure IO management failure - no management Box=%u", box);
    else
        event.say("Enclosure IO management module %s Device=%lu Port=%s Box=%u",
                  event.id == EVENT_MANAGEMENT_MODULE_OK ? "is now operational" : "failure", event.p1,
                  printable(port).text, box);
}

}  // namespace

void fill_detail_hardware(const event_writer &event)
{
    switch (event.id.subclass) {
    case EVENT_CABLE.subclass:
        return mancab_fill_async_event_info(event.record, event.id.detail, static_cast<u32>(event.p1));
    case EVENT_ECC_LIMIT.subclass:
        return event.say("Controller memory ECC error limit exceeded");
    case EVENT_FAN_FAILED.subclass:
        return describe_fan(event);
    case EVENT_CACHE_DISABLED.subclass:
        return describe_cache(event);
    case EVENT_BUS_DOWNSHIFTED.subclass:
        describe_box_part(event, nullptr);
        break;
    case EVENT_EXPANDER_PHY_ERRORS.subclass:
        return describe_link(event);
    case EVENT_MANAGEMENT_LOST.subclass:
        return describe_management_module(event);
    }

    if (event.id == EVENT_BUS_DOWNSHIFTED) {
        event.say("SCSI bus speed downshifted, SCSI port %lu", event.p1 + 1);
    } else if (event.id == EVENT_UNSUPPORTED_CABLING) {
        describe_cabling(event);
    } else if (event.id == EVENT_PCIE_ERRORS) {
        event.fields<two_word_fields>() = {static_cast<u32>(event.p1), static_cast<u32>(event.p2)};
        event.say("PCI-E LL correctable errors, count=%lu, LLErrStatus=0x%08lX", event.p1, event.p2);
    } else if (event.id == EVENT_ENCRYPTION_SELF_TEST_FAILED) {
        event.say("Encryption Self-Test failed");
    }
}

}  // namespace tarvo
