// Shelves that are not at rest while the controller deals with them.
#include "firmware/drives/encl/ses/ses_poll.h"
#include "tests/inside/enclosures/shelf_rig.h"
#include "tests/support/diagnostic_calls.h"

namespace tarvo::test {
namespace {

const std::vector<u32> ALL_IDLE(4, SHOWS_IDLE);

TEST(RestlessShelves, OneWhoseConfigurationChangesWhileItIsReadIsManaged)
{
    constexpr unsigned COMMANDS_OF_SETUP = 8;
    for (unsigned moment = 1; moment <= COMMANDS_OF_SETUP; moment++) {
        in_own_process([&] {
            SCOPED_TRACE(moment);
            test_shelf shelf;
            unsigned commands = 0;
            shelf.processor.script = [&](const sas_command &command) -> std::optional<sas_answer> {
                if (command.opcode() == SCSI_RECEIVE_DIAGNOSTIC_RESULTS && ++commands == moment) {
                    shelf.parts.types.insert(shelf.parts.types.begin(), {ELECTRONICS, {ELEMENT_OK}, {}});
                    shelf.parts.generation++;
                }
                return std::nullopt;
            };
            shelf_rig r(ALL_ARRIVALS[moment % 3], [&](sas_port &port) { shelf.plug_into(port, 0); });
            host::locate_drive(r.index_of(shelf.disks[0]), 60);
            EXPECT_TRUE(shelf.comes_to_show({SHOWS_IDLE | SHOWS_IDENT, SHOWS_IDLE, SHOWS_IDLE, SHOWS_IDLE}));
        });
    }
}

TEST(RestlessShelves, OneWhoseProcessorStartsLateIsManaged)
{
    for (const arrival how : ALL_ARRIVALS) {
        in_own_process([&] {
            SCOPED_TRACE(int(how));
            test_shelf shelf;
            std::optional<u64> first_ns;
            shelf.processor.script = [&](const sas_command &command) -> std::optional<sas_answer> {
                first_ns = first_ns.value_or(command.time_ns);
                if (command.opcode() == SCSI_INQUIRY || command.opcode() == SCSI_REQUEST_SENSE ||
                    command.time_ns - *first_ns > 10 * NS_PER_SECOND)
                    return std::nullopt;
                return sas_answer::check(BECOMING_READY);
            };
            shelf_rig r(how, [&](sas_port &port) { shelf.plug_into(port, 0); });
            EXPECT_TRUE(shelf.comes_to_show(ALL_IDLE, 70));
        });
    }
}

TEST(RestlessShelves, ABusyProcessorIsntGivenUpWhileDisksArePushedIn)
{
    in_own_process([] {
        test_shelf shelf;
        shelf_rig r(arrival::plugged, [&](sas_port &port) { shelf.plug_into(port, 0, 0b0001); });
        locked([&] {
            shelf.processor.script = answering(SCSI_RECEIVE_DIAGNOSTIC_RESULTS, sas_answer::check(BECOMING_READY));
        });
        for (unsigned bay = 2; bay <= 4; bay++)
            r.attach(shelf.disks[bay - 1], shelf.expander, bay);
        wait_for_hot_plug();
        locked([&] { shelf.processor.script = {}; });
        EXPECT_TRUE(shelf.comes_to_show(ALL_IDLE, 70));
        EXPECT_EQ(host::sense_box(3).protocol, BOX_SES);
    });
}

TEST(RestlessShelves, AProcessorThatIsAlwaysBusyHoldsUpNoRebuild)
{
    for (const u8 status : {0x08, 0x28}) {
        in_own_process([&] {
            SCOPED_TRACE(int(status));
            test_shelf shelf;
            shelf_rig r(arrival::plugged, [&](sas_port &port) { shelf.plug_into(port, 0); });
            const unsigned first = r.index_of(shelf.disks[0]);
            const filled_volume volume(
                {.level = host::raid_level::raid1, .drives = {first, first + 1}, .spares = {first + 2}});
            locked([&] { shelf.processor.script = [=](const sas_command &) { return sas_answer{.status = status}; }; });
            msleep(POLL_MS);
            host::fail_drive(first);
            EXPECT_TRUE(reaches_state(volume.unit, VOL_OK));
            EXPECT_TRUE(volume.is_whole());
        });
    }
}

// Two tasks wait for the processor at once.
TEST(RestlessShelves, AHungProcessorStopsNeitherTheControllerNorItsVolumes)
{
    for (const bool ignores_aborts : {false, true}) {
        in_own_process([&] {
            SCOPED_TRACE(ignores_aborts);
            test_shelf shelf;
            shelf_rig r(arrival::plugged, [&](sas_port &port) { shelf.plug_into(port, 0); });
            filled_volume volume({.drives = {r.index_of(shelf.disks[0])}});
            const u16 sep = static_cast<u16>(r.index_of(shelf.processor));
            locked([&] {
                shelf.processor.script = [](const sas_command &) { return sas_answer{.lost = true}; };
                shelf.processor.ignores_aborts = ignores_aborts;
            });
            const thread host("host", [&] {
                for (unsigned round = 0; round < 3; round++)
                    (void)diag_call{DIAG_DEVICE_API, 0x12, sep, COOLING}.read(16);
            });
            for (unsigned round = 0; round < 10; round++) {
                ses_poll_soon(3);
                msleep(30'000);
                volume.refill(round);
            }
            EXPECT_TRUE(volume.is_whole());
            EXPECT_TRUE(eventually([&] { return host.finished(); }, 600));
            EXPECT_TRUE(r.logged("Enclosure 3 has no SEP management"));
        });
    }
}

// Two cables come loose: one leads to the next shelf, and one to the second module, whose disks stay on the first.
TEST(RestlessShelves, ALooseCableDoesNotStopTheController)
{
    in_own_process([] {
        redundant_shelf shelf;
        test_shelf next;
        shelf_rig r(arrival::plugged, [&](sas_port &port) {
            shelf.both_modules()(port);
            next.plug_behind(port, shelf, 0b0001);
        });
        const filled_volume volume({.drives = {r.index_of(shelf.disks[0])}});
        const std::function<void()> bounces[] = {
            [&] {
                r.detach(next.expander);
                next.plug_behind(r, shelf, 0b0001);
            },
            [&] {
                r.detach(shelf.other.expander);
                shelf.plug_module(r, shelf.other);
            },
        };
        for (const auto &bounce : bounces) {
            for (unsigned times = 0; times < PAL_EVENT_RING_SLOTS; times++)
                locked(bounce);
            wait_for_hot_plug();
            EXPECT_TRUE(volume.is_whole());
        }
    });
}

TEST(RestlessShelves, DisksAreInTheirBaysThoughTheExpanderCutsItsAnswersShort)
{
    in_own_process([] {
        enum : u8 { REPORT_GENERAL = 0x00, DISCOVER = 0x10 };
        test_shelf shelf;
        for (u8 bay = 1; bay <= 4; bay++)
            shelf.expander.phys[bay].element_index = bay;
        shelf.expander.garble = [](sas_answer &answer) {
            const u8 function = answer.data[1];
            const size_t sent = function == REPORT_GENERAL ? 8 : function == DISCOVER ? 80 : answer.data.size();
            if (sent < answer.data.size()) {
                answer.data.resize(sent);
                answer.data[3] = static_cast<u8>(sent / 4 - 1);
            }
        };
        shelf_rig r(arrival::plugged, [&](sas_port &port) { shelf.plug_into(port, 0); });
        for (unsigned bay = 1; bay <= 4; bay++)
            EXPECT_EQ(host::place_of(r.index_of(shelf.disks[bay - 1])).bay, bay);
    });
}

}  // namespace
}  // namespace tarvo::test
