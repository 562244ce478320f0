// The cache's state, and where its memory lies. The hardware start-up fills in the latter, and the I/O path reads both.
#pragma once
#include "firmware/base/flag_set.h"
#include "firmware/base/limits.h"
#include "firmware/base/list.h"
#include "firmware/base/records.h"
#include "firmware/base/shared.h"
#include "firmware/records/requests/logical_request.h"

namespace tarvo {

struct cache_line_entry;
struct dirty_node;

using line_usage = flag_set<struct line_usage_tag, u8>;
using parked_requests = list_queue<&logical_request::retry_link>;

constexpr u32 CACHE_HASH_TABLES = 4;
constexpr u32 MAX_FLUSH_LINES = 992;
constexpr u32 PRIORITY_RING_SLOTS = 512;
constexpr u32 WRITE_LEVELS = 16;

// What a request can wait for.
enum cache_wait_kind : u8 {
    WAIT_FOR_FLUSH = 0,
    WAIT_FOR_FILL = 1,
    WAIT_FOR_TRANSFER = 2,
    WAIT_FOR_WRITE_LINES = 3,
};
constexpr u32 CACHE_WAIT_KINDS = 4;

// The bits of `task_wait_status`: requests are parked.
constexpr u32 parked_bit(cache_wait_kind kind)
{
    return 0x100u << kind;
}

constexpr u32 CACHE_WAITING_FOR_LINES = parked_bit(WAIT_FOR_WRITE_LINES);

// Each of these sends every write straight to the drives.
using write_through_bits = flag_set<struct write_through_bits_tag, u8>;
constexpr write_through_bits WRITE_THROUGH_LINES_STUCK{0x02};  // more than half of the write lines
constexpr write_through_bits WRITE_THROUGH_NO_WRITE_LINES{0x08};

// The flushes that a volume may have in flight.
struct flush_limit {
    u16 without_host_reads;
    u16 with_host_reads;
};

// What has become of the data that backed memory held at the start: see cache/restart.cpp.
enum class preserved_data : u8 {
    none,
    found,     // the load and cache_init() have yet to decide
    outdated,  // the load has: cache_init() will discard it
    restored,  // it is in the dirty queue, or has been written from there
    kept,      // its drives aren't here
};

// What the cache knows of one volume. Under the global lock.
struct cache_volume_record {
    bool uncached;
    bool ssd_volume;
    bool parity_volume;
    u8 data_drives;

    // Its dirty lines: the ends of those in arrival order, their number, and the number of those that are sorted.
    u32 dq_head;
    u32 dq_tail;
    u32 simple_dq_len;
    u32 sorted_dq_len;

    bool active;          // it has been written since the write lines were last shared out
    u32 last_write_time;  // on the fine timer
    u16 retry_q_len;      // its parked requests, of all kinds
    parked_requests waiting_for_lines;

    u32 flush_span;  // the most lines of one flush; with parity also the period of the rows
    u16 strip_mask;  // lines in a strip, less one
    u16 flush_reqs;
    u32 acc_flush_lat;                       // settles at 32 times the time that the flush of a line takes
    flush_limit flush_limits[WRITE_LEVELS];  // by `available_write_lines` >> `write_level_shift`

    // Grows by `dpw_step` whenever the host writes into a line that is being flushed. While it is high, flushes copy
    // their data for the parity, so that the host need not wait for them.
    u32 disable_DPW;
    u32 dpw_step;

    u32 seq_w_trend;  // from 127 for scattered writes to 1024 for an endless stream
    u32 last_write_line;
    bool bandwidth_bound;  // the buses can't keep all of its drives busy
    u16 queue_boundary;
    u64 next_write_lba;
};

// The global lock guards all of it. The Parse task's intake, completions, the elevator, the background task and the
// management commands read the shared fields without the lock.
struct cache_record {
    // ---- Whether it is in use.
    shared<bool> enabled;
    shared<bool> invalidate_pending;   // the Parse task is to drain the cache and empty it
    shared<bool> restart_in_progress;  // from start-up until `cache_init` has run
    shared<bool> power_up_flush;       // data restored at power-up is being written out
    shared<bool> bkgnd_using_cache_ram;
    shared<bool> tables_allocated;
    shared<bool> read_cache_present;
    shared<bool> write_cache_present;
    shared<bool> cache_holds_data;  // some line may have valid blocks, or is being filled
    write_through_bits write_through_reasons;

    // ---- The lines: write lines from 0 on, then read lines, then virtual ones.
    cache_line_entry *cache_table;
    line_usage *cache_usage;
    u32 *hash_table[CACHE_HASH_TABLES];
    u32 total_cache_lines;
    u32 num_real_cache_lines;

