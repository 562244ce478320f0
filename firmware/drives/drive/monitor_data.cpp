// A disk's history belongs to its serial number, not to its bay. Every configured drive stores the histories of its
// whole group of 16, so one torn or lost block costs nothing while another drive has a copy, and a disk that moves
// brings its own along. Of two copies, the one with more service time is the newer.
#include "firmware/drives/drive/monitor_data.h"

#include <algorithm>
#include <cstring>

#include "firmware/base/crc32.h"
#include "firmware/drives/drive/drive_commands.h"
#include "firmware/drives/drive/identify/device_info.h"
#include "firmware/drives/drive/metadata.h"
#include "firmware/drives/drive/sanitize.h"
#include "firmware/protocol/devices/scsi_pages.h"
#include "firmware/protocol/drive_records.h"
#include "firmware/records/drives/device_table.h"
#include "firmware/records/drives/drive_parms.h"
#include "firmware/records/io_path.h"
#include "firmware/records/volumes/membership.h"
#include "firmware/runtime/resource/buffers.h"
#include "firmware/runtime/tasks/task_control.h"

namespace tarvo {

shared<u8> mp_command_pending;
shared<bool> do_performance_analysis;

namespace {

constexpr u32 MONITOR_BLOCKS = sizeof(monitor_block) / BLOCK_BYTES;
constexpr size_t SERIAL_BYTES = sizeof(monitor_data::serial_number);
constexpr u8 PASS_AFTER_HOT_PLUG_SECONDS = 6;
constexpr u32 DEFECT_DESCRIPTOR_BYTES = 8;

// Spin-up times are in tenths of a second. A drive that answers sooner than the first was spinning already.
constexpr u32 FINE_TICKS_PER_TENTH = 10000;
constexpr u32 SHORTEST_SPIN_UP = 50;
constexpr u32 TIMED_OUT_SPIN_UP = START_TIMEOUT_S * 10;

// Before this is set, the records hold only what the start has counted, and that belongs to the disks that are there.
shared<bool> histories_have_been_read;

bool same_serial(const void *a, const void *b)
{
    assert_interrupts_off();
    return memcmp(a, b, SERIAL_BYTES) == 0;
}

bool has_serial(const monitor_data &data)
{
    constexpr char none[SERIAL_BYTES] = {};
    return !same_serial(data.serial_number, none);
}

void describe_disk(monitor_data &data, const drive_inquiry &inquiry, const char *serial, size_t serial_length,
                   const char *sata_revision)
{
    assert_interrupts_off();
    memset(static_cast<void *>(&data), 0, offsetof(monitor_data, service_minutes));
    memcpy(data.serial_number, serial, std::min(serial_length, SERIAL_BYTES));
    if (sata_revision)
        memcpy(data.fw_version, sata_revision, sizeof(data.fw_version));
    else
        memcpy(data.fw_version, inquiry.revision, sizeof(inquiry.revision));
    memcpy(data.model, inquiry.vendor, sizeof(inquiry.vendor));
    memcpy(data.model + sizeof(inquiry.vendor), inquiry.product, sizeof(inquiry.product));
}

// INQUIRY has room for only half of a SATA drive's revision.
const char *sata_revision_of(unsigned drive)
{
    return pal_device(drive).DeviceType == PAL_DEV_SATA ? drive_params[drive].firmware_version : nullptr;
}

// ---- Reading

u32 crc_of_entries(const monitor_block &block)
{
    return crc32(block.signature, offsetof(monitor_block, extension_crc) - offsetof(monitor_block, signature));
}

bool is_valid(const monitor_block &block)
{
    const u16 version = block.version;
    return memcmp(block.signature, MONITOR_BLOCK_SIGNATURE, sizeof(block.signature)) == 0 &&
           version >= MONITOR_VERSION_OLDEST && version <= MONITOR_VERSION_NEWEST &&
           (version == MONITOR_VERSION_OLDEST || block.crc == crc_of_entries(block)) &&
           (version < MONITOR_VERSION_WITH_EXTENSION ||
            block.extension_crc == crc32(block.extensions, sizeof(block.extensions)));
}

// `place` is the index that the entry's disk had when the block was written, if the block is still in its group.
bool is_news_for(unsigned drive, const monitor_block_entry &entry, unsigned place)
{
    const drive_parms &params = drive_params[drive];
    const bool known = same_serial(entry.counters, params.mp_saved.serial_number);
    const bool newer =
        load_be32(entry.counters + offsetof(monitor_data, service_minutes)) > params.mp_saved.service_minutes;
    if (params.drive_present)
        return same_serial(entry.counters, params.serial_number) && (!known || newer);
    return place == drive && known && newer && has_serial(params.mp_saved);
}

// Failures that the disk has predicted since the start must not be lost to an older count.
void take_entry(unsigned drive, const monitor_block &block, unsigned index, bool at_hot_plug)
{
    drive_parms &params = drive_params[drive];
    const drive_error_log errors = params.error_log;
    const bool extended = block.version >= MONITOR_VERSION_WITH_EXTENSION;
    mp_from_stored(drive, block.entries[index], extended ? block.extensions[index].marked_bad_blocks.get() : 0);
    if (block.version == MONITOR_VERSION_OLDEST)
        params.error_log = errors;
    memcpy(params.mp_live.serial_number, params.mp_saved.serial_number, SERIAL_BYTES);
    memcpy(params.mp_live.model, params.mp_saved.model, sizeof(params.mp_live.model));
    params.monitor_saves = block.save_count.get();

    const u64 stored = mp_failure_predictions(drive, false);
    const u64 recent = mp_failure_predictions(drive, true);
    if (params.mp_live.smart_errors != UINT32_MAX)
        params.mp_saved.smart_errors =
            static_cast<u32>(std::min<u64>(at_hot_plug ? std::max(stored, recent) : stored + recent, UINT32_MAX - 1));
}

// Takes from the block on the drive `from` what it knows about `wanted`, or with MAX_DRIVES about every drive.
void read_monitor_data(unsigned from, unsigned wanted, preq_struct *preq, logical_request *lreq)
{
    // From SHRAM, because host writes that wait for a hot plug may hold all of XRRAM.
    const owned_buffer buffer = SHRAM_buffer(sizeof(monitor_block));
    const monitor_block &block = buffer.as<monitor_block>();
    const pooled_logical logical(lreq);
    const drive_commands commands(from, logical, buffer, preq);
    if (status_failed(
            metadata_read_wait(from, METADATA_MONITOR_DATA, sizeof(block), buffer, commands.physical, logical)) ||
        !is_valid(block))
        return;

    const unsigned group_start = from - from % MONITOR_GROUP_DRIVES;
    interrupts_off lock;
    for (unsigned drive = 0; drive < MAX_DRIVES; drive++)
        for (unsigned index = 0; index < MONITOR_GROUP_DRIVES; index++)
            if ((wanted == MAX_DRIVES || wanted == drive) &&
                is_news_for(drive, block.entries[index], group_start + index))
                take_entry(drive, block, index, wanted != MAX_DRIVES);
}

// Tells whether the disk is a newcomer at its index.
bool forget_previous_disk(unsigned drive)
{
    drive_parms &params = drive_params[drive];
    if (mp_data_is_drives_own(drive))
        return false;
    reset_monitor_data(drive);
    params.overheated = params.previously_overheated = 0;
    params.current_temp = params.max_temp = params.threshold_temp = 0;
    return true;
}

// A disk of which nothing is stored begins its history here, so that it is known again if it leaves before a pass.
void put_name_on_data(unsigned drive)
{
    drive_parms &params = drive_params[drive];
    interrupts_off lock;
    describe_disk(params.mp_live, params.inquiry_data, params.serial_number, SERIAL_BYTES, sata_revision_of(drive));
    mp_update_factory(drive);
}

// The index that a disk has left has counted on since the last save.
void take_over_from_other_indexes(unsigned drive)
{
    drive_parms &params = drive_params[drive];
    interrupts_off lock;
    for (unsigned other = 0; other < MAX_DRIVES && has_serial(params.mp_saved); other++) {
        drive_parms &twin = drive_params[other];
        if (other == drive || twin.drive_present || !same_serial(twin.mp_saved.serial_number, params.serial_number))
            continue;
        if (twin.mp_saved.service_minutes >= params.mp_saved.service_minutes) {
            mp_collect_sectors(other);
            params.mp_saved = twin.mp_saved;
            params.error_log = twin.error_log;
        }
        reset_monitor_data(other);
    }
}

void settle_history(unsigned drive)
{
    put_name_on_data(drive);
    take_over_from_other_indexes(drive);
    if (mp_failure_predictions(drive, false) != 0)
        flag_predicted_failure(drive);
}

// ---- Saving

void build_block(monitor_block &block, unsigned drive)
{
    const unsigned group_start = drive - drive % MONITOR_GROUP_DRIVES;
    for (unsigned index = 0; index < MONITOR_GROUP_DRIVES; index++) {
        mp_collect_sectors(group_start + index);
        mp_to_stored(group_start + index, block.entries[index]);
        block.extensions[index].marked_bad_blocks = drive_params[group_start + index].mp_saved.marked_bad_blocks.get();
    }
    memcpy(block.signature, MONITOR_BLOCK_SIGNATURE, sizeof(block.signature));
    block.version = MONITOR_VERSION_WITH_EXTENSION;
    block.blocks = MONITOR_BLOCKS;
    block.save_count = ++drive_params[drive].monitor_saves;
    block.crc = crc_of_entries(block);
    block.extension_crc = crc32(block.extensions, sizeof(block.extensions));
}

void write_block(unsigned drive, const sector_buffer &block)
{
    const pooled_logical lreq;
    const drive_commands commands(drive, lreq);
    // The error is in the drive's log, and the other drives have the same block. The next save tries again.
    (void)metadata_write(drive, METADATA_MONITOR_DATA, sizeof(monitor_block), block, commands.physical, lreq, 1);
    drive_params[drive].errors_logged_since_last_mp_save = 0;
    mp_save_needed_due_to_drive_errors = 0;
}

bool takes_part_in_save(unsigned drive, unsigned target)
{
    // A disk that is being erased, or has been, is to hold nothing but zeros.
    const drive_parms &params = drive_params[drive];
    return params.drive_present && params.offline != OFFLINE_FOR_ERASE &&
           (drive == target || (configured(drive) && params.drive_spin_state == DRIVE_SPINNING));
}

void count_spin_up(unsigned drive, u32 tenths)
{
    drive_params[drive].global_spin_up_time = static_cast<u16>(std::min<u32>(tenths, UINT16_MAX - 1));
    recount_last_spin_up(drive);
}

void count_defects_of(const drive_commands &commands)
{
    drive_parms &params = drive_params[commands.drive];
    const bool answered = !status_failed(commands.fetch(SCSI_READ_DEFECTS_10, sizeof(page_header)));
    params.mp_saved.reallocated_sects = answered ? commands.as<page_header>().length / DEFECT_DESCRIPTOR_BYTES : 0;
    params.mp_live.reallocated_sects = 0;
    mp_set_prediction_support(commands.drive, params.smart_supported.has(SMART_SUPPORTED));
}

}  // namespace

void mon_perf_init()
{
    for (unsigned drive = 0; drive < MAX_DRIVES; drive++)
        reset_monitor_data(drive);
}

void read_performance_counter(unsigned drive)
{
    drive_params[drive].last_time_value = OS_LP_Timer();
}

void update_start_unit_time(preq_struct *preq)
{
    if (preq->cdb[0] != SCSI_START_STOP_UNIT || preq->cdb[4] != 1)
        return;

    const unsigned drive = preq->actual_drive;
    if (status_failed(preq->driver_status)) {
        if (preq->iop_error == IOP_COMMAND_TIMEOUT)
            count_spin_up(drive, TIMED_OUT_SPIN_UP);
        return;
    }
    const u32 now = OS_LP_Timer();
    const u32 tenths = (now - drive_params[drive].last_time_value.exchange(now) + 5) / FINE_TICKS_PER_TENTH;
    if (tenths > SHORTEST_SPIN_UP)
        count_spin_up(drive, tenths);
}

void recount_last_spin_up(unsigned drive)
{
    const u16 tenths = drive_params[drive].global_spin_up_time;
    if (tenths <= SHORTEST_SPIN_UP)
        return;
    mp_add(drive, MP_SPIN_UP_CYCLES, 1);
    mp_set(drive, MP_SPIN_UP_TIME, true, tenths);
}

void read_monitor_data_for_all_drives()
{
    assert_may_wait_for_drives();
    const bool rescan = histories_have_been_read.exchange(true);
    for (unsigned drive = 0; drive < MAX_DRIVES; drive++)
        if (rescan && drive_params[drive].drive_present)
            (void)forget_previous_disk(drive);  // newcomer or not, it is read next

    for (unsigned drive = 0; drive < MAX_DRIVES; drive++) {
        if (!drive_params[drive].drive_present || !is_device_raid_mode(drive))
            continue;
        drive_params[drive].errors_logged_since_last_mp_save = 0;
        read_monitor_data(drive, MAX_DRIVES, nullptr, nullptr);
    }
    for (unsigned drive = 0; drive < MAX_DRIVES; drive++)
        if (drive_params[drive].drive_present)
            settle_history(drive);
}

void read_hot_plugged_mp_data(unsigned drive, preq_struct *preq, logical_request *lreq)
{
    assert_may_wait_for_drives();
    const bool newcomer = forget_previous_disk(drive);
    if (is_device_raid_mode(drive))
        read_monitor_data(drive, drive, preq, lreq);
    settle_history(drive);
    if (newcomer)
        recount_last_spin_up(drive);
    mon_perf_after_hotplug_delayed = PASS_AFTER_HOT_PLUG_SECONDS;
}

void save_performance_data(unsigned target)
{
    assert_may_wait_for_drives();
    if (IoPathVars.all_connectors_hba)
        return;
    for (unsigned drive = 0; drive < MAX_DRIVES; drive++) {
        if (!takes_part_in_save(drive, target))
            continue;
        const sector_buffer buffer = XRRAM_buffer(MONITOR_BLOCKS);
        buffer.clear();
        build_block(buffer.as<monitor_block>(), drive);
        write_block(drive, buffer);
    }
}

void save_performance_data_locked(unsigned drive)
{
    if (drive < MAX_DRIVES && is_drive_sanitizing(drive))
        return;
    const turn_guard turn(do_performance_analysis);
    save_performance_data(drive);
}

void save_mp_data_during_cache_flush_command()
{
    save_performance_data_locked(MAX_DRIVES);
}

void erase_mp_stamp(unsigned drive)
{
    assert_may_wait_for_drives();
    drive_params[drive].orvexa_drive = 0;
    if (drive_params[drive].drive_present) {
        const sector_buffer zeros = XRRAM_buffer(MONITOR_BLOCKS);
        zeros.clear();
        write_block(drive, zeros);
    }
    reset_monitor_data(drive);
}

void performance_task(unsigned drive, bool count_defects)
{
    assert_may_wait_for_drives();
    drive_parms &params = drive_params[drive];
    if (!params.drive_present)
        return;

    const sector_buffer buffer = XRRAM_buffer(1);
    const pooled_logical lreq;
    const drive_commands commands(drive, lreq, buffer);
    if (params.mp_data_fixes_needed.exchange(0) || count_defects)
        count_defects_of(commands);

    drive_inquiry inquiry = {};
    if (!status_failed(commands.fetch(SCSI_INQUIRY, sizeof(inquiry))))
        inquiry = commands.as<drive_inquiry>();
    const vpd_serial_number &serial = commands.as<vpd_serial_number>();
    const bool has_answered = !status_failed(commands.fetch(op::vpd_page(VPD_SERIAL_NUMBER), sizeof(serial)));

    interrupts_off lock;
    describe_disk(params.mp_live, inquiry, serial.text, has_answered ? serial.length : 0, sata_revision_of(drive));
}

void finish_monitor_pass()
{
    for (unsigned drive = 0; drive < MAX_DRIVES; drive++) {
        const drive_parms &params = drive_params[drive];
        interrupts_off lock;
        // A drive that has once failed to give its serial number must not lose its history by that.
        if (has_serial(params.mp_live) && (params.mp_live.last_spin_up_time != 0 ||
                                           !same_serial(params.mp_live.serial_number, params.mp_saved.serial_number)))
            mp_update_factory(drive);
    }
    save_performance_data(MAX_DRIVES);
}

}  // namespace tarvo
