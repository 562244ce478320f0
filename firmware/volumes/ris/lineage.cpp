// What a volume's record tells of its past.
//
// Tests: tests/outside/configuration/mirror_histories_test.cpp and disks_used_apart_test.cpp,
// tests/outside/failures/drive_failure_test.cpp, tests/inside/volumes/lineage_test.cpp.
#include "firmware/volumes/ris/lineage.h"

#include <algorithm>
#include <utility>

#include "firmware/base/crc32.h"
#include "firmware/records/drives/drive_parms.h"
#include "firmware/records/volumes/membership.h"
#include "firmware/runtime/rtos_lin/rtos.h"
#include "firmware/volumes/raid/state/member_data.h"
#include "firmware/volumes/raid/state/spares.h"
#include "firmware/volumes/ris/device_identifier.h"
#include "firmware/volumes/ris/ris_update.h"

namespace tarvo {
namespace {

// The upper half counts, so that of two numbers the later can be told. The lower differs between controllers that have
// counted on from the same number.
constexpr unsigned WRITING_COUNT_SHIFT = 16;

// A mark in `writing`. Earlier versions had none, and changed the number only at a start.
constexpr u32 CHANGES_WITH_AGE = 1u << 31;

void renew_writing(logical_data &volume)
{
    const u32 count = (volume.writing >> WRITING_COUNT_SHIFT) + 1;
    volume.writing_rounds += count >> WRITING_COUNT_SHIFT;
    volume.writing = CHANGES_WITH_AGE | count << WRITING_COUNT_SHIFT | unique_number(volume.writing);
}

void leave_past(unsigned unit)
{
    assert_interrupts_off();
    if (sldd[unit].recorded_past.writing == 0)
        sldd[unit].recorded_past = past_of(*unit_cfg(unit));
}

// The same drives after the same past make the same number, on whatever controller.
u32 age_after(u32 before, unsigned unit)
{
    u32 drives = 0;
    for (unsigned drive : bits_in(drives_with_data(get_logical_data(unit))))
        drives += crc32(drive_params[drive].serial_number, sizeof(ris_device::identity));
    const le32 both[] = {before, drives};
    return std::max(crc32(both, sizeof both), 1u);  // 0 says that nothing is known
}

// The drives in service at the last save that has ended, and at the one under way.
u32 drives_told, drives_to_tell;

}  // namespace

bool is_being_written(unsigned unit)
{
    return unit_cfg(unit)->writing == sldd[unit].writing_now;
}

void begin_writing(unsigned unit)
{
    assert_interrupts_off();
    if (is_being_written(unit))
        return;
    leave_past(unit);
    renew_writing(*unit_cfg(unit));
    sldd[unit].writing_now = unit_cfg(unit)->writing.get();
}

void end_writing(unsigned unit)
{
    assert_interrupts_off();
    sldd[unit].writing_now = 0;
    const volume_past stored = std::exchange(sldd[unit].stored_past, {});
    const volume_past past = std::exchange(sldd[unit].recorded_past, {});
    if (past.writing == 0)
        return;
    set_past(unit_cfg(unit), past);
    if (stored.writing != 0 && stored.age[0] != past.age[0])
        unit_cfg(unit)->writing_cut_off = stored.writing;
}

void note_ages()
{
    assert_interrupts_off();
    for (unsigned unit : units_in_use()) {
        logical_data &volume = *unit_cfg(unit);
        if (is_down(get_logical_data(unit)->volume_state))
            continue;
        if (volume.writing == 0)
            renew_writing(volume);
        // After its latest age has been given up the same drives begin another: they have other data now.
        if (volume.age[0] == age_after(volume.age[1], unit) && !(volume.ages_given_up & 1))
            continue;

        leave_past(unit);
        volume.written_until[1] = volume.written_until[0];
        volume.written_until[0] = volume.writing.get();
        if (volume.writing == sldd[unit].writing_now) {
            renew_writing(volume);
            sldd[unit].writing_now = volume.writing.get();
        }
        const u32 next = age_after(volume.age[0], unit);
        std::shift_right(std::begin(volume.age), std::end(volume.age), 1);
        volume.age[0] = next;
        volume.ages_given_up = static_cast<u16>(volume.ages_given_up << 1);
    }

    drives_to_tell = indexes_in_service(global_ris);
    for (unsigned unit : units_in_use()) {
        logical_data &volume = *unit_cfg(unit);
        const bool all_know = sldd[unit].recorded_past.writing == volume.writing && !(drives_to_tell & ~drives_told);
        volume.writing_of_all = all_know ? volume.writing.get() : 0;
        sldd[unit].stored_past = past_of(volume);
    }
}

void note_ages_recorded()
{
    interrupts_off lock;
    drives_told = drives_to_tell;
    for (unit_requests &unit : sldd)
        unit.recorded_past = unit.stored_past;

    // One more save says that all of them know. Until then a drive that lacks the number may only have missed a save,
    // and afterwards it must be an old image.
    for (unsigned unit : units_in_use()) {
        const u32 writing = unit_cfg(unit)->writing;
        if (is_being_written(unit) && sldd[unit].recorded_past.writing == writing &&
            unit_cfg(unit)->writing_of_all != writing)
            save_ris_needed = true;
    }
}

volume_past past_of(const logical_data &volume)
{
    volume_past past{.writing = volume.writing, .writing_rounds = volume.writing_rounds};
    std::ranges::copy(volume.age, past.age);
    past.ages_given_up = volume.ages_given_up;
    std::ranges::copy(volume.written_until, past.written_until);
    return past;
}

void set_past(logical_data *volume, const volume_past &past)
{
    volume->writing = past.writing;
    volume->writing_rounds = past.writing_rounds;
    std::ranges::copy(past.age, volume->age);
    volume->ages_given_up = past.ages_given_up;
    std::ranges::copy(past.written_until, volume->written_until);
}

void begin_new_past(logical_data *volume)
{
    assert_interrupts_off();
    std::ranges::fill(volume->age, 0);
    volume->ages_given_up = 0;
    renew_writing(*volume);
    volume->age[0] = volume->writing.get();  // or it could have an age in common with records of the other
}

void give_up_ages(logical_data *volume, unsigned count)
{
    assert_interrupts_off();
    volume->ages_given_up = static_cast<u16>(volume->ages_given_up | ((1u << count) - 1));
}

bool was_written_apart(const logical_data &volume, const logical_data &other)
{
    const auto count_of = [](const logical_data &it) {
        return u64{it.writing_rounds} << WRITING_COUNT_SHIFT | it.writing >> WRITING_COUNT_SHIFT;
    };
    return volume.writing != other.writing && count_of(volume) >= count_of(other);
}

bool know_same_data(const logical_data &a, const logical_data &b)
{
    return a.writing == b.writing && (a.writing & CHANGES_WITH_AGE);
}

bool is_from_before(const logical_data &own, const logical_data &volume)
{
    return own.writing != 0 && volume.writing_of_all == volume.writing && was_written_apart(volume, own);
}

bool knows_age(const logical_data &volume, u32 age)
{
    return age != 0 && std::ranges::any_of(volume.age, [age](u32 each) { return each == age; });
}

descent compare_ages(const logical_data &a, const logical_data &b)
{
    if (a.age[0] == b.age[0])
        return a.age[0] != 0 ? descent::same : descent::unknown;
    if (knows_age(a, b.age[0]))
        return descent::later;
    if (knows_age(b, a.age[0]))
        return descent::earlier;
    const bool common = std::ranges::any_of(a.age, [&](u32 age) { return knows_age(b, age); });
    return common ? descent::parted : descent::unknown;
}

bool has_gone_on(const logical_data &a, const logical_data &b)
{
    const descent ages = compare_ages(a, b);
    return ages == descent::later || ages == descent::parted || (ages != descent::unknown && was_written_apart(a, b));
}

data_age age_of_data(const logical_data &own, const logical_data &latest)
{
    switch (compare_ages(own, latest)) {
    case descent::later:  // it got a save that was cut
    case descent::same:
        return was_written_apart(latest, own) ? static_cast<data_age>(AGE_LATEST + 1) : AGE_LATEST;
    case descent::earlier: {
        const auto missed = std::ranges::find(latest.age, own.age[0].get(), &le32::get) - latest.age;
        return static_cast<data_age>(AGE_LATEST + missed);
    }
    default:
        return know_same_data(own, latest) ? AGE_LATEST : AGE_OLD;
    }
}

bool waited_for_host(const logical_data &own, unsigned index)
{
    return own.old_image_map.has(index) && own.catching_up_map.has(index);
}

data_age age_of_member(const logical_data &own, unsigned index, const logical_data &latest)
{
    if (own.drive_state[index] == MEMBER_OK || waited_for_host(own, index))
        return age_of_data(own, latest);
    return own.old_image_map.has(index) ? AGE_OLD : AGE_UNKNOWN;
}

}  // namespace tarvo
