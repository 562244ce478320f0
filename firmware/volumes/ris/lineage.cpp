// What a volume's record tells of its past.
//
// Tests: tests/outside/configuration/mirror_histories_test.cpp and no_old_data_test.cpp.
#include "firmware/volumes/ris/lineage.h"

#include <algorithm>

#include "firmware/base/crc32.h"
#include "firmware/records/drives/drive_parms.h"
#include "firmware/records/volumes/expand_progress.h"
#include "firmware/records/volumes/membership.h"
#include "firmware/runtime/rtos_lin/rtos.h"
#include "firmware/volumes/ris/device_identifier.h"
#include "firmware/volumes/ris/ris_update.h"
#include "firmware/volumes/ris/save_ris.h"

namespace tarvo {
namespace {

// The upper half counts, so that of two numbers the later can be told. The lower differs between controllers that have
// counted on from the same number.
constexpr unsigned WRITING_COUNT_SHIFT = 16;

// By unit: the number under which it is being written since this start.
shared<u32> writing_now[MAX_UNITS];

void renew_writing(logical_data &volume)
{
    const u32 count = (volume.writing >> WRITING_COUNT_SHIFT) + 1;
    volume.writing = std::max(count << WRITING_COUNT_SHIFT | unique_number(volume.writing), 1u);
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

}  // namespace

void begin_writing(unsigned unit)
{
    logical_data &volume = *unit_cfg(unit);
    if (volume.writing == writing_now[unit])
        return;
    {
        interrupts_off lock;
        renew_writing(volume);
    }
    save_ris_and_wait();
    writing_now[unit] = volume.writing.get();
}

void note_ages()
{
    assert_interrupts_off();
    for (unsigned unit : units_in_use()) {
        logical_data &volume = *unit_cfg(unit);
        if (is_down(volume.volume_state) || expand_pending(unit))
            continue;
        if (volume.writing == 0)
            renew_writing(volume);
        if (volume.age[0] != 0 && volume.age[0] == age_after(volume.age[1], volume))
            continue;
        const u32 next = age_after(volume.age[0], volume);
        std::shift_right(std::begin(volume.age), std::end(volume.age), 1);
        volume.age[0] = next;
    }
}

void begin_new_past(logical_data *volume, const logical_data &predecessor)
{
    assert_interrupts_off();
    std::ranges::fill(volume->age, 0);
    volume->writing = std::max(volume->writing.get(), predecessor.writing.get());
    renew_writing(*volume);
}

bool was_written_apart(u32 writing, u32 other)
{
    return writing != other && writing != 0 && other != 0 &&
           writing >> WRITING_COUNT_SHIFT >= other >> WRITING_COUNT_SHIFT;
}

bool knows_age(const logical_data &volume, u32 age)
{
    return age != 0 && std::ranges::any_of(volume.age, [age](u32 each) { return each == age; });
}

descent compare_ages(const logical_data &a, const logical_data &b)
{
    if (a.age[0] == 0 || b.age[0] == 0)
        return descent::unknown;
    if (a.age[0] == b.age[0])
        return descent::same;
    if (knows_age(a, b.age[0]))
        return descent::later;
    if (knows_age(b, a.age[0]))
        return descent::earlier;
    const bool common = std::ranges::any_of(a.age, [&](u32 age) { return knows_age(b, age); });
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
        const auto missed = std::ranges::find(latest.age, own.age[0].get(), &le32::get) - latest.age;
        return static_cast<data_age>(AGE_LATEST + missed);
    }
    default:
        return AGE_UNKNOWN;
    }
}

}  // namespace tarvo
