// Flashes the scheduled packages while the host leaves the controller alone. No redundant volume has two drives at it
// at once, and a drive is restarted and has shown its new revision before the next one of its volumes begins. Whatever
// stops the flashing lets the drives that have begun finish. A package says PACKAGE_FLASHING on its drive before the
// first command is sent, so one that a loss of power has cut short is never taken for done, nor tried again.
#include "firmware/bkgnd/drive_firmware/drive_firmware.h"

#include <algorithm>
#include <cstring>

#include "firmware/bkgnd/background.h"
#include "firmware/bkgnd/discovery/hot_plug.h"
#include "firmware/bkgnd/drive_firmware/flash_job.h"
#include "firmware/cache/drain.h"
#include "firmware/drives/drive/identify/identify.h"
#include "firmware/drives/encl/drive_leds.h"
#include "firmware/records/cache_state.h"
#include "firmware/records/drives/drive_parms.h"
#include "firmware/records/io_path.h"
#include "firmware/records/volumes/geometry.h"
#include "firmware/records/volumes/membership.h"
#include "firmware/runtime/resource/console_output.h"
#include "firmware/runtime/tasks/task_control.h"

namespace tarvo {
namespace {

constexpr u32 QUIET_TICKS = 2 * TICKS_PER_SECOND;

// Sets of drives.
struct flashing {
    u32 waiting = 0;
    u32 active = 0;
    std::optional<flash_job> jobs[MAX_DRIVES];
};

// ---- Which drives

int compare_revision(unsigned drive, const package_descriptor &descriptor)
{
    interrupts_off lock;
    return memcmp(descriptor.new_revision, drive_params[drive].inquiry_data.revision, sizeof(descriptor.new_revision));
}

bool qualifies(const package &found)
{
    const package_descriptor &descriptor = found.front().descriptor;
    const int order = compare_revision(found.drive, descriptor);
    return found.state() == PACKAGE_SCHEDULED &&
           memcmp(descriptor.format, NEWEST_PACKAGE_FORMAT, sizeof(descriptor.format)) <= 0 &&
           (order > 0 || found.has(order == 0 ? PACKAGE_MAY_BE_SAME : PACKAGE_MAY_BE_OLDER));
}

// With the turn. If the drive doesn't take it, the package stays as it is there, and the next start meets it again.
void record_failure(const package &failed, const package_failure *failure = nullptr)
{
    (void)(failed.change_state(PACKAGE_FAILED, failure) && failed.write());
}

bool is_to_be_flashed(unsigned drive)
{
    const turn_guard turn(package_turn);
    package found(drive);
    if (!found.read(package::revision::ignored))
        return false;
    if (found.state() == PACKAGE_FLASHING ||
        (qualifies(found) && !found.is_for_its_disk(package::revision::must_match)))
        record_failure(found);
    if (!qualifies(found))
        return false;
    if (!found.has(PACKAGE_TOGETHER))
        ddff_state &= ~DDFF_TOGETHER;
    return true;
}

// Which of `drives` the volume has as members or spares, before or after an expansion.
u32 among(u32 drives, unsigned unit)
{
    u32 found = 0;
    for (unsigned drive : bits_in(drives))
        if (drive_in_unit(drive, unit) || drive_in_old_unit(drive, unit) || spare_for_unit(drive, unit))
            found |= drive_bit(drive);
    return found;
}

void announce(unsigned drive)
{
    UART_Print(0, "DDFF: D%03u: Firmware upgrade request and %s", drive,
               configured(drive) ? "is part of unit(s):" : "is not configured");
    for (unsigned unit = 0; unit < MAX_UNITS; unit++)
        if (among(drive_bit(drive), unit))
            UART_Print(0, " %02u (RAID %s)", unit,
                       raid_level_ascii(unit_cfg(unit)->fault_tolerance_mode, unit_cfg(unit)->data_distribution_mode));
    UART_Print(0, "\n");
}

bool unit_is_redundant(unsigned unit)
{
    return is_redundant(unit_cfg(unit)) || is_redundant(get_logical_data(unit));
}

// Of the drives that may begin now, one of the volume that has the most waiting: that volume takes the longest.
std::optional<unsigned> choose_drive(const flashing &state)
{
    u32 allowed = state.waiting;
    for (unsigned unit = 0; unit < MAX_UNITS && !ddff_state.has(DDFF_TOGETHER); unit++)
        if (among(state.active, unit) && unit_is_redundant(unit))
            allowed &= ~among(allowed, unit);
    if (allowed == 0)
        return std::nullopt;

    u32 best = allowed;
    int most = 0;
    for (unsigned unit = 0; unit < MAX_UNITS; unit++) {
        if (const int count = std::popcount(among(state.waiting, unit)); count > most && among(allowed, unit)) {
            most = count;
            best = among(allowed, unit);
        }
    }
    return std::countr_zero(best);
}

// ---- Stopping

// Whoever wants the background task to pause is waiting for the flashing to end.
bool must_stop()
{
    if (IoPathVars.host_io_seen || background_pause || host_background_pause || threads_should_stop)
        ddff_state |= DDFF_STOP;
    return ddff_state.has(DDFF_STOP);
}

bool host_stays_quiet()
{
    return !wait_until(must_stop, QUIET_TICKS);
}

// ---- One drive

void show_at_bay(unsigned drive, bool flashing_now)
{
    interrupts_off lock;
    blink_data->drive[drive] = flashing_now ? BLINK_LOCATE : 0;
    update_drive_leds(drive);
}

// With the turn. The host may have changed the package since the job has read it.
bool is_unchanged(const package &checked)
{
    package now(checked.drive);
    return now.read(package::revision::must_match) && now == checked;
}

// False when the job is not to run.
bool begin(flash_job &job, flash_job::readiness readiness)
{
    const package &contents = job.contents;
    if (readiness == flash_job::readiness::not_to_be_flashed || !qualifies(contents) ||
        (readiness == flash_job::readiness::ready && !host_stays_quiet()))
        return false;

    const turn_guard turn(package_turn);
    if (!is_unchanged(contents))
        return false;
    if (job.failure())
        record_failure(contents, &*job.failure());
    if (job.failure() || !contents.change_state(PACKAGE_FLASHING) || !contents.write()) {
        ddff_state |= DDFF_FAILED;
        return false;
    }
    set_package_being_flashed(contents.drive, &contents);
    show_at_bay(contents.drive, true);
    return true;
}

// Tells whether it got anywhere.
bool start_one(flashing &state)
{
    const std::optional<unsigned> drive = choose_drive(state);
    if (!drive)
        return false;

    std::optional<flash_job> &job = state.jobs[*drive];
    const flash_job::readiness readiness = job.emplace(*drive).prepare();
    if (readiness == flash_job::readiness::no_memory) {
        job.reset();
        if (state.active == 0) {
            UART_Print(0, "Aborting flashing drives (could not find suitable drive, memory, and/or data)\n");
            ddff_state |= DDFF_STOP;
        }
        return false;
    }

    state.waiting &= ~drive_bit(*drive);
    if (begin(*job, readiness)) {
        state.active |= drive_bit(*drive);
    } else {
        job.reset();
        if (!ddff_state.has(DDFF_STOP))
            --ddff_num_drives_pending;
    }
    return true;
}

// A drive takes every piece of an image that is cut short, and goes on with its old firmware.
void check_revision(flash_job &job)
{
    const unsigned drive = job.contents.drive;
    const package_descriptor &descriptor = job.contents.front().descriptor;
    const bool told = drive_params[drive].drive_present && update_drive_firmware_version(drive);
    if (job.failure() || job.contents.has(PACKAGE_LIST_ONLY))
        return;
    if (told && job.defers_activation())
        note_drive_revision(drive, descriptor.new_revision);
    else if (!told || compare_revision(drive, descriptor) != 0)
        job.fail(SENSE_ILLEGAL_REQUEST, ASC_INVALID_FIELD_IN_PARAMETERS);
}

void finish(flash_job &job)
{
    const package &contents = job.contents;
    UART_Print(0, "D%03u: Completed\n", contents.drive);
    if (drive_params[contents.drive].drive_present)
        restart_drive(contents.drive, XRRAM_buffer(IDENTIFY_BUFFER_SECTORS));
    check_revision(job);

    const turn_guard turn(package_turn);
    if (job.failure())
        record_failure(contents, &*job.failure());
    if (job.failure() || !contents.change_state(PACKAGE_COMPLETED) || !contents.write())
        ddff_state |= DDFF_STOP | DDFF_FAILED;
    set_package_being_flashed(contents.drive, nullptr);
    show_at_bay(contents.drive, false);
    ++ddff_num_drives_done;
}

bool service_all(flashing &state)
{
    bool moved = false;
    for (unsigned drive : bits_in(state.active)) {
        const flash_job::progress progress = state.jobs[drive]->service();
        moved |= progress != flash_job::progress::waiting;
        if (progress == flash_job::progress::moved)
            UART_Print(0, "ddff_execute_command %d\n", std::popcount(state.active & (drive_bit(drive) - 1)));
        if (progress == flash_job::progress::ended) {
            finish(*state.jobs[drive]);
            state.jobs[drive].reset();
            state.active &= ~drive_bit(drive);
        }
    }
    return moved;
}

void ddff_process_requests(u32 drives)
{
    flashing state{.waiting = drives};
    for (unsigned drive : bits_in(drives))
        announce(drive);

    // What the cache has preserved goes to the drives first, and that is no sign of a busy host.
    if (cache.preserved == preserved_data::restored) {
        (void)cease_cache_activity(true);  // the rest waits for drives that are away
        IoPathVars.host_io_seen = 0;
    }
    if (!host_stays_quiet())
        return;

    while ((!must_stop() && state.waiting != 0) || state.active != 0) {
        const bool started = !ddff_state.has(DDFF_STOP) && start_one(state);
        if (!service_all(state) && !started)
            OS_sleep(1);
    }
}

}  // namespace

void ddff_scan_drives()
{
    assert_in_task(TASK_BKGND);
    ddff_state |= DDFF_TOGETHER;
    u32 drives = 0;
    for (unsigned drive = 0; drive < MAX_DRIVES && !expansion_forbids_flashing(); drive++)
        if (keeps_packages(drive) && is_to_be_flashed(drive))
            drives |= drive_bit(drive);

    ddff_num_drives_pending = static_cast<u32>(std::popcount(drives));
    ddff_state |= drives != 0 ? DDFF_SCANNED | DDFF_FLASHING : DDFF_SCANNED;
    if (drives != 0)
        ddff_process_requests(drives);
    ddff_state &= ~(DDFF_STOP | DDFF_FLASHING | DDFF_TOGETHER);
}

}  // namespace tarvo
