// The group "show": the list of its displays, those that belong to no other module, and the two that run most of them.
#include <algorithm>
#include <cstdio>
#include <cstring>

#include "firmware/bkgnd/surface/rapid_parity_init.h"
#include "firmware/board/hal_varkel/hal.h"
#include "firmware/board/hal_varkel/pci_identity.h"
#include "firmware/board/hw/board/controller_mode.h"
#include "firmware/board/hw/gb/backup_power.h"
#include "firmware/board/nvram/bootstrap_nvram.h"
#include "firmware/board/nvram/local_nvram.h"
#include "firmware/commands/cli/board/local_nvram_console.h"
#include "firmware/commands/cli/board/sensor_console.h"
#include "firmware/commands/cli/cache/cache_console.h"
#include "firmware/commands/cli/commands.h"
#include "firmware/commands/cli/drives/box_console.h"
#include "firmware/commands/cli/drives/device_report.h"
#include "firmware/commands/cli/drives/drive_console.h"
#include "firmware/commands/cli/memory_commands.h"
#include "firmware/commands/cli/numbers.h"
#include "firmware/commands/cli/requests/log_commands.h"
#include "firmware/commands/cli/requests/queue_display.h"
#include "firmware/commands/cli/requests/stripe_lock_display.h"
#include "firmware/commands/cli/sets/command_sets.h"
#include "firmware/commands/cli/sets/settings.h"
#include "firmware/commands/cli/volumes/background_status.h"
#include "firmware/commands/parse/ciss_transport.h"
#include "firmware/commands/scsi_targets/report_luns.h"
#include "firmware/ports/pal/pal_api.h"
#include "firmware/records/drives/device_table.h"
#include "firmware/records/events/event_detail.h"
#include "firmware/records/io_path.h"
#include "firmware/records/memory_pools.h"
#include "firmware/records/requests/request_dump.h"
#include "firmware/records/requests/request_log.h"
#include "firmware/records/sampling_state.h"
#include "firmware/records/volumes/ris.h"
#include "firmware/runtime/console/arguments.h"
#include "firmware/runtime/console/display_guard.h"
#include "firmware/runtime/console/dump.h"
#include "firmware/runtime/resource/rom_layout.h"
#include "firmware/runtime/resource/rtc.h"
#include "firmware/runtime/version.h"

