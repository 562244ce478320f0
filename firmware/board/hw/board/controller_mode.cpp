// The modes of the controller and its connectors. Every start is in RAID mode; others are only stored and reported.
#include "firmware/board/hw/board/controller_mode.h"

#include "firmware/board/hw/board/board.h"
#include "firmware/board/nvram/bootstrap_nvram.h"
#include "firmware/board/nvram/local_nvram.h"
#include "firmware/records/drives/boxes.h"
#include "firmware/records/drives/device_table.h"
#include "firmware/records/drives/discovery_state.h"
#include "firmware/records/events/health_log.h"
#include "firmware/records/io_path.h"
#include "firmware/runtime/resource/console_output.h"
#include "firmware/runtime/resource/power.h"
#include "firmware/runtime/tasks/task_control.h"

#include <algorithm>
#include <cstring>

namespace tarvo {
namespace {

// Written once, before the tasks start.
u32 global_controller_mode;
u8 global_connector_mode[MAX_CONNECTORS];

shared<u32> cached_persistent_controller_mode;

bool all_connectors_in(u8 mode)
{
    return std::all_of(global_connector_mode, global_connector_mode + connector_count(),
                       [mode](u8 own) { return own == mode; });
}

// ---- A device that is reached through several connectors can be in one mode only.

// Is shown the connectors that lead to one device or box, and compares each with the first.
struct mode_comparison {
    const u8 *modes;
    bool started;
    u32 first_connector;

