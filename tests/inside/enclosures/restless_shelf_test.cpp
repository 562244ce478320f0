// Shelves that are not at rest while the controller deals with them.
#include "tests/inside/enclosures/shelf_rig.h"

namespace tarvo::test {
namespace {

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
