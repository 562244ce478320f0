// Copies a range of blocks from one member drive to another, or compares the two.
#include "firmware/volumes/raid/common/copy_compare.h"

#include "firmware/records/requests/request_type.h"
#include "firmware/records/volumes/geometry.h"
#include "firmware/records/volumes/ris.h"

namespace tarvo {
namespace {

bool find_source(const member_range &range, u32 mode, source_list *sources)
{
    const logical_data *ld = range.ld;
    sources->group = map_drive_to_parity_group(range.source, ld).group;
    if (sources->group == NO_PARITY_GROUP || ld->drive_state[range.source] != MEMBER_OK)
        return false;

    sources->lock_count = range.count;
    sources->lock_block = lock_range_of_drive_blocks(ld, range.source, range.block, &sources->lock_count);
    sources->add(range.source, range.source);
    if (mode != BKGND_MODE_GENERATE)
        sources->add(range.target, range.target);
    return true;
}

}  // namespace

background_result copy_or_compare_drives(const member_range &range, u32 mode, lreq_type request_type)
{
    return run_background_io(range, find_source, mode, request_type);
}

background_result copy_or_compare_non_blocking(const member_range &range, u32 mode)
{
    return start_surface_io(range, find_source, mode);
}

background_result rebuild_by_copy(const member_range &range, u32 mode)
{
    return copy_or_compare_drives(range, mode, RT_REBUILD);
}

}  // namespace tarvo
