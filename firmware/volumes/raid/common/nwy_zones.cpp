// The zones of a volume.
#include "firmware/volumes/raid/common/nwy_zones.h"

#include "firmware/records/volumes/ris.h"

#include <bit>

namespace tarvo {

namespace {

// The zone number is what stands in this many leading bits of the volume's size.
constexpr unsigned ZONE_NUMBER_BITS = 4;
constexpr unsigned MAP_BITS = 32;

unsigned zone_shift(const logical_data *ld)
{
    return static_cast<unsigned>(std::bit_width(ld->blocks_on_volume >> ZONE_NUMBER_BITS));
}

}  // namespace

u32 map_lba_range_to_nwy_zones(const logical_data *ld, u64 block, u32 count)
{
    if (count == 0)
        return 0;

    const u64 first = block >> zone_shift(ld);
    const u64 last = (block + count - 1) >> zone_shift(ld);
    u32 zones = 0;
    for (u64 zone = first; zone <= last && zone - first < MAP_BITS; zone++)
        zones |= 1u << zone % MAP_BITS;
    return zones;
}

u16 init_nwy_zone(logical_data *ld)
{
    const u64 zones = div_round_up(ld->blocks_on_volume, u64{1} << zone_shift(ld));
    const u16 all = static_cast<u16>((1u << zones) - 1);
    ld->no_access_yet_zones = all;
    ld->no_write_yet_zones = all;
    return all;
}

u64 map_nwy_zone_to_starting_lba(const logical_data *ld, u8 zone)
{
    return u64{zone} << zone_shift(ld);
}

}  // namespace tarvo
