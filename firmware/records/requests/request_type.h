// The bits of logical_request::request_type. Some say two things at once, and have a name for each.
#pragma once
#include "platform/types.h"

namespace tarvo {

constexpr u32 RT_HOST = 0x1;            // a command of the host
constexpr u32 RT_HOST_ADDRESSES = 0x2;  // its list names the host command's buffer
constexpr u32 RT_HOST_COMMAND = RT_HOST | RT_HOST_ADDRESSES;

constexpr u32 RT_CACHE_FLUSH = 0x4;                 // a write of the Flush task
constexpr u32 RT_CACHE_ADDRESSES = RT_CACHE_FLUSH;  // its list names cache memory

constexpr u32 RT_BACKGROUND = 0x8;  // background work, or a repeated flush or parity operation
constexpr u32 RT_RESET_RECOVERY = 0x10;
constexpr u32 RT_CACHE_RETRY = 0x20;   // executed again, keeping its cache fields
constexpr u32 RT_PARITY_FLUSH = 0x40;  // a flush to a parity volume whose data is in controller memory already

constexpr u32 RT_TIMED_READ = 0x80;                 // the elevator watches its latency
constexpr u32 RT_PLAIN_COMPLETION = RT_TIMED_READ;  // RT_CACHE_FLUSH and RT_TASK_WAITS don't affect its completion

constexpr u32 RT_COUNTED_READ = 0x100;   // counted in active_host_read_count
constexpr u32 RT_COUNTED_WRITE = 0x200;  // counted in active_write_thru_count
constexpr u32 RT_READ_FILL = 0x400;      // a read fill or read-ahead of the cache
constexpr u32 RT_ERROR_RETRY = 0x800;    // a retry or regeneration read of the Error task
constexpr u32 RT_SURFACE_ANALYSIS = 0x1000;

constexpr u32 RT_EXPANSION = 0x2000;
constexpr u32 RT_CALLBACK_BEFORE_WAKE = RT_EXPANSION;  // second_callback runs before the waiting task is woken

constexpr u32 RT_REBUILD = 0x4000;
constexpr u32 RT_NO_STRIPE_LOCK = 0x8000;

constexpr u32 RT_TASK_WAITS = 0x10000;           // completion wakes wake_id and leaves the request to it
constexpr u32 RT_DIRECT_BUFFER = RT_TASK_WAITS;  // its list holds the firmware's own pointers

constexpr u32 RT_OLD_LAYOUT = 0x20000;  // mapped through the layout that an expansion is replacing
constexpr u32 RT_PRIORITIZED = 0x40000;
constexpr u32 RT_CACHE_FILL = 0x80000;

constexpr u32 RT_NO_ERROR_LOG = 0x100000;
constexpr u32 RT_NO_RECOVERY = RT_NO_ERROR_LOG;  // a failed internal command doesn't go to the Error task
constexpr u32 RT_STRICT_READ = 0x200000;         // a recovered error counts as a failure
constexpr u32 RT_NO_RETRY_MASK = RT_RESET_RECOVERY | RT_NO_RECOVERY | RT_STRICT_READ;

constexpr u32 RT_COALESCED = 0x400000;
constexpr u32 RT_CONTROLLER_SCSI = 0x1000000;  // a SCSI command that the controller answers itself
constexpr u32 RT_READ_WRITE = 0x2000000;       // a read or write with blocks
constexpr u32 RT_SCSI_MASK = RT_CONTROLLER_SCSI | RT_READ_WRITE;

constexpr u32 RT_UNSERVED_LUN = 0x10000000;         // the host used a form of address that isn't served
constexpr u32 RT_RAW_ERRORS = RT_UNSERVED_LUN;      // no recovery: a drive's error goes to the originator as it is
constexpr u32 RT_PRIORITY_CLASS = RT_UNSERVED_LUN;  // the elevator serves it first
constexpr u32 RT_OWN_TIMEOUT = 0x8000000;
constexpr u32 RT_OWN_TIMEOUT_MASK = 0x1C000000;  // any of these: the drive request's timeout_value counts

constexpr u32 RT_MESSAGE = 0x20000000;             // a CISS message
constexpr u32 RT_PHYSICAL_DEVICE = 0x40000000;     // a host's SCSI command for a physical device
constexpr u32 RT_FREE_AT_COMPLETION = 0x80000000;  // an internal command that nobody waits for

}  // namespace tarvo
