// Noticing sequential reads, and staying ahead of them. Parse task, global lock held.
#pragma once
#include "firmware/base/records.h"

namespace tarvo {

// The functions below are only for a request of which this is true, with its lines and the next one looked up.
bool read_ahead_wanted(const logical_request *lreq);

// The request continues a stream that has gone on long enough for a fill.
bool ra_threshold_reached(logical_request *lreq);

// A request that has met no real line leaves virtual ones, which are one deeper than those that it has met.
void note_miss(logical_request *lreq);

// Has a request that begins where this one ends count as part of a stream.
void create_virt_entry_after_this_lreq(const logical_request *lreq);

// For a request whose lines are cached or being filled. Leaves a read-ahead in its `linked_request`, if one is due.
void cache_generate_read_ahead(logical_request *lreq);

}  // namespace tarvo
