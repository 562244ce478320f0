// While a volume is being moved the cache is off, and backed memory holds nothing but the checkpoint and the chunk. So
// it can do without a few words. The checkpoint is there twice. The old layout still has the chunk, unless that is just
// being written over the very blocks that it came from. Then a block that is damaged in the buffer is lost, like one
// that the drives couldn't read.
#include "firmware/bkgnd/expand/memory_repair.h"

#include <algorithm>

#include "firmware/bkgnd/expand/checkpoint.h"
#include "firmware/bkgnd/hooks.h"
#include "firmware/board/hal_varkel/backed_memory.h"
#include "firmware/board/halapi/ecc.h"
#include "firmware/cache/cache_memory.h"
#include "firmware/cache/lines/line_table.h"
#include "firmware/records/volumes/expand_progress.h"
#include "firmware/records/volumes/ris.h"
#include "firmware/runtime/resource/console_output.h"
#include "firmware/runtime/rtos_lin/rtos.h"
#include "firmware/volumes/raid/common/raid_api.h"

namespace tarvo {
namespace {

constexpr u32 WORD_BYTES = sizeof(u64);

bool is_readable(u32 offset, u32 bytes)
{
    mem_ecc_test_status = 0;
    HAL_API_RAM_CheckRead(wcxc_ram_start + offset, bytes);
    return mem_ecc_test_status.exchange(0) == 0;
}

bool lies_in_chunk(u32 offset)
{
    return xp.chunk_phase == CHUNK_IN_BUFFER && offset - xp.buffer < u64{xp.chunk_size} * BLOCK_BYTES;
}

// Writing to the word makes it readable, so the block has to be listed first: the power may go in between.
bool mend_word(u32 offset, unreadable_blocks &lost)
{
    if (lies_in_chunk(offset)) {
        const u64 block = xp.current + (offset - xp.buffer) / BLOCK_BYTES;
        UART_Print(0, "Expansion has lost LBA=0x%lX in the cache's memory\n", block);
        if (!lost.add(block) || !store_unreadable_blocks(lost))
            return false;
    }
    memset(bytes_at(wcxc_ram_start + offset), 0, WORD_BYTES);
    return true;
}

struct block_range {
    u64 first;
    u64 end;
};

// Where the layout's drives have the chunk: all of them at about the same blocks.
block_range place_of_chunk(const logical_data *layout)
{
    const drive_extent_map places =
        raid_api[layout->fault_tolerance_mode].no_req_mapper(layout, xp.current, xp.chunk_size);
    block_range range{~u64{0}, 0};
    for (unsigned drive = 0; drive < MAX_DRIVES; drive++) {
        if (places.block_count[drive] == 0)
            continue;
        range.first = std::min(range.first, places.start_block[drive]);
        range.end = std::max(range.end, places.start_block[drive] + places.block_count[drive]);
    }
    return range;
}

}  // namespace

bool expand_mends_memory()
{
    interrupts_off lock;
    unreadable_blocks lost{};
    if (!expand_read_progress_from_cache() || (xp.chunk_phase == CHUNK_IN_BUFFER && !load_unreadable_blocks(&lost)))
        return false;

    for (u32 line = 0; line < wcxc_ram_size; line += LINE_BYTES)
        for (u32 word = line; word < line + LINE_BYTES && !is_readable(word, line + LINE_BYTES - word);
             word += WORD_BYTES)
            if (!is_readable(word, WORD_BYTES) && !mend_word(word, lost))
                return false;
    return true;
}

void read_damaged_chunk_again()
{
    interrupts_off lock;
    if (unreadable_blocks lost; xp.chunk_phase != CHUNK_IN_BUFFER || !load_unreadable_blocks(&lost) || lost.count == 0)
        return;
    const block_range from = place_of_chunk(unit_old_cfg(xp.unit));
    const block_range to = place_of_chunk(unit_cfg(xp.unit));
    if (from.end <= to.first || to.end <= from.first)
        xp.chunk_phase = CHUNK_TO_READ;
}

}  // namespace tarvo
