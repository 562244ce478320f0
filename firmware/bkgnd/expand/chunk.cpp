// A chunk is read through the old layout into backed memory, and written from there through the new one, often over
// the very blocks that it came from. Each step is checkpointed before anything relies on it:
//
//   CHUNK_TO_READ     the old layout has the chunk; a start reads it again
//   CHUNK_IN_BUFFER   only the buffer is sure to have it; a start writes it again
//   the next chunk    the drives have it for good, and only now may the host touch it
//
// The host is kept out of the chunk by host_requests.cpp. The move's own requests take stripe locks like any other,
// since the chunk may share a row of the old layout with blocks that the host is writing.
#include "firmware/bkgnd/expand/chunk.h"

#include <algorithm>
#include <bit>

#include "firmware/base/arithmetic.h"
#include "firmware/bkgnd/expand/checkpoint.h"
#include "firmware/bkgnd/expand/host_requests.h"
#include "firmware/bkgnd/hooks.h"
#include "firmware/bkgnd/surface/surface.h"
#include "firmware/board/halapi/dma.h"
#include "firmware/cache/cache_memory.h"
#include "firmware/commands/hooks.h"
#include "firmware/drives/drive/cache_epoch.h"
#include "firmware/drives/drive/drive_cache.h"
#include "firmware/records/drives/drive_parms.h"
#include "firmware/records/io_path.h"
#include "firmware/records/requests/logical_pool.h"
#include "firmware/records/requests/logical_request.h"
#include "firmware/records/requests/retry_counts.h"
#include "firmware/records/volumes/expand_progress.h"
#include "firmware/records/volumes/membership.h"
#include "firmware/runtime/resource/buffers.h"
#include "firmware/runtime/resource/console_output.h"
#include "firmware/runtime/tasks/task_control.h"
#include "firmware/runtime/tasks/wait.h"
#include "firmware/volumes/raid/common/nwy_zones.h"
#include "firmware/volumes/raid/common/raid_api.h"
#include "firmware/volumes/raid/recovery/mark_bad.h"
#include "firmware/volumes/raid/state/fail_drive.h"
#include "firmware/volumes/raid/state/write_hold.h"
#include "firmware/volumes/ris/save_ris.h"

namespace tarvo {
namespace {

constexpr u32 MOST_BLOCKS_PER_REQUEST = 8192;
constexpr u32 CLEARED_END_BLOCKS = 2048;
constexpr unsigned SKIPS_PER_STEP = 8192;
constexpr unsigned SKIPS_BETWEEN_RESTS = 2048;

logical_request *expand_logical;
u32 bkgnd_relinquish_counter;

// What the buffer has of a chunk that is being read. A disk may take long to fail each of its blocks, and whoever waits
// for the background task needn't wait for the end of that.
struct {
    u32 blocks;
    unreadable_blocks lost;
} read_so_far;

u64 buffer_address(u64 block_in_buffer)
{
    return wcxc_ram_start + xp.buffer + block_in_buffer * BLOCK_BYTES;
}

void clear_buffer(u32 first, u32 count)
{
    // The engine has ended the fill when it returns, and an error in the memory is latched.
    dma_status record = {.sequence_count = 1};
    (void)DMA_PatternFill(0, 0, 0, buffer_address(first), count * BLOCK_BYTES, &record);
}

// ---- Reading and writing.

struct transfer {
    u8 command;
    u64 block;
    u32 count;
    u32 first_in_buffer;

