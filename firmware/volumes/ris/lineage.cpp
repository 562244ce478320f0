// Which drives have served a volume, one set after the other.
#include "firmware/volumes/ris/lineage.h"

#include <algorithm>
#include <cstring>

#include "firmware/base/crc32.h"
#include "firmware/records/drives/drive_parms.h"
#include "firmware/records/volumes/expand_progress.h"
#include "firmware/records/volumes/membership.h"
#include "firmware/runtime/rtos_lin/rtos.h"
#include "firmware/volumes/ris/ris_update.h"

namespace tarvo {
namespace {

constexpr u32 AGES_KEPT = 0xA6E50F01;  // other firmware may have left anything in these bytes
constexpr unsigned AGES = 14;

struct volume_ages {
    le32 mark;
    le32 age[AGES];  // the latest first, and 0 behind the first of all
};
static_assert(sizeof(volume_ages) == sizeof(logical_data::reserved_912));

volume_ages ages_of(const logical_data &volume)
{
    volume_ages ages;
    memcpy(&ages, volume.reserved_912, sizeof ages);
    return ages.mark == AGES_KEPT ? ages : volume_ages{.mark = AGES_KEPT, .age = {}};
}

// The same drives after the same past make the same number, on whatever controller.
u32 age_after(u32 before, const logical_data &volume)
{
    u32 drives = 0;
    for (unsigned drive = 0; drive < MAX_DRIVES; drive++)
        if (drive_in_layout(&volume, drive) && volume.drive_state[drive] == MEMBER_OK &&
            !volume.replaced_marked_ok_map.has(drive) && drive_params[drive].drive_present)
            drives += crc32(drive_params[drive].serial_number, sizeof(ris_device::identity));
    const le32 both[] = {before, drives};
    return std::max(crc32(both, sizeof both), 1u);
}

bool contains(const volume_ages &ages, u32 age)
{
    return age != 0 && std::ranges::any_of(ages.age, [age](u32 each) { return each == age; });
}

}  // namespace

void note_ages()
{
    assert_interrupts_off();
    for (unsigned unit : units_in_use()) {
        logical_data *volume = unit_cfg(unit);
        if (is_down(volume->volume_state) || expand_pending(unit))
            continue;
        volume_ages ages = ages_of(*volume);
        if (ages.age[0] != 0 && ages.age[0] == age_after(ages.age[1], *volume))
            continue;
        const u32 next = age_after(ages.age[0], *volume);
        std::copy_backward(ages.age, ages.age + AGES - 1, ages.age + AGES);
        ages.age[0] = next;
        memcpy(volume->reserved_912, &ages, sizeof ages);
    }
}

void forget_ages(logical_data *volume)
{
    assert_interrupts_off();
    memset(volume->reserved_912, 0, sizeof volume->reserved_912);
}

descent compare_ages(const logical_data &a, const logical_data &b)
{
    const volume_ages of_a = ages_of(a), of_b = ages_of(b);
    if (of_a.age[0] == 0 || of_b.age[0] == 0)
        return descent::unknown;
    if (of_a.age[0] == of_b.age[0])
        return descent::same;
    if (contains(of_a, of_b.age[0]))
        return descent::later;
    if (contains(of_b, of_a.age[0]))
        return descent::earlier;
    const bool common = std::ranges::any_of(of_a.age, [&](u32 age) { return contains(of_b, age); });
    return common ? descent::parted : descent::unknown;
}

data_age age_of_data(const logical_data &own, const logical_data &latest)
{
    switch (compare_ages(own, latest)) {
    case descent::later:
        return AGE_LATER;
    case descent::same:
        return AGE_LATEST;
    case descent::earlier: {
        const volume_ages known = ages_of(latest);
        const auto missed = std::ranges::find(known.age, ages_of(own).age[0]) - known.age;
        return static_cast<data_age>(AGE_LATEST + missed);
    }
    default:
        return AGE_UNKNOWN;
    }
}

}  // namespace tarvo
