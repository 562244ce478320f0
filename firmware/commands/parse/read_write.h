// Reads and writes of volumes, from the checks to the cache or the mapper of the RAID level.
#pragma once
#include "firmware/base/records.h"
#include "firmware/records/requests/handler_result.h"

namespace tarvo {

// HANDLER_FINISHED when the request was refused, else HANDLER_IN_FLIGHT.
handler_result logical_read_write(logical_request *lreq);

// Parse task. Empties the cache if that has been asked for and it can be drained, and lets it come back on.
void serve_cache_invalidation(bool send_retries);

}  // namespace tarvo