    logical_data *layout() const { return command == BMIC_READ ? unit_old_cfg(xp.unit) : unit_cfg(xp.unit); }
};

[[nodiscard]] request_status execute(const transfer &piece)
{
    logical_request *lreq = expand_logical;
    lreq->retry_count = LOGICAL_RETRIES;
    for (bool again = false;; again = true, lreq->retry_count--) {
        lreq->request_type = RT_READ_WRITE | RT_TASK_WAITS | RT_EXPANSION | bit_if(again, RT_REPEATED);
        lreq->command = piece.command;
        lreq->status = STATUS_GOOD;
        lreq->unit = xp.unit;
        lreq->volume = piece.layout();
        lreq->block = piece.block;
        lreq->block_count = piece.count;
        lreq->wake_id = TASK_BKGND;
        set_single_sg(lreq, bytes_at(buffer_address(piece.first_in_buffer)), piece.count * BLOCK_BYTES);

        execute_logical_request(lreq);
        suspend_until_complete();
        if (!(lreq->status & STATUS_RETRY) || lreq->retry_count == 0)
            return lreq->status;
    }
}

// Calls `each` with pieces of whole rows, until it returns false.
template <typename Action>
bool in_pieces(const transfer &whole, Action each)
{
    const u32 row = std::clamp(whole.layout()->blocks_per_row, 1u, MOST_BLOCKS_PER_REQUEST);
    const u32 most = MOST_BLOCKS_PER_REQUEST / row * row;
    for (u32 done = 0; done < whole.count; done += most)
        if (!each(transfer{whole.command, whole.block + done, std::min(most, whole.count - done), done}))
            return false;
    return true;
}

// A block that its drive refuses is lost, but not the volume with it. A drive may take a large physical sector only
// whole, so the search for the block goes by halves.
bool write_what_drives_take(const transfer &piece, unreadable_blocks &lost)
{
    const bool written = !status_failed(execute(piece));
    if (cache_memory_failed() || (!written && piece.layout()->volume_state == VOL_FAILED))
        return false;
    if (written)
        return true;
    if (piece.count == 1) {
        UART_Print(0, "Expansion could not write U%02u LBA=0x%lX\n", xp.unit.get(), piece.block);
        return lost.add(piece.block);
    }
    const u32 half = std::bit_floor(piece.count - 1);
    return write_what_drives_take({piece.command, piece.block, half, piece.first_in_buffer}, lost) &&
           write_what_drives_take({piece.command, piece.block + half, piece.count - half, piece.first_in_buffer + half},
                                  lost);
}

bool write_from_buffer(u64 block, u32 count, unreadable_blocks &lost)
{
    return in_pieces({BMIC_WRITE_TO_MEDIA, block, count},
                     [&lost](const transfer &piece) { return write_what_drives_take(piece, lost); });
}

enum class [[nodiscard]] read_result{done, interrupted, failed};

read_result read_block_by_block(const transfer &piece)
{
    u32 &next = read_so_far.blocks;
    while (next < piece.first_in_buffer + piece.count) {
        const u64 block = xp.current + next;
        const request_status status = execute({BMIC_READ, block, 1, next});
        if (status_failed(status)) {
            if (!(status & STATUS_ONE_RETRY) || piece.layout()->volume_state == VOL_FAILED)
                return read_result::failed;
            UART_Print(0, "Expansion encountered URE on U%02u LBA=0x%lX\n", xp.unit.get(), block);
            if (!read_so_far.lost.add(block))
                return read_result::failed;
            clear_buffer(next, 1);
        }
        next++;
        if (background_task_is_awaited())
            return read_result::interrupted;
    }
    return read_result::done;
}

read_result read_piece(const transfer &piece)
{
    const u32 end = piece.first_in_buffer + piece.count;
    if (read_so_far.blocks == piece.first_in_buffer && !status_failed(execute(piece)))
        read_so_far.blocks = end;
    return read_so_far.blocks >= end ? read_result::done : read_block_by_block(piece);
}

read_result read_into_buffer()
{
    read_result result = read_result::done;
    in_pieces({BMIC_READ, xp.current, xp.chunk_size}, [&](const transfer &piece) {
        result = read_piece(piece);
        return result == read_result::done;
    });
    return result;
}

bool note_chunk_in_buffer()
{
    const bool stored = store_unreadable_blocks(read_so_far.lost);
    forget_read_blocks();
    if (!stored)
        return false;

    // Without a checkpoint nothing is written, and the old layout goes on having the chunk.
    interrupts_off lock;
    xp.chunk_phase = CHUNK_IN_BUFFER;
    const bool noted = expand_checkpoint();
    if (!noted)
        xp.chunk_phase = CHUNK_TO_READ;
    return noted;
}

// On every drive that could answer for the block: its copies, or its member and the parity.
bool mark_unreadable(u64 block)
{
    const logical_data *layout = unit_cfg(xp.unit);
    const drive_extent_map places = raid_api[layout->fault_tolerance_mode].no_req_mapper(layout, block, 1);
    const sector_buffer buffer = XRRAM_buffer(MARK_BAD_BUFFER_BLOCKS);

    bool marked = true;
    for (unsigned member : bits_in(drives_where([&](unsigned drive) { return places.block_count[drive] != 0; }))) {
        for (unsigned drive : bits_in(drive_bit(member) | drive_bit(layout->spare_map[member]))) {
            const auto in_service = [&] { return layout->drive_state[drive] != MEMBER_FAILED; };
            if (in_service() && status_failed(mark_bad_permanently(drive, places.start_block[member], 0, 0,
                                                                   get_thread_logical(), buffer)))
                marked &= !in_service();
        }
    }
    return marked;
}

// The caches of these drives are off, unless a drive has refused that or been reset: asking for the epoch turns it off
// again. A drive that has failed meanwhile has missed the chunk, and must not come back as good.
void make_writes_durable()
{
    for (unsigned drive : bits_in(drives_where([](unsigned each) { return drive_in_unit(each, xp.unit); }))) {
        (void)drive_cache_epoch(drive);
        if (status_failed(synchronize_drive_cache(drive, 0, 0)))
            fail_drive(drive, nullptr, FAIL_WRITE_RETRY);
    }
    if (required_save_pending(xp.unit))
        save_ris_and_wait();
}

bool write_chunk()
{
    unreadable_blocks lost;
    if (!load_unreadable_blocks(&lost) || !write_from_buffer(xp.current, xp.chunk_size, lost))
        return false;
    for (const auto &run : std::span(lost.runs, lost.count))
        for (u64 block = run.first; block < run.end(); block++)
            if (block - xp.current >= xp.chunk_size || !mark_unreadable(block))
                return false;
    make_writes_durable();
    return unit_cfg(xp.unit)->volume_state != VOL_FAILED;
}

// ---- Advancing. The global lock is held.

bool advance()
{
    xp.blocks_left_to_expand -= xp.chunk_size;
    if (xp.upward)
        xp.current += xp.chunk_size;
    else if (xp.current != 0)
        xp.current -= xp.iteration_block_count;
    xp.chunk_size = static_cast<u32>(std::min<u64>(xp.iteration_block_count, xp.blocks_left_to_expand));
    xp.end = xp.current + xp.chunk_size - 1;
    xp.chunk_phase = CHUNK_TO_READ;

    if (!expand_checkpoint())
        return false;
    release_requests();
    return true;
}

bool chunk_is_in_use()
{
    return old_layout_in_use(xp.unit, xp.current, xp.chunk_size);
}

// A listed write may not have marked its zone yet.
bool chunk_can_be_skipped()
{
    const drive_cfg_bits flags = global_ris->ctlr.drive_cfg_flags;
    const logical_data *from = unit_old_cfg(xp.unit);
    if ((flags & DRIVE_CFG_EXPAND_EVERY_ZONE) || (unit_cfg(xp.unit)->surface.control & SURFACE_NO_ZONE_SKIPPING) ||
        xp.chunk_phase != CHUNK_TO_READ || chunk_is_in_use())
        return false;

    const u32 unused =
        from->no_write_yet_zones & (flags & DRIVE_CFG_SKIP_UNWRITTEN_ZONES ? ~0u : from->no_access_yet_zones.get());
    return (map_lba_range_to_nwy_zones(from, xp.current, xp.chunk_size) & ~unused) == 0;
}

// The flag tells the ending that the new layout's redundancy has gaps, so it must be saved before there is one.
void note_skipped_zones()
{
    logical_data *layout = unit_cfg(xp.unit);
    layout->unit_flags |= UNIT_EXPAND_SKIPPED_ZONES;
    save_ris_and_wait();
}

}  // namespace

void init_expand()
{
    expand_logical = alloc_logical_request();
}

void forget_read_blocks()
{
    read_so_far = {};
}

bool move_next_chunk()
{
    assert_in_task(TASK_BKGND);
    {
        interrupts_off lock;
        for (unsigned skips = 0; xp.blocks_left_to_expand != 0 && chunk_can_be_skipped(); skips++) {
            if (skips == SKIPS_PER_STEP)
                return true;
            if (!(unit_cfg(xp.unit)->unit_flags & UNIT_EXPAND_SKIPPED_ZONES)) {
                note_skipped_zones();
            } else if (!advance()) {
                return false;
            } else if (++bkgnd_relinquish_counter % SKIPS_BETWEEN_RESTS == 0) {
                interrupts_on unlocked;
                OS_thread_relinquish();
            }
        }

        // No request enters the chunk any more, and those in it end when their drives answer or time out.
        wait_without_limit([] { return !chunk_is_in_use() || threads_should_stop; });
        if (xp.blocks_left_to_expand == 0 || threads_should_stop)
            return true;
    }

    if (xp.chunk_phase == CHUNK_TO_READ) {
        const read_result result = read_into_buffer();
        if (result == read_result::interrupted)
            return true;
        if (result == read_result::failed || !note_chunk_in_buffer())
            return false;
    }
    if (xp.chunk_phase == CHUNK_IN_BUFFER && !write_chunk())
        return false;

    interrupts_off lock;
    return advance();
}

void clear_end_of_grown_volume()
{
    assert_in_task(TASK_BKGND);
    const u64 blocks = unit_cfg(xp.unit)->blocks_on_volume;
    const u32 count = static_cast<u32>(std::min<u64>(blocks - xp.total_blocks, CLEARED_END_BLOCKS));
    clear_buffer(0, count);

    // The host has no data yet in what the volume has gained, so a failure costs nothing.
    unreadable_blocks refused{};
    (void)write_from_buffer(blocks - count, count, refused);
    make_writes_durable();
}

}  // namespace tarvo
