// The driver's record of a command, and its way into the firmware and back.
//
// The mid-layer's commands take a slot of a fixed pool. The driver's own and those of management tools are allocated
// one by one, and their sender waits for them.
#pragma once
#include "driver/controller.h"

namespace tarvo {

constexpr unsigned MAX_DATA_ELEMENTS = 32;
constexpr int NOT_IN_POOL = -1;

// The firmware's processor needs three cache lines of a usual command. The first ends with its only buffer.
struct alignas(64) host_command {
    ctlr_info *h;
    scsi_done_routine scsi_done;
    scsi_cmnd *scsi_cmd;  // under the controller lock. Null in a free slot, and once the mid-layer has given up
    int pool_index;
    bool with_firmware;  // under the controller lock
    bool orphaned;       // the same: its sender has given up, and the completion frees it

    // Outside the pool the record owns these buffers, because the firmware may use them for longer than anyone waits.
    bool mapped;
    dma_data_direction direction;
    u32 data_count;
    scatterlist data[MAX_DATA_ELEMENTS];

    alignas(64) ErrorInfo err_info;
    CommandList_struct list;

    // Outside the pool.
    completion finished;
    host_command *next_waited;  // under the controller lock
    dma_addr_t bus_address;
};
static_assert(offsetof(host_command, data[1]) == 64);

// ---- Every command

// Maps the record's data and describes it in the command list.
bool map_command_data(host_command *command, dma_data_direction direction);
void unmap_command_data(host_command *command);

// The firmware has stopped, and will return none of the commands that it holds. With `keep_records` it may still
// reach their memory.
void fail_outstanding_commands(ctlr_info *h, bool keep_records);

// ---- The pool

bool alloc_command_pool(ctlr_info *h);
void free_command_pool(ctlr_info *h);

// Controller lock held. The lowest free slot, counted as outstanding; null when there is none.
host_command *take_pool_command(ctlr_info *h);
void release_pool_command(host_command *command);

// ---- Commands that their sender waits for

// Owns a record outside the pool for its scope.
class waited_command {
public:
    // Check the result: there may be no memory.
    explicit waited_command(ctlr_info *h);
    ~waited_command();
    waited_command(const waited_command &) = delete;

    explicit operator bool() const { return command_ != nullptr; }
    host_command *operator->() const { return command_; }

    // Adds a cleared element to the data. Null without memory.
    void *add_buffer(u32 bytes);

    // Sends the command and waits for it. 0 when the firmware has answered; -ENODEV when it is shutting down or has
    // stopped, -ETIMEDOUT, or -ENOMEM. After a failure the record and its buffers must not be used any more.
    int execute(dma_data_direction direction, u64 deadline_ns = NO_DEADLINE);

    // Like execute(), but for the shutdown's own command, which is sent although raid_shutting_down is set.
    int execute_during_shutdown(dma_data_direction direction);

private:
    int await(u64 deadline_ns);

    host_command *command_;
};

}  // namespace tarvo
