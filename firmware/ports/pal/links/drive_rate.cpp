// The rate of a drive's link, and of the links on the way to it.
#include "firmware/ports/pal/links/drive_rate.h"

#include <algorithm>

#include "firmware/board/hw/board/board.h"
#include "firmware/ports/pal/links/phy_settings.h"
#include "firmware/records/drives/boxes.h"
#include "firmware/records/drives/device_table.h"
#include "firmware/records/drives/drive.h"
#include "firmware/runtime/resource/console_output.h"
#include "firmware/runtime/rtos_lin/rtos.h"

namespace tarvo {

namespace {

// Bounds the walk towards the controller, so that a chain that loops back on itself ends as an
// unknown rate.
constexpr unsigned MAX_EXPANDERS_IN_CHAIN = 5;

// For a directly attached drive, the enclosure's own rate stands for the way to it. A drive in no
// box is limited only by the board.
u8 rate_of_backplane(unsigned drive)
{
    const u8 box = drive_params[drive].box_index;
    if (box == NO_BOX)
        return board_get_max_sas_link_rate();
    // The bound is tested first, as box_index comes straight from the drive's record and would
    // otherwise index past the table.
    if (box < MAX_BOXES && sas_enclosure[box].present)
        return sas_enclosure[box].i2c_box_phy_rate;

    sob_error("%s: D%03u's enclosure (%u) is not present.\n", "drive_get_intermediate_phy_rate", drive, box);
    return LINK_RATE_UNKNOWN;
}

u8 slowest_expander_link(unsigned drive)
{
    // Starting from the board's maximum makes this the answer when no expander counts. Rate codes
    // rise with speed, so the smaller code is the slower link.
    u8 slowest = board_get_max_sas_link_rate();
    u16 above = active_path(pal_device(drive)).ParentDevIndex;

    // Climbs from parent to parent over each one's active path. A parent index outside the table
    // ends the climb normally.
    for (unsigned expanders = 0; above < PAL_MAX_DEVICES; expanders++) {
        PALDeviceInfo &device = pal_device(above);
        if (!device.DevPresStatus) {
            sob_error("%s: D%03u, expander_idx:%u, DevPresStatus:%u\n", "drive_get_intermediate_phy_rate", drive, above,
                      device.DevPresStatus.get());
            return LINK_RATE_UNKNOWN;
        }
        // Links from here to the controller are inside the board and don't count. The test
        // precedes the limit below, so five expanders followed by an onboard one are still
        // accepted.
        if (device.DeviceType == PAL_DEV_CNTRL || (device.Flags & DEV_FLAG_ONBOARD_EXPANDER))
            break;
        if (expanders == MAX_EXPANDERS_IN_CHAIN)
            return LINK_RATE_UNKNOWN;

        const u8 rate = phy_rate_get_max_upstream_for_expander(above);
        if (!link_is_up(rate))
            return LINK_RATE_UNKNOWN;
        // With a 12G board and expanders linked upstream at 12G and 6G, the result is 6G.
        slowest = std::min(slowest, rate);
        above = active_path(device).ParentDevIndex;
    }
    return slowest;
}

}  // namespace

u8 drive_get_phy_rate(unsigned drive)
{
    if (!drive_params[drive].drive_present) {
        sob_error("%s: D%03u is not present.\n", __func__, drive);
        return LINK_RATE_UNKNOWN;
    }
    // A direct drive's index is its logical phy, while the negotiated rates are kept by physical
    // phy, hence the conversion.
    if (drive_direct_attached(drive))
        return PALMGR.PhyNegLinkRate[board_logical_to_physical_phy(drive)];

    // Keeps the active path and the parent's phy tables from changing during the search.
    interrupts_off lock;
    const pal_dev_path_info &path = active_path(pal_device(drive));
    if (is_behind_expander(path)) {
        const PALDeviceInfo &parent = pal_device(path.ParentDevIndex);
        // The first phy that leads to the drive decides, even if its link is down, so callers must
        // test the result with link_is_up().
        for (unsigned phy = 0; phy < parent.NumPhys; phy++)
            if (parent.PhytoIndex[phy] == drive)
                return parent.NegLinkRate[phy];
    }
    sob_error("%s could not find the phy rate for D%03u\n", __func__, drive);
    return LINK_RATE_UNKNOWN;
}

u8 drive_get_intermediate_phy_rate(unsigned drive)
{
    // An index that is too high becomes PAL_NO_PATH, so the check below rejects it before any
    // table is read with it.
    const unsigned path = drive < PALMGR.MaxDrivesOnCtlr ? pal_device(drive).ActivePath.get() : PAL_NO_PATH;
    if (path >= PAL_MAX_PATHS) {
        sob_error("%s: invalid input - D%03u, ActivePath:%u\n", __func__, drive, path);
        return LINK_RATE_UNKNOWN;
    }
    if (!drive_params[drive].drive_present) {
        sob_error("%s: D%03u is not present.\n", __func__, drive);
        return LINK_RATE_UNKNOWN;
    }
    return drive_direct_attached(drive) ? rate_of_backplane(drive) : slowest_expander_link(drive);
}

// True is also the answer when a rate can't be told. `rate` is then LINK_RATE_UNKNOWN, which sets
// that case apart from a real limit.
bool drive_is_rate_limited(unsigned drive, u8 *rate)
{
    *rate = LINK_RATE_UNKNOWN;
    if (!drive_params[drive].drive_present)
        return true;

    const u8 own = drive_get_phy_rate(drive);
    if (!link_is_up(own)) {
        sob_error("D%03u's phy rate is %s\n", drive, phy_rate_ascii(own));
        return true;
    }
    const u8 on_the_way = drive_get_intermediate_phy_rate(drive);
    if (!link_is_up(on_the_way)) {
        sob_error("D%03u's intermediate phy rate is %s\n", drive, phy_rate_ascii(on_the_way));
        return true;
    }

    *rate = std::min(own, on_the_way);
    // A 12G drive behind a 6G link is limited and runs at 6G. A 6G drive behind 12G links also
    // runs at 6G, but by its own limit, so the answer is false.
    if (own != on_the_way)
        return on_the_way < own;

    // The drive may have settled for this rate only because the link offered no more.
    const bool fastest_sata = pal_device(drive).DeviceType == PAL_DEV_SATA && own == LINK_RATE_6G;
    // With 6G on both sides of a 12G board, a SAS drive counts as limited but a SATA drive
    // doesn't, as 6G is the most that SATA offers.
    return own != board_get_max_sas_link_rate() && !fastest_sata;
}

}  // namespace tarvo
