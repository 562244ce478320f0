// The console's view of background work. It takes no lock: each line is true of its own moment.
#include "firmware/commands/cli/volumes/background_status.h"

#include "firmware/bkgnd/background.h"
#include "firmware/bkgnd/erase/erase.h"
#include "firmware/bkgnd/expand/expand.h"
#include "firmware/bkgnd/health/drive_test.h"
#include "firmware/bkgnd/processes.h"
#include "firmware/bkgnd/rebuild/rebuild.h"
#include "firmware/bkgnd/rebuild/rebuild_quiesce.h"
#include "firmware/bkgnd/surface/rapid_parity_init.h"
#include "firmware/bkgnd/surface/surface.h"
#include "firmware/commands/hooks.h"
#include "firmware/ports/pal/pal_events.h"
#include "firmware/records/cache_state.h"
#include "firmware/records/io_path.h"
#include "firmware/records/volumes/ris.h"
#include "firmware/runtime/console/arguments.h"
#include "firmware/runtime/console/dump.h"
#include "firmware/runtime/resource/console_output.h"
#include "firmware/runtime/resource/rtc.h"

namespace tarvo {

const field_description rebuild_progress_fields[] = {
    FIELD(rebuild_progress_record, unit),
    FIELD(rebuild_progress_record, drive_rebuilding),
    FIELD(rebuild_progress_record, source_drive),
    FIELD(rebuild_progress_record, current_block),
    FIELD(rebuild_progress_record, blocks_left_to_rebuild),
    FIELD(rebuild_progress_record, large_current_block),
    FIELD(rebuild_progress_record, big_blocks_left_to_rebuild),
    {},
};
namespace {

constexpr u64 BLOCKS_PER_MIB = MiB / BLOCK_BYTES;
constexpr u64 BLOCKS_PER_GIB = GiB / BLOCK_BYTES;

constexpr field_description expand_progress_fields[] = {
    FIELD(expand_progress, unit),
    FIELD(expand_progress, blocks_left_to_expand),
    FIELD(expand_progress, iteration_block_count),
    FIELD(expand_progress, total_blocks),
    FIELD(expand_progress, buffer),
    FIELD(expand_progress, buffer_size_in_blocks),
    {},
};

void show_pauses()
{
    UART_Print(0, "Background info:\n");
    UART_Print(0, "  background_paused          = %u\n", is_background_paused());
    UART_Print(0, "  host_background_paused     = %u\n", host_background_paused.get());
    UART_Print(0, "  disabled_background_paused = %u\n", disabled_background_paused.get());
    UART_Print(0, "  cache.power_up_flush       = %u\n", cache.power_up_flush.get());
    UART_Print(0, "  disable_hotplug_events     = 0x%X\n", disable_hot_plug_events.get());
    UART_Print(0, "  erase_needed               = %u\n", is_erase_needed());
    UART_Print(0, "  drive_test_needed          = %u\n", drive_test_needed.get());
}

void show_expansion()
{
    UART_Print(0, "\n  expand_needed/running   = %u, %u\n", IoPathVars.expand_needed.get(),
               IoPathVars.expand_running.get());
    if (!global_ris)
        return;
    UART_Print(0, "  expand_priority         = %u\n", global_ris->ctlr.expand_priority.get());
    if (!IoPathVars.expand_running)
        return;

    const logical_data *volume = unit_cfg(xp.unit);
    dump_data_struct(&xp, sizeof(xp), expand_progress_fields);
    UART_Print(0, "  direction                        = %s\n", xp.upward ? "up" : "down");
    UART_Print(0, "  lgcl->blocks_per_drive           = %lu (0x%lX)\n", volume->blocks_per_drive,
               volume->blocks_per_drive);
    UART_Print(0, "  lgcl->no_acc_yet_zones           = 0x%X\n", volume->no_access_yet_zones.get());
}

void show_running_rebuild(const logical_data *volume)
{
    const u32 blocks = static_cast<u32>(volume->blocks_per_drive);
    const u32 ticks = OS_time_get() - rp.start_time;
    dump_data_struct(&rp, sizeof(rp), rebuild_progress_fields);
    UART_Print(0, "  lgcl->blocks_per_drive           = %u (0x%X)\n", blocks, blocks);
    UART_Print(0, "  lgcl->no_acc_yet_zones           = 0x%X\n", volume->no_access_yet_zones.get());
    UART_Print(0, "  elapsed rebuild time             = %u minutes\n", ticks / TICKS_PER_MINUTE);
    if (ticks == 0)
        return;

    const u64 blocks_per_s = (rp.large_current_block - volume->offset_to_data) * TICKS_PER_SECOND / ticks;
    UART_Print(0, "  avg rebuild rate                 = %5lu MiB/sec\n", blocks_per_s / BLOCKS_PER_MIB);
    if (blocks_per_s != 0)
        UART_Print(0, "  est rbld time remaining          = %lu minutes (U%02u)\n",
                   rp.big_blocks_left_to_rebuild / blocks_per_s / SECONDS_PER_MINUTE, rp.unit.get());
}

void show_rebuild()
{
    UART_Print(0, "\n  rebuild_needed/running  = %u, %u\n", rebuild_needed.get(), IoPathVars.rebuild_running.get());
    if (!global_ris)
        return;
    UART_Print(0, "  rebuild mode            = %s\n",
               IoPathVars.more_cfg_flags & MORE_CFG_MANUAL_REBUILD ? "manual" : "auto");
    if (rebuild_forced)
        UART_Print(0, "      [a manual rebuild has been forced]\n");
    UART_Print(0, "  rebuild_priority        = %u\n", global_ris->ctlr.rebuild_priority.get());
    if (!IoPathVars.rebuild_running)
        return;
    show_running_rebuild(rp_logical);
    print_rebuild_quiesce_progress();
}

void show_scan(unsigned unit)
{
    const logical_data *volume = unit_cfg(unit);
    const u64 position = volume->surface.position;
    const u64 done = position - volume->offset_to_data;
    UART_Print(0, "  unit                     = U%02u %s\n", unit,
               volume->surface.flags & SURFACE_INIT_COMPLETE ? "" : "(init)");
    UART_Print(0, "    surface.block          = 0x%lX = %03u%% of %lu GiB\n", position, scan_percent_done(volume),
               volume->blocks_on_volume / BLOCKS_PER_GIB);

    const u32 ticks = OS_time_get() - sa.unit[unit].select_time;
    if (ticks == 0)
        return;
    const u64 blocks_per_s = done * TICKS_PER_SECOND / ticks;
    const u32 data_drives = volume->num_parity_groups * (volume->blocks_per_row / volume->distribution_factor);
    UART_Print(0, "    avg rate               = %5lu MiB/sec\n", blocks_per_s * data_drives / BLOCKS_PER_MIB);
    if (blocks_per_s != 0)
        UART_Print(0, "    est time remaining     = %lu minutes\n",
                   (volume->blocks_per_drive - done) / blocks_per_s / SECONDS_PER_MINUTE);
}

void show_surface_analysis()
{
    UART_Print(0, "\n  sa_safe_to_run/num running        = %u, %u\n", sa_safe_to_run.get(),
               count_volumes_being_scanned());
    if (!global_ris)
        return;
    const u32 delay = global_ris->ctlr.surface_delay;
    UART_Print(0, "  scan limit (current/default/max)  = %2u / %2u / %2u\n", global_ris->ctlr.scan_limit.get(),
               DEFAULT_SCAN_LIMIT, MAX_SCAN_LIMIT);
    UART_Print(0, "  surface_delay                     = %u.%u seconds\n", delay / 10, delay % 10);
    for (unsigned unit = 0; unit < MAX_UNITS; unit++)
        if (is_volume_being_scanned(unit))
            show_scan(unit);
}

}  // namespace

cli_result cli_show_bkgnd(int, char **)
{
    show_pauses();
    show_expansion();
    show_rebuild();
    show_surface_analysis();
    RPI_show_status();
    return cli_result::done;
}

void bkgnd_process_init()
{
    cli_register("bkgnd", nullptr, "process", without_arguments<cli_bkgnd_process>,
                 "Show all active background processes");
}

}  // namespace tarvo
