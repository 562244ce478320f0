// The configuration record as it lies on a disk.
#include "tests/support/stored_record.h"

#include "firmware/records/volumes/ris.h"

#include <algorithm>

namespace tarvo::test {

stored_record::stored_record(const machine::disk &disk, u64 place)
    : data(disk.peek(disk.blocks() - RESERVED_BLOCKS + place, BLOCKS))
{}

u64 stored_record::get(size_t offset, unsigned width) const
{
    u64 value = 0;
    for (unsigned i = 0; i < width; i++)
        value = value << 8 | data.at(offset + i);
    return value;
}

void stored_record::set(size_t offset, u64 value, unsigned width)
{
    for (unsigned i = width; i-- > 0; value >>= 8)
        data.at(offset + i) = static_cast<u8>(value);
}

void stored_record::set_save_count(u64 count)
{
    set(SAVE_WITH_HISTORIES, get(SAVE_WITH_HISTORIES, 4) ^ get(SAVE_COUNT, 4) ^ count, 4);
    set(SAVE_COUNT, count, 4);
}

bool stored_record::is_blank() const
{
    return data == bytes(data.size());
}

// Bit by bit, so that it owes nothing to the firmware's.
u32 stored_record::computed_crc() const
{
    const size_t length = std::min<size_t>(get(VALID_LENGTH, 4), data.size());
    u32 crc = ~0u;
    for (size_t i = 8; i < length; i++) {
        crc ^= data[i];
        for (unsigned bit = 0; bit < 8; bit++)
            crc = crc >> 1 ^ (crc & 1 ? 0xEDB88320 : 0);
    }
    return ~crc;
}

// Wholly random bytes would all be refused at the first check, so a good record gets a few, where they count.
void stored_record::forge(std::mt19937_64 &random)
{
    const auto below = [&](size_t limit) { return random() % limit; };
    const unsigned unit = static_cast<unsigned>(below(3));
    size_t layout = cfg(unit);
    if (below(4) == 0) {
        set(EXPANSION_COUNT, 1);
        set(EXPANSION_QUEUE, unit);
        std::copy_n(&data[layout], CFG_BYTES, &data[layout + CFG_BYTES]);
        layout += below(2) * CFG_BYTES;
    }
    const std::pair<size_t, size_t> regions[] = {
        {4208, 44},        {4608, 16},        {4724, 40},        {8224, 180},        {16416, 170},
        {24620, 12},       {24880, 6},        {25136, 6},        {25392, 10},        {26168, 24},
        {26304, 2},        {26696, 64},       {layout + 3, 17},  {layout + 3, 17},   {layout + 144, 4},
        {layout + 176, 6}, {layout + 304, 6}, {layout + 432, 2}, {layout + 464, 52}, {layout + 532, 36},
        {layout + 604, 4}, {layout + 868, 2},
    };
    for (size_t changes = 1 + below(6); changes > 0; changes--) {
        const auto [start, length] = regions[below(std::size(regions))];
        set(start + below(length), below(2) ? below(8) : below(256));
    }
    seal();
}

void stored_record::write(machine::disk &disk, u64 place, u64 blocks) const
{
    disk.poke(disk.blocks() - RESERVED_BLOCKS + place, std::span(data).first(blocks * machine::SECTOR_BYTES));
}

void stored_record::write_both_copies(machine::disk &disk) const
{
    write(disk, FIRST_COPY);
    write(disk, SECOND_COPY);
}

void turn_drive_caches_on(rig &r, unsigned disks)
{
    constexpr size_t FLAGS = offsetof(ris, ctlr.drive_cfg_flags);
    r.unload();
    for (unsigned disk = 0; disk < disks; disk++) {
        stored_record record(r.disk(disk));
        record.set(FLAGS, record.get(FLAGS) | DRIVE_CFG_WRITE_CACHE_ON.bits);
        record.seal();
        record.write_both_copies(r.disk(disk));
    }
    r.load();
    for (unsigned disk = 0; disk < disks; disk++)
        ASSERT_TRUE(r.disk(disk).write_cache_enabled());
}

}  // namespace tarvo::test
