// "show cache", "show cache_check" and "hw pic reflash".
#include "firmware/commands/cli/cache/cache_console.h"

#include "firmware/board/hw/gb/backup_power.h"
#include "firmware/cache/lines/dirty_queue.h"
#include "firmware/cache/status/cache_check.h"
#include "firmware/cache/status/cache_control.h"
#include "firmware/commands/cli/cache/line_bits.h"
#include "firmware/records/volumes/ris.h"
#include "firmware/runtime/console/arguments.h"
#include "firmware/runtime/console/dump.h"
#include "firmware/runtime/resource/console_output.h"

namespace tarvo {
namespace {

constexpr field_description cache_fields[] = {
    FIELD(cache_record, enabled),
    FIELD(cache_record, last_pwrite_configured_unit),
    FIELD(cache_record, bkgnd_using_cache_ram),
    FIELD(cache_record, total_cache_lines),
    FIELD(cache_record, num_write_cache_lines),
    FIELD(cache_record, num_read_cache_lines),
    FIELD(cache_record, available_write_lines),
    FIELD(cache_record, available_read_lines),
    FIELD(cache_record, vol_max_write_cache_lines),
    FIELD(cache_record, clean_line_list_index),
    FIELD(cache_record, flash_flush_total),
    FIELD(cache_record, deep_read_ahead_total),
    FIELD(cache_record, simple_dirty_list_length),
    FIELD(cache_record, flush_write_reqs_pending),
    FIELD(cache_record, flush_read_reqs_pending),
    FIELD(cache_record, read_ahead_reqs_pending),
    FIELD(cache_record, dma_requests_pending),
    FIELD(cache_record, lines_perm_locked),
    FIELD(cache_record, flush_fatal_error_count),
    FIELD(cache_record, flush_sleep_count_total),
    FIELD(cache_record, abandoned_flush_count),
    FIELD(cache_record, priority_flush_line_busy),
    FIELD(cache_record, waiting_for_bufs_to_flush),
    FIELD(cache_record, fastboot_logging_on),
    FIELD(cache_record, fastboot_log_ptr_current),
    FIELD(cache_record, fastboot_log_ptr_prev),
    FIELD(cache_record, fastboot_lines_to_read),
    FIELD(cache_record, read_ahead_fatal_err_count),
    FIELD(cache_record, task_wait_status),
    FIELD(cache_record, retries_ready),
    FIELD(cache_record, ready_queue_depth),
    FIELD_ARRAY(cache_record, inline_wait_total),
    FIELD_ARRAY(cache_record, retry_wait_total),
    FIELD(cache_record, dirtyq_flush_unsorted),
    FIELD(cache_record, dirtyq_flush_sorted),
    {},
};

template <typename Show>
void for_each_cached_volume(Show show)
{
    for (unsigned unit = 0; unit < MAX_UNITS && !cli_check_break_requested(); unit++) {
        if (unit_cfg(unit)->in_use() && !cache.cache_volume[unit].uncached)
            show(unit, cache.cache_volume[unit]);
    }
}

template <typename Visit>
void for_each_line_of(unsigned unit, Visit visit)
{
    for (u32 line = 0; line < cache.total_cache_lines; line++) {
        if (line_entry(line).unit == unit)
            visit(line);
    }
}

void show_flushing()
{
    constexpr int NOT_KEPT = -1;

    UART_Print(0, "\n     seq_w_trend  saw_w_trend  seq_r_trend  acc_flush_lat  disable_DPW\n");
    for_each_cached_volume([](unsigned unit, const cache_volume_record &volume) {
        UART_Print(0, "U%02u:%11u  %11d  %11d  %13u  %11u\n", unit, volume.seq_w_trend, NOT_KEPT, NOT_KEPT,
                   volume.acc_flush_lat, volume.disable_DPW);
    });

    UART_Print(0, "\n     simple_dq_len  sorted_dq_len  flush_reqs  active?  wc_hog?  retry_q_len\n");
    for_each_cached_volume([](unsigned unit, const cache_volume_record &volume) {
        UART_Print(0, "U%02u:%13u  %13u  %10u  %7u  %7u  %11u\n", unit, volume.simple_dq_len, volume.sorted_dq_len,
                   volume.flush_reqs, volume.active, unit_hogging_write_cache(volume), volume.retry_q_len);
    });
}

void show_bits(const char *const (&names)[LINE_BITS], u8 (*bits_of)(u32 line))
{
    bool has_heading = false;
    for_each_cached_volume([&](unsigned unit, const cache_volume_record &) {
        bit_counts counts{};
        for_each_line_of(unit, [&](u32 line) { counts.add(bits_of(line)); });
        if (counts.with_any == 0)
            return;

        if (!std::exchange(has_heading, true)) {
            UART_Print(0, "\n  ");
            for (const char *name : names)
                UART_Print(0, " %9s", name);
            UART_Print(0, "\n");
        }
        UART_Print(0, "U%02u:", unit);
        for (const u32 count : counts.of_bit)
            count != 0 ? UART_Print(0, "%8u  ", count) : UART_Print(0, "       -  ");
        UART_Print(0, "\n");
    });
}

// The lines that have some blocks in one of their maps.
struct line_range {
    u32 lines;
    u32 whole_lines;
    u64 lowest_block;
    u64 highest_block;

