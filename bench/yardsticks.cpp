#include "bench/yardsticks.h"

#include <ctime>
#include <deque>
#include <mutex>
#include <optional>
#include <random>
#include <sched.h>
#include <unistd.h>

#include "host/dma_buffer.h"
#include "platform/log.h"
#include "platform/wait.h"

namespace tarvo::bench {
namespace {

constexpr int RUNS = 5;
constexpr size_t COPY_CALL_BYTES = 1 * MiB;

double seconds_of(clockid_t clock)
{
    timespec now;
    clock_gettime(clock, &now);
    return now.tv_sec + now.tv_nsec * 1e-9;
}

void transfer(const machine::disk &disk, way direction, u8 *memory, size_t bytes, u64 offset)
{
    const int file = disk.image().descriptor();
    const ssize_t done =
        direction == way::read ? pread(file, memory, bytes, offset) : pwrite(file, memory, bytes, offset);
    if (done != ssize_t(bytes))
        panic("a plain transfer failed");
}

struct request {
    u8 *memory;
    unsigned disk;
    u64 offset;
};

// A queue whose taker is woken once for a burst, as the firmware's are. A null request ends the taker.
class hand_over {
public:
    void put(request *it)
    {
        std::unique_lock guard(lock_);
        const bool was_empty = waiting_.empty();
        waiting_.push_back(it);
        guard.unlock();
        if (was_empty)
            complete(&arrivals_);
    }

    request *take()
    {
        while (taken_.empty()) {
            wait_for_completion(&arrivals_);
            std::lock_guard guard(lock_);
            taken_.swap(waiting_);
        }
        request *first = taken_.front();
        taken_.pop_front();
        return first;
    }

private:
    leaf_lock lock_;
    completion arrivals_;
    std::deque<request *> waiting_;
    std::deque<request *> taken_;
};

thread stage(hand_over &input, std::function<void(request *)> step, std::optional<unsigned> image = {})
{
    return thread("skeleton", [&input, step, image] {
        if (image)
            stay_on_processor_of_image(*image);
        while (request *it = input.take())
            step(it);
    });
}

}  // namespace

cost measure(const std::function<void()> &work)
{
    cost best{1e9, 1e9};
    for (int run = 0; run < RUNS; run++) {
        const cost before{seconds_of(CLOCK_MONOTONIC), seconds_of(CLOCK_PROCESS_CPUTIME_ID)};
        work();
        best.seconds = std::min(best.seconds, seconds_of(CLOCK_MONOTONIC) - before.seconds);
        best.processor_seconds =
            std::min(best.processor_seconds, seconds_of(CLOCK_PROCESS_CPUTIME_ID) - before.processor_seconds);
    }
    return best;
}

void stay_on_processor_of_image(unsigned number)
{
    cpu_set_t allowed;
    sched_getaffinity(getpid(), sizeof allowed, &allowed);
    std::vector<int> processors;
    for (int processor = 0; processor < CPU_SETSIZE; processor++) {
        if (CPU_ISSET(processor, &allowed))
            processors.push_back(processor);
    }

    cpu_set_t chosen{};
    CPU_SET(processors.at(number % processors.size()), &chosen);
    if (sched_setaffinity(0, sizeof chosen, &chosen) != 0)
        panic("a thread can't be kept on one processor");
}

void plain_transfer(const disk_list &disks, way direction, u64 bytes, size_t call_bytes, size_t memory_bytes)
{
    const size_t calls_in_memory = std::max<size_t>(memory_bytes / disks.size() / call_bytes, 1);
    const host::dma_buffer memory(disks.size() * calls_in_memory * call_bytes);

    std::vector<thread> threads;
    for (size_t i = 0; i < disks.size(); i++) {
        threads.emplace_back("plain", [&, i] {
            stay_on_processor_of_image(i);
            for (u64 call = 0; call < bytes / call_bytes; call++) {
                u8 *place = memory.data() + (i * calls_in_memory + call % calls_in_memory) * call_bytes;
                transfer(*disks[i], direction, place, call_bytes, call * call_bytes);
            }
        });
    }
}

void plain_copy(const disk_list &disks, unsigned from, unsigned to, u64 bytes)
{
    const host::dma_buffer memory(COPY_CALL_BYTES);
    const thread copier("plain", [&] {
        stay_on_processor_of_image(to);
        for (u64 offset = 0; offset < bytes; offset += COPY_CALL_BYTES) {
            transfer(*disks[from], way::read, memory.data(), COPY_CALL_BYTES, offset);
            transfer(*disks[to], way::write, memory.data(), COPY_CALL_BYTES, offset);
        }
    });
}

void skeleton_requests(const disk_list &disks, u64 span_bytes, size_t request_bytes, unsigned depth, unsigned count)
{
    hand_over to_parser, to_interrupt, to_sender;
    std::deque<hand_over> to_disk(disks.size());

    std::vector<thread> threads;
    threads.push_back(stage(to_parser, [&](request *it) { (disks.empty() ? to_sender : to_disk[it->disk]).put(it); }));
    threads.push_back(stage(to_interrupt, [&](request *it) { to_sender.put(it); }));
    const auto read = [&](request *it) {
        transfer(*disks[it->disk], way::read, it->memory, request_bytes, it->offset);
        to_interrupt.put(it);
    };
    for (unsigned image = 0; image < disks.size(); image++)
        threads.push_back(stage(to_disk[image], read, image));

    const host::dma_buffer memory(depth * request_bytes);
    std::vector<request> requests(depth);
    std::mt19937_64 dice;
    for (unsigned sent = 0; sent < count + depth; sent++) {
        request *it = sent < depth ? &(requests[sent] = {memory.data() + sent * request_bytes}) : to_sender.take();
        if (sent >= count)
            continue;
        if (!disks.empty())
            *it = {it->memory, unsigned(dice() % disks.size()), dice() % (span_bytes / request_bytes) * request_bytes};
        to_parser.put(it);
    }

    to_parser.put(nullptr);
    to_interrupt.put(nullptr);
    for (hand_over &input : to_disk)
        input.put(nullptr);
}

}  // namespace tarvo::bench
