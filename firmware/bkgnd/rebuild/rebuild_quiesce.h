// What a high rebuild priority buys: shorter queues for the host, and windows in which its I/O is held back.
#pragma once
#include "firmware/base/records.h"
#include "firmware/bkgnd/hooks.h"

namespace tarvo {

// Once a heartbeat while a rebuild runs: opens a window when the rebuild needs one.
void quiesce_for_rebuild();

// Sets the queue limits of the drives that the rebuild uses, or lifts them when there is none or its priority is low.
void check_rebuild_qdepth();

// For the rebuild itself: an iteration has come back, and so many blocks are done.
void rebuild_quiesce_allow();
void rebuild_quiesce_count_blocks(u32 blocks);
bool rebuild_quiesce_window_open();

// The background task does not run, so there is nothing to hold the host back for.
void rebuild_quiesce_cancel_for_pause();

void print_rebuild_quiesce_progress();

}  // namespace tarvo
