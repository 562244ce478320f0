#include "host/block_queue.h"

#include <cstring>
#include <utility>

#include "firmware/base/limits.h"
#include "firmware/base/wire.h"
#include "firmware/protocol/devices/scsi.h"

namespace tarvo::host {
namespace {

// Longer than a disk that goes silent takes to be failed, so that the host doesn't reset a volume that will answer.
constexpr u32 TIMEOUT_SECONDS = 120;

void set_cdb(scsi_cmnd &command, bool writing, u64 block, u32 count)
{
    memset(command.cmnd, 0, sizeof(command.cmnd));
    if (block + count <= UINT32_MAX && count <= UINT16_MAX) {
        command.cmd_len = 10;
        command.cmnd[0] = writing ? SCSI_WRITE_10 : SCSI_READ_10;
        store_be32(&command.cmnd[2], block);
        store_be16(&command.cmnd[7], count);
    } else {
        command.cmd_len = 16;
        command.cmnd[0] = writing ? SCSI_WRITE_16 : SCSI_READ_16;
        store_be64(&command.cmnd[2], block);
        store_be32(&command.cmnd[10], count);
    }
}

}  // namespace

block_queue::block_queue(unsigned unit) : device_(scsi_find_device(0, 0, unit))
{
    if (device_ && device_->type != SCSI_TYPE_DISK)
        device_ = nullptr;
}

void block_queue::submit(direction way, u64 block, std::span<u8> memory, size_t tag)
{
    submit(way, block, {&memory, 1}, tag);
}

void block_queue::submit(direction way, u64 block, std::span<const std::span<u8>> pieces, size_t tag)
{
    slot *it = free_ ? std::exchange(free_, free_->next) : &slots_.emplace_back();
    it->queue = this;
    it->tag = tag;

    size_t length = 0;
    it->list.clear();
    for (const std::span<u8> piece : pieces) {
        it->list.push_back({piece.data(), u32(piece.size())});
        length += piece.size();
    }

    scsi_cmnd &command = it->command;
    command.device = device_.get();
    set_cdb(command, way == writing, block, length / BLOCK_BYTES);
    command.sc_data_direction = way == writing ? DMA_TO_DEVICE : DMA_FROM_DEVICE;
    command.sg = it->list.data();
    command.sg_count = it->list.size();
    command.timeout_seconds = TIMEOUT_SECONDS;
    command.complete = on_complete;
    command.owner = it;
    outstanding_++;
    scsi_submit(&command);
}

void block_queue::on_complete(scsi_cmnd *command)
{
    slot *it = static_cast<slot *>(command->owner);
    block_queue &queue = *it->queue;
    slot *earlier = queue.ended_;
    do {
        it->next = earlier;
    } while (!queue.ended_.compare_exchange_weak(earlier, it));
    if (!earlier)
        complete(&queue.filled_);
}

block_queue::finished block_queue::wait()
{
    if (!collected_) {
        wait_for_completion(&filled_);
        collected_ = ended_.exchange(nullptr);
    }
    slot *it = std::exchange(collected_, collected_->next);
    it->next = std::exchange(free_, it);
    outstanding_--;

    const scsi_cmnd &command = it->command;
    abandoned_ |= command.abandoned;
    if (command.result != 0)
        return {{reply_of(command).error}, it->tag};
    return {{command.resid ? "only a part of the data was transferred" : ""}, it->tag};
}

}  // namespace tarvo::host
