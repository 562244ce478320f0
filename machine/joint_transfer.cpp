#include "machine/joint_transfer.h"

#include <algorithm>
#include <array>
#include <chrono>
#include <linux/aio_abi.h>
#include <sys/syscall.h>
#include <unistd.h>

#include "machine/sata_device.h"

namespace tarvo::machine {
namespace {

constexpr unsigned MOST_AT_ONCE = 32;
constexpr std::chrono::nanoseconds DEAR_CALL{250};  // at which both ways are equally fast

// Each thread has its own. It is only of use where the system also lets us wait for what we have submitted.
struct transfer_context {
    aio_context_t handle = 0;
    const bool offered = syscall(SYS_io_setup, MOST_AT_ONCE, &handle) == 0 &&
                         syscall(SYS_io_getevents, handle, 0, 0, nullptr, nullptr) == 0;

    ~transfer_context() { syscall(SYS_io_destroy, handle); }
};

// The least of many tries, as some are interrupted.
std::chrono::nanoseconds cost_of_call()
{
    using clock = std::chrono::steady_clock;
    constexpr int CALLS = 10;
    std::chrono::nanoseconds least = std::chrono::seconds(1);
    for (int i = 0; i < 20; i++) {
        const clock::time_point start = clock::now();
        for (int call = 0; call < CALLS; call++)
            syscall(SYS_getppid);
        least = std::min(least, (clock::now() - start) / CALLS);
    }
    return least;
}

}  // namespace

bool joint_transfers_pay(size_t count)
{
    static const bool calls_are_dear = cost_of_call() > DEAR_CALL;
    return count > 2 && calls_are_dear;
}

void transfer_together(int file, std::span<joint_transfer> transfers, bool may_wait)
{
    static thread_local const transfer_context context;
    if (!context.offered)
        return;

    std::array<iocb, MOST_AT_ONCE> requests;
    std::array<iocb *, MOST_AT_ONCE> places;
    const size_t count = std::min(transfers.size(), requests.size());
    for (size_t i = 0; i < count; i++) {
        const joint_transfer &it = transfers[i];
        requests[i] = {.aio_data = i,
                       .aio_rw_flags = may_wait ? 0 : RWF_NOWAIT,
                       .aio_lio_opcode = static_cast<u16>(it.writes ? IOCB_CMD_PWRITEV : IOCB_CMD_PREADV),
                       .aio_fildes = static_cast<u32>(file),
                       .aio_buf = reinterpret_cast<u64>(it.memory.data()),
                       .aio_nbytes = it.memory.size(),
                       .aio_offset = static_cast<s64>(it.offset)};
        places[i] = &requests[i];
    }

    // The system stops at the first that it refuses.
    std::array<io_event, MOST_AT_ONCE> events;
    long under_way = syscall(SYS_io_submit, context.handle, count, places.data());
    while (under_way > 0) {
        const long ended = syscall(SYS_io_getevents, context.handle, under_way, under_way, events.data(), nullptr);
        for (long i = 0; i < ended; i++) {
            joint_transfer &it = transfers[events[i].data];
            it.done = events[i].res == static_cast<s64>(bytes_in(it.memory));
        }
        under_way -= std::max(ended, 0L);
    }
}

}  // namespace tarvo::machine
