// The console's logs of completed requests. Times are those of the fine timer.
#pragma once
#include "firmware/base/records.h"
#include "firmware/records/requests/request_status.h"
#include "firmware/records/requests/request_type.h"
#include "firmware/runtime/console/log_ring.h"

namespace tarvo {

struct lreq_log_entry {
    u8 unit;
    u8 command;  // of a SCSI command that moves no blocks, its opcode
    request_status status;
    u8 cache_waits;
    u16 queue_depth;
    u32 submit_time;
    u32 completion_time;
    u32 count;
    u32 host_count;  // less than `count` when the cache has widened a read
    lreq_type type;
    u32 sampled_word;
    u64 block;
};
static_assert(sizeof(lreq_log_entry) == 40);

struct preq_log_entry {
    u32 drive;
    u8 opcode;
    request_status status;
    u32 outstanding;
    u32 waiting;
    u32 submit_time;
    u32 completion_time;
    u32 count;
    lreq_type type;
    u64 block;
    u8 encryption[24];  // this controller has none
};
static_assert(sizeof(preq_log_entry) == 64);

// A request that takes longer is the last in both logs, which so keep what led up to it. The console sets it while
// completions read it.
struct latency_limit {
    shared<u32> ticks;  // 0: none
    shared<bool> locks_up;
};

extern log_ring<lreq_log_entry> lrequest_log;
extern log_ring<preq_log_entry> prequest_log;
extern latency_limit lrequest_log_max_latency;
extern latency_limit prequest_log_max_latency;

// The address of a word that is noted with each logical request, or 0.
extern shared<u64> lrequest_log_global_ptr;

// Any context, while IoPathVars.logical_logging or request_logging is set.
void log_lreq(const logical_request *lreq);
void log_preq(const preq_struct *preq, u32 completion_time);

// When the host's command arrived. The firmware's own requests have a start only while they are logged: else `now`.
u32 start_time_of(const logical_request *lreq, u32 now);

}  // namespace tarvo
