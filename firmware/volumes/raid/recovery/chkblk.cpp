// The media error list, the reads that it answers, and the background test of its entries.
#include "firmware/volumes/raid/recovery/chkblk.h"

#include <algorithm>

#include "firmware/base/wire.h"
#include "firmware/drives/core/request_retry.h"
#include "firmware/records/drives/device_table.h"
#include "firmware/records/drives/drive_parms.h"
#include "firmware/records/requests/physical_request.h"
#include "firmware/records/requests/scsi_opcodes.h"
#include "firmware/records/volumes/geometry.h"
#include "firmware/records/volumes/membership.h"
#include "firmware/runtime/resource/buffers.h"
#include "firmware/runtime/resource/console_output.h"
#include "firmware/runtime/tasks/task_control.h"
#include "firmware/volumes/raid/recovery/drive_range.h"
#include "firmware/volumes/raid/recovery/error_log.h"
#include "firmware/volumes/raid/recovery/retry.h"

namespace tarvo {
namespace {

constexpr u8 BAD_MARKS = MEF_CANNOT_FIX | MEF_READS_REFUSED | MEF_MARKED_BAD;

// Under the global lock. A drive's media_error_count is the number of its entries.
media_error media_error_log[MEDIA_ERROR_ENTRIES];
bool media_error_log_full;

block_range range_of(const media_error &entry)
{
    return entry.flags & MEF_INFO_VALID ? block_range{entry.info, 1} : block_range{entry.block, entry.count};
}

bool belongs_to(const media_error &entry, unsigned drive)
{
    return entry.count != 0 && entry.drive == drive;
}

bool names_block(const media_error &entry, unsigned drive, u64 block)
{
    return belongs_to(entry, drive) && (entry.flags & MEF_INFO_VALID) && entry.info == block;
}

template <typename Test>
media_error *find_entry(Test test)
{
    assert_interrupts_off();
    for (media_error &entry : media_error_log)
        if (test(entry))
            return &entry;
    return nullptr;
}

void print_entry(const char *what, const media_error &entry)
{
    UART_Print(0, "%s D%03u block=0x%lX info=0x%lX count=%u flags=0x%X\n", what, entry.drive, entry.block, entry.info,
               entry.count, entry.flags);
}

void clear_media_error_entry(media_error &entry)
{
    assert_interrupts_off();
    print_entry("Clear media error", entry);
    --drive_params[entry.drive].media_error_count;
    entry = {};
    media_error_log_full = false;
}

// An unused entry, or else one with MEF_CANNOT_FIX. Losing that does least harm: the drive still fails reads of the
// block by itself.
media_error *make_room()
{
    if (media_error *unused = find_entry([](const media_error &entry) { return entry.count == 0; }))
        return unused;
    media_error *old = find_entry([](const media_error &entry) { return entry.flags & MEF_CANNOT_FIX; });
    if (old) {
        UART_Print(0, "Re-used CNF media log entry, was for D%03u info=0x%lX\n", old->drive, old->info);
        --drive_params[old->drive].media_error_count;
    }
    return old;
}

block_range blocks_of_command(const u8 *cdb)
{
    // `scsi_cdb_to_lba` doesn't know this one, which names them as WRITE(10) does.
    if (cdb[0] == SCSI_WRITE_VERIFY_10)
        return {load_be32(cdb + 2), load_be16(cdb + 7)};

    block_range range;
    scsi_cdb_to_lba(cdb, &range.first, &range.count);
    return range;
}

bool refuse_known_bad_read(preq_struct *preq, block_range wanted)
{
    interrupts_off lock;
    const media_error *bad = find_entry([&](const media_error &entry) {
        return names_block(entry, preq->actual_drive, entry.info) && (entry.flags & MEF_READS_REFUSED) &&
               wanted.overlaps(entry.info, 1);
    });
    if (!bad)
        return false;

    preq->driver_status = STATUS_FAILED;
    preq->reject_code = 0;
    set_block_sense(preq, SENSE_MEDIUM_ERROR, ASC_UNRECOVERED_READ_ERROR, ASCQ_KNOWN_BAD_BLOCK, bad->info);
    UART_Print(0, "SC-URE: p_orig=%u p_op=%u l_type=%08X D%03u block=0x%lX count=%u info=0x%lX\n",
               preq->originator_code, preq->operation_type, logical_type_of(preq).bits, preq->actual_drive,
               wanted.first, wanted.count, bad->info);
    return true;
}

// One entry's test. The entry may be replaced or freed meanwhile, and then loses MEF_UNDER_TEST.
struct retest {
    media_error *entry;
    unsigned drive;
    unsigned unit;
    block_range range;
};

enum class verdict { not_tested, good, bad };

bool choose_retest(retest *test)
{
    interrupts_off lock;
    for (media_error &entry : media_error_log) {
        if (entry.count == 0 || (entry.flags & MEF_CANNOT_FIX))
            continue;
        if (!drive_params[entry.drive].drive_present) {
            delete_all_media_errors(entry.drive);
            return false;
        }
        entry.flags |= MEF_UNDER_TEST;
        const unsigned unit = unit_holding(entry.drive, range_of(entry));
        if (unit != NO_UNIT) {
            *test = {&entry, entry.drive, unit, first_strip_of(unit_cfg(unit), range_of(entry))};
            return true;
        }
    }
    return false;
}

verdict read_and_rewrite(const retest &test)
{
    logical_data *volume = unit_cfg(test.unit);
    if (volume->blocks_per_row == 0)
        return verdict::bad;

    const sector_buffer buffer = XRRAM_buffer(test.range.count);
    const locked_drive_range blocks(test.unit, volume, test.drive, test.range);
    if (!blocks.may_rewrite())
        return verdict::not_tested;
    const auto repaired_meanwhile = [&] { return blocks.physical()->driver_status == (STATUS_FAILED | STATUS_RETRY); };
    if (!blocks.read(buffer))
        return repaired_meanwhile() ? verdict::not_tested : verdict::bad;

    // A drive that refuses isn't failed, as recovery would: it has missed nothing, and may have the only copy.
    if (!blocks.write(buffer, RT_NO_RECOVERY))
        return verdict::bad;

    // A block that still gives trouble is moved by the recovery of this read, and then gets one more chance.
    const bool good =
        blocks.read(buffer, RT_STRICT_READ) || (repaired_meanwhile() && blocks.read(buffer, RT_STRICT_READ));
    return good ? verdict::good : verdict::bad;
}

}  // namespace

void chkblk_restart()
{
    interrupts_off lock;
    for (unsigned drive = 0; drive < MAX_DRIVES; drive++)
        drive_params[drive].media_error_count = 0;
    std::fill_n(media_error_log, MEDIA_ERROR_ENTRIES, media_error{});
    media_error_log_full = false;
}

void log_media_error(const preq_struct *failed)
{
    const unsigned drive = failed->actual_drive;
    if (drive >= MAX_DRIVES || failed->originator_code == ORIG_PASS_THROUGH ||
        drive_params[drive].accel_io_path_enabled || !(is_read_command(failed) || is_write_command(failed)))
        return;

    const sense_info sense = get_sense_info(failed);
    const bool unreadable = sense.key == SENSE_MEDIUM_ERROR && remappable_media_error(sense.asc) && sense.valid;
    if (!unreadable && sense.key != SENSE_RECOVERED_ERROR)
        return;

    block_range range;
    scsi_cdb_to_lba(failed->cdb, &range.first, &range.count);
    u8 flags = (sense.valid ? MEF_INFO_VALID : 0) | (unreadable ? MEF_UNREADABLE : 0);

    // MEF_READS_REFUSED makes later reads fail without asking the drive, so the block must be certain. A drive that is
    // not SAS may name one that only its read-ahead met, unless it read a single block with read-ahead off.
    const bool read_alone = range.count == 1 && drive_params[drive].disable_read_ahead;
    if (unreadable && (read_alone || pal_device(drive).DeviceType == PAL_DEV_SAS))
        flags |= MEF_READS_REFUSED;
    log_bad_block(drive, range.first, read_alone ? range.first : sense.information, range.count, flags);
}

void log_bad_block(unsigned drive, u64 block, u64 info, u32 count, u8 flags)
{
    interrupts_off lock;
    drive_parms &parms = drive_params[drive];
    if (!parms.drive_present || count == 0)
        return;
    if (block >= parms.blocks) {
        UART_Print(0, "LBB not logging block 0x%lX since D%03u only has 0x%lX blocks (MEF=0x%X)\n", block, drive,
                   parms.blocks.get(), flags);
        return;
    }

    const media_error fresh = {count, drive, flags, block, info};
    media_error *known = find_entry([&](const media_error &entry) {
        return (belongs_to(entry, drive) && entry.block == block && entry.count == count) ||
               names_block(entry, drive, info);
    });
    if (known) {
        if (flags & ~known->flags & (MEF_UNREADABLE | MEF_READS_REFUSED | MEF_MARKED_BAD))
            *known = fresh;
    } else if (media_error *entry = make_room()) {
        *entry = fresh;
        ++parms.media_error_count;
        print_entry("Logging media error,", fresh);
    } else if (!media_error_log_full) {
        print_entry("NO ROOM to log media error,", fresh);
        UART_Print(0, "(NO ROOM logging paused)\n");
        media_error_log_full = true;
    }
}

bool known_bad_block(unsigned drive, u64 block)
{
    interrupts_off lock;
    return find_entry(
        [&](const media_error &entry) { return names_block(entry, drive, block) && (entry.flags & MEF_MARKED_BAD); });
}

void mark_media_error_unfixable(unsigned drive, u64 block)
{
    interrupts_off lock;
    for (media_error &entry : media_error_log) {
        if (names_block(entry, drive, block) && !(entry.flags & MEF_CANNOT_FIX)) {
            UART_Print(0, "Marking unfixable media error D%03u block=0x%lX\n", drive, block);
            entry.flags |= MEF_CANNOT_FIX;
        }
    }
}

void delete_media_errors(unsigned drive, u64 first, u32 count)
{
    interrupts_off lock;
    for (media_error &entry : media_error_log) {
        if (belongs_to(entry, drive) && (entry.flags & BAD_MARKS) && count != 0 &&
            range_of(entry).overlaps(first, count)) {
            UART_Print(0, "Marking media error fixed (will re-test in bkgnd), D%03u block=0x%lX info=0x%lX\n", drive,
                       entry.block, entry.info);
            entry.flags &= ~BAD_MARKS;
        }
    }
}

void delete_all_media_errors(unsigned drive)
{
    interrupts_off lock;
    for (media_error &entry : media_error_log)
        if (belongs_to(entry, drive))
            clear_media_error_entry(entry);
}

void exchange_media_errors(unsigned one, unsigned other)
{
    assert_interrupts_off();
    for (media_error &entry : media_error_log) {
        if (entry.drive == one)
            entry.drive = other;
        else if (entry.drive == other)
            entry.drive = one;
    }
}

bool short_circuit_ure(preq_struct *preq)
{
    const block_range range = blocks_of_command(preq->cdb);
    switch (const u8 opcode = preq->cdb[0]) {
    case SCSI_WRITE_10:
    case SCSI_WRITE_16:
    case SCSI_WRITE_VERIFY_10:
    case SCSI_WRITE_VERIFY_16:
        delete_media_errors(preq->actual_drive, range.first, range.count);
        return false;
    case SCSI_READ_10:
    case SCSI_READ_16:
    case SCSI_VERIFY_10:
    case SCSI_VERIFY_16:
        return preq->originator_code != ORIG_PASS_THROUGH && refuse_known_bad_read(preq, range);
    default:
        if (scsi_short_circuit_disable_opcode(opcode))
            delete_all_media_errors(preq->actual_drive);
        return false;
    }
}

void check_media_errors()
{
    assert_in_task(TASK_BKGND);
    retest test;
    if (get_media_error_count() == 0 || !choose_retest(&test))
        return;

    const verdict result = read_and_rewrite(test);
    interrupts_off lock;
    if (!(test.entry->flags & MEF_UNDER_TEST))
        return;
    if (result == verdict::bad)
        test.entry->flags |= MEF_CANNOT_FIX;
    else if (result == verdict::good && !(test.entry->flags & MEF_CANNOT_FIX))
        clear_media_error_entry(*test.entry);
}

u32 count_bad_blocks_in_volume(unsigned unit)
{
    if (unit >= MAX_UNITS)
        return UINT32_MAX;

    interrupts_off lock;
    u64 blocks = 0;
    for (const media_error &entry : media_error_log)
        if (entry.count != 0 && drive_in_unit(entry.drive, unit) && overlapping_sectors(unit_cfg(unit), entry.block, 1))
            blocks += entry.count;
    return static_cast<u32>(std::min<u64>(blocks, UINT32_MAX - 1));
}

u32 get_media_error_count()
{
    u32 count = 0;
    for (unsigned drive = 0; drive < MAX_DRIVES; drive++)
        count += drive_params[drive].media_error_count;
    return count;
}

bool print_chkblk()
{
    interrupts_off lock;
    const u32 count = get_media_error_count();
    UART_Print(0, "CHKBLK media_error_count=%u\n", count);
    if (count == 0)
        return false;

    UART_Print(0, "Drive              Block               Info       Count Flags\n");
    UART_Print(0, "----- ------------------ ------------------ ----------- ----\n");
    for (const media_error &entry : media_error_log)
        if (entry.count != 0)
            UART_Print(0, " D%03u 0x%016lX 0x%016lX 0x%08X 0x%02X\n", entry.drive, entry.block, entry.info, entry.count,
                       entry.flags);
    UART_Print(0, "\n");
    return true;
}

}  // namespace tarvo
