// The configuration record as it lies on a disk, read and altered by plain offsets and behind the controller's back.
#pragma once
#include <random>

#include "tests/support/rig.h"

namespace tarvo::test {

struct stored_record {
    static constexpr u64 FIRST_COPY = 2048;  // in blocks of the reserved area
    static constexpr u64 SECOND_COPY = 2724;
    static constexpr u64 OLD_PLACE = 207;
    static constexpr u64 BLOCKS = 320;  // the rest of its place is never written

    static constexpr size_t DRIVE_ID = 0;
    static constexpr size_t CRC = 4;
    static constexpr size_t VERSION = 16;
    static constexpr size_t VALID_LENGTH = 24;
    static constexpr size_t SIGNATURE = 24612;
    static constexpr size_t SAVE_COUNT = 24616;
    static constexpr size_t SAVE_WITH_HISTORIES = 24608;  // the count again, in the firmware's own way
    static constexpr size_t UNIT_COUNT = 24620;
    static constexpr size_t EXPANSION_COUNT = 25392;
    static constexpr size_t EXPANSION_QUEUE = 25400;
    static constexpr size_t WRITING = 912;    // in a layout
    static constexpr size_t AGE = 916;        // the first of 14
    static constexpr size_t CFG_BYTES = 976;  // the layout before an expansion lies behind the current one

    static constexpr size_t unit(unsigned number) { return 28680 + 2080 * number; }
    static constexpr size_t cfg(unsigned number) { return unit(number) + 128; }

    bytes data;

    explicit stored_record(const machine::disk &disk, u64 place = FIRST_COPY);

    // Big-endian.
    u64 get(size_t offset, unsigned width = 1) const;
    void set(size_t offset, u64 value, unsigned width = 1);

    // As if this firmware had saved the record so often. With set() it looks like the work of another.
    void set_save_count(u64 count);

    bool is_blank() const;
    u32 computed_crc() const;
    void seal() { set(CRC, computed_crc(), 4); }

    // Changes a few bytes where they count, of a record that has volumes in its first three units, and seals it.
    void forge(std::mt19937_64 &random);

    void write(machine::disk &disk, u64 place, u64 blocks = BLOCKS) const;
    void write_both_copies(machine::disk &disk) const;
};

// Reloads the module with the write caches of the first `disks` on. No command sets this yet: it comes with the record.
void turn_drive_caches_on(rig &r, unsigned disks);

}  // namespace tarvo::test
