// All that the floors below may tell the cache or ask of it. The flags that they read are in records/cache_state.h.
#pragma once
#include "firmware/base/records.h"

namespace tarvo {

// ---- Requests.

// Completion tells of the end of a write that went past the cache, of a move between host and lines, and of a read that
// filled lines.
void cache_write_through_complete(logical_request *lreq);
void cache_dma_complete(logical_request *lreq);
void read_fill_complete(logical_request *lreq);

// Dispatch tells of a flush write that is about to be queued, and the cache may mark it as prioritized.
void check_flush_prioritization_needed(logical_request *flush);

// ---- Volumes.

// The configuration has changed: builds the line tables for it, and tells whether it could.
[[nodiscard]] bool initialize_cache_from_record();

// A volume has come back with other disks: of its lines only the dirty blocks still hold.
void drop_clean_blocks_of_volume(u8 unit);

// A volume has changed its state and can be written: gives lines whose flush has failed another try.
void reset_flush_errors();

// A mirror's surface scan asks whether dirty lines over this range explain a difference between its copies.
bool check_inconsistency_expected_due_to_new_dirt(u8 unit, u64 block, u32 count);

// ---- The configuration area at the start of backed memory, which ties preserved data to its volumes.

// The configuration has changed: the area gets its signature, and its volumes.
[[nodiscard]] bool write_config_signature();

// Tells of each save of the record before the drives get it, with the global lock held, and again when they have it.
void note_save_in_cache();
void note_save_done_in_cache();

// The start of the controller's memory asks whether the cache's signature has outlived the loss of power.
[[nodiscard]] bool check_cache_id();

// ---- The memory itself.

// The board has seen an ECC error in it.
constexpr u8 CACHE_ERROR_ON_READ = 0x80;
void log_parity_error(u64 address, u32 length, u8 direction);

// A memory pool that lives in cache memory takes its elements.
void *cmm_alloc(u32 count);  // nothing that runs calls it

}  // namespace tarvo
