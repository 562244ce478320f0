// What every sub-code of the diagnostics reads from its request, and how they show bytes on the console.
#pragma once
#include "firmware/commands/bmic/handler.h"
#include "firmware/protocol/bmic/diagnostics.h"
#include "firmware/protocol/ciss.h"

namespace tarvo {

// The command has been understood, but the device has failed or isn't there. The host sees success, and has to ask the
// interface for its error.
constexpr request_status STATUS_DEVICE_FAILED = STATUS_RECOVERED;

inline const diag_cdb &diag_cdb_of(const logical_request *lreq)
{
    return *reinterpret_cast<const diag_cdb *>(lreq->cdb);
}

// The length field holds the sub-code, so this is the only length that there is.
inline u32 first_segment_bytes(const logical_request *lreq)
{
    return lreq->sg_count != 0 ? lreq->sg[0].length : 0;
}

void zprintbuf(const char *title, const void *buffer, u32 bytes);

}  // namespace tarvo
