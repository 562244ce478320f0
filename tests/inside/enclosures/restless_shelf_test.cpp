// Shelves that are not at rest while the controller deals with them.
#include "firmware/drives/encl/ses/ses_poll.h"
#include "tests/inside/enclosures/shelf_rig.h"
#include "tests/support/diagnostic_calls.h"

namespace tarvo::test {
namespace {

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

// One leads to the next shelf, and the other to the second module, whose disks stay on the first.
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

}  // namespace
}  // namespace tarvo::test