    void add(u64 tag, u32 map)
    {
        if (map == 0)
            return;
        const u64 block = tag * LINE_BLOCKS;
        lowest_block = lines++ == 0 ? block : std::min(lowest_block, block);
        highest_block = std::max(highest_block, block);
        whole_lines += map == ALL_BLOCKS;
    }
};

void show_ranges()
{
    UART_Print(0,
               "\n     valid  valid32  dirty  dirty32  min_Valid_LBA  max_Valid_LBA  min_Dirty_LBA  max_Dirty_LBA\n");
    for_each_cached_volume([](unsigned unit, const cache_volume_record &) {
        line_range valid{}, dirty{};
        for_each_line_of(unit, [&](u32 line) {
            valid.add(line_entry(line).tag, line_entry(line).V_bits);
            dirty.add(line_entry(line).tag, line_entry(line).D_bits);
        });
        if (valid.lines != 0)
            UART_Print(0, "U%02u:%6u %8u %6u %8u  0x%011lX  0x%011lX  0x%011lX  0x%011lX\n", unit, valid.lines,
                       valid.whole_lines, dirty.lines, dirty.whole_lines, valid.lowest_block, valid.highest_block,
                       dirty.lowest_block, dirty.highest_block);
    });
}

u32 length_of_set(u32 table, u32 set)
{
    u32 length = 0;
    walk_set(table, set, [&](u32 line) {
        const cache_line_entry &entry = line_entry(line);
        const u16 calculated = set_of(entry.tag, entry.unit);
        if (entry.set != set || (calculated != set && entry.tag != NO_TAG))
            sob_error("Cache line index %u indicates set=%u, found in set=%u & calc_set=%u!\n", line, entry.set, set,
                      calculated);
        length++;
        return !cli_check_break_requested();
    });
    return length;
}

void show_sets()
{
    constexpr u32 ALL_SETS = CACHE_SETS * CACHE_HASH_TABLES;

    u32 chains = 0, in_sets = 0, without_set = 0;
    struct {
        u32 set = NO_SET, table = CACHE_HASH_TABLES, length = 0;
    } busiest;
    for (u32 set = 0; set < CACHE_SETS; set++) {
        for (u32 table = 0; table < CACHE_HASH_TABLES; table++) {
            const u32 length = length_of_set(table, set);
            chains += length != 0;
            in_sets += length;
            if (length > busiest.length)
                busiest = {set, table, length};
        }
    }
    for (u32 line = 0; line < cache.total_cache_lines; line++)
        without_set += line_entry(line).set == NO_SET;

    UART_Print(0, "\nNUM_SETS                       = %u\n", ALL_SETS);
    UART_Print(0, "Sets with lines                = %u\n", chains);
    UART_Print(0, "total_lines_in_sets            = %u (of %u total lines)\n", in_sets, cache.total_cache_lines);
    UART_Print(0, "lines_without_set              = %u\n", without_set);
    UART_Print(0, "average_set_depth              = %u\n", (in_sets + ALL_SETS / 2) / ALL_SETS);
    if (chains != 0)
        UART_Print(0, "average_set_depth_with_lines   = %u\n", (in_sets + chains / 2) / chains);
    UART_Print(0, "busiest_set                    = %u [%u hash table] (%u lines)\n", busiest.set, busiest.table,
               busiest.length);
    if (cache.total_cache_lines - in_sets != without_set)
        sob_alert("Inconsistent # of lines in sets!\n");
}

// The update is forced, so it also mends a microcontroller that is left in its bootloader.
cli_result cli_gb_pic_reflash_pic(int, char **)
{
    if (cli_check_invalid_mode())
        return cli_result::refused;
    if (!gb_validate_pic_flash_fw(true))
        return cli_refuse("There is no valid image for the PIC\n");
    return reflash_backup_controller(true) == HAL_OK ? cli_result::done : cli_result::refused;
}

}  // namespace

cli_result cache_cli_show(int, char **)
{
    interrupts_off lock;
    dump_data_struct(&cache, sizeof cache, cache_fields);
    if (!global_ris)
        return cli_result::done;

    UART_Print(0, "  DirtyQLength (total)             = %u\n", DirtyQLength());
    UART_Print(0, "  DirtyQPriorityLinesWaiting?      = %u\n", DirtyQPriorityLinesWaiting());
    if (global_ris->array_config.unit_count == 0)
        return cli_result::done;
    show_flushing();
    if (!cache.tables_allocated)
        return cli_result::done;

    show_bits(usage_bit_names, [](u32 line) { return usage_of(line).bits; });
    show_bits(flag_bit_names, [](u32 line) { return line_entry(line).flags.bits; });
    show_ranges();
    show_sets();
    return cli_result::done;
}

cli_result cli_show_cache_check(int, char **)
{
    interrupts_off lock;
    cli_check_cache(true);
    return cli_result::done;
}

void backup_controller_cli_init()
{
    if (gb_is_cache_pic())
        cli_register("hw", "pic", "reflash", cli_gb_pic_reflash_pic, "Reflash the PIC");
}

}  // namespace tarvo
