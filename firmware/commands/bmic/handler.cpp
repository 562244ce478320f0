// What a management handler is written with.
#include "firmware/commands/bmic/handler.h"

#include <cstring>

#include "firmware/drives/core/sg.h"

namespace tarvo {

u64 command_data_bytes(const logical_request *lreq)
{
    u64 bytes = 0;
    for (u32 i = 0; i < lreq->sg_count; i++)
        bytes += lreq->sg[i].length;
    return bytes;
}

void bmic_fetch_parse_data(logical_request *lreq, void *buffer, u32 bytes)
{
    memset(buffer, 0, bytes);
    MEM_SGHostCopy(lreq, buffer, bytes, 0, SGCOPY_FROM_HOST);
}

handler_result finish_with_bytes(logical_request *lreq, const void *reply, u32 bytes)
{
    MEM_SGHostCopy(lreq, reply, bytes, 0, SGCOPY_TO_HOST | SGCOPY_DIRECT);
    return HANDLER_FINISHED;
}

handler_result finish_with_buffer(logical_request *lreq, const void *reply, u32 bytes)
{
    MEM_SGHostCopy(lreq, reply, bytes, 0, SGCOPY_TO_HOST);
    return HANDLER_FINISHED;
}

}  // namespace tarvo