namespace tarvo {
namespace {

// ---- The board

void show_version()
{
    UART_Print(0, "  Board ID                  = 0x%08X\n", GetPCISubsystemID());
    UART_Print(0, "  Device ID                 = 0x%08X\n", GetPCIDeviceID());
    UART_Print(0, "  Controller ASIC version   = 0x%02X\n", asic_version);
    print_fw_and_rom_info();
}

cli_result cli_show_adapter_info(int, char **)
{
    interrupts_off lock;
    const bool dumped = PALMGR.PALRootCount != 0 && PAL_API_DumpAdapterInfo(0) == PAL_SUCCESS;
    return dumped ? cli_result::done : cli_result::refused;
}

cli_result cli_show_platform_nvram(int, char **)
{
    if (cli_check_invalid_mode())
        return cli_result::refused;
    dump_platform_image();
    return cli_result::done;
}

void show_batt_info()
{
    UART_Print(0, "battery_count = %d\n", battery_count.get());
    backup_status status = {};
    if (battery_count != 0 && gb_get_status(get_battery_type(), &status) == HAL_OK)
        UART_Print(0, "batts_charged_map = 0x%08x\n", status.charged);
}

void show_ciss_cfg_space()
{
    bridge_info bridge;
    HAL_API_Bridge_GetInfo(&bridge);
    dump_hex(&bridge, sizeof(bridge), DUMP_OFFSETS);
}

// The host never sets up the table of performant mode here, so there is nothing behind the offset that would lead to
// it.
void show_ciss_cfg_table()
{
    ciss_cfg_tbl table;
    {
        display_guard guard(IoPathVars.inbound_lock);
        table = *HAL_cfg_table;
    }
    UART_Print(0, "CISS Config Table\n");
    dump_hex(&table, sizeof(table), DUMP_OFFSETS | DUMP_DWORDS);
    UART_Print(0, "Server Name:\n");
    dump_hex(table.server_name, sizeof(table.server_name), DUMP_OFFSETS);
    UART_Print(0, "Driver Version:\n");
    dump_hex(table.driver_version, sizeof(table.driver_version), DUMP_OFFSETS);
    if (!PerformantMode)
        return;

    UART_Print(0, "Performant Mode Transport Table:\n");
    if (table.transport_table_offset < sizeof(table))
        sob_error("**Transport Table overlaps other fields! (0x%X < 0x%zX)!\n", table.transport_table_offset.get(),
                  sizeof(table));
}

constexpr field_description obel_ps_fields[] = {
    FIELD(periodic_sampling_state, obel_cmd_parent),
    FIELD(periodic_sampling_state, obel_host_virt_addr),
    FIELD(periodic_sampling_state, host_address),
    FIELD(periodic_sampling_state, ownership_address),
    FIELD(periodic_sampling_state, ownership),
    FIELD(periodic_sampling_state, periodic_sampling_control),
    FIELD(periodic_sampling_state, bkgnd_sampling_control),
    FIELD(periodic_sampling_state, obel_command_fetch_stage),
    FIELD(periodic_sampling_state, obel_command_fetch_interval),
    FIELD(periodic_sampling_state, last_obel_command_fetch_time),
    FIELD(periodic_sampling_state, last_flush_command_time),
    FIELD(periodic_sampling_state, last_completion_time),
    FIELD(periodic_sampling_state, debug_prev_owner_change_time),
    FIELD(periodic_sampling_state, debug_prev_owner),
    FIELD(periodic_sampling_state, debug_prev_sample_interval),
    FIELD(periodic_sampling_state, is_owner),
    FIELD(periodic_sampling_state, debug_is_owner_timeout),
    FIELD(periodic_sampling_state, obel_command_outstanding),
    FIELD(periodic_sampling_state, flush_command_outstanding),
    {},
};

void cli_show_obel()
{
    interrupts_off lock;
    UART_Print(0, "PCI slot = %u, current_time = %u\n", local_nvram_contents.pci.slot, OS_time_get());
    dump_data_struct(&ps, sizeof(ps), obel_ps_fields);
}

// ---- The configuration record

void show_vol_ids()
{
    interrupts_off lock;
    local_nvram_cli_show_boot_unit_id();
    for (unsigned unit : units_in_use()) {
        const u8 *id = unit_cfg(unit)->page_83_data;
        UART_Print(0, " Logical unit U%02u unique_ID        = %016lX%016lX\n", unit, load_be64(id), load_be64(id + 8));
    }
}

void print_event(const ris_event_log_entry &entry)
{
    const u32 *p = entry.parameter;
    event_notify_record cli_event{.event_class = entry.event_class, .subclass = entry.subclass, .detail = entry.detail};
    fill_detail(&cli_event, {p[0], p[1], p[2], p[3], p[4]}, true);

    const u32 minutes = entry.rtc_hms / SECONDS_PER_MINUTE;
    UART_Print(0, "T=0x%08X %04u-%02u-%02u %02u:%02u:%02u C-S-D=0x%02X-0x%02X-0x%02X\n", entry.time_s,
               entry.rtc_ymd >> 16, entry.rtc_ymd >> 8 & 0xFF, entry.rtc_ymd & 0xFF, minutes / 60, minutes % 60,
               entry.rtc_hms % SECONDS_PER_MINUTE, entry.event_class, entry.subclass, entry.detail);
    UART_Print(0, "   %.*s\n", static_cast<int>(sizeof(cli_event.text)), cli_event.text);
    UART_Print(0, "   Data: 0x%08X 0x%08X 0x%08X 0x%08X 0x%08X\n", p[0], p[1], p[2], p[3], p[4]);
}

cli_result cli_show_events(int, char **)
{
    interrupts_off lock;
    if (!global_ris || global_ris->event_log.count == 0)
        return cli_refuse("No events in RIS event log\n");

    const ris_event_log &log = global_ris->event_log;
    UART_Print(0, "RIS Event Log (oldest to newest):\n");
    UART_Print(0, " (Total events = %u, next index = %u)\n", log.count, log.next);
    UART_Print(0, "TimeStamp    YYYY-MM-DD HH:MM:SS Class-Subclass-Detail\n");

    const unsigned oldest = log.count >= RIS_EVENTS ? log.next : 0;
    for (unsigned i = 0; i < std::min<unsigned>(log.count, RIS_EVENTS) && !cli_check_break_requested(); i++)
        print_event(log.entry[(oldest + i) % RIS_EVENTS]);
    return cli_result::done;
}

// ---- What other builds of the firmware have

void show_stacks()
{
    UART_Print(0, "show_stacks is only available in RTOS_THREADX\n");
}

void show_dirty_queue_events()
{
    UART_Print(0, "RBT_EVENT_DEBUG_SUPPORT is not available\n");
}

// ---- "show most" and "show all"

// What a section runs: the display of its name, unless it has another command or a routine.
struct section {
    const char *name;
    const char *command;
    void (*display)();
};

constexpr section sections_of_most[] = {
    {"version"},
    {"globals"},
    {"queues"},
    {"devices"},
    {"dev_paths"},
    {"bkgnd"},
    {"mem_info"},
    {"cache"},
    {"pointers"},
    {"box_info", nullptr, show_box_info_all},
    {"batt_info"},
    {"diags_options", nullptr, print_diags_options},
    {"ris_priority"},
    {"cfg_flags", nullptr, print_cfg_flags},
    {"bios_flags"},
    {"max_drive_queue_depth"},
    {"drive_show_temp", "drive show_temp"},
    {"phy_show_info", "phy show_info"},
    {"show_ctrlr_mode", nullptr, ctrlr_mode_cli_show_mode},
};

// clang-format off
constexpr section further_sections[] = {
    {"lreq"}, {"preq"}, {"dma"}, {"stacks"}, {"events"}, {"dq_events"}, {"dq_trees"}, {"adapter_info"},
    {"cache_check"}, {"cache_table"}, {"vol_ids"}, {"chkblk"}, {"platform_nvram"}, {"sensor"}, {"sensor_config"},
    {"ciss_cfg_space"}, {"ciss_cfg_table"}, {"pms"}, {"obel"},
    {"drive_show_errlog_all", "drive show_errlog_all"},
    {"local_nvram_show_all", "local_nvram show_all"},
    {"lreq_pool"}, {"preq_pool"}, {"malloc"}, {"stripe_locks"}, {"rom_table"}, {"xrram_pool"},
};
// clang-format on

// The arguments may leave it out, as "-name".
void run_section(const section &which, std::span<char *> arguments)
{
    if (std::ranges::any_of(arguments, [&](char *word) { return word[0] == '-' && strcmp(word + 1, which.name) == 0; }))
        return;

    UART_Print(0, "\n### 'show %s' ###\n", which.name);
    if (which.display)
        return which.display();
    char line[64];
    snprintf(line, sizeof(line), "%s%s", which.command ? "" : "show ", which.command ? which.command : which.name);
    cli_run_command(line);
}

void show_most(std::span<char *> arguments, bool every_waiting_request)
{
    UART_Print(0, "\n### 'show most' ###\n");
    const bool logical_log_ran = lrequest_log.stop();
    if (prequest_log.stop() || logical_log_ran)
        UART_Print(0, "Request logging automatically stopped\n");

    for (const section &each : sections_of_most) {
        const bool in_full = every_waiting_request && strcmp(each.name, "queues") == 0;
        run_section(in_full ? section{"queues", "show queues all"} : each, arguments);
    }
    local_nvram_cli_show_most();
    run_section({"ris_show_structure", "ris show_structure"}, arguments);
    UART_Print(0, "\n### 'show most' done ###\n");
}

cli_result cli_show_most(int argc, char **argv)
{
    show_most({argv, argv + argc}, false);
    return cli_result::done;
}

cli_result cli_show_all(int argc, char **argv)
{
    const std::span<char *> arguments(argv, argv + argc);
    UART_Print(0, "\n### 'show all' ###\n");
    run_section({"sob_replay"}, arguments);
    show_most(arguments, true);
    UART_Print(0, "\n### 'show all' continued ###\n");
    for (const section &each : further_sections)
        run_section(each, arguments);
    UART_Print(0, "\n### 'show all' done ###\n");
    return cli_result::done;
}

constexpr cli_command displays[] = {
    {"preq_struct", cli_print_physical_req, "Display address of physical request"},
    {"sob_replay", without_arguments<sob_replay>, "Replay the contents of the serial output buffer"},
    {"version", without_arguments<show_version>, "Show the version"},
    {"globals", without_arguments<show_globals>, "Show global variables"},
    {"queues", cli_show_queues, "Show queues"},
    {"devices", without_arguments<display_discovered_device_info>, "Show discovered device info"},
    {"dev_paths", without_arguments<show_pal_device_paths>, "Show device path information"},
    {"bkgnd", cli_show_bkgnd, "Show info on bkgnd task"},
    {"lreq", cli_show_lreq_log, "Show logical request log"},
    {"preq", cli_show_preq_log, "Show physical request log"},
    {"dma", cli_show_dma_log, "Show dma log"},
    {"stacks", without_arguments<show_stacks>, "Show stacks"},
    {"events", cli_show_events, "Show events"},
    {"dq_events", without_arguments<show_dirty_queue_events>, "Show dq_events"},
    {"dq_trees", without_arguments<show_dirty_queue_events>, "Show dq_trees"},
    {"adapter_info", cli_show_adapter_info, "Show adapter info"},
    {"mem_info", without_arguments<MEM_Info>, "Show memory info"},
    {"cache", cache_cli_show, "Show cache"},
    {"cache_check", cli_show_cache_check, "Check the cache"},
    {"cache_table", cli_show_cache_table, "Show cache table"},
    {"vol_ids", without_arguments<show_vol_ids>, "Show volume ids"},
    {"chkblk", cli_show_chkblk, "Show media error log"},
    {"platform_nvram", cli_show_platform_nvram, "Show platform nvram"},
    {"temperature", cli_sensor_show_temperature, "Show the temperature sensors"},
    {"power", cli_sensor_show_power, "Show the power sensors"},
    {"sensor", cli_sensor_show_all, "Show all of the sensors"},
    {"sensor_config", cli_sensor_config_show, "Display the config of the sensors"},
    {"ciss_cfg_space", without_arguments<show_ciss_cfg_space>, "Show ciss cfg space"},
    {"ciss_cfg_table", without_arguments<show_ciss_cfg_table>, "Show ciss cfg table"},
    {"pointers", cli_show_pointers, "Show pointers"},
    {"obel", without_arguments<cli_show_obel>, "Show obel"},
    {"lreq_pool", without_arguments<show_logical_request_pool>, "Show logical request pool"},
    {"preq_pool", without_arguments<show_physical_request_pool>, "Show physical request pool"},
    {"xrram_pool", cli_show_xrram_pool, "Show xrram pool"},
    {"malloc", cli_show_malloc_log, "Show malloc"},
    {"stripe_locks", cli_show_stripe_locks, "Show stripe locks"},
    {"rpi_info", without_arguments<cli_show_RPI_info>, "Show rpi info for drive"},
    {"batt_info", without_arguments<show_batt_info>, "Show battary info"},
    {"rom_table", without_arguments<ROM_layout_dump_table>, "Show rom table"},
    {"cfg_flags", without_arguments<print_diags_options>, "Show cfg flags"},
    {"ris_priority", cli_show_ris_priority, "Show ris priority"},
    {"bios_flags", cli_show_bios_flags, "Show bios flags"},
    {"max_drive_queue_depth", without_arguments<print_max_drive_queue_depth>, "Show max drive queue depth"},
    {"report_physical_luns", cli_show_report_physical_luns, "Show the results of report physical luns"},
    {"most", cli_show_most, "Show most of the show commands"},
    {"all", cli_show_all, "Show all of the show commands"},
};

}  // namespace

void cli_show_init()
{
    cli_register("show", nullptr, displays);
}

}  // namespace tarvo
