// The driver's record of a command, and its way into the firmware and back.
#include "driver/host_command.h"

#include <algorithm>
#include <bit>
#include <cerrno>
#include <cstring>

#include "driver/disk_adapter.h"
#include "driver/scsi_path.h"
#include "firmware/entry_points.h"
#include "platform/log.h"
#include "platform/memory.h"

namespace tarvo {
namespace {

// A pool command's tag is its slot and this bit. Any other's is its record's address, which is page-aligned.
constexpr u64 TAG_IN_POOL = 0x10;
constexpr unsigned TAG_SLOT_SHIFT = 5;

constexpr unsigned SLOTS_PER_WORD = 64;
constexpr size_t POOL_BYTES = POOL_COMMANDS * sizeof(host_command);

host_command *command_of(CommandList_struct *list)
{
    return reinterpret_cast<host_command *>(reinterpret_cast<u8 *>(list) - offsetof(host_command, list));
}

host_command *command_with_tag(u64 tag)
{
    if (tag & TAG_IN_POOL)
        return &disk_h_ptr->cmd_pool[tag >> TAG_SLOT_SHIFT];
    return reinterpret_cast<host_command *>(tag & ~CISS_TAG_ERROR);
}

// The firmware writes no more of the error information than is cleared here, and reads no descriptor beyond the count.
void reset_command_list(host_command *command, u64 tag)
{
    memset(&command->err_info, 0, CISS_RETURNED_ERROR_BYTES);
    memset(static_cast<void *>(&command->list), 0, offsetof(CommandList_struct, SgList));
    command->list.Tag = tag;
    command->list.ErrorInfoAddress = command->bus_address + offsetof(host_command, err_info);
    command->list.ErrorInfoLength = sizeof(ErrorInfo);
}

// Controller lock held, as for the next one.
void count_in(host_command *command)
{
    ctlr_info *h = command->h;
    command->with_firmware = true;
    h->max_outstanding = std::max(h->max_outstanding, ++h->commands_outstanding);
}

void count_out(host_command *command)
{
    command->with_firmware = false;
    command->h->commands_outstanding--;
}

// ---- Outside the pool

void free_tarvo_command(host_command *command)
{
    unmap_command_data(command);
    for (u32 i = 0; i < command->data_count; i++)
        vmklnx_kfree(command->data[i].address);
    dma_free_coherent(command->h->pdev, sizeof(host_command), command, command->bus_address);
}

void tarvo_submit_command(host_command *command)
{
    ctlr_info *h = command->h;
    {
        spinlock_guard guard(h->lock);
        count_in(command);
        command->next_waited = h->waited_commands;
        h->waited_commands = command;
    }
    raidstack.new_command(&command->list);
}

void finish_waited_command(host_command *command)
{
    ctlr_info *h = command->h;
    {
        spinlock_guard guard(h->lock);
        host_command **link = &h->waited_commands;
        while (*link != command)
            link = &(*link)->next_waited;
        *link = command->next_waited;
        count_out(command);

        // Under the lock, or a sender whose time is up could free the record before this has been done.
        if (!command->orphaned)
            return complete(&command->finished);
    }
    free_tarvo_command(command);
}

void linux_VxCompleteSrb(host_command *command)
{
    if (command->pool_index == NOT_IN_POOL)
        finish_waited_command(command);
    else
        finish_scsi_command(command);
}

host_command *first_waited_command(ctlr_info *h)
{
    spinlock_guard guard(h->lock);
    return h->waited_commands;
}

}  // namespace

// ---- Every command

bool map_command_data(host_command *command, dma_data_direction direction)
{
    const u32 count = command->data_count;
    if (count != 0 && dma_map_sg(command->h->pdev, command->data, count, direction) == 0)
        return false;

    command->direction = direction;
    command->mapped = count != 0;
    command->list.SgInList = static_cast<u8>(count);
    command->list.sg_total = static_cast<u16>(count);
    for (u32 i = 0; i < count; i++)
        command->list.SgList[i] = {command->data[i].dma_address, command->data[i].length, 0};
    return true;
}

void unmap_command_data(host_command *command)
{
    if (command->mapped)
        dma_unmap_sg(command->h->pdev, command->data, command->data_count, command->direction);
    command->mapped = false;
}

void ciss_cmd_completion(CommandList_struct *list)
{
    linux_VxCompleteSrb(command_of(list));
}

void *OS_GetCissBufferVirtAddr(u64 tag, u32 type, u32 element)
{
    host_command *command = command_with_tag(tag);
    if (type == CISS_BUFFER_ERROR_INFO)
        return &command->err_info;
    if (type == CISS_BUFFER_DATA)
        return element < command->data_count ? command->data[element].address : nullptr;
    printk("%s: Unhandled case\n", __func__);
    return nullptr;
}

void fail_outstanding_commands(ctlr_info *h, bool keep_records)
{
    for (unsigned slot = 0; h->cmd_pool && slot < POOL_COMMANDS; slot++)
        fail_scsi_command(&h->cmd_pool[slot], keep_records);

    // The senders of the others give up by themselves when the firmware can't answer.
    while (host_command *command = keep_records ? nullptr : first_waited_command(h)) {
        command->err_info.CommandStatus = CMD_CONNECTION_LOST;
        finish_waited_command(command);
    }
}

// ---- The pool

bool alloc_command_pool(ctlr_info *h)
{
    h->cmd_pool = static_cast<host_command *>(dma_alloc_coherent(h->pdev, POOL_BYTES, &h->cmd_pool_bus_address));
    for (unsigned slot = 0; h->cmd_pool && slot < POOL_COMMANDS; slot++) {
        host_command &command = h->cmd_pool[slot];
        command.h = h;
        command.pool_index = slot;
        command.bus_address = h->cmd_pool_bus_address + slot * sizeof(host_command);
    }
    return h->cmd_pool != nullptr;
}

void free_command_pool(ctlr_info *h)
{
    if (h->cmd_pool)
        dma_free_coherent(h->pdev, POOL_BYTES, h->cmd_pool, h->cmd_pool_bus_address);
}

host_command *take_pool_command(ctlr_info *h)
{
    unsigned slot = 0;
    for (const u64 word : h->cmd_pool_bits) {
        slot += std::countr_one(word);
        if (~word != 0)
            break;
    }
    if (slot >= POOL_COMMANDS)
        return nullptr;

    h->cmd_pool_bits[slot / SLOTS_PER_WORD] |= u64{1} << slot % SLOTS_PER_WORD;
    host_command *command = &h->cmd_pool[slot];
    reset_command_list(command, slot << TAG_SLOT_SHIFT | TAG_IN_POOL);
    count_in(command);
    return command;
}

void release_pool_command(host_command *command)
{
    const unsigned slot = command->pool_index;
    command->scsi_cmd = nullptr;
    count_out(command);
    command->h->cmd_pool_bits[slot / SLOTS_PER_WORD] &= ~(u64{1} << slot % SLOTS_PER_WORD);
}

// ---- Commands that their sender waits for

waited_command::waited_command(ctlr_info *h)
{
    dma_addr_t bus_address;
    command_ = static_cast<host_command *>(dma_alloc_coherent(h->pdev, sizeof(host_command), &bus_address));
    if (!command_)
        return;
    command_->h = h;
    command_->pool_index = NOT_IN_POOL;
    command_->bus_address = bus_address;
    reset_command_list(command_, address_of(command_));
}

waited_command::~waited_command()
{
    if (command_)
        free_tarvo_command(command_);
}

void *waited_command::add_buffer(u32 bytes)
{
    void *buffer = command_->data_count < MAX_DATA_ELEMENTS ? vmklnx_kzalloc(bytes) : nullptr;
    if (buffer)
        command_->data[command_->data_count++] = {buffer, bytes};
    return buffer;
}

int waited_command::execute(dma_data_direction direction, u64 deadline_ns)
{
    {
        const firmware_access access;
        if (!access)
            return -ENODEV;
        if (!map_command_data(command_, direction))
            return -ENOMEM;
        tarvo_submit_command(command_);
    }
    return await(deadline_ns);
}

int waited_command::execute_during_shutdown(dma_data_direction direction)
{
    if (!map_command_data(command_, direction))
        return -ENOMEM;
    tarvo_submit_command(command_);
    return await(NO_DEADLINE);
}

int waited_command::await(u64 deadline_ns)
{
    // The firmware has the record for now, also if this thread should die in its wait.
    host_command *command = command_;
    command_ = nullptr;

    bool answered = false;
    while (!answered && firmware_can_answer() && clock_ns() < deadline_ns)
        answered = wait_for_completion_until(&command->finished, std::min(deadline_ns, clock_ns() + NS_PER_SECOND));

    if (!answered) {
        spinlock_guard guard(command->h->lock);
        command->orphaned = command->with_firmware;
        if (command->orphaned)
            return clock_ns() < deadline_ns ? -ENODEV : -ETIMEDOUT;
    }
    command_ = command;
    unmap_command_data(command);
    return 0;
}

}  // namespace tarvo
