/*
 * Judges how expanders, drives and shelves are cabled, gives the shelves their numbers and reports
 * doubtful layouts. `SAS_cabling_is_valid` returns a verdict on what can't be accepted.
 * `update_box_cabling_status` only reports: it first refreshes each shelf's connector name and
 * number, then runs three checks over the box records and expanders. Each check feeds a
 * `cabling_condition`, which remembers whether the fault holds and decides whether an event is
 * due. The checks and conditions run with interrupts off, while the shelves' displays are updated
 * outside that lock.
 */
#include "firmware/drives/encl/cabling.h"

#include <algorithm>
#include <cstring>

#include "firmware/base/bit_set.h"
#include "firmware/board/hw/board/board.h"
#include "firmware/drives/encl/ses/ses_control.h"
#include "firmware/ports/pal/pal_manager.h"
#include "firmware/records/drives/boxes.h"
#include "firmware/records/drives/device_lookup.h"
#include "firmware/records/drives/drive_parms.h"
#include "firmware/records/events/event_notifier.h"
#include "firmware/runtime/resource/console_output.h"

namespace tarvo {
namespace {

u32 present_expanders()
{
    return drives_where([](u32 it) {
        return it >= PALMGR.MgmtDevEndIndex && it <= PAL_TOP_MGMT_INDEX && pal_device(it).DevPresStatus &&
               is_expander(pal_device(it));
    });
}

// The paths that lead straight to the controller, a bit each.
u32 direct_paths_of(const PALDeviceInfo &device)
{
    // A path with more than one hop leads through another expander and is left out, so an expander
    // deeper in the chain yields 0.
    return drives_where([&](u32 path) {
        return path < PAL_MAX_PATHS && path_is_present(device, path) && device.Path[path].NumHops <= 1;
    });
}

// ---- What discovery refuses

// The controller's phys come in blocks of eight, and a wide port can't span two.
bool wide_port_is_valid(u32 expander)
{
    const PALDeviceInfo &device = pal_device(expander);
    u32 all_phys = 0;
    unsigned blocks = 0;
    for (const u32 path : bits_in(direct_paths_of(device))) {
        const u32 phys = device.Path[path].CtlrPhyMap;
        all_phys |= phys;
        // Counts the bytes of the map that have a bit set. A path on phys 4 to 7 (0xF0) touches
        // one block and passes; one on phys 7 and 8 (0x180) touches two and is refused.
        for (u32 first = 0; first < PAL_MAX_CTLR_PHYS; first += 8)
            blocks += (phys >> first & 0xFF) != 0;
    }
    if (blocks < 2)
        return true;
    sob_error("invalid cabling configuration - unsupported wide port comprised of multiple OSSP HW blocks\n");
    UART_Print(0, "   D%03u wide port connection is not valid (map=0x%08X)\n", expander, all_phys);
    return false;
}

bool phy_is_cabled_right(u32 expander, u32 phy)
{
    const u32 attached = pal_device(expander).PhytoIndex[phy];
    // The expander's own table is asked only when the device's table names no drive for this phy.
    const u32 drive = attached < PALMGR.MaxDrivesOnCtlr ? attached : pal_expander(expander).PhyToIndex[phy];
    const u8 type = pal_expander(expander).PhyConnInfo[phy].type;

    if (attached == PAL_ATTACHED_CONTROLLER) {
        if (type == 0)
            sob_warning("Expander D%03u failed to specify connector type for controller-attached PHY\n", expander);
        // An expander that doesn't state the connector type gets the benefit of the doubt; only a
        // connector known to be meant for end devices is refused.
        if (type == 0 || !is_SES_end_device_connector(type))
            return true;
        sob_error("controller attached to wrong connector on D%03u (connType=0x%02X)\n", expander, type);
        return false;
    }

    // Nothing to judge: either no drive is known behind this phy, or the device there isn't a
    // disk.
    if (drive >= PALMGR.MaxDrivesOnCtlr || drive_params[drive].non_disk_device_present)
        return true;
    if (type == 0)
        sob_warning("Expander D%03u failed to specify connector type for D%03u\n", expander, drive);
    // The rule is the reverse of the controller's: a drive belongs on an end device connector. A
    // missing type has no exemption here; it is judged by the same call.
    if (is_SES_end_device_connector(type))
        return true;
    sob_error("D%03u not cabled correctly to D%03u (connType 0x%02X)\n", drive, expander, type);
    return false;
}

bool cable_connections_are_valid()
{
    bool valid = true;
    for (const u32 expander : bits_in(present_expanders())) {
        const PALDeviceInfo &device = pal_device(expander);
        // Connector types are checked only on expanders that hang directly from the controller and
        // aren't switches.
        if ((device.Flags & DEV_FLAG_SWITCH_EXPANDER) || direct_paths_of(device) == 0)
            continue;
        // `&=` doesn't stop at the first fault, so every wrong phy gets its message.
        for (u32 phy = 0; phy < device.NumPhys; phy++)
            valid &= phy_is_cabled_right(expander, phy);
    }
    return valid;
}

// ---- Numbers

// The expander by whose path the shelf is named, or 0.
u32 reference_expander(box_record &box)
{
    if (box.protocol == BOX_SES && box.active_module() && drive_params[box.drive].non_disk_device_present)
        return box.active_module()->parent_dev_index;
    // Unused entries are 0, so the largest is a real expander if there is one: 0 and 20 give 20,
    // and all zeros give 0, which `renumber` takes as none.
    return *std::ranges::max_element(box.exp_dev_index);
}

// Returns whether anything has changed.
bool follow_connector(box_record &box, u32 expander)
{
    const pal_dev_path_info &path = active_path(pal_device(expander));
    const char *name = board_reports_switch_connector_instead_of_board_connector()
                           ? get_switch_connector_name(expander, path.connector_number)
                           : board_get_connector_name(path.connector_number, pal_device(expander).External);
    if (!name) {
        // The old name must not linger, since shelves are matched by it. The hop count is left as
        // it was.
        std::ranges::fill(box.connector_name, 0);
        return false;
    }

    // Compared before the copy overwrites the old name.
    const bool changed = memcmp(box.connector_name, name, sizeof box.connector_name) != 0;
    memcpy(box.connector_name, name, sizeof box.connector_name);
    const u16 hops = path.NumHops;
    // The exchange stands first so that the new hop count is stored even when the name has changed
    // already.
    return std::exchange(box.num_hops, hops) != hops || changed;
}

// Behind a switch the shelves of a connector are numbered in the order of their indexes.
u8 number_on_switch_connector(u32 index)
{
    const auto shares_connector = [&](const box_record &other) {
        return other.present &&
               memcmp(other.connector_name, sas_enclosure[index].connector_name, CONNECTOR_NAME_BYTES) == 0;
    };
    // The range includes the shelf itself, so numbers start at 1. If three shelves in a row are on
    // connectors A, B and A, the third gets 2. The shelf's own name must be fresh, and so must
    // those at lower indexes, which is why `update_box_on_port` goes upwards.
    return static_cast<u8>(
        std::count_if(sas_enclosure + PALReservedIntBoxIndices, sas_enclosure + index + 1, shares_connector));
}

// Returns whether the shelf's display has to follow.
bool renumber(u32 index)
{
    // Held while the record is changed, and released on return, before the caller updates the
    // display.
    interrupts_off lock;
    box_record &box = sas_enclosure[index];
    const u32 expander = box.present && !box.is_backplane() ? reference_expander(box) : 0;
    if (expander == 0 || !pal_device(expander).DevPresStatus)
        return false;

    const bool moved = follow_connector(box, expander);
    if (board_reports_switch_connector_instead_of_board_connector() && index >= PALReservedIntBoxIndices) {
        box.box_on_port = number_on_switch_connector(index);
        return true;
    }
    const u8 number = get_box_number_for_device(expander, PAL_ACTIVE_PATH);
    // The exchange comes first so that the number is stored in any case. An internal shelf is
    // renumbered too, but never asks for its display to be updated.
    return (box.box_on_port.exchange(number) != number || moved) && box.external;
}

// ---- What is only reported

enum cabling_fault : u32 { MIXED_BOXES = 1, PORT_LOOP = 2, MODULES_ON_ONE_CONNECTOR = 4 };

// A fault that comes and goes, as it does while somebody is plugging cables, is reported once.
class cabling_condition {
public:
    constexpr explicit cabling_condition(cabling_fault fault) : fault_(fault) {}

