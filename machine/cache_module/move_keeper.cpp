// The file has room for two snapshots, which are written in turn: a crash in the midst of one leaves the other. Each
// place is as long as the module's memory, and mostly a hole.
#include "machine/cache_module/move_keeper.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cerrno>
#include <cstring>
#include <fcntl.h>
#include <mutex>
#include <span>
#include <system_error>
#include <unistd.h>
#include <utility>

#include "firmware/base/limits.h"
#include "machine/cache_module/storage.h"
#include "platform/log.h"
#include "platform/scheduler.h"

namespace tarvo::machine {
namespace {

constexpr size_t AREA_AT = 2;  // in a snapshot
constexpr size_t CHUNK_AT = AREA_AT + sizeof(cache_configuration_area) / sizeof(u64);

struct part_of_memory {
    u64 offset;
    u64 bytes;
};

// A machine has one module at most.
move_keeper *in_use;

bool read_all(int file, void *to, u64 bytes, u64 offset)
{
    return pread(file, to, bytes, offset) == s64(bytes);
}

bool write_all(int file, const void *from, u64 bytes, u64 offset)
{
    errno = ENOSPC;  // a short write sets none
    return pwrite(file, from, bytes, offset) == s64(bytes);
}

// The system does the reading: the firmware may be writing there.
cache_configuration_area read_area(int memory)
{
    cache_configuration_area area;
    if (!read_all(memory, &area, sizeof area, 0))
        panic("the cache module's memory can't be read: %s", strerror(errno));
    return area;
}

cache_configuration_area area_in(std::span<const u64> snapshot)
{
    cache_configuration_area area;
    memcpy(&area, &snapshot[AREA_AT], sizeof area);
    return area;
}

bool same(const cache_configuration_area &one, const cache_configuration_area &other)
{
    return memcmp(&one, &other, sizeof one) == 0;
}

// The firmware stores its progress twice, and may be half-way through one of the copies. So what either says counts.
std::array<progress_of_move, 2> copies_in(const cache_configuration_area &area)
{
    return std::bit_cast<std::array<progress_of_move, 2>>(area.expansion_progress);
}

bool tells_of_move(const cache_configuration_area &area)
{
    return std::ranges::any_of(copies_in(area), &progress_of_move::is_running);
}

part_of_memory chunk_in_buffer(const cache_configuration_area &area)
{
    part_of_memory chunk{};
    for (const progress_of_move &it : copies_in(area))
        if (it.is_running && it.chunk_is_in_buffer)
            chunk = {it.buffer, std::max(chunk.bytes, u64{it.chunk_blocks} * BLOCK_BYTES)};
    return chunk;
}

// The same as `tells_of_move`, in the memory itself. The firmware may be writing there, which the thread sanitizer
// needn't know.
__attribute__((no_sanitize("thread"))) bool memory_tells_of_move()
{
    const auto *area = reinterpret_cast<const volatile cache_configuration_area *>(MODULE_MEMORY_ADDRESS);
    constexpr size_t IS_RUNNING = offsetof(progress_of_move, is_running);
    return area->expansion_progress[0][IS_RUNNING] || area->expansion_progress[1][IS_RUNNING];
}

// Of all but the first word. A CRC would take longer than a fast disk's sync.
u64 checksum_of(std::span<const u64> snapshot)
{
    u64 sum = 0;
    for (const u64 word : snapshot.subspan(1)) {
        sum = (sum ^ word) * 0x9E3779B97F4A7C15;
        sum ^= sum >> 32;
    }
    return sum;
}

bool sync_file(int file)
{
    return is_simulated() || fdatasync(file) == 0;
}

}  // namespace

move_keeper::move_keeper(const std::string &folder, int memory, u32 memory_bytes)
    : memory_(memory), memory_bytes_(memory_bytes),
      file_(open((folder + "/" + MODULE_MOVE_FILE).c_str(), O_RDWR | O_CREAT | O_CLOEXEC, 0600))
{
    if (file_ < 0)
        throw std::system_error(errno, std::generic_category(), folder + "/" + MODULE_MOVE_FILE);
    for (u64 place : {0, 1})
        if (const snapshot found = read(place); !found.empty())
            latest_ = std::max(latest_.get(), found[1]);
    in_use = this;
}

move_keeper::~move_keeper()
{
    in_use = nullptr;
    close(file_);
}

// Empty when the memory can't be read.
move_keeper::snapshot move_keeper::take(const cache_configuration_area &area) const
{
    const part_of_memory chunk = chunk_in_buffer(area);
    if (chunk.bytes > memory_bytes_)
        return {};
    snapshot taken(CHUNK_AT + chunk.bytes / sizeof(u64));
    taken[1] = latest_ + 1;
    memcpy(&taken[AREA_AT], &area, sizeof area);
    if (!read_all(memory_, &taken[CHUNK_AT], chunk.bytes, chunk.offset))
        return {};
    taken[0] = checksum_of(taken);
    return taken;
}

// Empty when the place has none, or not all of one.
move_keeper::snapshot move_keeper::read(u64 number) const
{
    snapshot found(CHUNK_AT);
    if (!read_all(file_, found.data(), CHUNK_AT * sizeof(u64), start_of(number)))
        return {};
    const part_of_memory chunk = chunk_in_buffer(area_in(found));
    if (chunk.bytes > memory_bytes_)
        return {};
    found.resize(CHUNK_AT + chunk.bytes / sizeof(u64));
    const bool whole = read_all(file_, &found[CHUNK_AT], chunk.bytes, start_of(number) + CHUNK_AT * sizeof(u64));
    return whole && found[0] == checksum_of(found) ? found : snapshot();
}

bool move_keeper::restore()
{
    const snapshot found = latest_ != 0 ? read(latest_) : snapshot();
    if (found.empty())
        return false;
    const cache_configuration_area area = area_in(found);
    const part_of_memory chunk = chunk_in_buffer(area);
    return ftruncate(memory_, 0) == 0 && ftruncate(memory_, memory_bytes_) == 0 &&
           write_all(memory_, &area, sizeof area, 0) && write_all(memory_, &found[CHUNK_AT], chunk.bytes, chunk.offset);
}

void move_keeper::note_backup(bool armed)
{
    std::lock_guard guard(lock_);
    armed_ = armed;
    if (armed && memory_tells_of_move())
        return;
    forget();
    has_warned_ = false;
}

void move_keeper::before_disk_write()
{
    if (!in_use || !in_use->armed_ || (in_use->latest_ == 0 && !memory_tells_of_move()) || in_use->is_up_to_date())
        return;
    step_aside();
    in_use->keep();
}

bool move_keeper::is_up_to_date()
{
    std::lock_guard guard(lock_);
    return same(read_area(memory_), kept_);
}

void move_keeper::keep()
{
    std::lock_guard guard(lock_);
    for (;;) {
        const cache_configuration_area area = read_area(memory_);
        if (same(area, kept_))
            return;
        if (!tells_of_move(area))
            return forget();

        // The chunk stays in the buffer for as long as the area says that it is there.
        const snapshot taken = take(area);
        if (!same(area, read_area(memory_)))
            continue;

        if (!taken.empty() && write_all(file_, taken.data(), taken.size() * sizeof(u64), start_of(taken[1])) &&
            sync_file(file_)) {
            latest_ = taken[1];
        } else {
            if (!std::exchange(has_warned_, true))
                printk("<2>A crash of the host would now cost the volume that is being moved: %s\n", strerror(errno));
            forget();
        }
        kept_ = area;
        return;
    }
}

void move_keeper::forget()
{
    if (latest_ != 0 && (ftruncate(file_, 0) != 0 || !sync_file(file_)))
        panic("what has been kept of a move can't be deleted: %s", strerror(errno));
    latest_ = 0;
    kept_ = {};
}

}  // namespace tarvo::machine
