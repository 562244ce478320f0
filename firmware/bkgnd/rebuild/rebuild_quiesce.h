// What a high rebuild priority buys: shorter queues for the host, and windows in which its I/O is held back.
#pragma once
#include "firmware/base/records.h"

namespace tarvo {

// Any context. True while host I/O to the drive has to wait.
bool is_disk_io_quiesced_for_rebuild(unsigned drive);

// Once a heartbeat while a rebuild runs: opens a window when the rebuild needs one.
void quiesce_for_rebuild();

// For each completed drive request, with its logical request's request_type: host I/O that is still draining
// prolongs the window.
void update_rebuild_quiescing_end(unsigned drive, u32 request_type);

// Sets the queue limits of the drives that the rebuild uses, or lifts them when there is none or its priority is low.
void check_rebuild_qdepth();

// Close the window and open no other before the next iteration, because the rebuild itself waits for host I/O.
// They take the global lock: hold no other.
void rebuild_quiesce_cancel();
void rebuild_quiesce_cancel_on_blocking_io(u32 request_type_of_waiter);

// For the rebuild itself: an iteration has come back, and so many blocks are done.
void rebuild_quiesce_allow();
void rebuild_quiesce_count_blocks(u32 blocks);
bool rebuild_quiesce_window_open();

// The background task does not run, so there is nothing to hold the host back for.
void rebuild_quiesce_cancel_for_pause();

void print_rebuild_quiesce_progress();

}  // namespace tarvo
