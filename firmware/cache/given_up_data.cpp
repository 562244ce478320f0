// Volumes whose posted writes the host has given up while their drives were away.
//
// Tests: tests/outside/cache/restore_test.cpp and write_back_test.cpp.
#include "firmware/cache/given_up_data.h"

#include <algorithm>
#include <iterator>

#include "firmware/board/nvram/local_nvram.h"
#include "firmware/cache/cache_memory.h"
#include "firmware/cache/data_owners.h"
#include "firmware/cache/drain.h"
#include "firmware/cache/lines/status_area.h"
#include "firmware/records/volumes/membership.h"
#include "firmware/records/volumes/ris.h"
#include "firmware/runtime/resource/console_output.h"
#include "firmware/volumes/ris/ris_update.h"

namespace tarvo {
namespace {

struct volume_list {
    le32 identity[GIVEN_UP_VOLUMES];  // the latest first; 0 is a free place

    volume_list() { local_nvram_read(identity, offsetof(local_nvram_image, given_up_volumes), sizeof identity); }

    // A list that hasn't changed isn't written.
    [[nodiscard]] bool store() const
    {
        return local_nvram_write(identity, offsetof(local_nvram_image, given_up_volumes), sizeof identity) == NVRAM_OK;
    }

    bool has(u32 volume) const
    {
        return std::find(std::begin(identity), std::end(identity), volume) != std::end(identity);
    }

    // When there is no room, the one that has been away for longest has to go.
    void add(u32 volume)
    {
        if (volume == 0 || has(volume))
            return;
        std::ranges::copy_backward(std::begin(identity), std::end(identity) - 1, std::end(identity));
        identity[0] = volume;
    }

    void remove(u32 volume)
    {
        std::fill(std::remove(std::begin(identity), std::end(identity), volume), std::end(identity), 0);
    }
};

}  // namespace

bool remember_given_up_data()
{
    le32 identity[MAX_UNITS];
    const u64 units = units_with_stored_lines();
    if (units == 0 || !read_cache_area(offsetof(cache_configuration_area, volume_identity), identity, MAX_UNITS))
        return true;

    volume_list given_up;
    for (unsigned unit : bits_in(units))
        given_up.add(identity[unit]);
    return given_up.store();
}

void remember_lines_given_up_with(unsigned unit)
{
    if (!volume_has_stuck_lines(unit))
        return;
    volume_list given_up;
    given_up.add(identity_of_volume(unit));
    // The host wants the volume gone whether or not the NVRAM takes that.
    (void)given_up.store();
}

u64 admit_given_up_data()
{
    interrupts_off lock;
    const volume_list given_up;
    const u64 preserved = cache.preserved == preserved_data::found ? units_with_own_lines() : 0;
    unit_bitmap &lost = global_ris->ctlr.lost_cache_volume_map;
    u64 returned = 0;
    for (unsigned unit : units_in_use()) {
        if (!given_up.has(identity_of_volume(unit)) || (unit_cfg(unit)->volume_state == VOL_FAILED && !lost.has(unit)))
            continue;
        returned |= unit_bit(unit);
        if ((preserved & unit_bit(unit)) || lost.has(unit))
            continue;
        sob_alert("U%02u has lost data that was in the write cache while its drives were away\n", unit);
        lost.add(unit);
        change_volume_state(unit, VOL_FAILED);
    }
    return returned;
}

void forget_given_up_data(u64 units)
{
    volume_list given_up;
    for (unsigned unit : bits_in(units))
        given_up.remove(identity_of_volume(unit));
    // After a failure the next write of the NVRAM has the new list.
    (void)given_up.store();
}

}  // namespace tarvo
