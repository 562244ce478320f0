// The pass-through ioctls, which carry any CISS command of a management tool to the firmware.
//
// The firmware never sees the caller's memory: the request is copied once, and the data goes through kernel buffers.
#include "driver/pass_through.h"

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <span>

#include "driver/ciss_ioctl.h"
#include "driver/host_command.h"
#include "platform/log.h"

namespace tarvo {
namespace {

static_assert(BIG_PASSTHRU_MAX_CHUNKS <= MAX_DATA_ELEMENTS);

struct caller_buffer {
    user_ptr start;
    u32 bytes;
    u32 chunk_bytes;
    int error_without_data;  // the same whether memory or the copy fails, but not the same for the two sizes of call
};

bool increment_passthru_count(ctlr_info *h)
{
    spinlock_guard guard(h->lock);
    if (h->passthru_count == MAX_CONCURRENT_PASSTHRUS)
        return false;
    h->passthru_count++;
    return true;
}

void decrement_passthru_count(ctlr_info *h)
{
    spinlock_guard guard(h->lock);
    h->passthru_count--;
}

bool is_valid(const passthru_command &asked, const caller_buffer &buffer)
{
    return asked.CdbLength <= CISS_CDB_BYTES &&
           (buffer.bytes != 0 || ciss_direction_of(asked.TypeAttrDir) == CISS_XFER_NONE) &&
           buffer.chunk_bytes <= BIG_PASSTHRU_MAX_CHUNK_BYTES &&
           buffer.bytes <= BIG_PASSTHRU_MAX_CHUNKS * buffer.chunk_bytes;
}

int take_data(waited_command &command, const caller_buffer &buffer, bool from_caller)
{
    for (u32 offset = 0; offset < buffer.bytes; offset += buffer.chunk_bytes) {
        const u32 bytes = std::min(buffer.chunk_bytes, buffer.bytes - offset);
        void *piece = command.add_buffer(bytes);
        if (!piece || (from_caller && copy_from_user(piece, buffer.start + offset, bytes) != 0))
            return buffer.error_without_data;
    }
    return 0;
}

int return_data(const waited_command &command, user_ptr to)
{
    for (const scatterlist &piece : std::span(command->data, command->data_count)) {
        if (copy_to_user(to, piece.address, piece.length) != 0)
            return -EFAULT;
        to = to + piece.length;
    }
    return 0;
}

int run(ctlr_info *h, const passthru_command &asked, const caller_buffer &buffer, user_ptr error_info)
{
    if (!is_valid(asked, buffer))
        return -EINVAL;

    waited_command command(h);
    if (!command) {
        printk("tarvo: Could not get cmd for ioctl\n");
        return -ENOMEM;
    }
    CommandList_struct &list = command->list;
    list.LunAddrBytes = asked.lun;
    list.CdbLength = asked.CdbLength;
    list.TypeAttrDir = asked.TypeAttrDir;
    list.Timeout = asked.Timeout;
    memcpy(list.Cdb, asked.Cdb, sizeof(list.Cdb));

    const u8 direction = ciss_direction_of(asked.TypeAttrDir);
    if (const int error = take_data(command, buffer, direction & CISS_XFER_WRITE))
        return error;
    if (const int error = command.execute(DMA_BIDIRECTIONAL))
        return error;

    if (copy_to_user(error_info, &command->err_info, sizeof(passthru_error_info)) != 0)
        return -EFAULT;
    return direction & CISS_XFER_READ ? return_data(command, buffer.start) : 0;
}

// The small forms have their data in one piece.
template <typename Request>
caller_buffer buffer_of(const Request &request, user_ptr argument)
{
    if constexpr (requires { request.chunk_bytes; })
        return {argument.at(request.buffer), request.buffer_bytes, request.chunk_bytes, -ENOMEM};
    else
        return {argument.at(request.buffer), request.buffer_bytes, request.buffer_bytes, -EFAULT};
}

template <typename Request>
int fetch_and_run(ctlr_info *h, user_ptr argument)
{
    Request request;
    if (!argument)
        return -EINVAL;
    if (copy_from_user(&request, argument, sizeof(request)) != 0)
        return -EFAULT;
    return run(h, request.command, buffer_of(request, argument), argument + offsetof(passthru_command, error_info));
}

}  // namespace

template <typename Request>
int pass_through(ctlr_info *h, user_ptr argument)
{
    if (!increment_passthru_count(h))
        return -EAGAIN;
    const int result = fetch_and_run<Request>(h, argument);
    decrement_passthru_count(h);
    return result;
}

template int pass_through<passthru_request>(ctlr_info *, user_ptr);
template int pass_through<passthru_request32>(ctlr_info *, user_ptr);
template int pass_through<big_passthru_request>(ctlr_info *, user_ptr);
template int pass_through<big_passthru_request32>(ctlr_info *, user_ptr);

}  // namespace tarvo
