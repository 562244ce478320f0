// COMPONENT_FLASH finds its microcontroller, and leaves it alone unless the image is good.
#include "firmware/protocol/bmic/component_buffers.h"
#include "tests/support/carriers.h"
#include "tests/support/health_queries.h"
#include "tests/support/hex_images.h"
#include "tests/support/pic_images.h"

namespace tarvo::test {
namespace {

host::reply flash(u8 component, u8 target, const std::string &image)
{
    return host::bmic_write(BMIC_COMPONENT_FLASH, bytes(image.begin(), image.end()),
                            {.parameter = component_flash_parameter(component, target)});
}

// `program` tells what the microcontroller holds.
void expect_only_the_good_image_taken(u8 component, u8 target, const std::string &good, const bytes &wanted,
                                      const std::function<bytes()> &program)
{
    const filled_volume volume({.level = host::raid_level::raid1, .drives = {0, 1}});
    const bytes before = program();
    std::string spoiled = good;
    spoiled[good.rfind(":10") + 12] ^= 1;

    for (const std::string &bad :
         {good.substr(0, 1), good.substr(0, good.size() / 2), spoiled, good + std::string(61440, ' ')})
        EXPECT_FALSE(flash(component, target, bad)) << bad.size();
    for (u8 other = 0; other < 5; other++) {
        if (other != component && other + component != COMPONENT_CARRIER + COMPONENT_CARRIER_TOO) {
            EXPECT_FALSE(flash(other, target, good)) << int{other};
        }
    }
    if (component != COMPONENT_CACHE_MODULE) {
        EXPECT_TRUE(is_refused(flash(component, 4, good)));
        EXPECT_TRUE(is_refused(flash(component, 255, good)));
    }
    EXPECT_EQ(program(), before);

    EXPECT_TRUE(ok(flash(component, target, good)));
    EXPECT_EQ(program(), wanted);
    EXPECT_TRUE(volume.is_whole());
}

const bytes APPLICATION(100, 0x21);

TEST(ComponentFlash, ProgramsABackplane)
{
    rig r({.disks = 2});
    expect_only_the_good_image_taken(
        COMPONENT_BACKPLANE, 1, hex_image("Tully Backplane Type=1 Rev=", APPLICATION), APPLICATION,
        [&] { return with_backplane(r, 1, [](auto &it) { return it.loader.application(); }); });
}

TEST(ComponentFlash, ProgramsACarrier)
{
    carrier_rig r({{.type = 3}, {.type = 3}});
    expect_only_the_good_image_taken(COMPONENT_CARRIER, 1,
                                     hex_image("Vexal Carrier Type3 Image Rev=", APPLICATION, 0xFF), APPLICATION,
                                     [&] { return r.carrier(1).loader.application(); });
    EXPECT_NE(r.carrier(0).loader.application(), APPLICATION);
}

TEST(ComponentFlash, ProgramsTheCacheModule)
{
    rig r({.disks = 2, .server = {.cache_module = machine::cache_module_options{}}});
    expect_only_the_good_image_taken(COMPONENT_CACHE_MODULE, 0, pic_image(22), pic_program(22),
                                     [&] { return r.server().module()->backup().programmed(); });
}

}  // namespace
}  // namespace tarvo::test
