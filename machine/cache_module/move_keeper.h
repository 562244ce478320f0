// What the move of a volume needs of the module's memory, kept where a crash of the host can't spoil it.
//
// The memory is a mapped file, and a crash leaves any mixture of its pages' versions there. But while a volume is moved
// the cache is off, and only two parts of the memory count: the configuration area, which tells how far the move has
// come, and the chunk, while nothing but the buffer is sure to have it. Before a disk's image takes a write, both are
// synced in a file of their own, unless they have stayed the same. So that file always goes with the disks as they are.
#pragma once
#include <string>
#include <vector>

#include "firmware/base/shared.h"
#include "firmware/protocol/cache_areas.h"
#include "platform/kernel.h"

namespace tarvo::machine {

constexpr char MODULE_MOVE_FILE[] = "cache-module.move";

// The room that the file takes in a usual move. Without it a move goes on, but wouldn't outlast a crash of the host.
constexpr u64 MODULE_MOVE_BYTES = 8 * MiB;

// The firmware's `expand_progress`, as far as it matters here. Should the two ever differ,
// tests/outside/expansion/interrupted_moves_test.cpp doesn't compile.
struct progress_of_move {
    u8 unit;
    u8 upward;
    u8 is_running;
    u8 chunk_is_in_buffer;
    u32 reserved4[5];
    u32 chunk_blocks;
    u32 reserved28[9];
    u64 buffer;  // its offset in the memory
    u32 reserved72[8];
};
static_assert(sizeof(progress_of_move) == sizeof(cache_configuration_area::expansion_progress[0]));

class move_keeper {
public:
    // `memory` is the file that the module's memory is mapped from, or will be. A file of our own that can't be used
    // throws a std::system_error.
    move_keeper(const std::string &folder, int memory, u32 memory_bytes);
    ~move_keeper();
    move_keeper(const move_keeper &) = delete;

    // Puts what has been kept into the memory's file, and zeros everywhere else. False when no volume was being moved.
    bool restore();

    // Whether a loss of power would leave the memory as it is. Once it wouldn't, or no volume is being moved any more,
    // what has been kept is void.
    void note_backup(bool armed);

    // Called before any disk's image takes a write. It costs next to nothing while no volume is being moved.
    static void before_disk_write();

private:
    // A checksum of the rest, a number, the configuration area, and the chunk if it counts.
    using snapshot = std::vector<u64>;

    snapshot take(const cache_configuration_area &area) const;
    snapshot read(u64 number) const;
    u64 start_of(u64 number) const { return number % 2 * memory_bytes_; }
    bool is_up_to_date();
    void keep();
    void forget();

    const int memory_;
    const u64 memory_bytes_;
    const int file_;

    leaf_lock lock_;
    shared<bool> armed_ = true;  // until the microcontroller has been heard
    shared<u64> latest_ = 0;     // the number of the snapshot that counts, or 0
    cache_configuration_area kept_{};
    bool has_warned_ = false;  // in this move
};

}  // namespace tarvo::machine
