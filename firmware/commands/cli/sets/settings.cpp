// The group "set". What belongs to the configuration record is on the drives when its command has answered.
#include "firmware/commands/cli/sets/settings.h"

#include "firmware/bkgnd/chores.h"
#include "firmware/bkgnd/rebuild/rebuild_quiesce.h"
#include "firmware/cache/drain.h"
#include "firmware/cache/status/cache_status.h"
#include "firmware/commands/cli/drives/drive_console.h"
#include "firmware/commands/cli/numbers.h"
#include "firmware/commands/cli/requests/log_commands.h"
#include "firmware/commands/cli/sets/command_sets.h"
#include "firmware/commands/parse/ciss_transport.h"
#include "firmware/commands/scsi_targets/report_luns.h"
#include "firmware/drives/core/elevator.h"
#include "firmware/drives/drive/drive_cache.h"
#include "firmware/records/io_path.h"
#include "firmware/records/volumes/membership.h"
#include "firmware/runtime/console/arguments.h"
#include "firmware/volumes/ris/save_ris.h"

namespace tarvo {
namespace {

// ---- The controller's settings in the record

template <typename Number>
Number number_in_field(const shared<Number> &field)
{
    return field;
}

template <typename Flags>
auto number_in_field(const shared_flags<Flags> &field)
{
    return field.get().bits;
}

struct record_setting {
    const char *name;
    const char *line;  // a format for its value
    u32 most;
    u32 (*read)();
    void (*write)(u32 value);
    void (*apply)();  // once it has been saved
};

// For a setting that is looked up in the record each time.
void nothing_to_apply() {}

template <auto Field>
constexpr record_setting setting(const char *name, const char *line, void (*apply)() = nothing_to_apply)
{
    using number = decltype(number_in_field(std::declval<ris_controller>().*Field));
    using value = decltype((std::declval<ris_controller>().*Field).get());
    return {name,
            line,
            std::numeric_limits<number>::max(),
            []() -> u32 { return number_in_field(global_ris->ctlr.*Field); },
            [](u32 to) { global_ris->ctlr.*Field = value{static_cast<number>(to)}; },
            apply};
}

// SYNCHRONIZE CACHE may have left lines dirty because the drives had no volatile cache for them to be lost in later. So
// the lines are written before the drives' caches change.
void follow_drive_flags()
{
    if (cease_cache_activity(false))
        configure_drive_cache(MAX_DRIVES, nullptr);
    else
        UART_Print(0, "   The drives' caches stay as they are, since the cache holds data that can't be written\n");
}

void update_working_copies()
{
    IoPathVars.misc_cfg_flags = global_ris->ctlr.misc_cfg_flags;
    IoPathVars.more_cfg_flags = global_ris->ctlr.more_cfg_flags;
}

constexpr record_setting REBUILD_PRIORITY =
    setting<&ris_controller::rebuild_priority>("rebuild_priority", "   rebuild_priority=%u\n", check_rebuild_qdepth);
constexpr record_setting EXPAND_PRIORITY =
    setting<&ris_controller::expand_priority>("expand_priority", "   expand_priority=%u\n");
constexpr record_setting DRIVE_FLAGS =
    setting<&ris_controller::drive_cfg_flags>("drive_cfg_flags", "   drive_cfg_flags=0x%02X\n", follow_drive_flags);
constexpr record_setting CACHE_FLAGS = setting<&ris_controller::cache_cfg_flags>(
    "cache_cfg_flags", "   cache_cfg_flags = 0x%02X\n", request_cache_status_update);
constexpr record_setting MORE_CACHE_FLAGS =
    setting<&ris_controller::more_cache_cfg_flags>("more_cache_cfg_flags", "   more_cache_cfg_flags = 0x%08X\n");
constexpr record_setting MISC_FLAGS =
    setting<&ris_controller::misc_cfg_flags>("misc_cfg_flags", "   misc_cfg_flags=0x%02X\n", update_working_copies);
constexpr record_setting MORE_FLAGS =
    setting<&ris_controller::more_cfg_flags>("more_cfg_flags", "   more_cfg_flags=0x%02X\n", update_working_copies);

void print_setting(const record_setting &which)
{
    if (global_ris)
        UART_Print(0, which.line, which.read());
}

template <typename Change>
void change_record(Change change)
{
    {
        interrupts_off lock;
        change();
    }
    save_ris_and_wait();
}

template <const record_setting &Which>
cli_result cli_set_in_record(int argc, char **argv)
{
    if (argc != 1) {
        UART_Print(0, "   Usage: set %s <#>\n", Which.name);
        print_setting(Which);
        return cli_result::refused;
    }
    const std::optional<u64> value = cli_number(argv[0], 0, Which.most, Which.name);
    if (!value || cli_check_invalid_mode() || !global_ris)
        return cli_result::refused;

    change_record([&] { Which.write(static_cast<u32>(*value)); });
    Which.apply();
    print_setting(Which);
    return cli_result::done;
}

cli_result cli_set_fls_setting(int argc, char **argv)
{
    if (!cli_argument_count(argc, 1, "set fls_setting <FLS_setting level>"))
        return cli_result::refused;
    const std::optional<u64> level = cli_number(argv[0], 0, ELEVATOR_LATENCY_SETTINGS - 1, "FLS_setting level");
    if (!level || cli_check_invalid_mode() || !global_ris)
        return cli_result::refused;

    update_elevator(static_cast<u32>(*level));
    change_record([&] { global_ris->ctlr.fls_setting = static_cast<u16>(*level); });
    UART_Print(0, "   elevator_settings = %lu\n", *level);
    return cli_result::done;
}

cli_result cli_set_max_drive_queue_depth(int argc, char **argv)
{
    if (!cli_argument_count(argc, 1, "set max_drive_queue_depth <#>")) {
        print_max_drive_queue_depth();
        return cli_result::refused;
    }
    const std::optional<u32> depth = cli_value<u32>(argv[0], "Queue depth");
    if (!depth || cli_check_invalid_mode())
        return cli_result::refused;

    max_drive_queue_depth = static_cast<u16>(std::min<u32>(*depth, UINT16_MAX));
    configure_queue_depth_for_all_drives();
    if (global_ris)
        change_record([] { global_ris->ctlr.max_drive_queue_depth = max_drive_queue_depth; });
    print_max_drive_queue_depth();
    return cli_result::done;
}

// ---- A volume's

// Nothing, after a message, when there is no such volume.
std::optional<u32> named_volume(const char *word)
{
    const std::optional<u32> unit = cli_value<u32>(word, "Volume number");
    if (!unit || unit_in_use(*unit))
        return unit;
    sob_alert("  Invalid volume number, %u\n", *unit);
    return std::nullopt;
}

cli_result print_bios_flags(unsigned unit)
{
    interrupts_off lock;
    UART_Print(0, "  Volume %u bios_flags = 0x%X\n", unit, unit_cfg(unit)->bios_disable.bits);
    return cli_result::done;
}

cli_result cli_set_bios_flags(int argc, char **argv)
{
    if (!cli_argument_count(argc, 2, "set bios_flags <volume_number> <value>") || cli_check_invalid_mode() ||
        !global_ris)
        return cli_result::refused;

    const std::optional<u32> unit = named_volume(argv[0]);
    const std::optional<u8> flags = unit ? cli_value<u8>(argv[1], "bios_flags") : std::nullopt;
    if (!flags)
        return cli_result::refused;
    change_record([&] { unit_cfg(*unit)->bios_disable = {*flags}; });
    return print_bios_flags(*unit);
}

// ---- Switches that last until the next start

cli_result cli_set_verbose_vxeer_output(int argc, char **argv)
{
    if (argc == 0)
        return cli_refuse("   Usage:set verbose_vxeer_output <0/1>\n");
    const std::optional<u64> on = cli_value<u64>(argv[0], "Switch");
    if (on)
        verbose_VXEER_output = *on == 1;
    return on ? cli_result::done : cli_result::refused;
}

cli_result cli_set_monitor_tamvex_qdepth(int argc, char **argv)
{
    constexpr u32 USUAL_INTERVAL_S = 30;
    if (argc == 0)
        return cli_refuse("   Usage:set monitor_tamvex_qdepth <0/1> <interval time # in seconds>\n");
    const std::optional<u64> on = cli_value<u64>(argv[0], "Switch");
    const std::optional<u32> interval = argc > 1 ? cli_value<u32>(argv[1], "Interval") : USUAL_INTERVAL_S;
    if (!on || !interval)
        return cli_result::refused;

    monitor_tamvex_queue_depth_interval = *interval;
    monitor_tamvex_queue_depth_usage = *on == 1;
    if (*on == 1)
        configure_queue_depth_for_all_drives();
    UART_Print(0, "   tamvex drive qdepth monitoring is %s, interval=%u s\n", *on == 1 ? "on" : "off", *interval);
    return cli_result::done;
}

cli_result cli_set_ciss_rpl_dbg(int argc, char **argv)
{
    const std::optional<u8> verbosity = argc == 1 ? cli_value<u8>(argv[0], "Verbosity") : std::nullopt;
    if (!verbosity)
        return cli_refuse("   Usage:set ciss_rpl_dbg <#>\n");
    report_physical_luns_debug_output_verbosity = *verbosity;
    UART_Print(0, "   CISS ReportPhysicalLuns debug output verbosity is %d\n", *verbosity);
    return cli_result::done;
}

cli_result cli_set_diags_options(int argc, char **argv)
{
    const std::optional<u32> options = argc == 1 ? cli_value<u32>(argv[0], "diags_options") : std::nullopt;
    if (options)
        IoPathVars.diags_options = diags_flags{*options};
    else
        UART_Print(0, "   Usage:set diags_options <#>\n");
    print_diags_options();
    return options ? cli_result::done : cli_result::refused;
}

}  // namespace

void cli_set_init()
{
    static constexpr cli_command commands[] = {
        {"io_log_params", cli_set_io_log_params, "Usage:set io_log_params <flags> <# lreq entries> <# preq entries>"},
        {"verbose_vxeer_output", cli_set_verbose_vxeer_output, "Usage:set verbose_vxeer_output <0/1>"},
        {"monitor_tamvex_qdepth", cli_set_monitor_tamvex_qdepth, "Usage: set monitor_tamvex_qdepth <0/1> <# seconds>"},
        {"ciss_rpl_dbg", cli_set_ciss_rpl_dbg, "Usage: set ciss_rpl_dbg <#>"},
        {"diags_options", cli_set_diags_options, "Usage: set diags_options <#>"},
        {"rebuild_priority", cli_set_in_record<REBUILD_PRIORITY>, "Usage: set rebuild_priority <#>"},
        {"expand_priority", cli_set_in_record<EXPAND_PRIORITY>, "Usage: set expand_priority <#>"},
        {"drive_cfg_flags", cli_set_in_record<DRIVE_FLAGS>, "Usage: set drive_cfg_flags <#>"},
        {"cache_cfg_flags", cli_set_in_record<CACHE_FLAGS>, "Usage: set cache_cfg_flags <#>"},
        {"more_cache_cfg_flags", cli_set_in_record<MORE_CACHE_FLAGS>, "Usage: set more_cache_cfg_flags <#>"},
        {"misc_cfg_flags", cli_set_in_record<MISC_FLAGS>, "Usage: set misc_cfg_flags <#>"},
        {"more_cfg_flags", cli_set_in_record<MORE_FLAGS>, "Usage: set more_cfg_flags <#>"},
        {"bios_flags", cli_set_bios_flags, "Usage: set bios_flags <volume_number> <value>"},
        {"max_drive_queue_depth", cli_set_max_drive_queue_depth, "Usage: set max_drive_queue_depth #"},
        {"global", cli_set_global, "Usage: set global <variable_name> <#>"},
        {"verbose_failure", cli_set_verbose_failure, "Usage: set verbose_failure <1|0>"},
        {"fls_setting", cli_set_fls_setting, "Usage: set fls_setting <FLS_setting level>"},
    };
    cli_register("set", nullptr, commands);
}

void print_diags_options()
{
    UART_Print(0, "   diags_options=0x%08X\n", IoPathVars.diags_options.get().bits);
}

void print_max_drive_queue_depth()
{
    UART_Print(0, "   max_drive_queue_depth=%u (uses default if set to 0 or %u)\n", max_drive_queue_depth.get(),
               UINT32_MAX);
}

void print_cfg_flags()
{
    if (!global_ris)
        UART_Print(0, "No RIS\n");
    for (const record_setting &flags : {DRIVE_FLAGS, CACHE_FLAGS, MORE_CACHE_FLAGS, MISC_FLAGS, MORE_FLAGS})
        print_setting(flags);
}

cli_result cli_show_ris_priority(int, char **)
{
    if (!global_ris)
        return cli_refuse("No global RIS\n");
    print_setting(REBUILD_PRIORITY);
    print_setting(EXPAND_PRIORITY);
    return cli_result::done;
}

cli_result cli_show_bios_flags(int argc, char **argv)
{
    if (cli_check_invalid_mode() || !global_ris)
        return cli_result::refused;
    if (argc != 1)
        return cli_refuse("Usage: show bios_flags <vol>\n");
    const std::optional<u32> unit = named_volume(argv[0]);
    return unit ? print_bios_flags(*unit) : cli_result::refused;
}

}  // namespace tarvo
