// Requests to the port driver about the controller's phys, and sums over their rates.
#include "firmware/ports/pal/links/phy_settings.h"

#include "firmware/base/bit_set.h"
#include "firmware/board/hw/board/board.h"
#include "firmware/board/hw/managed_cable/managed_cable.h"
#include "firmware/board/nvram/local_nvram.h"
#include "firmware/drives/hooks.h"
#include "firmware/ports/hooks.h"
#include "firmware/ports/pal/links/link_rates.h"
#include "firmware/records/drives/device_table.h"
#include "firmware/records/drives/drive_parms.h"
#include "firmware/records/drives/pal_root.h"
#include "firmware/records/drives/pdd.h"
#include "firmware/runtime/resource/console_output.h"
#include "firmware/runtime/resource/rtc.h"
#include "firmware/runtime/tasks/wait.h"

namespace tarvo {

shared<u8> phy_changes_allowed = 1;

namespace {

// pal_phy_setting::control
constexpr u16 PHY_CONTROL_OFF = 0x1000;
constexpr u16 PHY_CONTROL_TURNS_ON = 0x4000;
constexpr u16 PHY_CONTROL_ON = 0x2700 | PHY_CONTROL_TURNS_ON;
constexpr u16 PHY_CONTROL_OPTICAL = 0x8000;

// pal_phy_setting::signal_setting
enum : u8 { SIGNAL_INTERNAL, SIGNAL_PASSIVE_CABLE, SIGNAL_ACTIVE_CABLE, SIGNAL_SHORT_MIDPLANE, SIGNAL_LONG_MIDPLANE };

constexpr unsigned MIDPLANE_SETTING_BYTES = 8;
constexpr u32 LONGEST_SHORT_MIDPLANE = 11;

constexpr u8 PHY_STATE_UP = 1;
constexpr unsigned RESET_WAIT_TICKS = 300;
constexpr unsigned ANSWER_WAIT_TICKS = 1000;

// What framing and flow control leave of a link.
constexpr u32 USEFUL_PERCENT = 83;

template <typename Value>
u32 sum_over_phys(Value value_of)
{
    u32 sum = 0;
    for (unsigned number = 0; number < board_get_number_of_phys(); number++)
        sum += value_of(board_logical_to_physical_phy(number));
    return sum;
}

u32 speed_of(u32 phy)
{
    return calc_sas_phy_speed_mbps(PALMGR.PhyNegLinkRate[phy]);
}

bool is_drive(u32 index)
{
    return index < MAX_DRIVES && pal_device(index).DevPresStatus && is_sas_or_sata(pal_device(index));
}

// The drive counts as being reset while its phy changes, so the heartbeat steps in if it doesn't come back.
void hold_drive(u32 index)
{
    PALDeviceInfo &device = pal_device(index);
    interrupts_off lock;

    // A reset that has not ended by then is taken over.
    (void)wait_until([&] { return !(device.DevState & DEV_RESETTING); }, RESET_WAIT_TICKS);

    device.DevState &= ~(DEV_RESET_WANTED | DEV_ABORTING_TASK_SET | DEV_COMMANDS_LEFT);
    device.DevState |= DEV_RESETTING;
    device.DevResetTime = one_sec_tick;
    PALMGR.AddnlFlags |= PALMGR_RESET_TIMED;
    if (drive_params[index].drive_present)
        pdd[index].reset_seen = true;
    for (auto &base_time : active_path(device).LastErrorCheckTime)
        base_time = 0;
}

bool end_hold(PALDeviceInfo &device)
{
    interrupts_off lock;
    if (!(device.DevState & DEV_RESETTING))
        return false;
    device.DevState &= ~DEV_RESETTING;
    device.ResetRetryCnt = 0;
    return true;
}

// The errors that the change causes on the other end of the link must not be reported.
void excuse_attached_expander(u32 phy_map)
{
    interrupts_off lock;
    for (unsigned index = PAL_TOP_MGMT_INDEX; index >= PALMGR.MgmtDevEndIndex; index--) {
        PALDeviceInfo &device = pal_device(index);
        const pal_dev_path_info &path = active_path(device);
        if (!device.DevPresStatus || !is_expander(device) || path.NumHops != 1 || !(path.ParentPhyMap[0] & phy_map))
            continue;

        for (unsigned phy = 0; phy < device.NumPhys; phy++)
            if (device.PhytoIndex[phy] == PAL_ATTACHED_CONTROLLER)
                pal_expander(index).ChangedPhyMap.set(phy);
        return;
    }
}

pal_status ask_port_driver(u8 root_index, pal_phy_setting setting)
{
    pal_root &root = PALRoot[root_index];
    root.PhySettingPendingMap |= setting.phy_map;
    return root.CallIn.PALSetAdapterPhy ? root.CallIn.PALSetAdapterPhy(root_index, &setting) : PAL_INVALID;
}

void set_signal_for_external_connector(pal_phy_setting &setting, unsigned connector)
{
    const cable_type cable = managed_cable_type(connector);
    if (cable == CABLE_OPTICAL)
        setting.control |= PHY_CONTROL_OPTICAL;

    if (!board_has_external_ports_routed_via_midplane()) {
        const bool active = cable == CABLE_ACTIVE_COPPER || cable == CABLE_OPTICAL;
        setting.signal_setting = active ? SIGNAL_ACTIVE_CABLE : SIGNAL_PASSIVE_CABLE;
        return;
    }
    const u32 length = load_le32(&local_nvram_contents.sas_phy_settings[0][MIDPLANE_SETTING_BYTES * connector]);
    const bool known_short = board_requires_host_to_configure_SAS_phys() && length <= LONGEST_SHORT_MIDPLANE;
    setting.signal_setting = known_short ? SIGNAL_SHORT_MIDPLANE : SIGNAL_LONG_MIDPLANE;
}

// False when no connector has the phy.
bool set_signal(pal_phy_setting &setting)
{
    for (unsigned connector = 0; connector < board_get_internal_connector_count(); connector++)
        if (board_get_internal_connector_physical_phy_map(connector) & setting.phy_map)
            return true;

    for (unsigned connector = 0; connector < board_get_external_connector_count(); connector++) {
        if (board_get_external_connector_physical_phy_map(connector) & setting.phy_map) {
            set_signal_for_external_connector(setting, connector);
            return true;
        }
    }
    return false;
}

pal_status change_and_wait(const pal_phy_setting &setting)
{
    if (const pal_status result = PAL_API_SetAdapterPhy(0, &setting)) {
        UART_Print(0, "PAL_API_SetAdapterPhy call failed (0x%X).  Aborting change request.\n", result);
        return result;
    }
    if (const pal_status result = PAL_API_WaitForPhyChangesToComplete()) {
        UART_Print(0, "PAL_API_WaitForPhyChangesToComplete call failed (0x%X).  Aborting change request.\n", result);
        return result;
    }
    return PAL_SUCCESS;
}

pal_status turn_on(const pal_phy_setting &setting)
{
    UART_Print(0, "Turning ON SAS phy map 0x%08X\n", setting.phy_map);
    const pal_status result = change_and_wait(setting);
    if (result == PAL_SUCCESS)
        PALRoot[0].PhyEnable |= setting.phy_map;
    return result;
}

}  // namespace

u32 board_phy_map()
{
    return sum_over_phys([](u32 phy) { return 1u << phy; });
}

pal_status PAL_API_SetAdapterPhy(u8 root_index, const pal_phy_setting *setting)
{
    assert_task_context();
    if (root_index >= PALMGR.PALRootCount)
        return PAL_INVALID;
    if (setting->phy_map & PALRoot[root_index].PhySettingPendingMap)
        return PHY_REQUEST_PENDING;
    if ((setting->control & PHY_CONTROL_TURNS_ON) && (setting->phy_map & PALMGR.CtlrPhyActiveMap))
        return PAL_INVALID;

    for (const unsigned phy : bits_in(setting->phy_map)) {
        const u32 index = PAL_MAX_CTLR_PHYS * root_index + phy;
        if ((PALMGR.Flags & PALMGR_SCAN_DONE) && is_drive(index) && !(pal_device(index).DevState & DEV_FAILED))
            hold_drive(index);
    }
    excuse_attached_expander(setting->phy_map);
    // A port driver that refuses leaves the phys as they are, which the caller sees in their state.
    (void)ask_port_driver(root_index, *setting);
    return PAL_SUCCESS;
}

void PAL_API_SetAdapterPhyState(u8 root_index, u8 phy, u8 state)
{
    if (phy >= PAL_MAX_CTLR_PHYS || root_index >= PALMGR.PALRootCount)
        return;

    const u32 index = PAL_MAX_CTLR_PHYS * root_index + phy;
    if (state == PHY_STATE_UP && (PALMGR.Flags & PALMGR_SCAN_DONE) && is_drive(index)) {
        PAL_API_UpdateEndDevLinkRate(index);
        if (end_hold(pal_device(index))) {
            interrupts_on unlocked;
            restart_device(index);
        }
    }
    PALRoot[root_index].PhySettingPendingMap &= ~(1u << phy);
}

pal_status PAL_API_WaitForPhyChangesToComplete()
{
    assert_task_context();
    if (!wait_until([] { return PALRoot[0].PhySettingPendingMap == 0; }, ANSWER_WAIT_TICKS)) {
        sob_error("SetAdapterPhy timed out\n");
        return PAL_FAILURE;
    }
    return PAL_SUCCESS;
}

pal_status PAL_API_DisableCtrlPhys(u8 root_index)
{
    if (root_index >= PALMGR.PALRootCount)
        return PAL_INVALID;

    pal_phy_setting setting = {};
    setting.phy_map = board_phy_map();
    setting.control = PHY_CONTROL_OFF;
    return ask_port_driver(root_index, setting) == PAL_FAILURE ? PAL_FAILURE : PAL_SUCCESS;
}

pal_status enable_sas_phy(unsigned phy)
{
    assert_task_context();
    pal_phy_setting setting = {1u << phy, PHY_CONTROL_ON, board_get_max_sas_link_rate(), LINK_RATE_6G, SIGNAL_INTERNAL};
    if (!set_signal(setting)) {
        sob_info("cannot enable SAS phy %u, not a valid index\n", phy);
        return PAL_INVALID;
    }
    return turn_on(setting);
}

void enable_external_SAS_phys(u32 connector, u8 rate)
{
    assert_task_context();
    pal_phy_setting setting = {board_get_external_connector_physical_phy_map(connector), PHY_CONTROL_ON,
                               std::min(rate, board_get_max_sas_link_rate()), LINK_RATE_6G};
    set_signal_for_external_connector(setting, connector);
    if (setting.phy_map != 0)
        (void)turn_on(setting);  // it prints what went wrong, and the phys stay off
}

void disable_external_SAS_phys(u32 connector)
{
    assert_task_context();
    const pal_phy_setting setting = {board_get_external_connector_physical_phy_map(connector), PHY_CONTROL_OFF};
    if (setting.phy_map != 0 && change_and_wait(setting) == PAL_SUCCESS)
        PALRoot[0].PhyEnable &= ~setting.phy_map;
}

u32 calc_sas_phy_speed_mbps(u8 rate)
{
    constexpr u32 SLOWEST_MBS = 150;
    return link_is_up(rate) && rate <= LINK_RATE_12G ? SLOWEST_MBS << (rate - LINK_RATE_1_5G) : 0;
}

const char *phy_rate_ascii(u8 rate)
{
    static constexpr const char *names[] = {"1.5GB/s", "3GB/s", "6GB/s", "12GB/s"};
    if (link_is_up(rate) && rate <= LINK_RATE_12G)
        return names[rate - LINK_RATE_1_5G];
    return rate == LINK_RATE_DISABLED ? "Disabled" : "Unknown";
}

u32 phy_bandwidth_upperbound_mbps()
{
    return calc_sas_phy_speed_mbps(board_get_max_sas_link_rate()) * board_get_number_of_phys();
}

u32 phy_bandwidth_get_max_MBs()
{
    return sum_over_phys(speed_of);
}

u32 phy_bandwidth_get_MBs()
{
    return sum_over_phys([](u32 phy) { return speed_of(phy) * USEFUL_PERCENT / 100; });
}

void phy_bandwidth_show()
{
    UART_Print(0, "SAS phy bandwidth (MB/s) = %u\n", phy_bandwidth_get_MBs());
}

u8 phy_rate_get_max_upstream_for_expander(u16 expander)
{
    interrupts_off lock;
    const unsigned path = expander < PAL_MAX_DEVICES ? pal_device(expander).ActivePath.get() : PAL_NO_PATH;
    if (path >= PAL_MAX_PATHS) {
        sob_error("%s: invalid input - expander_idx:%u, ActivePath:%u\n", __func__, expander, path);
        return LINK_RATE_UNKNOWN;
    }

    const PALDeviceInfo &device = pal_device(expander);
    const u16 parent = device.Path[path].ParentDevIndex;
    for (unsigned phy = 0; phy < device.NumPhys; phy++) {
        const u8 route = pal_expander(expander).PhyRouteAttr[phy];
        if ((route == ROUTE_SUBTRACTIVE || route == ROUTE_TABLE) && link_is_up(device.NegLinkRate[phy]) &&
            device.PhytoIndex[phy] == parent)
            return device.NegLinkRate[phy];
    }
    sob_error("%s: upward phy rate not found, expander_idx:%u, parent_idx:%u\n", __func__, expander, parent);
    return LINK_RATE_UNKNOWN;
}

bool phy_rates_are_under_limit(u8 limit)
{
    return sum_over_phys([&](u32 phy) {
        const u8 rate = PALMGR.PhyNegLinkRate[phy];
        return link_is_up(rate) && rate < limit;
    });
}

bool phy_rates_are_not_max()
{
    return phy_rates_are_under_limit(board_get_max_sas_link_rate());
}

u8 phy_max_allowed_rate(u32 phy)
{
    const u8 rate = PALMGR.PhyMaxAllowedLinkRate[phy];
    return rate != 0 ? rate : board_get_max_sas_link_rate();
}

bool phy_rates_throttled()
{
    return sum_over_phys([](u32 phy) {
        const u8 rate = PALMGR.PhyNegLinkRate[phy];
        return link_is_up(rate) && rate != phy_max_allowed_rate(phy);
    });
}

bool phy_rates_throttled_possible()
{
    return sum_over_phys([](u32 phy) {
        const u8 allowed = phy_max_allowed_rate(phy);
        return link_is_up(allowed) && allowed > board_get_min_sas_link_rate();
    });
}

unsigned set_SAS_max_allowed_link_rate(u32 phy_map, u8 rate)
{
    for (const unsigned phy : bits_in(phy_map & board_phy_map()))
        PALMGR.PhyMaxAllowedLinkRate[phy] = rate;
    return board_get_number_of_phys();
}

void set_phy_change_status(u8 allowed)
{
    phy_changes_allowed = allowed;
}

}  // namespace tarvo