    u32 num_write_cache_lines;
    u32 first_write_line;
    u32 last_write_line_index;
    u32 available_write_lines;  // neither dirty nor stuck nor reserved
    u32 vol_max_write_cache_lines;
    u32 write_scan_cursor;
    u32 *clean_line_list;
    u32 clean_line_list_index;
    u8 write_level_shift;

    u32 num_read_cache_lines;
    u32 available_read_lines;
    u32 first_read_line;
    u32 last_read_line;
    u32 read_mru;
    u32 read_lru;

    u32 num_virtual_lines;
    u32 first_virtual_line;
    u32 last_virtual_line;
    u32 virtual_mru;
    u32 virtual_lru;

    // These hold the configuration and status areas, and are locked for good.
    u32 reserved_line_count;
    u32 reserved_first_line;
    u32 reserved_last_line;

    // ---- The volumes.
    cache_volume_record cache_volume[MAX_UNITS];
    u32 active_volume_count;
    u32 last_pwrite_configured_unit;
    bool many_drives;

    // ---- The dirty queue.
    u32 simple_dirty_list_length;
    u32 dq_volume_cursor;
    u32 priority_ring[PRIORITY_RING_SLOTS];
    u32 priority_ring_head;  // is written next
    u32 priority_ring_tail;  // is read next
    u32 priority_flush_line_busy;
    u32 dirtyq_flush_unsorted;
    u32 dirtyq_flush_sorted;

    // ---- Flushes.
    shared<u16> flush_write_reqs_pending;  // flush reads are among them
    u16 flush_read_reqs_pending;
    shared<u32> lines_perm_locked;  // the stuck lines
    parked_requests Flush_Retry_Q;
    bool flush_task_waiting;
    u8 waiting_for_bufs_to_flush;  // the tasks that are draining the cache
    bool dirty_volumes_failed;
    u32 abandoned_flush_count;
    u32 flush_sleep_count_total;
    u32 flush_fatal_error_count;
    u32 flash_flush_total;

    // ---- Fills and transfers.
    u32 read_ahead_reqs_pending;
    u32 deep_read_ahead_total;
    u32 read_ahead_fatal_err_count;
    u16 dma_requests_pending;

    // ---- Requests that wait.
    shared<u32> task_wait_status;
    shared<u8> retries_ready;                       // bit n: a request that waited with kind n can go on
    parked_requests retry_q[WAIT_FOR_WRITE_LINES];  // those that wait for lines are with their volumes
    u16 retries_queued[CACHE_WAIT_KINDS];
    u32 retry_wait_total[CACHE_WAIT_KINDS];
    u8 retry_volume;  // the next to be offered write lines
    parked_requests cache_ready_q;
    u32 ready_queue_depth;

    // ---- Only shown: the Parse task itself waits for no line, and there is no log of the reads of a boot.
    u32 inline_wait_total[CACHE_WAIT_KINDS];
    bool fastboot_logging_on;
    u32 fastboot_lines_to_read;
    u32 fastboot_log_ptr_current;
    u32 fastboot_log_ptr_prev;

    // ---- What the start has found in backed memory.
    shared<bool> cache_restarted;
    shared<preserved_data> preserved;
    shared<bool> preserved_for_other_drives;  // a volume's move, which went on without these
    shared<bool> obsolete_data_discarded;
    shared<bool> data_lost_error;
    shared<bool> data_lost_power;
    shared<bool> auto_reconfigured;

    // ---- Why it is off.
    shared<u16> disable_code;
    shared<bool> status_disabled;
    shared<bool> host_disable_request;
    shared<bool> trying_to_config;
    shared<bool> pic_flash_in_progress;
    shared<bool> ram_read_error;
    shared<bool> ram_write_error;
    shared<bool> ecc_lines_exceeded;
    shared<bool> saved_code_19;
    shared<bool> unknown_saved_code;
    shared<bool> lfsr_test_running;
    bool ecc_lines_pending;
    shared<u32> ecc_removed_lines;
};

extern cache_record cache;

// Set by the hardware start-up.
extern u64 wcxc_ram_start;  // backed memory
extern u32 wcxc_ram_size;
extern u64 rc_ram_start;  // memory for reads only
extern u64 rc_ram_phys_start;
extern u32 rc_ram_size;
extern u64 cache_meta_start;
extern u32 cache_meta_size;
extern char *cache_name;
extern bool unsupported_cache_module;

constexpr u32 MEMORY_MODULE_BACKED = 1;
constexpr u32 MEMORY_MODULE_NOT_BACKED = 2;
extern shared<u32> memory_module;

constexpr u16 CACHE_ERROR_FATAL = 0x0001;
extern shared<u16> wcxc_cache_error_status;
extern shared<u8> ecc_error_needs_logging;  // asks the background task to save the configuration record

}  // namespace tarvo