    // `connector` is null while the condition doesn't hold.
    void note(const char *connector, u32 box = NO_BOX)
    {
        constexpr u32 QUIET_TICKS = 10 * TICKS_PER_MINUTE;
        const bool held = std::exchange(holds_, connector != nullptr);
        // Only the moment of clearing is kept; the quiet time is measured from it when the fault
        // returns.
        if (held && !holds_)
            last_clear_ = OS_time_get();
        // Only a change from absent to present can log. A `last_clear_` of 0 means that the fault
        // has never cleared, so its first appearance is logged. A fault that clears at minute 5
        // and returns at minute 12 is silent, and stays so while it holds; returning at minute 16
        // it is logged again.
        if (held || !holds_ || (last_clear_ != 0 && OS_time_get() - last_clear_ <= QUIET_TICKS))
            return;

        be16 port;
        board_connector_name_to_qv_format(&port, connector);
        _log_event(EVENT_UNSUPPORTED_CABLING, box, port, fault_);
    }

    // Tells the present state, whether or not an event was logged for it, so the flags in PALMGR
    // follow the cabling even during the quiet time.
    bool holds() const { return holds_; }

private:
    const cabling_fault fault_;
    bool holds_ = false;
    u32 last_clear_ = 0;
};

// Under the global lock.
constinit cabling_condition mixed_boxes(MIXED_BOXES);
constinit cabling_condition port_loop(PORT_LOOP);
constinit cabling_condition modules_on_one_connector(MODULES_ON_ONE_CONNECTOR);

// A backplane can't have a second module, so beside it no shelf is out of place.
void check_for_mixed_boxes()
{
    box_summary summary;
    total_number_of_enclosures(&summary);
    const auto backplanes = std::ranges::count_if(sas_enclosure, &box_record::is_backplane);

    const bool external = summary.external.two_modules && summary.external.one_module;
    // With one backplane and no other single-module box, 1 > 1 is false and nothing is mixed; one
    // more such box makes it 2 > 1.
    const bool internal = summary.internal.two_modules && summary.internal.one_module > backplanes;
    mixed_boxes.note(!external && !internal         ? nullptr
                     : summary.external.two_modules ? summary.external_dual_connector
                                                    : summary.internal_dual_connector);
}

// One bit for each connector number, which must be below 32 for the shift. An absent expander
// yields 0 and so never shares a connector.
u32 connectors_of(u32 expander)
{
    const PALDeviceInfo &device = pal_device(expander);
    u32 connectors = 0;
    for (u32 path = 0; device.DevPresStatus && path < PAL_MAX_PATHS; path++)
        if (path_is_present(device, path))
            connectors |= 1u << device.Path[path].connector_number;
    return connectors;
}

void check_for_modules_on_one_connector()
{
    u32 found = NO_BOX;
    for (u32 index = 0; index < MAX_BOXES; index++) {
        box_record &box = sas_enclosure[index];
        // Both modules are reached through a common connector if the masks overlap: 0b0110 and
        // 0b0010 do, 0b0100 and 0b0010 don't.
        const bool joined =
            found == NO_BOX && box.present && box.num_io_module == MAX_IO_MODULES &&
            (connectors_of(box.io_module[0].parent_dev_index) & connectors_of(box.io_module[1].parent_dev_index));
        // Set or cleared on every box in each pass, so old flags vanish. Once one box is found the
        // others are cleared, so at most one carries it.
        box.flags.set(BOX_MODULES_ON_ONE_CONNECTOR, joined);
        found = joined ? index : found;
    }
    modules_on_one_connector.note(found == NO_BOX ? nullptr : sas_enclosure[found].connector_name, found);
}

void check_for_port_loop()
{
    bool looped = false;
    // Only an onboard expander can be looped, and it is when more than one path leads from it
    // straight to the controller.
    for (const u32 expander : bits_in(present_expanders()))
        looped |= (pal_device(expander).Flags & DEV_FLAG_ONBOARD_EXPANDER) &&
                  count_bits(direct_paths_of(pal_device(expander))) > 1;
    port_loop.note(looped ? board_get_connector_name(0, true) : nullptr);
}

}  // namespace

bool SAS_cabling_is_valid()
{
    interrupts_off lock;
    bool valid = true;
    for (const u32 expander : bits_in(present_expanders()))
        valid &= wide_port_is_valid(expander);
    // The call stands before `valid`, so the connectors are checked and their faults printed even
    // when a wide port has failed already.
    return cable_connections_are_valid() && valid;
}

void update_box_on_port()
{
    // The display is updated after `renumber` has returned and dropped its lock, and only for
    // shelves that need it.
    for (u32 index = 0; index < MAX_BOXES; index++)
        if (renumber(index))
            ses_show_box_number(index);
}

void update_box_cabling_status()
{
    // Goes first because it renews the connector names, one of which the check for modules on one
    // connector puts into its event.
    update_box_on_port();
    interrupts_off lock;
    check_for_mixed_boxes();
    check_for_modules_on_one_connector();
    check_for_port_loop();
    PALMGR.Flags.set(PALMGR_MIXED_BOX_REPORTED, mixed_boxes.holds());
    PALMGR.Flags.set(PALMGR_PORT_LOOP_REPORTED, port_loop.holds());
}

}  // namespace tarvo
