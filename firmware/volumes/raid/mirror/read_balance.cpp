// The policies of mirrored reads. A lost update of their tables only costs one poor choice.
#include "firmware/volumes/raid/mirror/read_balance.h"

#include "firmware/records/drives/drive_parms.h"
#include "firmware/records/drives/pdd.h"
#include "firmware/records/io_path.h"
#include "firmware/records/volumes/geometry.h"
#include "firmware/records/volumes/ris.h"
#include "firmware/runtime/rtos_lin/rtos.h"

namespace tarvo {

namespace {

constexpr u32 REMEMBERED_READS = 32;

// A stream leaves its drive when that has this many more requests than another copy.
constexpr u32 STREAM_LOAD_MARGIN = 5;
constexpr u32 SOLID_STATE_LOAD_WEIGHT = 8;

struct read_history {
    shared<bool> r1_last_accessed;   // the drive took the last round-robin read of its position
    shared<u64> last_r1_read_block;  // just behind the drive's last read

    // `lba_list` has the places of the last REMEMBERED_READS reads, each divided by that number, so that their sum
    // `r1_average_lba` is the mean. Change them under the global lock.
    shared<u64> r1_average_lba;
    u64 lba_list[REMEMBERED_READS];
    u32 cur_idx;
};

read_history history[MAX_DRIVES];

struct mirror_copy {
    u32 index;
    u32 drive;
    u32 load;
};

struct copy_list {
    u32 count;
    mirror_copy copies[MAX_DRIVES];

    const mirror_copy *begin() const { return copies; }
    const mirror_copy *end() const { return copies + count; }
};

u32 drive_at(u32 index, const logical_data *ld)
{
    return serving_drive(ld, ld->drive_map[index]);
}

bool may_read(u32 index, const logical_data *ld)
{
    return ld->drive_state[drive_at(index, ld)] == MEMBER_OK || (IoPathVars.diags_options & DIAGS_ALL_MEMBERS_USABLE);
}

u32 load_of(u32 drive)
{
    const u32 requests = pdd[drive].pdd_outstanding + pdd[drive].pdd_queued;
    return drive_params[drive].rpm == RPM_SOLID_STATE ? (requests + 1) * SOLID_STATE_LOAD_WEIGHT : requests;
}

void list_readable_copies(copy_list *list, u32 position, const logical_data *ld)
{
    list->count = 0;
    for (u32 index = position; index < ld->physical_drive_count; index += ld->primary_drive_count) {
        if (may_read(index, ld)) {
            const u32 drive = drive_at(index, ld);
            list->copies[list->count++] = {index, drive, load_of(drive)};
        }
    }
}

// Whether a debug option pins reads to one copy.
bool forced_copy(u32 position, const logical_data *ld, u32 *index)
{
    const diags_flags options = IoPathVars.diags_options;
    if (!(options & (DIAGS_READ_COPY_0 | DIAGS_READ_COPY_1)))
        return false;
    *index = options & DIAGS_READ_COPY_0 ? position : position + ld->primary_drive_count;
    return *index < ld->physical_drive_count && may_read(*index, ld);
}

const mirror_copy *nearest_copy(const copy_list &list, u64 block, u32 load_limit)
{
    const mirror_copy *nearest = nullptr;
    u64 least_distance = 0;
    for (const mirror_copy &copy : list) {
        const u64 average = history[copy.drive].r1_average_lba;
        const u64 distance = average > block ? average - block : block - average;
        if (copy.load <= load_limit && (!nearest || distance < least_distance)) {
            nearest = &copy;
            least_distance = distance;
        }
    }
    return nearest;
}

void remember_read(u32 drive, u64 block, u32 count)
{
    read_history &reads = history[drive];
    reads.last_r1_read_block = block + count;

    interrupts_off lock;
    const u64 share = block / REMEMBERED_READS;
    reads.r1_average_lba += share - reads.lba_list[reads.cur_idx];
    reads.lba_list[reads.cur_idx] = share;
    reads.cur_idx = (reads.cur_idx + 1) % REMEMBERED_READS;
}

}  // namespace

u32 rr_load_balance(u32 position, const logical_data *ld)
{
    u32 index;
    if (forced_copy(position, ld, &index))
        return index;

    const u32 members = ld->physical_drive_count;
    const u32 stride = ld->primary_drive_count;
    u32 previous = position;
    while (previous < members && !history[drive_at(previous, ld)].r1_last_accessed.exchange(false))
        previous += stride;

    // With no previous read, copy 0 is next as it is after the last copy.
    if (previous >= members)
        previous -= stride;
    index = previous;
    do
        index = (index + stride) % members;
    while (index != previous && !may_read(index, ld));

    history[drive_at(index, ld)].r1_last_accessed = true;
    return index;
}

u32 hdd_load_balance(u32 position, u64 block, u32 count, const logical_data *ld)
{
    u32 index;
    if (forced_copy(position, ld, &index))
        return index;

    copy_list list;
    list_readable_copies(&list, position, ld);
    if (list.count == 0)
        return position;

    const mirror_copy *least_loaded = list.begin();
    const mirror_copy *streaming = nullptr;
    for (const mirror_copy &copy : list) {
        if (copy.load <= least_loaded->load)
            least_loaded = &copy;
        if (history[copy.drive].last_r1_read_block == block)
            streaming = &copy;
    }

    const mirror_copy *chosen;
    if (!streaming)
        chosen = nearest_copy(list, block, least_loaded->load + 1);
    else
        chosen = streaming->load < least_loaded->load + STREAM_LOAD_MARGIN ? streaming : least_loaded;
    remember_read(chosen->drive, block, count);
    return chosen->index;
}

u32 ssd_load_balance(u32 position, const logical_data *ld)
{
    u32 index;
    if (forced_copy(position, ld, &index))
        return index;

    copy_list list;
    list_readable_copies(&list, position, ld);
    const mirror_copy *chosen = nullptr;
    for (const mirror_copy &copy : list)
        if (!chosen || copy.load < chosen->load)
            chosen = &copy;
    return chosen ? chosen->index : position;
}

}  // namespace tarvo
