// Reads and writes of one volume through the SCSI mid-layer, many at once. One thread uses a queue.
#pragma once
#include <atomic>
#include <deque>

#include "host/transport.h"
#include "platform/system_calls.h"
#include "platform/wait.h"

namespace tarvo::host {

class block_queue {
public:
    enum direction { reading, writing };

    struct finished : outcome {
        size_t tag;
    };

    explicit block_queue(unsigned unit);

    // False when the unit is no SCSI device; nothing else may be called then.
    explicit operator bool() const { return device_ != nullptr; }

    u32 largest_command_blocks() const { return device_->host->max_sectors; }
    unsigned depth() const { return scsi_queue_depth(*device_); }
    unsigned outstanding() const { return outstanding_; }

    // The memory is machine memory (a dma_buffer), and stays the command's until wait() has returned its tag.
    void submit(direction way, u64 block, std::span<u8> memory, size_t tag);
    void submit(direction way, u64 block, std::span<const std::span<u8>> pieces, size_t tag);

    // The next command to end. Every one must be waited for before the queue goes.
    finished wait();

    // A command was given up for lost, and the hardware may still reach its memory.
    bool has_abandoned_commands() const { return abandoned_; }

private:
    struct slot {
        scsi_cmnd command;
        std::vector<scatterlist> list;
        block_queue *queue;
        size_t tag;
        slot *next;
    };

    static void on_complete(scsi_cmnd *command);

    scsi_device_ref device_;
    std::deque<slot> slots_;
    slot *free_ = nullptr;
    unsigned outstanding_ = 0;
    bool abandoned_ = false;

    slot *collected_ = nullptr;

    alignas(64) std::atomic<slot *> ended_{nullptr};  // pushed by the completions
    completion filled_;                               // for each of them that found it empty
};

// A reply without its data.
reply reply_of(const scsi_cmnd &command);

}  // namespace tarvo::host
