// All that the floors below may tell the volumes or ask of them. It is nearly all about drives that fail.
#pragma once
#include "firmware/base/records.h"
#include "firmware/protocol/failure_reason.h"

namespace tarvo {

struct drive_error_entry;

// ---- A drive request on its way.

// Dispatch asks before a request goes to a drive that has entries in the media error list. True: it reads a known bad
// block, and has been given a medium error; the caller completes it.
[[nodiscard]] bool short_circuit_ure(preq_struct *preq);

// Completion asks, in any context, for a drive request that is about to complete. True when it is a host's write that
// has to wait for a save of the record, and the Error task has taken it.
[[nodiscard]] bool hold_write_until_saved(preq_struct *preq);

// ---- A drive request that did not end well. Any context.

// Completion tells these three of each, since recovery decides by a drive's history. The first keeps those that matter
// in the media error list. The second logs the request's error or, without a request, the given entry. The third counts
// it, and also turns the abort of a request that has timed out into a time-out.
void log_media_error(const preq_struct *failed);
void log_drive_error(const preq_struct *failed, const drive_error_entry *entry = nullptr);
void monitor_stats(preq_struct *failed);

// Two drive indexes have changed places, and what is known of the blocks of their drives goes along. Global lock held.
void exchange_media_errors(unsigned one, unsigned other);

// The drive has failed a flush, and dropped what it could not write. Global lock held.
void note_lost_writes(unsigned drive);

// Completion and dispatch hand the Error task a request that only the volume's redundancy can still serve.
void queue_recovery(preq_struct *failed);

// The time-out stages tell before they abort or reset. True would mean that it has dealt with the request; it does
// nothing.
[[nodiscard]] bool handle_link_fault(preq_struct *timed_out, u8 reason);

// ---- A drive that is lost.

// The port layer, or the test after a bus reset, has given the drive up. Ends its outstanding requests, fails it in
// every volume, asks for spares and saves the record. Calls itself if that lets go a drive whose failure was predicted.
// `failed` may be null. Any context; hold no lock but the global one, which is dropped on the way.
void fail_drive(unsigned drive, preq_struct *failed, failure_reason reason);

// The drive has turned out to be sanitizing itself, so no volume may use it. Any context; saves the record.
void drive_go_offline(unsigned drive, failure_reason reason);

}  // namespace tarvo
