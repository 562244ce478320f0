// Requests that wait for a line. They are parked until it is released, and the Parse task goes on with others.
//
// All of it needs the global lock. A request is looked at and parked in one hold of it, so that no release falls
// between the two. A release only makes requests ready; the Parse task executes them again from the start.
#pragma once
#include "firmware/cache/lines/line_table.h"

namespace tarvo {

// Parse task. Unlocks the request's lines and parks it: for write lines, or else for its `blocking_line`. It may give
// the lock up afterwards.
void queue_cache_retry(logical_request *lreq, cache_wait_kind kind);

// A parked request needs some of the lines clean, and has found them written again after its first wait.
bool others_keep_lines_clean(const logical_request *lreq);

// The line's flush or fill has ended.
void signal_waiting_requests(u32 line, cache_wait_kind kind);

// A write line has become free, or so many are stuck that writes need none.
void signal_write_lines_free();

inline bool requests_wait_for_lines()
{
    return (cache.task_wait_status & CACHE_WAITING_FOR_LINES) != 0;
}

// Some request is parked or ready.
bool cache_has_parked_requests();

// Parse task, with or without the lock. Executes the requests that can go on.
void dispatch_cache_retries();

}  // namespace tarvo
