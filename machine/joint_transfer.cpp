#include "machine/joint_transfer.h"

#include <algorithm>
#include <array>
#include <linux/aio_abi.h>
#include <sys/syscall.h>
#include <unistd.h>

namespace tarvo::machine {
namespace {

constexpr unsigned MOST_AT_ONCE = 32;

// What the system shares with the program: a context's handle is the address of this record. The events from `head` to
// `tail` can be taken without a call.
struct event_ring {
    u32 id;
    u32 size;
    u32 head;
    u32 tail;
    u32 magic;
    u32 compatible_features;
    u32 incompatible_features;
    u32 header_bytes;
    io_event events[];
};
constexpr u32 RING_MAGIC = 0xA10A10A1;

// Each thread has its own.
struct transfer_context {
    aio_context_t handle = 0;
    const bool offered = syscall(SYS_io_setup, MOST_AT_ONCE, &handle) == 0;

    ~transfer_context()
    {
        if (offered)
            syscall(SYS_io_destroy, handle);
    }
};

bool take_event(aio_context_t context, io_event &event)
{
    auto *ring = reinterpret_cast<event_ring *>(context);
    if (ring->magic != RING_MAGIC || ring->incompatible_features)
        return false;
    const u32 head = ring->head;
    if (head == __atomic_load_n(&ring->tail, __ATOMIC_ACQUIRE))
        return false;
    event = ring->events[head];
    __atomic_store_n(&ring->head, (head + 1) % ring->size, __ATOMIC_RELEASE);
    return true;
}

s64 bytes_of(const file_transfer &transfer)
{
    s64 bytes = 0;
    for (const iovec &piece : transfer.memory)
        bytes += piece.iov_len;
    return bytes;
}

void submit(aio_context_t context, std::span<file_transfer> transfers)
{
    std::array<iocb, MOST_AT_ONCE> orders;
    std::array<iocb *, MOST_AT_ONCE> places;
    for (size_t i = 0; i < transfers.size(); i++) {
        const file_transfer &transfer = transfers[i];
        orders[i] = {.aio_data = i,
                     .aio_rw_flags = transfer.must_not_wait ? RWF_NOWAIT : 0,
                     .aio_lio_opcode = static_cast<u16>(transfer.writes ? IOCB_CMD_PWRITEV : IOCB_CMD_PREADV),
                     .aio_fildes = static_cast<u32>(transfer.file),
                     .aio_buf = reinterpret_cast<u64>(transfer.memory.data()),
                     .aio_nbytes = transfer.memory.size(),
                     .aio_offset = static_cast<s64>(transfer.offset)};
        places[i] = &orders[i];
    }

    // The system stops at the first transfer that it refuses.
    long under_way = syscall(SYS_io_submit, context, transfers.size(), places.data());
    for (io_event event; under_way > 0; under_way--) {
        while (!take_event(context, event) && syscall(SYS_io_getevents, context, 1, 1, &event, nullptr) != 1) {
        }
        transfers[event.data].done = event.res == bytes_of(transfers[event.data]);
    }
}

}  // namespace

void transfer_together(std::span<file_transfer> transfers)
{
    if (transfers.size() < 2)
        return;
    static thread_local const transfer_context context;
    while (context.offered && !transfers.empty()) {
        const size_t count = std::min<size_t>(transfers.size(), MOST_AT_ONCE);
        submit(context.handle, transfers.first(count));
        transfers = transfers.subspan(count);
    }
}

}  // namespace tarvo::machine
