// What a management handler is written with: the host's data coming in, and the ways in which the command ends.
// A request arrives with STATUS_GOOD, so a handler that has succeeded and has nothing to send returns HANDLER_FINISHED.
// The endings that carry SCSI sense data are in scsi_targets/replies.h.
#pragma once
#include <type_traits>

#include "firmware/commands/bmic/bmic.h"
#include "firmware/records/requests/logical_request.h"

namespace tarvo {

// ---- The host's data.

// The bytes that the host has really sent, whatever its command announces.
u64 command_data_bytes(const logical_request *lreq);

// Copies the start of the host's buffer. What the host did not send reads as zero.
void bmic_fetch_parse_data(logical_request *lreq, void *buffer, u32 bytes);

template <typename Data>
Data fetch_command_data(logical_request *lreq)
{
    Data data;
    bmic_fetch_parse_data(lreq, &data, sizeof data);
    return data;
}

// ---- The endings. Those that send a reply send what fits into the host's buffer, and leave the status as it is.

inline handler_result finish_command(logical_request *lreq, request_status status)
{
    lreq->status = status;
    return HANDLER_FINISHED;
}

// The processor copies the reply, so it may lie on the stack.
handler_result finish_with_bytes(logical_request *lreq, const void *reply, u32 bytes);

template <typename Reply>
handler_result finish_with_reply(logical_request *lreq, const Reply &reply)
{
    static_assert(!std::is_pointer_v<Reply>, "this would send the pointer, not the reply");
    return finish_with_bytes(lreq, &reply, sizeof reply);
}

// For a command that goes on after its reply.
template <typename Reply>
void send_reply(logical_request *lreq, const Reply &reply)
{
    (void)finish_with_reply(lreq, reply);
}

// For a long reply in a heap_buffer. The DMA engine copies it, which gives up the global lock meanwhile.
handler_result finish_with_buffer(logical_request *lreq, const void *reply, u32 bytes);

}  // namespace tarvo
