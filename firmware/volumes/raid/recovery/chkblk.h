// The media error list: blocks that drives have had trouble with. A read of one that is known to be bad is answered
// from here, and one that has been rewritten is tested again in the background. It lives in memory only.
// Every routine takes the global lock when the caller hasn't.
#pragma once
#include "firmware/base/records.h"
#include "firmware/volumes/hooks.h"

namespace tarvo {

constexpr unsigned MEDIA_ERROR_ENTRIES = 100;

enum media_error_flag : u8 {
    MEF_UNDER_TEST = 0x01,
    MEF_UNREADABLE = 0x02,
    MEF_INFO_VALID = 0x04,     // the entry stands for the one block `info`
    MEF_CANNOT_FIX = 0x08,     // a repair or a test has failed, so it isn't tested again before it is written
    MEF_READS_REFUSED = 0x10,  // the drive isn't asked for it any more, though it may still have the old data
    MEF_MARKED_BAD = 0x20,     // the controller has made it unreadable on the drive: the old data is gone
    MEF_FROM_DRIVE_SCAN = 0x40,
};

struct media_error {
    u32 count;  // 0: the entry is free
    u32 drive;
    u8 flags;
    u64 block;  // the first of the failed request
    u64 info;   // the one that the drive named
};

// The qualifier of the medium errors that are made up from this list.
constexpr u8 ASCQ_KNOWN_BAD_BLOCK = 0xEE;

void chkblk_restart();

void log_bad_block(unsigned drive, u64 block, u64 info, u32 count, u8 flags);

// Whether the block is MEF_MARKED_BAD: no read will ever give its old data.
bool known_bad_block(unsigned drive, u64 block);
void mark_media_error_unfixable(unsigned drive, u64 block);

// The blocks have been rewritten.
void delete_media_errors(unsigned drive, u64 first, u32 count);
void delete_all_media_errors(unsigned drive);

// Background task: tests one entry again.
void check_media_errors();

// All ones for a unit that cannot exist.
u32 count_bad_blocks_in_volume(unsigned unit);
u32 get_media_error_count();

// Prints the log. False when it is empty.
[[nodiscard]] bool print_chkblk();

}  // namespace tarvo
