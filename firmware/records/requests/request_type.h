// The bits of logical_request::request_type. Some say two things at once, and have a name for each.
#pragma once
#include "firmware/base/flag_set.h"

namespace tarvo {

using lreq_type = flag_set<struct lreq_type_tag, u32>;

constexpr lreq_type RT_HOST{0x1};            // a command of the host
constexpr lreq_type RT_HOST_ADDRESSES{0x2};  // its list names the host command's buffer
constexpr lreq_type RT_HOST_COMMAND = RT_HOST | RT_HOST_ADDRESSES;

constexpr lreq_type RT_CACHE_FLUSH{0x4};                  // a write of the Flush task
constexpr lreq_type RT_CACHE_ADDRESSES = RT_CACHE_FLUSH;  // its list names cache memory

constexpr lreq_type RT_REPEATED{0x8};  // executed again, so an earlier try may have torn its rows
constexpr lreq_type RT_RESET_RECOVERY{0x10};
constexpr lreq_type RT_CACHE_RETRY{0x20};   // executed again, keeping its cache fields
constexpr lreq_type RT_PARITY_FLUSH{0x40};  // a flush to a parity volume whose data is in controller memory already

constexpr lreq_type RT_TIMED_READ{0x80};  // the elevator watches its latency
constexpr lreq_type RT_PLAIN_COMPLETION =
    RT_TIMED_READ;  // RT_CACHE_FLUSH and RT_TASK_WAITS don't affect its completion

constexpr lreq_type RT_COUNTED_READ{0x100};   // counted in active_host_read_count
constexpr lreq_type RT_COUNTED_WRITE{0x200};  // counted in active_write_thru_count
constexpr lreq_type RT_READ_FILL{0x400};      // a read fill or read-ahead of the cache
constexpr lreq_type RT_ERROR_RETRY{0x800};    // a retry or regeneration read of the Error task
constexpr lreq_type RT_SURFACE_ANALYSIS{0x1000};

constexpr lreq_type RT_EXPANSION{0x2000};
constexpr lreq_type RT_CALLBACK_BEFORE_WAKE = RT_EXPANSION;  // second_callback runs before the waiting task is woken

constexpr lreq_type RT_REBUILD{0x4000};
constexpr lreq_type RT_NO_STRIPE_LOCK{0x8000};

constexpr lreq_type RT_TASK_WAITS{0x10000};  // completion wakes wake_id and leaves the request to it

constexpr lreq_type RT_OLD_LAYOUT{0x20000};  // mapped through the layout that an expansion is replacing
constexpr lreq_type RT_PRIORITIZED{0x40000};
constexpr lreq_type RT_CACHE_FILL{0x80000};

constexpr lreq_type RT_NO_ERROR_LOG{0x100000};
constexpr lreq_type RT_NO_RECOVERY = RT_NO_ERROR_LOG;  // a failed internal command doesn't go to the Error task
constexpr lreq_type RT_STRICT_READ{0x200000};          // a recovered error counts as a failure
constexpr lreq_type RT_NO_RETRY_MASK = RT_RESET_RECOVERY | RT_NO_RECOVERY | RT_STRICT_READ;

constexpr lreq_type RT_COALESCED{0x400000};
constexpr lreq_type RT_FORCED_TO_MEDIA{0x800000};   // a write that is answered only when no loss of power can undo it
constexpr lreq_type RT_CONTROLLER_SCSI{0x1000000};  // a SCSI command that the controller answers itself
constexpr lreq_type RT_READ_WRITE{0x2000000};       // a read or write with blocks
constexpr lreq_type RT_SCSI_MASK = RT_CONTROLLER_SCSI | RT_READ_WRITE;

constexpr lreq_type RT_UNSERVED_LUN{0x10000000};      // the host used a form of address that isn't served
constexpr lreq_type RT_RAW_ERRORS = RT_UNSERVED_LUN;  // no recovery: a drive's error goes to the originator as it is
constexpr lreq_type RT_PRIORITY_CLASS = RT_UNSERVED_LUN;  // the elevator serves it first
constexpr lreq_type RT_OWN_TIMEOUT{0x8000000};
constexpr lreq_type RT_OWN_TIMEOUT_MASK{0x1C000000};  // any of these: the drive request's timeout_value counts

constexpr lreq_type RT_MESSAGE{0x20000000};             // a CISS message
constexpr lreq_type RT_PHYSICAL_DEVICE{0x40000000};     // a host's SCSI command for a physical device
constexpr lreq_type RT_FREE_AT_COMPLETION{0x80000000};  // an internal command that nobody waits for

// ---- What several bits say together

constexpr bool is_scsi_command(lreq_type type)
{
    return type.has(RT_SCSI_MASK);
}

// A write of the Flush task that is to be completed as one.
constexpr bool completes_as_flush(lreq_type type)
{
    return type.has(RT_CACHE_FLUSH) && !type.has(RT_PLAIN_COMPLETION);
}

constexpr bool completion_wakes_task(lreq_type type)
{
    return type.has(RT_TASK_WAITS) && !type.has(RT_PLAIN_COMPLETION);
}

// The cache, a waiting task or the expansion has to hear of its end first.
constexpr bool has_special_completion(lreq_type type)
{
    return type.has(RT_READ_FILL | RT_TASK_WAITS | RT_OLD_LAYOUT);
}

// Completing such a request takes more than an interrupt may do.
constexpr bool needs_complete_task(lreq_type type)
{
    return type.has(RT_CACHE_FLUSH) || has_special_completion(type);
}

// The request in logical_request::next completes with it.
constexpr bool completes_as_chain(lreq_type type)
{
    return type.has_all(RT_RESET_RECOVERY | RT_RAW_ERRORS);
}

// The host waits for it, or for something that it holds up.
constexpr bool is_urgent(lreq_type type)
{
    return type.has(RT_HOST | RT_PRIORITIZED);
}

constexpr bool is_flush_without_priority(lreq_type type)
{
    return type.has(RT_CACHE_FLUSH) && !type.has(RT_PRIORITIZED);
}

// A cache flush that nobody is known to wait for. These go to the low-priority queue.
constexpr bool is_unhurried_flush(lreq_type type)
{
    return type.has(RT_CACHE_FLUSH) && !is_urgent(type);
}

constexpr bool latency_is_watched(lreq_type type)
{
    return type.has(RT_HOST | RT_TIMED_READ);
}

constexpr bool competes_with_rebuild(lreq_type type)
{
    return type.has(RT_READ_WRITE) && !type.has(RT_REBUILD);
}

constexpr bool may_wait_for_rebuild(lreq_type type)
{
    return competes_with_rebuild(type) && !type.has(RT_TASK_WAITS);
}

constexpr bool is_rebuild_or_expansion(lreq_type type)
{
    return type.has(RT_REBUILD | RT_EXPANSION);
}

// A write that must make its parity from the data alone.
constexpr bool distrusts_old_parity(lreq_type type)
{
    return type.has(RT_REPEATED | RT_EXPANSION);
}

constexpr bool has_own_timeout(lreq_type type)
{
    return type.has(RT_OWN_TIMEOUT_MASK);
}

constexpr bool forbids_drive_retries(lreq_type type)
{
    return type.has(RT_NO_RETRY_MASK);
}

constexpr bool forbids_recovery(lreq_type type)
{
    return type.has(RT_RESET_RECOVERY | RT_NO_RECOVERY);
}

// Of a pass-through: the host is shown the device's own answer.
constexpr bool passes_errors_through(lreq_type type)
{
    return type.has(RT_RAW_ERRORS | RT_PHYSICAL_DEVICE);
}

constexpr bool list_names_cache_memory(lreq_type type)
{
    return type.has(RT_CACHE_ADDRESSES | RT_CACHE_FILL);
}

constexpr bool list_has_bus_addresses(lreq_type type)
{
    return type.has(RT_HOST_ADDRESSES | RT_EXPANSION) || list_names_cache_memory(type);
}

// Whether a drive's statistics count its drive requests.
constexpr bool statistics_count_writes(lreq_type type)
{
    return type.has(RT_READ_WRITE | RT_TASK_WAITS | RT_TIMED_READ | RT_CACHE_FLUSH | RT_HOST);
}

constexpr bool statistics_count_reads(lreq_type type)
{
    return statistics_count_writes(type) || type.has(RT_READ_FILL);
}

}  // namespace tarvo
