// Writing the configuration record to the drives.
//
// Power may fail at any moment of a save, so the order of a pass matters. The drives that join the configuration are
// written first, while the old one is still whole. Then the NVRAM names the new signature, the other drives follow,
// and only then do the drives that left lose their copies. Every pass that raises `save_count` goes to every drive,
// so a drive that was cut off is exactly one save behind, which is how the load tells it from a stale one.
// Drives that join have no such count: the load knows them by their serial numbers, and believes that only while
// a drive that comes later in the pass shows that it was cut.
//
// Tests: tests/outside/configuration/configuration_power_cuts_test.cpp.
#include "firmware/volumes/ris/save_ris.h"

#include <cstring>

#include "firmware/board/hal_varkel/pci_identity.h"
#include "firmware/board/halapi/nv_device.h"
#include "firmware/board/nvram/local_nvram.h"
#include "firmware/board/nvram/manufacturing.h"
#include "firmware/board/nvram/nvram_access.h"
#include "firmware/cache/hooks.h"
#include "firmware/commands/hooks.h"
#include "firmware/drives/drive/drive_bandwidth.h"
#include "firmware/drives/drive/drive_cache.h"
#include "firmware/drives/drive/identify/device_info.h"
#include "firmware/drives/drive/internal_command.h"
#include "firmware/drives/drive/metadata.h"
#include "firmware/drives/drive/spin.h"
#include "firmware/protocol/devices/scsi.h"
#include "firmware/protocol/failure_reason.h"
#include "firmware/records/cache_state.h"
#include "firmware/records/drives/discovery_state.h"
#include "firmware/records/drives/drive_parms.h"
#include "firmware/records/io_path.h"
#include "firmware/records/requests/logical_pool.h"
#include "firmware/records/requests/physical_pool.h"
#include "firmware/records/requests/physical_request.h"
#include "firmware/records/volumes/erase_progress.h"
#include "firmware/records/volumes/load_state.h"
#include "firmware/records/volumes/membership.h"
#include "firmware/records/volumes/rebuild_progress.h"
#include "firmware/runtime/lockup.h"
#include "firmware/runtime/resource/buffers.h"
#include "firmware/runtime/resource/console_output.h"
#include "firmware/runtime/resource/memory.h"
#include "firmware/runtime/resource/xrram.h"
#include "firmware/runtime/tasks/task_control.h"
#include "firmware/runtime/tasks/wait.h"
#include "firmware/runtime/version.h"
#include "firmware/volumes/raid/recovery/retry.h"
#include "firmware/volumes/raid/state/fail_drive.h"
#include "firmware/volumes/raid/state/member_data.h"
#include "firmware/volumes/ris/dormant_volumes.h"
#include "firmware/volumes/ris/lineage.h"
#include "firmware/volumes/ris/ris_format.h"
#include "firmware/volumes/ris/ris_update.h"

