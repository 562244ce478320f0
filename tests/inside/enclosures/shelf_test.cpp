// Shelves that are managed over SES: their slots, their alarms, their modules, and what they may say.
#include <fstream>
#include <numeric>
#include <set>

#include "firmware/board/hw/board/board_configuration.h"
#include "firmware/board/hw/board/board_info.h"
#include "firmware/board/hw/board/controller_mode.h"
#include "firmware/drives/encl/i2c_backplane/tully.h"
#include "firmware/drives/encl/i2c_backplane/tully_relay.h"
#include "firmware/drives/encl/ses/ses_poll.h"
#include "firmware/records/drives/device_table.h"
#include "firmware/runtime/resource/console_output.h"
#include "firmware/runtime/resource/memory.h"
#include "firmware/runtime/resource/rtc.h"
#include "tests/inside/enclosures/shelf_rig.h"
#include "tests/support/scratch_folder.h"

namespace tarvo::test {
namespace {

using host::raid_level;
using counting = chassis::counting;
using events = std::vector<int>;

// One value for each of the four slots of a shelf, in slot order. Every row given to comes_to_show
// in these tests is in slot order too, which is bay order only where parts.bays leaves it so.
const std::vector<u32> ALL_IDLE(4, SHOWS_IDLE);

// The body runs in a new process for each arrival. A test may therefore change globals such as
// info or drive_params, or leave a box half gone, without the next arrival starting from that
// state. The trace puts the arrival's number into the message of an expectation that fails.
void for_each_arrival(const std::function<void(arrival)> &body)
{
    for (const arrival how : ALL_ARRIVALS) {
        SCOPED_TRACE(testing::Message() << "arrival " << int(how));
        in_own_process([&] { body(how); });
    }
}

std::set<u8> selected_types(const io_module &module)
{
    // The lock is held for the whole walk, so that a control page that arrives meanwhile can't
    // change the map under the iterator.
    interrupts_off lock;
    std::set<u8> types;
    // The key is the type and the number of the element. A negative number is counted as type 0,
    // so a request that reached an overall element would stand out beside ARRAY_SLOT and break the
    // comparison in the caller.
    for (const auto &[element, bits] : module.processor.control)
        types.insert(element.second < 0 ? 0 : element.first);
    return types;
}

// ---- Slots

// The first slot is bay 4, so that a bay is never taken for its slot unnoticed.
void check_slots(shelf_rig &r, test_shelf &shelf)
{
    // The disks are numbered by bay, so disks[3] in bay 4 sits in slot 0 and disks[0] in bay 1
    // sits in slot 3. The rows below start with bay 4.
    const unsigned in_first_slot = r.index_of(shelf.disks[3]), in_last_slot = r.index_of(shelf.disks[0]);
    EXPECT_TRUE(shelf.comes_to_show(ALL_IDLE));
    const unsigned unit = host::create_volume({.level = raid_level::raid1, .drives = {in_first_slot, in_last_slot}});
    host::locate_drive(in_last_slot, 5);
    EXPECT_TRUE(shelf.comes_to_show({SHOWS_OK, SHOWS_IDLE, SHOWS_IDLE, SHOWS_OK | SHOWS_IDENT}));
    host::fail_drive(in_first_slot);
    // The limit of 6 is longer than the locate of 5 above, because the last slot must also have
    // lost its SHOWS_IDENT by itself before this row can match.
    EXPECT_TRUE(shelf.comes_to_show({SHOWS_FAULT, SHOWS_IDLE, SHOWS_IDLE, SHOWS_OK}, 6));

    // The status says the slot is empty before the disk goes. A slot that still claimed to hold a
    // disk would be one with a disk but no link, which is shown as a fault and not as
    // SHOWS_NOTHING.
    shelf.set_status(ARRAY_SLOT, 0, ELEMENT_ABSENT);
    r.detach(shelf.disks[3]);
    EXPECT_TRUE(shelf.comes_to_show({SHOWS_NOTHING, SHOWS_IDLE, SHOWS_IDLE, SHOWS_OK}));

    // The pages sent so far are counted here, so that the check at the end looks at those from the
    // return of the disk onwards. The SHOWS_FAULT sent earlier would otherwise be found among
    // them.
    const size_t sent_before = locked([&] { return shelf.processor.received(SCSI_SEND_DIAGNOSTIC).size(); });
    shelf.set_status(ARRAY_SLOT, 0, ELEMENT_OK);
    r.attach(shelf.disks[3], shelf.expander, 4);
    EXPECT_TRUE(reaches_state(unit, VOL_OK));
    EXPECT_TRUE(shelf.comes_to_show({SHOWS_OK, SHOWS_IDLE, SHOWS_IDLE, SHOWS_OK}));

    // The first slot's four bytes start at 8 + 4 * 7 = 36. Eight bytes of header come first, then
    // two groups of three elements and the overall element of the slots. A change in the order or
    // number of a shelf's default parts moves this place.
    constexpr size_t FIRST_SLOT_AT = 8 + 4 * (3 + 3 + 1);
    std::set<u32> shown;
    const std::vector<sas_command> sent = locked([&] { return shelf.processor.received(SCSI_SEND_DIAGNOSTIC); });
    // The top bit of a control element is its select bit. It is masked off so that the values can
    // be compared with the SHOWS_ constants.
    for (const sas_command &command : std::span(sent).subspan(sent_before))
        shown.insert(load_be32(&command.data[FIRST_SLOT_AT]) & 0x7FFFFFFF);
    // A rebuild may be over before anyone looks at the slot, so it is sought in the history of the
    // sent pages and not in the present state. The same history proves that the returned disk was
    // never shown as faulty on the way.
    EXPECT_TRUE(shown.contains(SHOWS_REBUILD));
    EXPECT_FALSE(shown.contains(SHOWS_FAULT));
    EXPECT_EQ(selected_types(shelf), std::set<u8>{ARRAY_SLOT});
}

TEST(Shelves, EachIsABoxOfItsOwnAndEachDiskReachesItsSlotHoweverTheShelfCounts)
{
    // The first index is the arrival and the second the shelf. Each way of counting thus goes with
    // one arrival, and within it with both product names. The values of arrival must run from 0 to
    // 2 for this.
    const std::pair<counting, const char *> kinds[][2] = {
        {{counting::through_all_types, "ANY SHELF"}, {counting::through_all_types, "ENQCE"}},
        {{counting::with_overall_elements, "ANY SHELF"}, {counting::with_overall_elements, "ENQCE"}},
        {{counting::from_first_slot, "ANY SHELF"}, {counting::from_first_slot, "ENQCE"}},
    };
    for_each_arrival([&](arrival how) {
        test_shelf shelves[2];
        for (unsigned n = 0; n < 2; n++) {
            std::tie(shelves[n].parts.counts, shelves[n].processor.product) = kinds[int(how)][n];
            shelves[n].parts.bays = {4, 3, 2, 1};
        }
        shelf_rig r(how, [&](sas_port &port) {
            shelves[0].plug_into(port, 0);
            shelves[1].plug_behind(port, shelves[0]);
        });

        // A server without a shelf has three boxes here, numbered 0 to 2. The two shelves
        // therefore become 3 and 4, which is where sense_box(3 + n) finds them.
        EXPECT_EQ(controller_identity().enclosure_count, 5);
        EXPECT_EQ(host::sense_box(0).protocol, BOX_I2C_BACKPLANE_CONTROLLER);
        for (unsigned n = 0; n < 2; n++) {
            const box_reply box = host::sense_box(3 + n);
            EXPECT_EQ(box.protocol, BOX_SES);
            EXPECT_EQ(box.box_on_port, n + 1);
            EXPECT_EQ(box.bay_count, 4);
            // The four disks have consecutive indexes that begin with the one in bay 1, although
            // the slots run the other way. If that disk has index 8, for instance, the map is
            // 0xF00.
            EXPECT_EQ(box.device_map, 0xFu << r.index_of(shelves[n].disks[0]));
            // The processor holds the number of its box on the port: 1 for the shelf at the
            // controller and 2 for the one behind it.
            EXPECT_EQ(locked([&] { return shelves[n].processor.host_mode; }), n + 1);

            const host::drive_place place = host::place_of(r.index_of(shelves[n].disks[2]));
            EXPECT_EQ(std::tuple(place.port, place.box, place.bay), std::tuple("1I", n + 1, 3u));
            check_slots(r, shelves[n]);
        }
    });
}

TEST(Shelves, ARescanLeavesEveryDiskAtItsIndex)
{
    in_own_process([] {
        test_shelf first, second;
        shelf_rig r(arrival::plugged, [&](sas_port &port) {
            // A bit of the mask stands for a disk, the lowest for the one in bay 1. Here 0b1010
            // fills bays 2 and 4 of the first shelf, and 0b1100 fills bays 3 and 4 of the second.
            first.plug_into(port, 0, 0b1010);
            second.plug_into(port, 4, 0b1100);
        });

        // The next scan meets the shelves in the other order.
        r.detach(first.expander);
        wait_for_hot_plug();
        first.plug_into(r, 0, 0b1010);
        wait_for_hot_plug();
        const filled_volume volume({.drives = {r.index_of(first.disks[3]), r.index_of(second.disks[2])}});

        // The new disk in bay 1 gives the rescan something to find. The volume has a member in
        // each shelf, so it stays whole only if neither of them gets another index or loses its
        // data.
        rescan_after([&] { r.attach(first.disks[0], first.expander, 1); });
        EXPECT_TRUE(volume.is_whole());
        EXPECT_EQ(std::pair(r.box_of(first), r.box_of(second)), std::pair(3u, 4u));
        // Bay 1 has the disk just attached, bay 2 one without a volume, bay 3 none, and bay 4 the
        // member of the volume.
        EXPECT_TRUE(first.comes_to_show({SHOWS_IDLE, SHOWS_IDLE, SHOWS_NOTHING, SHOWS_OK}));
    });
}

// Gives back what the command writes to its standard output. Its exit status is dropped, so a
// caller that wants to notice a failure must redirect the errors into the output and compare the
// text.
std::string run(const std::string &command)
{
    std::string output;
    FILE *pipe = popen(command.c_str(), "r");
    // The character is kept as an int because EOF must differ from the byte 0xFF.
    for (int character; (character = fgetc(pipe)) != EOF;)
        output += char(character);
    pclose(pipe);
    return output;
}

// A control element has its requests where a status element has their echoes.
TEST(Shelves, SgSesFindsTheSameBitsInTheSameBays)
{
    for (const counting counts : {counting::through_all_types, counting::with_overall_elements}) {
        in_own_process([&] {
            test_shelf shelf;
            shelf.parts.counts = counts;
            shelf.parts.bays = {2, 4, 1, 3};
            // The tool bounds an index by the count of elements without the overall ones, however the index counts.
            shelf.parts.elements(TEMPERATURE).status.resize(6, ELEMENT_OK);
            shelf_rig r(arrival::plugged, [&](sas_port &port) { shelf.plug_into(port, 0); });
            const auto drive = [&](unsigned bay) { return r.index_of(shelf.disks[bay - 1]); };
            const filled_volume volume({.level = raid_level::raid1, .drives = {drive(2), drive(3)}});
            host::fail_drive(drive(3));
            host::locate_drive(drive(1), 60);
            // By slot this is bay 2, a good member of the mirror, then bay 4, unused, bay 1,
            // unused but located, and bay 3, failed. It is asserted because the page taken below
            // must be one that already carries all of this.
            ASSERT_TRUE(shelf.comes_to_show({SHOWS_OK, SHOWS_IDLE, SHOWS_IDLE | SHOWS_IDENT, SHOWS_FAULT}));

            const scratch_folder folder;
            std::ofstream file(folder / "pages");
            // The last control page sent goes into the file where a reader expects the status
            // page, between page 1 and page 7.
            const bytes control = locked([&] { return shelf.processor.received(SCSI_SEND_DIAGNOSTIC).back().data; });
            for (const bytes &page :
                 {*shelf.processor.page(1), control, *shelf.processor.page(7), *shelf.processor.page(10)})
                for (const u8 byte : page)
                    file << std::hex << int(byte) << "\n";
            // Closing writes out what is still buffered. Without it the tool could read a file
            // that ends in the middle of a page.
            file.close();

            // Each field is set in one bay and must read 0 in the other three. No bay has the
            // number 0, so "devoff" must be clear in all four.
            for (const auto &[field, bay_with_it] : {std::pair("ok", 2u), {"ident", 1u}, {"fault", 3u}, {"devoff", 0u}})
                for (unsigned bay = 1; bay <= 4; bay++)
                    EXPECT_EQ(run("sg_ses --status --inhex=" + folder / "pages" + " --get=" + field +
                                  " --dev-slot-num=" + std::to_string(bay) + " 2>&1"),
                              bay == bay_with_it ? "1\n" : "0\n")
                        << field << " of bay " << bay;
        });
    }
}

TEST(Shelves, WithZoningOnlyOurOwnSlotsAreSelected)
{
    in_own_process([] {
        test_shelf shelf;
        shelf.expander.zoning = true;
        // Phys 1 and 4 belong to bays 1 and 4. The mask 0b0110 puts disks into bays 2 and 3, which
        // are elements 1 and 2.
        shelf.expander.phys[1].vacant = shelf.expander.phys[4].vacant = true;
        shelf_rig r(arrival::plugged, [&](sas_port &port) { shelf.plug_into(port, 0, 0b0110); });
        host::locate_drive(r.index_of(shelf.disks[2]), 10);
        // A fixed wait is used because the test is about what must not be sent. Waiting for a
        // certain row would end as soon as it appeared, before a later page could select more.
        msleep(1000);

        const decltype(shelf.processor.control) expected = {{{ARRAY_SLOT, 1}, SHOWS_IDLE},
                                                            {{ARRAY_SLOT, 2}, SHOWS_IDLE | SHOWS_IDENT}};
        // The whole map is compared, so one request to a slot of bay 1 or 4, or to another type of
        // element, is enough to fail.
        EXPECT_EQ(locked([&] { return shelf.processor.control; }), expected);
    });
}

// ---- Alarms

TEST(Shelves, APartThatGoesBadAndComesBackGivesOneEventEachWay)
{
    constexpr u32 TOO_HOT = ELEMENT_CRITICAL | 0x08, WARM = ELEMENT_NONCRITICAL | 0x04;
    // Each row has a bad status, the events when it comes and goes, and the alarm bit in between.
    // A fan that was absent gives two events on its return, 121 and 222, while a power supply
    // gives only 111. Both temperature rows are taken back by the same 302.
    const struct {
        u8 type;
        u32 bad;
        events going, coming;
        u8 alarm;
    } troubles[] = {
        {COOLING, ELEMENT_CRITICAL, {220}, {222}, 0x10},      {COOLING, ELEMENT_ABSENT, {120}, {121, 222}, 0x10},
        {POWER_SUPPLY, ELEMENT_CRITICAL, {310}, {312}, 0x08}, {POWER_SUPPLY, ELEMENT_ABSENT, {110}, {111}, 0x08},
        {TEMPERATURE, TOO_HOT, {300}, {302}, 0x02},           {TEMPERATURE, WARM, {301}, {302}, 0x02},
    };
    for_each_arrival([&](arrival how) {
        test_shelf shelf;
        shelf.parts.elements(TEMPERATURE).status[0] = TOO_HOT;
        shelf_rig r(how, [&](sas_port &port) { shelf.plug_into(port, 0, 0); });
        // Sets a status and gives back the events that follow from it. The second poll meets the
        // same status again and must add nothing, or the comparison with a list of one event
        // fails. shelf_events also takes the events away, so each call sees only its own.
        const auto events_after = [&](u8 type, unsigned element, u32 status) {
            shelf.set_status(type, element, status);
            for (int polls = 0; polls < 2; polls++, msleep(100))
                ses_poll_soon(3);
            return shelf_events();
        };

        // What is wrong when the shelf comes is taken back like anything else, and by the minute's own poll.
        EXPECT_EQ(std::ranges::count(shelf_events(), 300), 1);
        shelf.set_status(TEMPERATURE, 0, ELEMENT_OK);
        // No poll is asked for here. The regular one has to find the change within POLL_MS.
        msleep(POLL_MS);
        EXPECT_EQ(shelf_events(), events{302});

        for (const auto &it : troubles) {
            EXPECT_EQ(events_after(it.type, 1, it.bad), it.going);
            EXPECT_EQ(host::sense_box(3).alarm_status, it.alarm);
            EXPECT_EQ(events_after(it.type, 1, ELEMENT_OK), it.coming);
            EXPECT_EQ(host::sense_box(3).alarm_status, 0);
        }
        // The count is 1 for the heat at the start plus 6 for the rows, which makes 7. A part that
        // recovers clears alarm_status but doesn't add to the count.
        EXPECT_EQ(host::sense_box(3).alarm_count, 1 + std::size(troubles));

        // These two calls are made for their polls and their events are ignored. Both fans have to
        // be bad at once for the state that is checked next.
        events_after(COOLING, 0, ELEMENT_CRITICAL);
        events_after(COOLING, 1, ELEMENT_CRITICAL);
        EXPECT_EQ(host::sense_box(3).fan_status, BOX_FANS_FAILED);
    });
}

TEST(Shelves, ASeatedDiskWithoutALinkIsReportedOnce)
{
    for_each_arrival([](arrival how) {
        test_shelf shelf;
        // The slot says neither that it is empty nor that its disk is well, and the mask 0b0111
        // leaves bay 4 without a device on its phy.
        shelf.parts.elements(ARRAY_SLOT).status[3] = ELEMENT_UNKNOWN;
        shelf_rig r(how, [&](sas_port &port) { shelf.plug_into(port, 0, 0b0111); });
        set_rtc(20, 26, 1, 1, 0, 0, 0);
        // Three polls see the same slot, so a report that was made on every poll would be counted
        // three times below.
        msleep(3 * POLL_MS);

        const std::vector<event_notify_record> reports = take_events(EVENT_DRIVE_FAILED);
        ASSERT_EQ(reports.size(), 1u);
        EXPECT_PRED2(contains, reports[0].text, "Port=1I Box=1 Bay=4 reason=0x43");
        EXPECT_TRUE(shelf.comes_to_show({SHOWS_IDLE, SHOWS_IDLE, SHOWS_IDLE, SHOWS_FAULT}));
        shelf.set_status(ARRAY_SLOT, 3, ELEMENT_ABSENT);
        // The limit of 62 leaves room for the regular poll, because nothing here asks for an
        // earlier one.
        EXPECT_TRUE(shelf.comes_to_show({SHOWS_IDLE, SHOWS_IDLE, SHOWS_IDLE, SHOWS_NOTHING}, 62));
    });
}

// ---- Two I/O modules

TEST(Shelves, AModuleThatIsPulledAtAnyMomentHandsOver)
{
    for (const u64 seed : seeds(6)) {
        in_own_process([&] {
            redundant_shelf shelf;
            // The seed also picks the way of arrival, so every three consecutive seeds cover all
            // three.
            shelf_rig r(ALL_ARRIVALS[seed % 3], shelf.both_modules(), {.disks = 0, .seed = seed});
            const unsigned drives[] = {r.index_of(shelf.disks[0]), r.index_of(shelf.disks[3])};
            const filled_volume volume({.level = raid_level::raid1, .drives = {drives[0], drives[1]}});
            // A fan is bad before the rounds begin, and its event is thrown away with the rest by
            // all_events. A module that takes over reads the fan's status anew and must not report
            // it again. The exact lists in the rounds would show it.
            shelf.set_status(COOLING, 0, ELEMENT_CRITICAL);
            ses_poll_soon(3);
            msleep(100);
            all_events();

            // The poll and the update together take a few ticks. Within a tick the seed decides who comes first.
            for (unsigned round = 0; round < 24; round++) {
                // This is looked up anew in each round, since every handover swaps the roles of
                // the two modules.
                io_module &active =
                    sas_enclosure[3].active_io_module == 0 ? static_cast<io_module &>(shelf) : shelf.other;
                io_module &waiting = &active == &shelf.other ? static_cast<io_module &>(shelf) : shelf.other;
                // Four rounds go through every pair of the two choices, and then the pause grows
                // by a tick. Round 6, for example, pulls the whole module, locates the second
                // drive and waits 6 / 4 = 1 tick. The pauses run from 0 to 5 ticks.
                const bool whole_module = round % 4 >= 2;
                const bool first = round % 2;
                ses_poll_soon(3);
                // The locate is asked for just before the pull, so its page may be unsent, under
                // way or done when the module goes. The waiting module must show it in each case,
                // and must no longer show the locate of the round before, which also had 60 to
                // run.
                host::locate_drive(drives[!first], 60);
                OS_sleep(round / 4);
                udelay(random_below(100));
                r.detach(whole_module ? static_cast<sas_device &>(active.expander) : active.processor);
                wait_for_hot_plug();

                ASSERT_TRUE(waiting.comes_to_show({SHOWS_OK | (first ? SHOWS_IDENT : 0), SHOWS_IDLE, SHOWS_IDLE,
                                                   SHOWS_OK | (first ? 0 : SHOWS_IDENT)}))
                    << "round " << round;
                whole_module ? shelf.plug_module(r, active)
                             : r.attach(active.processor, active.expander, io_module::PROCESSOR_PHY);
                wait_for_hot_plug();
                // The next round pulls the active module and relies on the other, so the test
                // stops here if they aren't both back.
                ASSERT_EQ(host::sense_box(3).io_module_present_map, 0b11);
                // The loss and return of a module are two events. A processor that goes while its
                // expander stays is no event at all.
                EXPECT_EQ(shelf_events(), whole_module ? (events{162, 165}) : events{}) << "round " << round;
            }
            EXPECT_TRUE(volume.is_whole());
        });
    }
}

// Each disk would be the host's through one module, and a member of a volume through the other.
TEST(Shelves, TheTwoModulesAreNotSplitBetweenModes)
{
    in_own_process([] {
        redundant_shelf shelf;
        shelf_rig r(arrival::plugged, shelf.both_modules(0));
        // Asks for a mode for each of the two connectors, to which the two modules are attached,
        // and tells whether the pair is accepted.
        const auto takes = [](ctrlr_mode first, ctrlr_mode second) {
            nvram_ctrlr_mode modes = {CTRLR_MODE_MIXED, {first, second}};
            return check_and_set_ctrlr_and_connector_modes(&modes, false);
        };
        EXPECT_FALSE(takes(CTRLR_MODE_RAID, CTRLR_MODE_HBA));
        // One module leaves and returns, and the rule must hold for the pair that is found again.
        // The last request shows that the refusals were due to the mixture, since the same mode on
        // both connectors is taken.
        r.detach(shelf.expander);
        wait_for_hot_plug();
        shelf.plug_module(r, shelf, 0);
        wait_for_hot_plug();
        EXPECT_FALSE(takes(CTRLR_MODE_HBA, CTRLR_MODE_RAID));
        EXPECT_TRUE(takes(CTRLR_MODE_HBA, CTRLR_MODE_HBA));
    });
}

TEST(Shelves, AProcessorThatStopsAnsweringHandsOverAndTheLastOnesLossLeavesTheVolumesServing)
{
    // The processor is silenced in two ways: commands that get no answer, and commands that are
    // all answered with an error.
    for (const sas_answer &silence : {sas_answer{.lost = true}, sas_answer::check(BAD_CDB_FIELD)}) {
        in_own_process([&] {
            redundant_shelf shelf;
            shelf_rig r(arrival::plugged, shelf.both_modules());
            filled_volume volume({.drives = {r.index_of(shelf.disks[0])}});
            const std::vector<u32> leds = {SHOWS_OK, SHOWS_IDLE, SHOWS_IDLE, SHOWS_IDLE};
            ASSERT_TRUE(shelf.comes_to_show(leds));
            // From here on the script answers every command to that processor, polls and control
            // pages alike. Its expander isn't touched, so the disks remain reachable.
            const auto fall_silent = [&](io_module &module) {
                locked([&] { module.processor.script = [&](const sas_command &) { return silence; }; });
            };

            fall_silent(shelf);
            EXPECT_TRUE(shelf.other.comes_to_show(leds, 600));
            EXPECT_TRUE(r.logged("is primary for enclosure 3."));
            // New data is written after each loss, so that the volume has to serve writes in the
            // new state and not just still hold what it had.
            volume.refill(2);

            fall_silent(shelf.other);
            EXPECT_TRUE(r.wait_for_log("Enclosure 3 has no SEP management", 600));
            EXPECT_EQ(take_events(EVENT_MANAGEMENT_LOST).size(), 1u);
            volume.refill(3);
            EXPECT_TRUE(volume.is_whole());

            // A new processor beside the two that have failed takes the shelf up again.
            r.detach(shelf.processor);
            wait_for_hot_plug();
            // The control map still has the LEDs from before the failure. If it weren't cleared,
            // the row expected below would match at once, without any page from the firmware.
            locked([&] { shelf.processor.script = {}, shelf.processor.control.clear(); });
            r.attach(shelf.processor, shelf.expander, io_module::PROCESSOR_PHY);
            EXPECT_TRUE(shelf.comes_to_show(leds, 5));
        });
    }
}

TEST(Shelves, OneThatComesGoesAndComesAgainIsAnnouncedWithItsDisks)
{
    in_own_process([] {
        test_shelf shelf;
        shelf_rig r(arrival::plugged, [&](sas_port &port) { shelf.plug_into(port, 0, 0b0011); });
        EXPECT_EQ(take_events(EVENT_DRIVE_INSERTED).size(), 2u);

        // More often than there are boxes.
        for (unsigned round = 0; round < 15; round++) {
            r.detach(shelf.expander);
            wait_for_hot_plug();
            // The box is given up with the shelf. The next round then finds number 3 free again.
            EXPECT_EQ(controller_identity().enclosure_count, 3);
            shelf.plug_into(r, 0, 0);
            wait_for_hot_plug();
            ASSERT_EQ(r.box_of(shelf), 3u);
            // The lists are compared in order, so the loss, 292, has to be reported before the two
            // events of the return.
            EXPECT_EQ(shelf_events(), (events{292, 160, 164}));
        }
    });
}

// ---- Pages that can't be believed

TEST(Shelves, AShelfWhosePagesDontFitIsLeftUnmanagedAndServes)
{
    // The code of a page and the body the processor gives for it, which is the page without its
    // first four bytes. The bodies range from an empty one to one of 400 bytes.
    const std::pair<u8, bytes> odd_pages[] = {
        {1, {}},
        {1, {0, 0, 0, 1, 0x11, 0, 200, 255}},
        {1, {0, 0, 0, 1, 0x11, 0, 1, 0, ARRAY_SLOT, 255, 0, 0}},
        {2, {0, 0, 0, 1, 0, 0, 0, 0}},
        {2, bytes(400, 7)},
    };
    for (const auto &[code, body] : odd_pages) {
        in_own_process([&] {
            test_shelf shelf;
            shelf.processor.diagnostic_pages[code] = body;
            // A bad page 1 is met when the shelf is plugged in, and a bad page 2 at the start.
            shelf_rig r(code == 1 ? arrival::plugged : arrival::at_start,
                        [&](sas_port &port) { shelf.plug_into(port, 0, 0b0100); });
            EXPECT_TRUE(r.logged("has non operational SEP"));
            // The disk is in the box, knows its bay and carries a volume, all without the pages.
            // What the shelf loses is its LEDs, as no element is ever selected.
            EXPECT_EQ(host::sense_box(3).device_map, 1u << r.index_of(shelf.disks[2]));
            EXPECT_EQ(host::place_of(r.index_of(shelf.disks[2])).bay, 3u);
            EXPECT_TRUE(filled_volume({.drives = {r.index_of(shelf.disks[2])}}).is_whole());
            EXPECT_TRUE(selected_types(shelf).empty());

            r.detach(shelf.expander);
            wait_for_hot_plug();
            EXPECT_EQ(controller_identity().enclosure_count, 3);
        });
    }
}

TEST(Shelves, ASlotThatDoesntExistGetsNoLeds)
{
    in_own_process([] {
        test_shelf shelf;
        // Bay 1 is said to be the element after the last slot, and the last descriptor runs beyond the page.
        shelf.processor.diagnostic_pages[10] = {0, 0,    0,   1, 0x16, 6, 0, 8, 1, 0,   0,
                                                1, 0x16, 200, 0, 5,    1, 0, 0, 2, 0x16};
        shelf_rig r(arrival::plugged, [&](sas_port &port) { shelf.plug_into(port, 0); });
        host::locate_drive(r.index_of(shelf.disks[0]), 10);
        msleep(1000);

        // The disk in bay 1 is present and being located, but its slot can't be found, so element
        // 0 stays untouched. The other three bays keep their own elements.
        EXPECT_TRUE(shelf.comes_to_show({SHOWS_NOTHING, SHOWS_IDLE, SHOWS_IDLE, SHOWS_IDLE}));
        EXPECT_EQ(selected_types(shelf), std::set<u8>{ARRAY_SLOT});
        const std::string log = r.log();
        const size_t complaint = log.find("Invalid array element number D010 SES array element number 5 (> 4)");
        // The first and the last match are at the same place, which means that the complaint was
        // logged once and not repeated for every page.
        EXPECT_TRUE(complaint != log.npos && log.rfind("Invalid array element") == complaint);
    });
}

TEST(Shelves, PagesThatChangeAreFollowedAndASendThatFailedIsRepeated)
{
    for_each_arrival([](arrival how) {
        test_shelf shelf;
        shelf_rig r(how, [&](sas_port &port) { shelf.plug_into(port, 0); });
        // The comma operator makes this one expression: ask for a poll, give it 200 ms, then take
        // the events.
        const auto events_of_poll = [] { return ses_poll_soon(3), msleep(200), shelf_events(); };
        shelf.set_status(COOLING, 0, ELEMENT_CRITICAL);
        EXPECT_EQ(std::ranges::count(events_of_poll(), 220), 1);

        // A page that is short says nothing, and one that has grown is read as far as it was known.
        shelf.set_status(POWER_SUPPLY, 0, ELEMENT_CRITICAL);
        const bytes whole = locked([&] { return *shelf.processor.page(2); });
        // The processor stores a page without its first four bytes, so these are cut off before
        // the body is given back to it.
        bytes body(whole.begin() + 4, whole.end());
        for (const size_t size : {size_t{20}, size_t{3000}}) {
            bytes odd = body;
            odd.resize(size, 0x02);
            locked([&] { shelf.processor.diagnostic_pages[2] = odd; });
            // With 20 bytes the fault of the power supply isn't seen. With 3000 the page begins as
            // before, the fault is found where it was, and the filling behind it adds no event.
            // The 310 also shows that the short page didn't use up the change.
            EXPECT_EQ(events_of_poll(), size == 20 ? events{} : events{310});
        }

        // New parts in front of the others: the page that is sent meanwhile is refused, and only the new fault is news.
        locked([&] {
            // Without this the overlong page 2 from the loop would still be served, and the
            // changes to the parts below wouldn't be seen.
            shelf.processor.diagnostic_pages.clear();
            shelf.parts.types.insert(shelf.parts.types.begin(), {ELECTRONICS, {ELEMENT_OK, ELEMENT_OK}});
            shelf.parts.elements(COOLING).status.push_back(ELEMENT_CRITICAL);
            shelf.parts.generation++;
        });
        // The locate has to outlast the wait below. The refused page may be repeated only after
        // the next regular poll, and the limit of 63 allows for that.
        host::locate_drive(r.index_of(shelf.disks[3]), 600);
        EXPECT_TRUE(shelf.comes_to_show({SHOWS_IDLE, SHOWS_IDLE, SHOWS_IDLE, SHOWS_IDLE | SHOWS_IDENT}, 63));
        EXPECT_EQ(shelf_events(), events{220});

        // The page that ends the locate is refused. Nothing new happens after the script is
        // removed, so ALL_IDLE can only be reached if the firmware remembers that the slots aren't
        // yet as they should be.
        locked([&] { shelf.processor.script = answering(SCSI_SEND_DIAGNOSTIC, sas_answer::check(BAD_PARAMETER)); });
        host::locate_drive(0, 0);
        msleep(1000);
        locked([&] { shelf.processor.script = {}; });
        EXPECT_TRUE(shelf.comes_to_show(ALL_IDLE, 63));
        EXPECT_EQ(selected_types(shelf), std::set<u8>{ARRAY_SLOT});
    });
}

// ---- Cabling

TEST(Shelves, WrongCablingAtTheStartDisablesTheDevices)
{
    // The connector type is set on one phy, and "said" is what the log must then contain. A wrong
    // type or a second cable disables everything, while a type of 0x00 is only logged and the
    // disks serve.
    const struct {
        unsigned phy;
        u8 connector_type;
        bool second_cable;
        const char *said;
        bool serves;
    } cases[] = {
        {1, 0x10, false, "D010 not cabled correctly to D026 (connType 0x10)", false},
        {0, 0x22, false, "controller attached to wrong connector on D026 (connType=0x22)", false},
        {1, 0x20, true, "D026 wide port connection is not valid (map=0x00000011)", false},
        {1, 0x00, false, "Expander D026 failed to specify connector type for D010", true},
    };
    for (const auto &it : cases) {
        in_own_process([&] {
            test_shelf shelf;
            shelf.expander.phys[it.phy].connector_type = it.connector_type;
            shelf_rig r(arrival::at_start, [&](sas_port &port) {
                // With a second cable the disk in bay 1 is left out. The two cables are on phys 0
                // and 4 of the controller, which gives the map 1 << 0 | 1 << 4 = 0x11 in the
                // message.
                shelf.plug_into(port, 0, it.second_cable ? 0b1110 : 0b1111);
                if (it.second_cable)
                    port.attach(shelf.expander, 4);
            });
            EXPECT_TRUE(r.logged(it.said));
            EXPECT_EQ(r.logged("Disabled all devices because SAS cabling is invalid"), !it.serves);
            EXPECT_EQ(controller_identity().drive_present_map != 0, it.serves);
        });
    }
}

TEST(Shelves, CablingThatIsLessRedundantThanItSeemsIsAnEvent)
{
    in_own_process([] {
        redundant_shelf shelf;
        sas_expander plain;
        shelf_rig r(arrival::plugged, [&](sas_port &port) { shelf.plug_into(port, 0, 0); });
        // Moves the second module to the given phy of the controller and gives back how many
        // cabling events that caused. The pauses let the removal and the arrival be handled
        // separately, so that they aren't taken for one change.
        const auto reports_on_plugging_into = [&](unsigned phy) {
            r.detach(shelf.other.expander);
            msleep(2000);
            r.attach(shelf.other.expander, phy);
            shelf.populate(r, shelf.other, 0);
            msleep(2000);
            return take_events(EVENT_UNSUPPORTED_CABLING).size();
        };

        // The first module is on phy 0. Phy 4 is on another connector and is fine, while phy 1
        // shares the connector with the first.
        EXPECT_EQ(reports_on_plugging_into(4), 0u);
        EXPECT_EQ(reports_on_plugging_into(1), 1u);
        EXPECT_TRUE(host::sense_box(3).status & BOX_STATUS_MODULES_ON_ONE_CONNECTOR);
        // The same fault soon after is not reported again, and good cabling in between doesn't
        // change that. After 601 seconds it is an event once more.
        EXPECT_EQ(reports_on_plugging_into(1), 0u);
        EXPECT_EQ(reports_on_plugging_into(4), 0u);
        msleep(601'000);
        EXPECT_EQ(reports_on_plugging_into(1), 1u);

        // A box with one module beside one with two. There is no index left for its processor, so a scan makes it.
        rescan_after([&] { r.attach(plain, 8); });
        EXPECT_EQ(take_events(EVENT_UNSUPPORTED_CABLING).size(), 1u);
        EXPECT_TRUE(controller_identity().yet_more_swapped_cables & IDC_MIXED_BOXES);
    });
}

// ---- What else a shelf has

// Two connectors inside the server, and one outside.
phy_to_connector_map connectors_with(u32 external_phys)
{
    return {.internal_count = 2,
            .external_count = 1,
            .internal_signal_group_count = 2,
            .internal_names = {{'1', 'I'}, {'2', 'I'}},
            .internal_phy_masks = {0x0F, 0xF0},
            .external_names = {{'1', 'E'}},
            .external_phy_masks = {external_phys}};
}

// The external connector has phys 8 and 9, so there is no third backplane.
rig_options with_external_connector()
{
    // The hook has to be in place before the firmware starts. It is, because this function is
    // called for an argument of the rig and so runs before the rig is built. The change to info
    // stays, so a caller needs a process of its own.
    info.init_connector_mgmt = [](board_info *board, u8) {
        const phy_to_connector_map map = connectors_with(0x300);
        parse_phy_to_connector_map(board, &map);
    };
    rig_options options = NO_SATA_DISKS;
    options.server.backplanes[2].fitted = false;
    return options;
}

TEST(Shelves, OneOnAnExternalConnectorShowsItsNumberAndHearsOfItsDisksTemperatures)
{
    for_each_arrival([](arrival how) {
        test_shelf first, second;
        first.parts.add_elements(DISPLAY, 2);
        second.parts.add_elements(SEVEN_SEGMENTS, 1);
        // One temperature element for each slot. Element 3 thus belongs to the disk in bay 4, the
        // second of the two that the mask 0b1001 puts in.
        second.parts.add_elements(DRIVE_TEMPERATURE, 4);
        shelf_rig r(
            how,
            [&](sas_port &port) {
                first.plug_into(port, 8, 0);
                second.plug_behind(port, first, 0b1001);
            },
            with_external_connector());

        // Reading an element that was never sent gives 0 but also adds it to the map. After that
        // selected_types counts its type as selected, so ask for an element here only if it is
        // expected.
        const auto element = [](io_module &module, u8 type, int number) {
            return locked([&] { return module.processor.control[{type, number}]; });
        };
        // The two display elements carry one character each, 0x30 and 0x31, which read "01". The
        // other shelf has both in one element, 0x30 and 0x32, which read "02", its number on the
        // connector.
        EXPECT_EQ(std::pair(element(first, DISPLAY, 0), element(first, DISPLAY, 1)), std::pair(0x3000u, 0x3100u));
        EXPECT_EQ(element(second, SEVEN_SEGMENTS, 0), 0x013032u);
        EXPECT_EQ(selected_types(first), (std::set<u8>{DISPLAY, ARRAY_SLOT}));

        drive_parms &hot = drive_params[r.index_of(second.disks[3])];
        EXPECT_TRUE(eventually([&] {
            // The values are written again on every try, so that a reading the firmware may store
            // in between doesn't last. They are expected as the bytes 41, 60 and 45, which is
            // 0x293C2D.
            hot.current_temp = 41, hot.threshold_temp = 60, hot.max_temp = 45;
            return element(second, DRIVE_TEMPERATURE, 3) == (41 << 16 | 60 << 8 | 45);
        }));
    });
}

TEST(Shelves, BehindASwitchTheyAreNumberedOnEachOfItsConnectors)
{
    for_each_arrival([](arrival how) {
        sas_expander sas_switch;
        sas_switch.product = "SWITCH 6G";
        // The name follows from the phy: phy 4 becomes "7X" and phy 5 becomes "8X", where the two
        // shelves are attached. Phy 0 gets no name and keeps its defaults.
        for (unsigned phy = 1; phy < sas_switch.phys.size(); phy++)
            sas_switch.phys[phy] = {.routing = sas_expander::TABLE, .connector_name = std::to_string(3 + phy) + "X"};
        test_shelf first, second;
        info.reports_switch_connector = true;
        shelf_rig r(how, [&](sas_port &port) {
            port.attach(sas_switch, 0);
            port.attach(first.expander, sas_switch, 4);
            first.populate(port, first);
            port.attach(second.expander, sas_switch, 5);
            second.populate(port, second);
        });
        const auto place_of = [&](test_shelf &shelf) {
            const host::drive_place place = host::place_of(r.index_of(shelf.disks[2]));
            return std::tuple(place.port, place.box, place.bay);
        };
        msleep(2000);
        // Both shelves are box 1, because the numbers start anew on each connector of the switch.
        EXPECT_EQ(place_of(first), std::tuple("7X", 1u, 3u));
        EXPECT_EQ(place_of(second), std::tuple("8X", 1u, 3u));
        const filled_volume volume(
            {.level = raid_level::raid1, .drives = {r.index_of(first.disks[0]), r.index_of(second.disks[0])}});

        r.detach(second.expander);
        wait_for_hot_plug();
        // The second shelf moves behind the first, so its disks change both connector and box. The
        // volume must still recognise its member there and rebuild it.
        second.plug_behind(r, first);
        wait_for_hot_plug();
        msleep(2000);
        EXPECT_EQ(place_of(second), std::tuple("7X", 2u, 3u));
        EXPECT_TRUE(reaches_state(volume.unit, VOL_OK));
        EXPECT_TRUE(volume.is_whole());
    });
}

TEST(Shelves, ASpareOfTheShelfStandsInBeforeOneOfTheServer)
{
    in_own_process([] {
        test_shelf shelf;
        sas_disk of_the_server;
        shelf_rig r(
            arrival::plugged,
            [&](sas_port &port) {
                port.attach(of_the_server, 0);
                shelf.plug_into(port, 8);
            },
            with_external_connector());
        const unsigned first = r.index_of(shelf.disks[0]), other = r.index_of(of_the_server);
        // The server's disk has the lower index and is also named first among the spares. Neither
        // order would choose the shelf's disk first, so the choice below can only come from where
        // the disks are.
        ASSERT_LT(other, first);
        const filled_volume volume(
            {.level = raid_level::raid1, .drives = {first, first + 1}, .spares = {other, first + 2}});

        // The first failure takes the shelf's spare, and the second, with that one in use, falls
        // back to the server's. The first spare stays active, so the count goes from 1 to 2.
        for (const unsigned expected : {first + 2, other}) {
            host::fail_drive(expected == other ? first + 1 : first);
            EXPECT_TRUE(reaches_state(volume.unit, VOL_OK));
            const std::vector<unsigned> active = host::find_volume(volume.unit)->active_spares;
            EXPECT_TRUE(std::ranges::count(active, expected)) << expected;
            EXPECT_EQ(active.size(), expected == other ? 2u : 1u);
        }
        EXPECT_TRUE(volume.is_whole());
    });
}

TEST(Shelves, TheBackplanesAndTheVersionsOfItsPartsAreListed)
{
    in_own_process([] {
        const auto nvram = [](u16 id, u8 bays, u8 box_number, u8 damage = 0) {
            bytes place(130);
            store_be16(&place[2], id);
            place[4] = bays;
            // Makes the first 128 bytes add up to 0 modulo 256, or to the damage if there is any.
            // For id 0x0200 with one bay the sum is 3, so this byte becomes 253. It is worked out
            // while the last two bytes are still 0, since they aren't part of the sum.
            place[127] = damage - std::accumulate(place.begin(), place.end(), 0);
            place[128] = 0xA0, place[129] = box_number;
            return place;
        };
        test_shelf card, old;
        card.processor.product = "Kastrel QRT 1";
        // The bays are dealt out in this order. The first gets bay 1, the damaged one with its 9
        // bays gets none, 0x007F gets bay 2 and 0x0400 gets bays 3 and 4. That is why the disk in
        // bay 3 has 0x400 further down.
        card.parts.backplane_nvrams = {nvram(0x0200, 1, 5), nvram(0x0300, 9, 9, 1), nvram(0x007F, 1, 6),
                                       nvram(0x0400, 2, 7)};
        old.processor.product = "QCB VX";
        // The first text belongs to the overall element and the others to the parts. The fans have
        // just the overall text, and the report gives it to FAN1 all the same.
        old.parts.elements(POWER_SUPPLY).texts = {"", "1.01", "1.02"};
        old.parts.elements(COOLING).texts = {"2.00"};
        old.parts.types.push_back({ELECTRONICS, {ELEMENT_OK}, {"", "3.10" + std::string(22, ' ') + "0042"}});
        shelf_rig r(arrival::at_start, [&](sas_port &port) {
            card.plug_into(port, 0);
            old.plug_into(port, 4, 0);
        });

        const auto inventory =
            host::bmic_read(BMIC_GET_BP_INVENTORY, sizeof(backplane_inventory_reply)).as<backplane_inventory_reply>();
        // Four bytes of header and five entries of 140 bytes make 704.
        ASSERT_EQ(inventory.length, 4 + 5 * 140);
        EXPECT_EQ(std::pair(inventory.entry[3].image.BP_ID.get(), inventory.entry[3].box_number),
                  (std::pair<u16, u8>(0x400, 7)));
        EXPECT_EQ(load_be64(inventory.entry[4].sep_address), card.processor.address);
        EXPECT_EQ(drive_params[r.index_of(card.disks[0])].i2c_drive_bp_id, 0x200);
        EXPECT_EQ(drive_params[r.index_of(card.disks[2])].i2c_drive_bp_id, 0x400);

        const std::string report = r.console("show devices");
        for (const char *part : {"PWR1", ",1.02", "FAN1", ",2.00", "IOM1", ",3.10,0042", ",0x0400,"})
            EXPECT_PRED2(contains, report, part);
    });
}

TEST(Shelves, TheProcessorsOwnLogIsAddedToTheConsoles)
{
    in_own_process([] {
        constexpr std::string_view LOG = "fan 2 is slow\r\nfan 2 has stopped\r\n";
        test_shelf shelf;
        // The tail begins at byte 36 of the inquiry data, so byte 52 is at index 16.
        shelf.processor.inquiry_tail[52 - 36] = SEP_LOG_OFFERED;
        shelf.processor.buffers[0] = bytes(LOG.begin(), LOG.end());
        const shelf_rig r(arrival::at_start, [&](sas_port &port) { shelf.plug_into(port, 0); });

        msleep(200'000);
        std::string console;
        char piece[256];
        // Reads the console piece by piece until it has no more to give.
        while (const u32 length = sob_consume_message(0, piece, sizeof piece))
            console.append(piece, length);
        // The text is compared without carriage returns, so it doesn't matter which line ends the
        // log and the console use.
        std::erase(console, '\r');
        EXPECT_PRED2(contains, console, " buffer_id=0)\nfan 2 is slow\nfan 2 has stopped\nEnd SEP SOB\n");

        // The processor has no second buffer, and isn't asked for one again.
        const auto reads = locked([&] { return shelf.processor.received(SCSI_READ_BUFFER); });
        // Byte 2 of this command is the number of the buffer, counted from 0.
        const auto is_of_second = [](const sas_command &command) { return command.cdb[2] == 1; };
        EXPECT_TRUE(std::ranges::any_of(reads, is_of_second));
        // Later reads have gone to the first buffer again, so the refusal of the second was
        // remembered.
        EXPECT_FALSE(is_of_second(reads.back()));
    });
}

TEST(Shelves, ItsCarriersAndItsBackplanesMicrocontrollerAreReachedThroughIt)
{
    for_each_arrival([](arrival how) {
        machine::carrier carriers[4];
        test_shelf shelf;
        shelf.processor.inquiry_tail[54 - 36] = 0x24;
        // The slots of bays 3 and 4 don't have a good status. These are the two disks reported as
        // not authentic, and the two carriers that must not be written to.
        shelf.parts.elements(ARRAY_SLOT).status = {ELEMENT_OK, ELEMENT_OK, ELEMENT_NONCRITICAL, ELEMENT_CRITICAL};
        shelf_rig r(how, [&](sas_port &port) {
            for (u8 bay = 1; bay <= 4; bay++)
                shelf.parts.carriers[bay] = std::make_unique<machine::seated_carrier>(0, 0, carriers[bay - 1], 1);
            shelf.parts.backplane = std::make_unique<machine::backplane_controller>(0, 0, 1);
            msleep(1000);
            shelf.plug_into(port, 0);
        });
        const auto drive = [&](unsigned bay) { return r.index_of(shelf.disks[bay - 1]); };
        EXPECT_EQ(take_events(EVENT_DRIVE_NOT_AUTHENTIC).size(), 2u);
        EXPECT_EQ(drive_params[drive(1)].vc_fw_version, carriers[0].traits.version);

        // Only the last good half of a mirror must not be pulled, and only a genuine carrier is written to.
        constexpr u32 DO_NOT_REMOVE = 0x4000;
        const filled_volume volume({.level = raid_level::raid1, .drives = {drive(1), drive(2)}});
        // This leaves bay 1 as the last good half of the mirror, which adds DO_NOT_REMOVE to its
        // slot. The disk in bay 3 belongs to no volume and fails without such an effect.
        host::fail_drive(drive(2));
        host::fail_drive(drive(3));
        EXPECT_TRUE(shelf.comes_to_show({SHOWS_OK | DO_NOT_REMOVE, SHOWS_FAULT, SHOWS_FAULT, SHOWS_IDLE}));
        msleep(2000);
        locked([&] {
            const std::string tray(carriers[1].tray.begin(), carriers[1].tray.end());
            EXPECT_PRED2(contains, tray, shelf.disks[1].serial_number);
            // The write protection is on again after the tray was written.
            EXPECT_EQ(carriers[1].write_protect, 1);
            EXPECT_EQ(carriers[2].tray_writes + carriers[3].tray_writes, 0u);
            // Bit 3 stands for bay 4, whose activity is asked for in the task below.
            shelf.parts.backplane->activity = 0b1000;
        });

        in_task([&] {
            tully_pic_registers registers;
            EXPECT_EQ(get_tully_pic_count(3), 1u);
            EXPECT_TRUE(get_tully_oneshot_val(drive(4)));
            EXPECT_TRUE(tully_set_led_state(drive(4), BAY_LED_IDENTIFY));
            // One LED is set by drive and the other by register. Reading both back, led[3] for bay
            // 4 and led[0] for bay 1, shows that the two ways address the same registers.
            EXPECT_TRUE(write_tully_pic_register_exp(3, 0, TULLY_FIRST_LED_REGISTER, BAY_LED_ONLINE.bits));
            EXPECT_TRUE(get_tully_pic_registers_exp(3, 0, &registers, sizeof registers));
            EXPECT_TRUE(registers.led[0] == BAY_LED_ONLINE && registers.led[3] == BAY_LED_IDENTIFY);
            // The shelf has one controller, so number 1 is refused and number 0 is reset, which
            // also puts out the LED set above.
            EXPECT_FALSE(reset_tully_pic_exp(3, 1));
            EXPECT_TRUE(reset_tully_pic_exp(3, 0));
            EXPECT_EQ(locked([&] { return shelf.parts.backplane->leds[3]; }), 0);
        });
    });
}

// ---- An expander on the board itself

// All phys of the controller lead to it, its own first eight to the connectors inside and the next four to that
// outside.
void give_board_expander(board_info *board, u8)
{
    const phy_to_connector_map map = connectors_with(0xF00);
    parse_phy_to_connector_map(board, &map);
    // Every connector refers to the expander by its id, 1, and the entry made below must have the
    // same id.
    for (unsigned connector = 0; connector < map.internal_count; connector++)
        board->internal_connectors[connector].connector.onboard_expander_id = 1;
    board->external_connectors[0].onboard_expander_id = 1;
    board->onboard_expanders = mem_alloc_zeroed<board_expander>(MEM_LPRAM, MEM_WAIT);
    *board->onboard_expanders = {.id = 1, .phy_map = 0xFF};
    board->summary.onboard_expander_count = 1;
}

TEST(OnboardExpander, DisksAndAShelfBehindItAreNamedByItsConnectorsAndServe)
{
    for_each_arrival([](arrival how) {
        sas_expander onboard(20);
        // Phys 12 to 19 are the uplinks to the controller. The fill below starts at phy 8 and so
        // covers the four external phys as well as these.
        onboard.first_uplink = 12;
        onboard.uplink_width = 8;
        std::fill(onboard.phys.begin() + 8, onboard.phys.end(),
                  sas_expander::phy{.routing = sas_expander::TABLE, .connector_type = 0x02});
        test_shelf shelf;
        onboard.phys[0] = {};
        sas_disk disks[2];
        info.init_connector_mgmt = give_board_expander;
        rig_options options = NO_SATA_DISKS;
        options.server = without_backplanes();
        shelf_rig r(
            how,
            [&](sas_port &port) {
                port.attach(onboard, 0);
                port.attach(disks[0], onboard, 1);
                port.attach(disks[1], onboard, 6);
                port.attach(shelf.expander, onboard, 8);
                shelf.populate(port, shelf);
            },
            options);
        EXPECT_TRUE(pal_device(r.index_of(onboard)).Flags.has(DEV_FLAG_ONBOARD_EXPANDER));
        // A disk directly behind this expander takes the number of its phy as its index. The
        // volume below relies on 1 and 6.
        EXPECT_EQ(std::pair(r.index_of(disks[0]), r.index_of(disks[1])), std::pair(1u, 6u));
        // Phy 1 lies in the mask 0x0F of the first internal connector and phy 6 in 0xF0 of the
        // second. The shelf's phy 8 lies in 0xF00, the external one.
        EXPECT_EQ(host::place_of(1).port + host::place_of(6).port, "1I2I");
        const host::drive_place outside = host::place_of(r.index_of(shelf.disks[2]));
        EXPECT_EQ(std::tuple(outside.port, outside.box, outside.bay), std::tuple("1E", 1u, 3u));
        const filled_volume volume({.level = raid_level::raid1, .drives = {1, 6}});

        r.detach(disks[0]);
        wait_for_hot_plug();
        EXPECT_TRUE(volume.is_whole(VOL_DEGRADED));
        r.attach(disks[0], onboard, 1);
        EXPECT_TRUE(reaches_state(volume.unit, VOL_OK));
        // The disk is back on the same phy and has to get the same index, not the next free one.
        EXPECT_EQ(r.index_of(disks[0]), 1u);
        EXPECT_TRUE(volume.is_whole());
        EXPECT_FALSE(r.logged("Connector ID is not available"));
    });
}

}  // namespace
}  // namespace tarvo::test
