// The logical request, which carries every piece of work done on a volume or on behalf of a task.
#pragma once
#include "firmware/base/limits.h"
#include "firmware/protocol/bmic/opcodes.h"
#include "firmware/records/requests/dma_status.h"
#include "firmware/records/requests/host_transport.h"
#include "firmware/records/requests/request_status.h"
#include "firmware/records/requests/request_type.h"

namespace tarvo {

// Bits of logical_request::flags.
using lreq_flags = flag_set<struct lreq_flags_tag, u8>;
constexpr lreq_flags LREQ_RESERVED{0x01};  // one task's own
constexpr lreq_flags LREQ_PHYSICAL_IN_USE{0x02};
constexpr lreq_flags LREQ_SG_ALLOCATED{0x08};

// The bit of logical_request::recovery_flags.
using lreq_recovery_flags = flag_set<struct lreq_recovery_flags_tag, u8>;
constexpr lreq_recovery_flags LREQ_IN_RECOVERY{0x80};

constexpr u8 QUEUE_ATTRIBUTE_SIMPLE = 4;
constexpr u8 NO_FATAL_DRIVE = 255;
constexpr u16 WAKE_NOBODY = 19;

// What a completion callback wants done with its request.
enum callback_result : int {
    CALLBACK_KEEP = 0,
    CALLBACK_FREE = 1,
    CALLBACK_CONTINUE = 2,
};

using logical_callback = callback_result (*)(logical_request *lreq, void *private_data, request_status status);

constexpr unsigned MAX_REQUEST_CACHE_LINES = 68;

// What a read of the host was, while it reads a wider range to fill lines.
struct host_range {
    u64 block;
    u32 block_count;
    u32 sg_count;
    sg_element *sg;
    lreq_type request_type;
};

// The cache's notes on a request.
struct cache_part {
    u64 cache_line;  // the tag of its first line
    u8 line_offset;
    u8 cache_waits;            // bit n: it has had a wait of kind n
    bool stuck_lines_retried;  // it has given them their one other try
    bool keeps_lines_clean;    // writes into its lines go past the cache until it goes on
    u32 line_count;
    u32 blocking_line;
    u32 looked_up;          // the entries of `cache_lines` that it holds locked
    u64 looked_up_in_hold;  // and the hold of the global lock, by `global_lock_releases`
    u32 cache_lines[MAX_REQUEST_CACHE_LINES];

    // Of a flush.
    u32 first_line_index;
    u32 flush_start_time;  // on the fine timer

    // Of a fill.
    u32 fill_line_count;
    host_range saved;
    sg_element sg[MAX_REQUEST_CACHE_LINES];
};

// Owned by the path that holds it. It comes from the pool with whatever sanitize_logical_request doesn't clear.
struct logical_request {
    bool is_free;  // under the pool's lock
    u8 unit;
    u8 command;  // BMIC_*
    shared_flags<request_status> status;
    u8 retry_count;  // times that the whole request may still be executed again
    lreq_flags flags;
    u8 lreq_log_enabled;
    u8 queue_attribute;
    shared<u8> fatal_phys_drive;
    shared_flags<lreq_type> request_type;
    host_part host;
    preq_struct *physical;  // paired with it for good

    logical_callback callback;
    void *private_data;
    void (*second_callback)(logical_request *lreq, void *user_data);  // runs once, before `callback`
    void *user_data;
    shared<u16> wake_id;  // the task that waits for it, or WAKE_NOBODY

    u8 cdb[16];
    u64 block;        // of a management command: its parameter
    u32 block_count;  // of a management command: the bytes that the host announced

    shared<u32> physical_count;  // drive requests still to complete, and one for what has yet to be mapped
    u32 mapped_blocks;           // of a read or write; the rest may be waiting for memory
    logical_data *volume;        // the layout that it is mapped through

    u8 extra_retry_count;
    u8 QueueByte;
    u8 msix_vector;
    shared_flags<lreq_recovery_flags> recovery_flags;
    shared<u8> recovery_repeats;  // cleared when a request that is not background work fails
    u32 start_time;               // on the fine timer; valid with lreq_log_enabled

    u32 buffer_size;
    void *buffer;  // from the heap; freed with the request

    logical_request *next;        // of a chain that completes together, or in the expansion's list of RT_OLD_LAYOUT
    logical_request *previous;    // in that list
    logical_request *retry_link;  // in the retry list, or waiting for the cache
    logical_request *next_dispatch;
    logical_request *linked_request;  // the read-ahead that the cache wants sent; a read-ahead has itself

    dma_status wcxc_transfer_status;

    u32 sg_count;
    sg_element *sg;  // simple_array, the host's own list, or a heap block when sg_count is above INLINE_SG_ELEMENTS
    sg_element simple_array[INLINE_SG_ELEMENTS];

    cache_part cache;
};

// Makes one of the firmware's own buffers the request's data.
inline void set_single_sg(logical_request *lreq, const void *buffer, u32 bytes)
{
    lreq->simple_array[0] = {address_of(buffer), bytes, 0};
    lreq->sg = lreq->simple_array;
    lreq->sg_count = 1;
}

}  // namespace tarvo
