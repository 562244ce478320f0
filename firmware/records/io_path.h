// The state of the I/O path: what lies between the host's command and the drives' queues.
#pragma once
#include "firmware/base/flag_set.h"
#include "firmware/base/limits.h"
#include "firmware/base/list.h"
#include "firmware/base/records.h"
#include "firmware/base/shared.h"
#include "firmware/records/requests/host_command.h"
#include "firmware/records/requests/host_transport.h"
#include "firmware/records/requests/physical_request.h"
#include "firmware/records/volumes/controller_flags.h"
#include "firmware/runtime/rtos_lin/rtos.h"

namespace tarvo {

// The start of a heap block that waits for the Complete task to free it.
struct deferred_block {
    deferred_block *next;
};

// Bits of diags_options, which make the firmware misbehave for a test.
using diags_flags = flag_set<struct diags_flags_tag, u32>;
constexpr diags_flags DIAGS_NO_REMAP_ON_READ{1u << 0};
constexpr diags_flags DIAGS_NO_SURFACE_ANALYSIS{1u << 4};
constexpr diags_flags DIAGS_NEVER_FAIL_DRIVES{1u << 8};
constexpr diags_flags DIAGS_WRITE_BACK_WITHOUT_BACKUP{1u << 10};
constexpr diags_flags DIAGS_BOARD_COUNTS_AS_BACKED{1u << 14};
constexpr diags_flags DIAGS_AUTO_EVENTS{1u << 16};
constexpr diags_flags DIAGS_DIRECT_ACCESS{1u << 17};
constexpr diags_flags DIAGS_TOGGLE_DRIVE_CACHE{1u << 21};
constexpr diags_flags DIAGS_READ_COPY_0{1u << 23};
constexpr diags_flags DIAGS_READ_COPY_1{1u << 24};
constexpr diags_flags DIAGS_BATTERY_TEST{1u << 25};
constexpr diags_flags DIAGS_QUEUE_DEPTH{1u << 26};
constexpr diags_flags DIAGS_RETURN_COMMANDS_AT_ONCE{1u << 28};
constexpr diags_flags DIAGS_ALL_MEMBERS_USABLE{1u << 29};
constexpr diags_flags DIAGS_ALWAYS_SCAN{1u << 30};
constexpr diags_flags DIAGS_SKIP_HOST_READS{1u << 31};

// Values of spare_activation_state.
enum spare_activation : u8 {
    SPARE_ACTIVATION_IDLE = 0,
    SPARE_ACTIVATION_SPIN_UP = 1,
    SPARE_ACTIVATION_REQUESTED = 2,
};

// The low byte of inject_faults_buffer::error_types.
using injected_errors = flag_set<struct injected_errors_tag, u8>;

constexpr u32 INTAKE_AWAKE = OS_num_thread_events;

constexpr u32 AVERAGE_WEIGHT = 1024;
constexpr u32 NO_BACKGROUND_UNIT = 0xFFFFFFFF;

struct io_path_vars {
    // Host commands.
    pcie_transport_api_tbl transport;  // a copy of the active one
    shared<u32> cmds;                  // received and not yet completed
    shared<u32> average_cmds;          // times AVERAGE_WEIGHT
    shared<u32> logical_io_submitted;
    shared<u32> logical_io_completed;
    shared<u32> active_host_read_count;
    shared<u32> active_write_thru_count;
    shared<u32> unit_io_count[MAX_UNITS];  // host reads and writes in flight
    shared<u32> last_host_read_time;       // on the fine timer: when active_host_read_count last fell to 0
    shared<u32> volume_written;            // by anyone, since the start
    shared<u8> host_io_seen;               // cleared by the background task
    shared<u8> host_queue_attributes;      // a command's own queue attribute is passed on
    shared<u8> host_long_timeouts;
    shared<u8> unit_attentions_enabled;
    shared<u32> units_with_attention;

    // The intake's work. What the host's processor changes for each command keeps a cache line to itself.
    alignas(64) OS_SpinLock inbound_lock;  // also guards the free command buffers
    list_queue<&listbuff::next> inbound;
    shared<u32> intake_event;  // wakes the task that takes in the host's requests; INTAKE_AWAKE while it is at work
    u32 listbuff_pool_index;   // how many the next list holds
    list_queue<&listbuff::next> free_listbuff_pool;

    alignas(64) shared<u8> dispatch_needed;               // a retry or a queued request may be waiting
    watched_queue<&logical_request::retry_link> retries;  // these two lists change under the global lock
    watched_queue<&logical_request::next_dispatch> to_dispatch;
    shared<u64> units_short_of_memory;  // those with requests that wait for it
    shared<spare_activation> spare_activation_state;
    shared<u8> cache_change_requested;

    // The Complete task's work, under the global lock.
    list_queue<&preq_struct::next_complete> to_complete;
    watched_queue<&deferred_block::next> deferred_free_lpram;
    bool complete_signalled;

    // The request pools.
    OS_SpinLock logical_pool_lock;
    shared<u32> free_logicals;  // the Parse task and MEM_Info read it without the lock
    OS_SpinLock physical_pool_lock;
    list_queue<&preq_struct::next_free> free_physicals;

    // Requests at the drives, by expiry. Walk the list with the global lock and preq_timeout_Lock.
    shared<u32> physicals_outstanding;  // its length, polled without a lock by the Heartbeat task and the shutdown
    double_list<&preq_struct::next_outst, &preq_struct::prev_outst> outstanding_physicals;
    shared<u8> driver_disabled;  // drive I/O is held while a removal is handled
    shared<u8> sas_io_is_halted;
    shared<u8> reset_recovery_active;
    shared<u32> step_elevator_size;
    shared<u8> elevator_sort_off;

    // The configuration.
    shared<u8> abnormal_volume_state;  // the record in memory must not be saved, and volume I/O is refused
    shared<u8> encryption_enabled;
    shared<u8> all_connectors_hba;
    shared<u8> all_connectors_raid;
    shared<u8> validate_command_lists;
    shared_flags<more_cfg_bits> more_cfg_flags;
    shared_flags<misc_cfg_bits> misc_cfg_flags;

    // Background work.
    shared<u8> rebuild_running;
    shared<u8> expand_needed;
    shared<u8> expand_running;
    shared<u32> background_unit;

    // Statistics, logs and tests.
    shared<u8> pms_running;
    shared<u8> logical_logging;
    shared<u8> request_logging;  // of physical requests
    shared<u8> dma_logging;
    shared<u8> artificial_failure_mode;
    shared_flags<injected_errors> injected_error_types;
    shared_flags<diags_flags> diags_options;
};

extern io_path_vars IoPathVars;

inline u32 average_host_queue_depth()
{
    return IoPathVars.average_cmds / AVERAGE_WEIGHT;
}

}  // namespace tarvo
