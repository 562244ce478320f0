// What the handlers of the volume commands have in common.
#pragma once
#include "firmware/commands/bmic/bmic.h"
#include "firmware/drives/core/sg.h"
#include "firmware/records/requests/logical_request.h"

namespace tarvo {

inline int finish_command(logical_request *lreq, u8 status)
{
    lreq->status = status;
    return HANDLER_FINISHED;
}

template <typename Reply>
int finish_with_reply(logical_request *lreq, const Reply &reply)
{
    MEM_SGHostCopy(lreq, &reply, sizeof reply, 0, SGCOPY_TO_HOST | SGCOPY_DIRECT);
    return HANDLER_FINISHED;
}

// What the host did not send reads as zero.
template <typename Data>
Data fetch_command_data(logical_request *lreq)
{
    Data data;
    bmic_fetch_parse_data(lreq, &data, sizeof data);
    return data;
}

// The bytes that the host has really sent, whatever its command announces.
inline u64 command_data_bytes(const logical_request *lreq)
{
    u64 bytes = 0;
    for (u32 i = 0; i < lreq->sg_count; i++)
        bytes += lreq->sg[i].length;
    return bytes;
}

}  // namespace tarvo