namespace tarvo {

shared<bool> save_ris_busy;
shared<bool> drive_identities_in_use;
drive_bitmap drive_was_configured;
drive_bitmap possibly_kc_drive;
drive_bitmap drives_with_old_copy;
drive_bitmap drives_with_one_copy;
drive_bitmap drives_with_unread_copies;

namespace {

constexpr u8 COPIES = 2;
constexpr u32 OLD_AREA_BLOCKS = 168;
constexpr unsigned ATTEMPTS = 3;
constexpr unsigned ATTEMPTS_WHILE_BUSY = 9;
constexpr u32 BUSY_PAUSE_TICKS = 50;

shared<bool> save_ris_again;  // the record has changed since the running pass began

// In memory that the drives can reach. A drive's copies begin with its entry of `drive_id_buf`.
ris *save_ris_buffer;
le16 *drive_id_buf;
u8 *zero_blocks;

preq_struct *ris_request;
preq_struct *ris_recover_request;
preq_struct *ris_req[MAX_DRIVES];

// ---- One command to many drives.

struct save_step {
    void (*send)(unsigned drive, logical_request *lreq);
    failure_reason reason;  // for a drive that won't do it
};

template <u8 Opcode>
void send_without_data(unsigned drive, logical_request *lreq)
{
    internal_cmd command{.op = Opcode, .drive = static_cast<u16>(drive), .logical = lreq, .physical = ris_req[drive]};
    // Not waited for: the outcome is read from `ris_req` when all drives have answered.
    (void)internal_command(&command);
}

template <u32 Block, u8 Copies>
void send_record(unsigned drive, logical_request *lreq)
{
    constexpr u32 ID_BYTES = sizeof *drive_id_buf;
    u8 *body = reinterpret_cast<u8 *>(save_ris_buffer) + ID_BYTES;
    // Not waited for, as in `send_without_data`.
    (void)metadata_write_no_wait(drive, Block, ID_BYTES, &drive_id_buf[drive], RIS_STORED_BYTES - ID_BYTES, body,
                                 ris_req[drive], lreq, Copies);
}

// The caller has filled `save_ris_buffer` with zeros.
void send_zeros(unsigned drive, logical_request *lreq)
{
    // Not waited for, as in `send_without_data`.
    (void)metadata_write_no_wait(drive, METADATA_RIS, 0, nullptr, sizeof(ris), save_ris_buffer, ris_req[drive], lreq,
                                 COPIES);
}

void send_old_area_zeros(unsigned drive, logical_request *lreq)
{
    // Not waited for, as in `send_without_data`.
    (void)metadata_write_no_wait(drive, METADATA_OLD_RIS, 0, nullptr, OLD_AREA_BLOCKS * BLOCK_BYTES, zero_blocks,
                                 ris_req[drive], lreq, 0);
}

constexpr save_step CHECK_READY{send_without_data<SCSI_TEST_UNIT_READY>, FAIL_NOT_READY_FOR_SAVE};
constexpr save_step FLUSH{send_without_data<SCSI_SYNCHRONIZE_CACHE_10>, FAIL_RIS_WRITE};
constexpr save_step WRITE_FIRST_COPY{send_record<METADATA_RIS, 1>, FAIL_RIS_WRITE};
constexpr save_step WRITE_SECOND_COPY{send_record<METADATA_RIS_SECOND_COPY, 1>, FAIL_RIS_WRITE};
constexpr save_step ERASE_RECORD{send_zeros, FAIL_RIS_ERASE};
constexpr save_step ERASE_OLD_AREA{send_old_area_zeros, FAIL_RIS_ERASE};

void send_and_wait(const save_step &step, u32 drives)
{
    logical_request *lreq = get_thread_logical();
    lreq->status = STATUS_GOOD;
    lreq->physical_count = count_bits(drives);
    for (unsigned drive : bits_in(drives)) {
        sanitize_physical(ris_req[drive]);
        step.send(drive, lreq);
    }
    suspend_until_complete();
}

void give_up(unsigned drive, failure_reason reason)
{
    fail_drive(drive, ris_req[drive], reason);
    if (!drive_params[drive].drive_present)
        save_ris_again = true;
}

enum outcome { DONE, TRY_AGAIN, TRY_LATER, GIVE_UP };

outcome judge_attempt(const save_step &step, unsigned drive, unsigned attempt)
{
    preq_struct *preq = ris_req[drive];
    const bool checking = &step == &CHECK_READY;

    // A drive that answers the check with a status of its own is there, which is all that the check asks.
    if (status_succeeded(preq->driver_status) || (checking && preq->iop_error == IOP_SCSI_STATUS))
        return DONE;
    if (!drive_params[drive].drive_present)
        return GIVE_UP;

    // Failed requests are recovered by the Error task. When that task is the one saving, it has to do so here.
    if (!checking && current_task_id() == TASK_ERROR) {
        // The status decides, not the outcome: an error that was only a remark needs no retry to count as success.
        (void)process_errors(preq, nullptr, ris_recover_request);
        if (status_succeeded(preq->driver_status))
            return DONE;
    }

    const bool busy = preq->iop_scsi_status == SCSI_STATUS_BUSY;
    if (attempt < (busy ? ATTEMPTS_WHILE_BUSY : ATTEMPTS))
        return busy ? TRY_LATER : TRY_AGAIN;

    give_up(drive, step.reason);
    return GIVE_UP;
}

// Returns the drives that did it.
u32 run_step(const save_step &step, u32 drives)
{
    u32 done = 0;
    for (unsigned attempt = 1; drives != 0 && attempt <= ATTEMPTS_WHILE_BUSY; attempt++) {
        send_and_wait(step, drives);

        bool pause = false;
        for (unsigned drive : bits_in(drives)) {
            const outcome result = judge_attempt(step, drive, attempt);
            pause |= result == TRY_LATER;
            if (result == DONE)
                done |= drive_bit(drive);
            if (result == DONE || result == GIVE_UP)
                drives &= ~drive_bit(drive);
        }
        if (pause)
            OS_sleep(BUSY_PAUSE_TICKS);
    }
    return done;
}

bool caches_writes(unsigned drive)
{
    return drive_params[drive].write_cache_is_enabled;
}

// Returns the drives on which what they have been sent is now safe from a loss of power.
u32 make_durable(u32 drives)
{
    const u32 caching = drives & drives_where(caches_writes);
    return (drives & ~caching) | run_step(FLUSH, caching);
}

// What a drive has failed to flush is lost, whatever its next flush says, so it is written again.
u32 run_durably(const save_step &step, u32 drives)
{
    u32 done = 0;
    for (unsigned attempt = 1; drives != 0 && attempt <= ATTEMPTS; attempt++) {
        u32 losses[MAX_DRIVES];
        for (unsigned drive = 0; drive < MAX_DRIVES; drive++)
            losses[drive] = drive_cache_losses(drive);
        drives = make_durable(run_step(step, drives));
        const u32 lost =
            drives & drives_where([&](unsigned drive) { return drive_cache_losses(drive) != losses[drive]; });
        done |= drives & ~lost;
        drives = lost;
    }
    for (unsigned drive : bits_in(drives))
        give_up(drive, step.reason);
    return done;
}

// A save begins with the first copy. Where that is the only one, a loss of power would leave the drive with none.
// Returns the drives that have a second one.
u32 complete_copies(u32 drives)
{
    const u32 with_one = drives & drives_with_one_copy.mask();
    const u32 completed = run_durably(WRITE_SECOND_COPY, make_durable(with_one));
    for (unsigned drive : bits_in(completed))
        drives_with_one_copy.remove(drive);
    return (drives & ~with_one) | completed;
}

// A disk writes the blocks of one command in any order, and its cache those of all. So it is flushed of the data that
// the record may speak of, and then each copy is safe before the next is touched.
u32 write_copies(u32 drives)
{
    drives = make_durable(complete_copies(drives));
    return run_durably(WRITE_SECOND_COPY, run_durably(WRITE_FIRST_COPY, drives));
}

// ---- Who takes part.

bool is_member(unsigned drive)
{
    return drive_in_unit(drive, ANY_UNIT) || drive_in_old_unit(drive, ANY_UNIT);
}

bool in_service(unsigned drive)
{
    return drive_params[drive].drive_present && global_ris->array_config.drive_status[drive] != DRIVE_STATUS_MISSING;
}

bool is_sleeping_spare(unsigned drive)
{
    return drive_params[drive].drive_spin_state == DRIVE_SPUN_DOWN && spare_for_unit(drive, ANY_UNIT) &&
           !is_member(drive);
}

bool must_spin(unsigned drive)
{
    return in_service(drive) &&
           (is_member(drive) || (spare_for_unit(drive, ANY_UNIT) && !drive_params[drive].disk_has_RIS_present));
}

bool takes_record(unsigned drive)
{
    return in_service(drive) && configured(drive) && !is_sleeping_spare(drive);
}

bool has_left(unsigned drive)
{
    return drive_was_configured.has(drive) && drive_params[drive].drive_present && is_device_raid_mode(drive) &&
           !configured(drive);
}

// A disk that no volume uses is asked nothing, and so keeps nobody waiting.
bool must_be_ready(unsigned drive)
{
    if (!drive_params[drive].drive_present || (is_sleeping_spare(drive) && drive_params[drive].disk_has_RIS_present))
        return false;
    return configured(drive) || has_left(drive);
}

// ---- The pass.

void spin_up(u32 drives)
{
    for (unsigned drive : bits_in(drives))
        if (drive_params[drive].drive_spin_state != DRIVE_SPINNING)
            // A drive that didn't start fails its write, and is dealt with then.
            (void)RequestDriveSpinUpOrDown(drive, true, ris_request, save_ris_buffer);
}

void erase_old_area(u32 drives)
{
    for (unsigned drive : bits_in(run_durably(ERASE_OLD_AREA, drives))) {
        possibly_kc_drive.remove(drive);
        drives_with_old_copy.remove(drive);
    }
}

// Uses `save_ris_buffer`, so this comes before the image is in it. The second copy isn't compared: writing it once more
// does no harm.
void look_up_copies(u32 drives)
{
    for (unsigned drive : bits_in(drives)) {
        const bool first_is_whole =
            drive_params[drive].disk_has_RIS_present &&
            status_succeeded(metadata_read_wait(drive, METADATA_RIS, RIS_STORED_BYTES, save_ris_buffer, ris_request,
                                                get_thread_logical())) &&
            is_whole(save_ris_buffer);
        drives_with_one_copy.set(drive, first_is_whole);
        drives_with_unread_copies.remove(drive);
    }
}

bool cache_follows_saves()
{
    return wcxc_ram_size != 0 && !diag_data_retention_testing() && !diag_cache_memory_testing();
}

void stamp_live_record()
{
    ris_controller &ctlr = global_ris->ctlr;
    ctlr.pci_subsystem_id = GetPCISubsystemID();
    ctlr.fw_version = fw_rev_major * 100 + fw_rev_minor;
    ctlr.fw_build = fw_build_num;
    memcpy(ctlr.board_serial_number, get_board_serial_number(), sizeof ctlr.board_serial_number);

    u16 version = is_erase_needed() ? RIS_VERSION_PARITY_GROUPS : RIS_VERSION_BASE;
    if (IoPathVars.rebuild_running && rp.blocks_left_to_rebuild == REBUILD_BLOCKS_TOO_LARGE)
        version = RIS_VERSION_LARGE_REBUILD;
    set_ris_version_and_length(global_ris, version);
}

// What one pass stores, all taken at the same moment as the image in the buffer.
struct snapshot {
    u32 drives;
    u32 drives_that_left;
    u32 config_signature;
    u32 unit_signature[MAX_UNITS];
};

snapshot take_snapshot()
{
    interrupts_off lock;
    stamp_live_record();
    note_ages();
    copy_shared(save_ris_buffer, global_ris.get());
    const u32 withheld = restore_dormant_volumes(save_ris_buffer);
    store_data_ages(save_ris_buffer);
    if (cache_follows_saves())
        note_save_in_cache();

    snapshot taken{drives_where(takes_record) & ~withheld, drives_where(has_left),
                   global_ris->array_config.config_signature};
    for (unsigned unit : units_in_use())
        taken.unit_signature[unit] = unit_cfg(unit)->configuration_signature;
    return taken;
}

void write_record(u32 drives)
{
    for (unsigned drive : bits_in(drives)) {
        drive_id_buf[drive] = static_cast<u16>(drive);
        drive_was_configured.add(drive);
        drive_params[drive].disk_has_RIS_present = true;
    }
    erase_old_area(write_copies(drives) & drives_with_old_copy.mask());
}

void write_signatures_to_nvram(const snapshot &taken)
{
    {
        interrupts_off lock;
        local_nvram_contents.global_config_sig = taken.config_signature;
        for (unsigned unit = 0; unit < MAX_UNITS; unit++)
            local_nvram_contents.config_sigs[unit] = taken.unit_signature[unit];
    }
    // The drives hold the configuration, and it is saved whether or not the NVRAM takes its signatures. The board says
    // on the console when it doesn't, and the background task then writes them again.
    (void)I2C_WriteDevice(I2C_DEV_LOCAL_NVRAM, &local_nvram_contents);
}

void erase_record(u32 drives)
{
    if (drives == 0)
        return;

    spin_up(drives);
    memset(static_cast<void *>(save_ris_buffer), 0, sizeof *save_ris_buffer);
    for (unsigned drive : bits_in(drives))
        drive_was_configured.remove(drive);

    erase_old_area(drives & drives_with_old_copy.mask());
    for (unsigned drive : bits_in(run_durably(ERASE_RECORD, drives)))
        drive_params[drive].disk_has_RIS_present = false;
}

void write_pass()
{
    const turn_guard turn(drive_identities_in_use);
    run_step(CHECK_READY, drives_where(must_be_ready));
    spin_up(drives_where(must_spin));
    erase_old_area(possibly_kc_drive.mask() & drives_where(in_service) & drives_where(is_member));
    look_up_copies(drives_with_unread_copies.mask() & drives_where(takes_record));
    if (save_ris_again)
        return;

    ++global_ris->array_config.save_count;
    const snapshot taken = take_snapshot();
    ris_to_stored_form(save_ris_buffer);

    const u32 joining = taken.drives & ~drive_was_configured.mask();
    write_record(joining);
    write_signatures_to_nvram(taken);
    write_record(taken.drives & ~joining);
    note_ages_recorded();
    if (cache_follows_saves())
        note_save_done_in_cache();
    erase_record(taken.drives_that_left & drives_where(has_left));
}

// A save waits for every drive, silent and departed ones too. Their requests are ended by the Heartbeat task's
// time-outs and by the PAL event task's removals, so those two leave the save to the background task.
bool task_may_save()
{
    const int task = current_task_id();
    return may_wait_for_drives() && task != TASK_PAL_EVENT && task != TASK_HEARTBEAT;
}

// When another task is saving, it is told to go round again.
bool become_saver()
{
    interrupts_off lock;
    save_ris_again = save_ris_busy.exchange(true);
    return !save_ris_again;
}

bool another_pass_needed()
{
    interrupts_off lock;
    save_ris_busy = save_ris_again.exchange(false);
    return save_ris_busy;
}

void save(bool now)
{
    last_save_ris_time = OS_time_get();
    if (!global_ris)
        return;
    if (IoPathVars.abnormal_volume_state) {
        UART_Print(0, "SAVE_RIS aborted due to abnormal_volume_state\n");
        return;
    }

    save_ris_needed = !now;
    if (!now || !become_saver())
        return;

    interrupts_on unlocked;
    do
        write_pass();
    while (another_pass_needed());
}

bool keeps_copy(unsigned drive)
{
    return is_at_hand(drive) && drive_params[drive].disk_has_RIS_present && is_device_raid_mode(drive) &&
           !is_sleeping_spare(drive);
}

// Tells whether any word was another.
bool take_over_erase_words(ris_disk &stored)
{
    bool changed = false;
    for (unsigned drive = 0; drive < MAX_DRIVES; drive++) {
        const u16 word = global_ris->disk.erase[drive];
        if (const unsigned index = index_of_same_disk(stored, drive); index != NO_DRIVE)
            changed |= stored.erase[index].exchange(word) != word;
    }
    return changed;
}

void revise_stored_copies()
{
    const sector_buffer buffer = XRRAM_buffer(RIS_BLOCKS);
    auto &copy = buffer.as<ris>();
    for (unsigned drive : bits_in(drives_where(keeps_copy)))
        if (status_succeeded(
                metadata_read_wait(drive, METADATA_RIS, RIS_STORED_BYTES, buffer, ris_request, get_thread_logical())) &&
            ris_valid(&copy, drive) == RIS_VALID && take_over_erase_words(copy.disk))
            repeat_save_for_drive(&copy, drive, copy.header.drive_id);
}

}  // namespace

void ris_restart()
{
    xrram_desc *descriptor;
    global_ris = nullptr;
    save_ris_buffer = reinterpret_cast<ris *>(XRRAM_Alloc_No_Wait(RIS_BLOCKS, &descriptor));
    zero_blocks = mem_alloc_zeroed<u8>(MEM_SHRAM, MEM_NO_WAIT, OLD_AREA_BLOCKS * BLOCK_BYTES);
    drive_id_buf = mem_alloc_zeroed<le16>(MEM_SHRAM, MEM_NO_WAIT, MAX_DRIVES);
    if (!save_ris_buffer || !zero_blocks || !drive_id_buf) {
        LOCKUP(LU_RIS_MALLOC_ERROR, 0, nullptr);
        return;
    }

    ris_request = alloc_physical_startup();
    ris_recover_request = alloc_physical_startup();
    for (preq_struct *&preq : ris_req)
        preq = alloc_physical_startup();
}

// Nothing is sent to any drive while the port layer has a removal to handle, or a scan has not told the drives apart.
void save_ris()
{
    save(task_may_save() && !IoPathVars.driver_disabled && !is_device_scan_in_progress() &&
         !drive_bandwidth_test_running());
}

void save_ris_and_wait()
{
    DEBUG_ASSERT(task_may_save() && current_task_id() != TASK_ERROR);
    interrupts_on unlocked;
    save(true);

    // Another task may have the save in hand. It ends when the drives have answered or timed out.
    wait_without_limit([] { return !save_ris_busy || threads_should_stop; });
}

void save_erase_words()
{
    if (global_ris && IoPathVars.abnormal_volume_state && become_saver()) {
        interrupts_on unlocked;
        revise_stored_copies();

        // A disk that has failed meanwhile asks for a pass too, and that waits until the record may be saved.
        while (another_pass_needed())
            if (!IoPathVars.abnormal_volume_state)
                write_pass();
    }
    save_ris_and_wait();
}

void repeat_save_for_drive(const ris *copy, unsigned drive, unsigned drive_id)
{
    copy_shared(save_ris_buffer, copy);
    ris_to_stored_form(save_ris_buffer);
    drive_id_buf[drive] = static_cast<u16>(drive_id);
    drive_params[drive].disk_has_RIS_present = true;
    erase_old_area(write_copies(drive_bit(drive)) & drives_with_old_copy.mask());
}

}  // namespace tarvo