    bool agrees(u32 device, u32 connector)
    {
        if (!started)
            first_connector = connector;
        started = true;
        if (get_connector_mode_flags(connector, modes) == get_connector_mode_flags(first_connector, modes))
            return true;
        sob_info("D%03u is dual domain and connectors %u and %u have different modes.\n", device, connector,
                 first_connector);
        return false;
    }
};

bool has_several_paths(const PALDeviceInfo &device)
{
    return device.DevPresStatus && device.PathsPresent > 1;
}

bool paths_agree(u32 index, const u8 *modes)
{
    const PALDeviceInfo &device = pal_device(index);
    mode_comparison comparison = {modes};
    for (u8 path = 0; path < PAL_MAX_PATHS; path++)
        if (path_is_present(device, path) && !comparison.agrees(index, device.Path[path].ConnID))
            return false;
    return true;
}

bool has_dual_path_expander()
{
    for (u32 index = PALMGR.MgmtDevEndIndex; index <= PAL_TOP_MGMT_INDEX; index++)
        if (is_expander(pal_device(index)) && has_several_paths(pal_device(index)))
            return true;
    return false;
}

bool expanders_agree(const box_record &box, const u8 *modes)
{
    mode_comparison comparison = {modes};
    for (const u32 index : box.exp_dev_index) {
        if (index >= PAL_MAX_DEVICES || !pal_device(index).DevPresStatus || !is_expander(pal_device(index)))
            continue;
        if (!comparison.agrees(index, active_path(pal_device(index)).ConnID))
            return false;
    }
    return true;
}

bool topology_allows(const u8 *modes)
{
    interrupts_off lock;
    for (u32 index = 0; index < MAX_DRIVES; index++)
        if (has_several_paths(pal_device(index)) && (index >= PAL_MAX_DEVICES || !paths_agree(index, modes)))
            return false;

    // Where no expander has two paths, a box can still be reached twice: through an expander in each I/O module.
    return has_dual_path_expander() ||
           std::all_of(sas_enclosure, sas_enclosure + MAX_BOXES,
                       [modes](const box_record &box) { return !box.present || expanders_agree(box, modes); });
}

// ---- Storing.

// The bootstrap NVRAM has no image in memory, so it can't be reached under the global lock.
void store_controller_mode(u8 mode)
{
    if (mode == cached_persistent_controller_mode)
        return;

    interrupts_on unlocked;
    controller_mode_table table;
    if (read_embedded_platform_table(&table, sizeof(table), PLATFORM_TABLE_CONTROLLER_MODE) != TABLE_OK)
        return;
    table.mode = mode;
    if (write_embedded_platform_table(&table, sizeof(table), PLATFORM_TABLE_CONTROLLER_MODE) == NVRAM_OK)
        cached_persistent_controller_mode = mode;
}

// Tells whether one changed.
bool store_connector_modes(const u8 *modes)
{
    interrupts_off lock;
    u8 *stored = local_nvram_contents.ctrlr_mode.connector_mode;
    const bool changed = memcmp(stored, modes, MAX_CONNECTORS) != 0;
    memcpy(stored, modes, MAX_CONNECTORS);
    return changed;
}

// ---- The console.

void show_controller(const char *title, u32 mode, bool ssp_initiator, bool certification)
{
    UART_Print(0, "%s%s", title, ctrlr_mode_ascii(mode));
    if (ssp_initiator && certification)
        UART_Print(0, ", %s & %s", option_names[OPTION_SSP_INITIATOR], option_names[OPTION_CERTIFICATION]);
    else if (ssp_initiator || certification)
        UART_Print(0, ", %s", option_names[ssp_initiator ? OPTION_SSP_INITIATOR : OPTION_CERTIFICATION]);
    UART_Print(0, "\n");
}

void show_connectors(const char *title, const u8 *modes)
{
    const u32 internal_count = board_get_internal_connector_count();
    UART_Print(0, "%s", title);
    for (u32 id = 0; id < connector_count(); id++) {
        const bool external = id >= internal_count;
        const char *name = board_get_connector_name(external ? id - internal_count : id, external);
        UART_Print(0, "   C%02u (%.*s): %s\n", id, int{CONNECTOR_NAME_BYTES}, name ? name : "",
                   ctrlr_mode_ascii(modes[id]));
    }
}

}  // namespace

int connector_number_to_id(u32 number, bool external)
{
    const u32 internal_count = board_get_internal_connector_count();
    if (number < (external ? board_get_external_connector_count() : internal_count))
        return static_cast<int>(external ? internal_count + number : number);
    sob_error("Connector ID is not available for %s connector %u\n", external ? "external" : "internal", number);
    return -1;
}

u32 get_ctrlr_mode()
{
    return global_controller_mode;
}

u32 get_persistent_controller_mode()
{
    return cached_persistent_controller_mode;
}

u32 get_connector_mode_flags(u32 id, const u8 *modes)
{
    if (id < connector_count())
        return modes[id];
    if (id != NO_CONNECTOR_ID)
        UART_Print(0, "C%02u is not valid\n", id);
    return CTRLR_MODE_NONE;
}

u32 get_connector_mode(u32 id)
{
    return get_connector_mode_flags(id, global_connector_mode);
}

const char *ctrlr_mode_ascii(u32 mode)
{
    return mode <= CTRLR_MODE_MIXED ? option_names[mode] : "unknown";
}

bool is_ssp_initiator_mode_configured()
{
    return nvram_ssp_initiator_flag() && cached_persistent_controller_mode == CTRLR_MODE_HBA;
}

bool is_ssp_initiator_mode()
{
    return nvram_ssp_initiator_flag() && IoPathVars.all_connectors_hba;
}

bool is_certification_mode()
{
    return nvram_certification_flag() && IoPathVars.all_connectors_hba;
}

bool is_certification_rescan()
{
    return is_certification_mode() && current_task_id() == TASK_BKGND;
}

bool ctrlr_mode_set_to_raid()
{
    global_controller_mode = CTRLR_MODE_RAID;
    std::ranges::fill(global_connector_mode, CTRLR_MODE_RAID);
    IoPathVars.all_connectors_hba = all_connectors_in(CTRLR_MODE_HBA);
    IoPathVars.all_connectors_raid = all_connectors_in(CTRLR_MODE_RAID);
    return IoPathVars.all_connectors_raid;
}

bool check_and_set_ctrlr_and_connector_modes(nvram_ctrlr_mode *request, bool write_nvram)
{
    assert_task_context();
    const u8 mode = request->controller_mode;
    if (mode > CTRLR_MODE_MIXED) {
        UART_Print(0, "Tried to set an invalid controller mode %u.\n", mode);
        return false;
    }
    if (mode != CTRLR_MODE_MIXED)
        std::ranges::fill(request->connector_mode, mode);
    else if (is_device_discovery_complete() && !topology_allows(request->connector_mode))
        return false;

    store_controller_mode(mode);
    const bool changed = store_connector_modes(request->connector_mode);
    if (changed && write_nvram)
        // After a failure the modes stay in the image, and go out with its next write.
        (void)I2C_WriteDevice(I2C_DEV_LOCAL_NVRAM, &local_nvram_contents);
    return changed;
}

void ctrlr_mode_set_default(bool write_nvram)
{
    assert_task_context();
    const u32 internal_count = board_get_internal_connector_count();
    nvram_ctrlr_mode request = {board_get_default_controller_mode()};
    for (u32 id = 0; id < connector_count(); id++)
        request.connector_mode[id] = id < internal_count
                                         ? board_get_default_internal_connector_mode(id)
                                         : board_get_default_external_connector_mode(id - internal_count);
    check_and_set_ctrlr_and_connector_modes(&request, write_nvram);
}

void ctrlr_mode_flag_update(nvram_ctrlr_mode *request)
{
    if (!check_and_set_ctrlr_and_connector_modes(request, false))
        return;
    ctrlr_mode_cli_show_mode();
    log_zhl_event(ZHL_CONTROLLER_MODE, ZHL_INFORMATION, "controller will be in %s mode next boot",
                  ctrlr_mode_ascii(request->controller_mode));
}

void ssp_initiator_update_power(bool was_ssp_initiator)
{
    if (is_ssp_initiator_mode_configured() != was_ssp_initiator)
        power_setting_new_predetermined_config();
}

void recall_persistent_controller_mode()
{
    if (const u32 mode = read_controller_mode(); mode < CTRLR_MODE_NONE)
        cached_persistent_controller_mode = mode;
}

void ctrlr_mode_load_from_nvram()
{
    UART_Print(0, "\n%s: This function not implemented for SW RAID!\n\n", __func__);
}

void ctrlr_connector_modes_check() {}

u32 read_controller_mode()
{
    controller_mode_table table;
    const platform_table_status status =
        read_embedded_platform_table(&table, sizeof(table), PLATFORM_TABLE_CONTROLLER_MODE);
    return status == TABLE_OK ? table.mode : u8{CTRLR_MODE_NONE};
}

void ctrlr_mode_show()
{
    show_controller("  Controller Mode: ", global_controller_mode, is_ssp_initiator_mode(),
                    nvram_certification_flag() && IoPathVars.all_connectors_hba);
    show_connectors("  Controller Connector Modes:\n", global_connector_mode);
}

void ctrlr_mode_cli_show_mode()
{
    const u32 next_mode = cached_persistent_controller_mode;
    ctrlr_mode_show();
    show_controller("  Controller Mode on Reboot: ", next_mode, is_ssp_initiator_mode_configured(),
                    nvram_certification_flag() && next_mode == CTRLR_MODE_HBA);
    show_next_boot_connectors();
}

u32 connector_count()
{
    return std::min<u32>(board_get_total_connector_count(), MAX_CONNECTORS);
}

nvram_ctrlr_mode next_boot_modes()
{
    interrupts_off lock;
    nvram_ctrlr_mode modes = local_nvram_contents.ctrlr_mode;
    modes.controller_mode = static_cast<u8>(cached_persistent_controller_mode);
    return modes;
}

void show_next_boot_connectors()
{
    show_connectors("  Controller Connector Modes on Reboot:\n", next_boot_modes().connector_mode);
}

}  // namespace tarvo
