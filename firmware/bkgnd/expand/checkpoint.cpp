// The two copies of `xp` are written one after the other, in the hold of the global lock that changes `xp`. So the host
// never acts on a state of which either copy could be older, and a loss of power spoils one of them at most.
#include "firmware/bkgnd/expand/checkpoint.h"

#include "firmware/bkgnd/hooks.h"
#include "firmware/cache/cache_memory.h"
#include "firmware/protocol/cache_areas.h"
#include "firmware/records/io_path.h"
#include "firmware/records/volumes/expand_progress.h"
#include "firmware/records/volumes/ris.h"
#include "firmware/runtime/dword_checksum.h"
#include "firmware/runtime/rtos_lin/rtos.h"

namespace tarvo {
namespace {

using area = cache_configuration_area;

constexpr u32 PROGRESS_SUM = 0x12345678;
constexpr u32 PROGRESS_OFFSETS[] = {offsetof(area, expansion_progress[0]), offsetof(area, expansion_progress[1])};
constexpr u32 LIST_OFFSET = offsetof(area, unreadable_blocks);
static_assert(sizeof(area::expansion_progress[0]) == sizeof xp && LIST_OFFSET == 264);
static_assert(sizeof(area::unreadable_blocks) == sizeof(unreadable_blocks));

template <typename Record>
bool store(u32 offset, Record *record)
{
    return local_cache_move(config_area_address, offset, record, sizeof *record / sizeof(u32), false);
}

template <typename Record>
bool load(u32 offset, Record *record, u32 sum)
{
    return local_cache_move(config_area_address, offset, record, sizeof *record / sizeof(u32), true) &&
           calculate_dword_checksum(record, sizeof *record) == sum;
}

}  // namespace

bool expand_checkpoint()
{
    one_hold lock;

    // The record's own signature changes with any other volume, and so does nothing to tell whose progress this is.
    xp.running = IoPathVars.expand_running;
    xp.config_signature = xp.running ? unit_cfg(xp.unit)->configuration_signature : 0;
    xp.save_count = global_ris->array_config.save_count;
    xp.checksum = 0;
    xp.checksum = PROGRESS_SUM - calculate_dword_checksum(&xp, sizeof xp);
    return store(PROGRESS_OFFSETS[0], &xp) && store(PROGRESS_OFFSETS[1], &xp);
}

bool expand_read_progress_from_cache()
{
    interrupts_off lock;
    const bool found = load(PROGRESS_OFFSETS[0], &xp, PROGRESS_SUM) || load(PROGRESS_OFFSETS[1], &xp, PROGRESS_SUM);
    if (!found || !xp.running) {
        xp = {};
        return false;
    }
    cache_ram_allocated_for_expand = xp.buffer_size_in_blocks != 0 && xp.buffer != NO_EXPAND_BUFFER;
    return true;
}

bool expand_began_without_these_drives()
{
    interrupts_off lock;
    const ris_array &array = global_ris->array_config;
    return xp.running && !array.expand_stuff.in_progress && xp.save_count > array.save_count;
}

bool expand_progress_fits_record()
{
    interrupts_off lock;
    if (!xp.running || !cache_ram_allocated_for_expand || !expand_pending(ANY_UNIT))
        return false;
    const unsigned head = global_ris->array_config.expand_stuff.queue[0];
    return xp.config_signature == unit_cfg(head)->configuration_signature;
}

bool store_unreadable_blocks(unreadable_blocks list)
{
    list.checksum = 0;
    list.checksum = -calculate_dword_checksum(&list, sizeof list);
    return store(LIST_OFFSET, &list);
}

bool load_unreadable_blocks(unreadable_blocks *list)
{
    return load(LIST_OFFSET, list, 0) && list->count <= unreadable_blocks::CAPACITY;
}

}  // namespace tarvo
