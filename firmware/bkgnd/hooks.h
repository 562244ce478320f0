// All that the floors below may tell the background work or ask of it. How far each job has come is in records/.
#pragma once
#include "firmware/base/records.h"
#include "firmware/protocol/bmic/erase_buffer.h"
#include "firmware/records/requests/request_type.h"

namespace tarvo {

// ---- Pausing, for whoever changes the drives or the volumes under the background task.

// Any task but the background task. Returns when no background work is in flight; drops the global lock meanwhile.
void background_suspend();
void background_resume();

// Any context. For a step of the background task, or recovery on its behalf, that can take long and be cut short.
// Whoever asks for a pause waits for the step's end, and so do the stop and a host request to blocks that an expansion
// has yet to move.
[[nodiscard]] bool background_task_is_awaited();

// ---- Hot plug, told by the port layer.

// PAL_EVENT task. A device has arrived, has left, or has broadcast an asynchronous event.
void handle_device_hot_plug(unsigned device);
void handle_device_hot_removal(unsigned device, unsigned path);
void handle_device_bae(pal_evt *event);

// Any context. A device has lost one of its paths: puts box, bay, index and path into the event and returns the path.
u8 handle_device_path_hot_removal(pal_evt *event);

// ---- A drive that leaves its volumes ends the work on it.

// Global lock held. The drive is leaving the volume (null: every volume) and will miss writes: whatever has been
// rebuilt on it no longer counts, now or after a restart.
void rebuild_forget_progress(unsigned drive, const logical_data *volume);

// Ends the erase of the drive, or with MAX_DRIVES of the unit.
void erase_abort(unsigned unit, unsigned drive, erase_code reason);

// ---- The windows in which a rebuild holds the host's I/O back.

// The drives' queues ask, in any context. True while host I/O to the drive has to wait.
bool is_disk_io_quiesced_for_rebuild(unsigned drive);

// Completion tells of each drive request, with its logical request's request_type: host I/O that is still draining
// prolongs the window.
void update_rebuild_quiescing_end(unsigned drive, lreq_type request_type);

// The rebuild itself waits for memory or a stripe lock that held I/O may have: these close the window and open no other
// before the next iteration. They take the global lock: hold no other.
void rebuild_quiesce_cancel();
void rebuild_quiesce_cancel_on_blocking_io(lreq_type request_type_of_waiter);

// ---- Surface scan and expansion.

// The configuration has changed: forgets every scan. With background work paused, or from the background task.
void surface_restart();

// The volume's redundancy is no longer trusted, and is built again from the start.
void surface_reinitialize(logical_data *volume);

// Any context. A level calls it once for each of its num_surface_operations, also for those it could not start.
void handle_completing_non_blocking_surface_io(unsigned unit);

// Completion tells of the end of a request to the old layout of an expanding unit, which the move may be waiting for.
void expand_dequeue_req_for_old_cfg(logical_request *lreq);

// ---- The cache.

// A flush has ended whose blocks were written again meanwhile, so the copies of a mirror may differ there for now.
void notify_new_dirt_cleared(unsigned unit, u64 block, u32 count);

// The cache has looked at its state anew: recomputes whether an expansion may start.
void expand_update_status();

// The start has restored dirty lines: drops those of mirrors that the load has joined again. True when there were any.
[[nodiscard]] bool check_invalidate_cache_for_remerged_units();

// The start has found preserved data: takes an expansion's progress from it, and tells whether there was any.
[[nodiscard]] bool expand_read_progress_from_cache();

// The start has found words of the memory that can't be read. When all that it holds belongs to an expansion, this
// makes them readable again, and tells whether the expansion can go on without what they had.
[[nodiscard]] bool expand_mends_memory();

// The progress that expand_read_progress_from_cache() has found belongs to the unit at the head of the record's queue,
// whatever has happened to other volumes.
bool expand_progress_fits_record();

// ---- Health. Identification has a new drive's wear and age looked at, in task context.

void check_drive_workload_page(unsigned drive);
void check_initial_drive_power_on_hours(unsigned drive);

// ---- Rapid parity initialisation, for which this controller has no engine.

// Identification, completion and the volume states call these where such an engine would act. They do nothing.
void RPI_check_drive_capability();
void RPI_complete_request();
void RPI_remove_drive(unsigned drive);

// A spare comes in. True when the unit came from the drives in one of the two initialisation states: the drive then
// gets no rebuild.
[[nodiscard]] bool RPI_add_drive(unsigned drive, unsigned unit);

}  // namespace tarvo
