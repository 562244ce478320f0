/*
 * Random disturbances for a controller that is serving a host. A caller draws an errand with
 * any_errand() and runs it on its scene; the errand throws the scene's dice for its targets,
 * lengths and pauses. Reads and writes of a volume go through that volume's ledger, and the jobs
 * on the loose disk keep to the bay and disk that the scene names. State that outlives an errand,
 * such as an erase under way, is asked of the controller each time instead of being kept here.
 */
#include "tests/whole/errands.h"

#include "firmware/protocol/bmic/surface_status_reply.h"
#include "host/boxes.h"
#include "host/cache.h"
#include "host/console.h"
#include "host/erase.h"
#include "host/expansion.h"
#include "tests/support/diagnostic_calls.h"
#include "tests/support/driver_calls.h"
#include "tests/support/health_queries.h"
#include "tests/support/window_calls.h"

namespace tarvo::test {
namespace {

// The scene must hold at least one volume, as below(0) would divide by zero.
volume_ledger &any_volume(errand_scene &scene)
{
    return *scene.volumes[scene.below(scene.volumes.size())];
}

// ---- The console.

void type_a_line(errand_scene &scene)
{
    constexpr const char *LINES[] = {"show all",       "show queues",     "show cache",        "show cache_table",
                                     "show dq_trees",  "show devices",    "show stripe_locks", "show lreq_pool",
                                     "show preq_pool", "show xrram_pool", "show bkgnd",        "show events",
                                     "show malloc",    "show box_info",   "show sensor",       "show batt_info",
                                     "show version",   "bmic all",        "ciss all unit=0"};
    std::string answer;
    (void)host::run_console_line(LINES[scene.below(count_of(LINES))], answer);  // a disk that is silent may hold it up
    // The command may fail, but whatever it has printed by then must hold none of these marks.
    for (const char *complaint : {"*** Lost", "*** Lock", "*** Bad", "***XRRAM"})
        EXPECT_FALSE(contains(answer, complaint)) << answer;
}

// ---- The management tool.

void look_around(errand_scene &)
{
    for (const host::drive_info &drive : host::list_drives()) {
        (void)host::drive_counters(drive.index);
        (void)host::drive_errors(drive.index);
        (void)host::place_of(drive.index);
    }
    (void)host::list_volumes();
    (void)host::kept_events();
    (void)host::sense_expand_ability();
}

void make_a_bay_stand_out(errand_scene &scene)
{
    host::locate_drive(scene.below(scene.machine.server().bays()), scene.below(20));
}

void hurry_the_surface_scan(errand_scene &scene)
{
    const surface_delay_request request = {u16(1 + scene.below(30)), 0};
    EXPECT_TRUE(ok(host::bmic_write(BMIC_SET_SURFACE_DELAY, bytes_of(request))));
}

void reset_something(errand_scene &scene)
{
    // All three rows are built before one is drawn, so the dice are thrown for a volume and a bay
    // each time.
    const std::pair<host::lun_address, u8> resets[] = {
        {host::volume_lun(any_volume(scene).volume.unit), CISS_RESET_LUN},
        {host::drive_lun(scene.below(scene.machine.server().bays())), CISS_RESET_TARGET},
        {host::CONTROLLER_LUN, CISS_RESET_BUS}};
    const auto &[lun, kind] = resets[scene.below(count_of(resets))];
    (void)send_message(lun, {CISS_MSG_RESET, kind});  // the disk may have left
}

void test_links_and_memory(errand_scene &scene)
{
    constexpr self_test TESTS[] = {{TEST_SAS, SAS_SHORT_RUN},
                                   {TEST_SAS_PATTERN, PATTERN_RANDOM, 2},
                                   {TEST_SAS_PATTERN, PATTERN_D10_2},
                                   {TEST_MEMORY, MEMORY_FIXED_PATTERNS},
                                   {TEST_CONTROLLER_LEDS, CONTROLLER_LEDS_BLINK}};
    (void)run_batch({TESTS[scene.below(count_of(TESTS))], TESTS[scene.below(count_of(TESTS))]});  // it may give way
}

void test_cache_memory(errand_scene &scene)
{
    constexpr u16 SUBTESTS[] = {CACHE_LFSR, CACHE_PATTERN_FILL, CACHE_DATA_INVERSION};
    (void)run_batch({{TEST_CACHE, SUBTESTS[scene.below(count_of(SUBTESTS))]}});
}

// ---- The management processor.

void use_the_second_door(errand_scene &scene)
{
    rig &r = scene.machine;
    // Sends a ten-byte read or write and turns the window's status into an outcome, where an empty
    // text is success. The span is empty for a write, the outgoing data for a read.
    const auto transfer = [&](u8 opcode, unsigned unit, u64 block, size_t length, bytes out, std::span<u8> in) {
        host::command command{{opcode, 0, 0, 0, 0, 0, 0, 0, 0, 0}, in.size(), std::move(out)};
        store_be32(&command.cdb[2], u32(block));
        store_be16(&command.cdb[7], u16(length / BLOCK_BYTES));
        const window_answer answer = through_window(r, command, host::volume_lun(unit));
        // Copied before the status is looked at: the data is there after a timeout too, and the
        // empty span of a write copies nothing.
        std::copy_n(answer.data.begin(), in.size(), in.begin());
        const u16 status = answer.error_info.CommandStatus;
        return host::outcome{status == CMD_SUCCESS ? "" : "the window says " + std::to_string(status)};
    };

    for (u64 commands = 1 + scene.below(6); commands > 0; commands--) {
        volume_ledger &ledger = any_volume(scene);
        const u64 count = 1 + scene.below(30);
        // Keeps the range inside the volume, which must have more than 30 blocks: with 1000 blocks
        // and a count of 30, the first block is at most 969.
        const u64 block = scene.below(ledger.volume.blocks - count);
        if (scene.one_in(2)) {
            ledger.read(block, count, [&](unsigned unit, u64 first, std::span<u8> data) {
                return transfer(SCSI_READ_10, unit, first, data.size(), {}, data);
            });
        } else {
            ledger.write(block, count, [&](unsigned unit, u64 first, std::span<const u8> data) {
                return transfer(SCSI_WRITE_10, unit, first, data.size(), {data.begin(), data.end()}, {});
            });
        }
    }
}

void follow_the_health_stream(errand_scene &scene)
{
    constexpr u32 ALL = POLL_EVERY_TICK | SAMPLE_VOLUMES | SAMPLE_INTERNAL_DRIVES | SAMPLE_HEALTH_STREAM;
    for (u64 replies = 1 + scene.below(8); replies > 0; replies--)
        EXPECT_EQ(through_window(scene.machine, obel_init(ALL, 8000)).error_info.CommandStatus, CMD_SUCCESS);
}

// ---- The disk without a volume.

void swap_the_loose_disk(errand_scene &scene)
{
    // An empty bay is not pulled. The disk is in its bay at the end, whether or not it was there
    // at the start.
    if (scene.machine.server().device(scene.loose_bay))
        scene.machine.pull(scene.loose_bay);
    msleep(scene.below(3000));
    scene.machine.plug(scene.loose_bay, scene.loose_disk);
}

bool is_zero(const machine::disk &disk)
{
    constexpr u64 STEP = 1024;
    const bytes zeros(STEP * BLOCK_BYTES);
    for (u64 block = 0; block < disk.blocks(); block += STEP) {
        // The last step is shorter where the size is no multiple of 1024: 2500 blocks are read as
        // 1024, 1024 and 452.
        const bytes data = disk.peek(block, std::min(STEP, disk.blocks() - block));
        if (!std::equal(data.begin(), data.end(), zeros.begin()))
            return false;
    }
    return true;
}

// An erase takes some seconds, so it goes on through many a round, and through power cuts.
void erase_the_loose_disk(errand_scene &scene)
{
    machine::disk &disk = scene.loose_disk;
    // One answer decides the whole errand. A finished erase is checked and cleared, one under way
    // is stopped one time in three, and both leave a new erase to a later errand; in other states
    // one is started now.
    const erase_word now = host::sense_erase(scene.loose_bay);
    EXPECT_TRUE(now.state() != erase_state::complete || is_zero(disk)) << "the erased disk isn't blank";
    if (now.state() == erase_state::complete || (now.is_under_way() && scene.one_in(3)))
        (void)host::stop_or_clear_erase(scene.loose_bay);
    if (now.state() == erase_state::complete || now.is_under_way())
        return;

    // Marks at blocks 0, 200, 400 and so on, put straight on the disk. Without them a disk that
    // was blank already would pass is_zero() even if the erase had written nothing.
    for (u64 block = 0; block < disk.blocks(); block += 200)
        disk.poke(block, bytes(BLOCK_BYTES, 0x5A));
    (void)host::start_erase(scene.loose_bay);  // the disk may be out
}

// The flags stand in the order of the struct: first takes_cache_memory, then resets_disks. The
// draw is by position, so a new row changes which errand a given dice value picks.
constexpr errand ERRANDS[] = {
    {"a line is typed", type_a_line},
    {"a tool looks around", look_around},
    {"a bay stands out", make_a_bay_stand_out},
    {"the surface scan hurries", hurry_the_surface_scan},
    {"something is reset", reset_something, false, true},
    {"links and memory are tested", test_links_and_memory},
    {"the cache's memory is tested", test_cache_memory, true},
    {"the management processor reads and writes", use_the_second_door},
    {"the health stream is followed", follow_the_health_stream},
    {"the loose disk is swapped", swap_the_loose_disk},
    {"the loose disk is erased", erase_the_loose_disk},
};

}  // namespace

const errand &any_errand(std::mt19937_64 &dice)
{
    return ERRANDS[dice() % count_of(ERRANDS)];
}

}  // namespace tarvo::test
