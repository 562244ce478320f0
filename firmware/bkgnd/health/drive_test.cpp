// The tests that keep a blinking drive busy. The reads only verify; the write test writes back what it has just read,
// under the stripe lock, and so changes no byte.
#include "firmware/bkgnd/health/drive_test.h"

#include <array>

#include "firmware/drives/drive/drive_commands.h"
#include "firmware/drives/encl/drive_leds.h"
#include "firmware/records/drives/device_table.h"
#include "firmware/records/drives/drive_parms.h"
#include "firmware/records/requests/physical_pool.h"
#include "firmware/records/volumes/ris.h"
#include "firmware/runtime/random.h"
#include "firmware/runtime/resource/buffers.h"
#include "firmware/runtime/tasks/task_control.h"
#include "firmware/volumes/raid/recovery/drive_range.h"
#include "firmware/volumes/raid/state/fail_drive.h"

namespace tarvo {

shared<u8> drive_test_needed;

namespace {

constexpr u8 READ_TESTS = BLINK_TEST_READ_ENDS | BLINK_TEST_READ_THIRDS;
constexpr u32 LONGEST_REWRITE_BLOCKS = 256;
constexpr u64 UNTESTED_BLOCKS = METADATA_BLOCKS + LONGEST_REWRITE_BLOCKS;
constexpr u32 CYCLES_AT_ONE_PLACE = 5000;

// In thirds of the drive: out and back.
constexpr u8 WALK[] = {0, 1, 2, 3, 2, 1};
u8 ps_test_direction;

// The write test goes to and fro between two places for a while, and then takes two others.
u32 ati_counter;
u64 random_u64_a;
u64 random_u64_b;

using test_map = std::array<u8, MAX_DRIVES>;

test_map tests_asked_for()
{
    test_map tests{};
    interrupts_off lock;
    for (unsigned drive = 0; drive < MAX_DRIVES; drive++)
        if (drive_params[drive].drive_present && drive_params[drive].blocks != 0)
            tests[drive] = blink_data->drive[drive] & BLINK_TESTS;
    return tests;
}

u64 block_to_verify(u8 test, u64 blocks)
{
    const u8 step = std::exchange(ps_test_direction, static_cast<u8>((ps_test_direction + 1) % std::size(WALK)));
    if (test == READ_TESTS)
        return rand64() % std::max<u64>(blocks, 1);
    if (test == BLINK_TEST_READ_ENDS)
        return step % 2 == 0 ? 0 : blocks - 1;
    return WALK[step] == 3 ? blocks - 1 : blocks / 3 * WALK[step];
}

// All drives at once. What goes wrong is logged and counted on its way back, like the error of any command.
void run_read_tests(const test_map &tests)
{
    std::array<preq_struct *, MAX_DRIVES> requests{};
    u32 count = 0;
    for (unsigned drive = 0; drive < MAX_DRIVES; drive++) {
        if (tests[drive] & READ_TESTS) {
            requests[drive] = alloc_physical_request();
            count++;
        }
    }
    if (count == 0)
        return;

    const pooled_logical lreq;
    static_cast<logical_request *>(lreq)->physical_count = count;
    for (unsigned drive = 0; drive < MAX_DRIVES; drive++) {
        if (!requests[drive])
            continue;
        const u64 block = block_to_verify(tests[drive] & READ_TESTS, drive_params[drive].blocks);
        internal_cmd command = {.op = block > UINT32_MAX ? SCSI_VERIFY_16 : SCSI_VERIFY_10,
                                .drive = static_cast<u16>(drive),
                                .block = block,
                                .length = BLOCK_BYTES,
                                .logical = lreq,
                                .physical = requests[drive]};
        (void)internal_command(&command);  // it is only queued
    }
    ps_test_direction = ps_test_direction == 0;
    suspend_until_complete();
    for (preq_struct *preq : requests)
        free_physical_request(preq);
}

u64 next_rewrite_place()
{
    if (ati_counter == 0) {
        random_u64_a = rand64();
        random_u64_b = rand64();
    }
    const u64 place = ati_counter % 2 ? random_u64_b : random_u64_a;
    ati_counter = (ati_counter + 1) % CYCLES_AT_ONE_PLACE;
    return place;
}

// Whatever stands in the way skips the drive for this cycle.
void rewrite(unsigned drive, u64 place)
{
    const u64 blocks = drive_params[drive].blocks;
    if (blocks <= UNTESTED_BLOCKS)
        return;
    const u64 block = place % (blocks - UNTESTED_BLOCKS);
    const unsigned unit = unit_holding(drive, {block, 1});
    if (unit == ANY_UNIT || unit_cfg(unit)->blocks_per_row == 0)
        return;

    const block_range range = first_strip_of(unit_cfg(unit), {block, LONGEST_REWRITE_BLOCKS});
    const sector_buffer buffer = XRRAM_buffer(range.count);
    const locked_drive_range locked(unit, unit_cfg(unit), drive, range);
    const bool failed = locked.may_rewrite() && locked.read(buffer) && !locked.write(buffer);

    // The hot-plug handling deals with a drive that has left.
    if (failed && drive_params[drive].drive_present && !pal_device(drive).DevState.has(DEV_REMOVED))
        fail_drive(drive, locked.physical(), FAIL_BACKGROUND_TEST);
}

}  // namespace

void background_drive_test()
{
    assert_in_task(TASK_BKGND);
    const test_map tests = tests_asked_for();
    run_read_tests(tests);

    const u64 place = next_rewrite_place();
    for (unsigned drive = 0; drive < MAX_DRIVES; drive++)
        if (tests[drive] & BLINK_TEST_REWRITE)
            rewrite(drive, place);
}

}  // namespace tarvo
