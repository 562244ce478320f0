// How a request ended: logical_request::status, and preq_struct::driver_status, which is ORed into it.
#pragma once
#include "firmware/base/flag_set.h"

namespace tarvo {

using request_status = flag_set<struct request_status_tag, u8>;

constexpr request_status STATUS_GOOD{0};
constexpr request_status STATUS_RECOVERED{0x02};    // done, but after a retry or with a remark
constexpr request_status STATUS_CONDITIONAL{0x03};  // done, with a condition that only some callers accept
constexpr request_status STATUS_FAILED{0x04};
constexpr request_status STATUS_ONE_RETRY{0x08};  // with STATUS_RETRY: only once. With STATUS_FAILED alone: for good
constexpr request_status STATUS_INVALID{0x10};    // refused
constexpr request_status STATUS_RETRY{0x80};      // execute the whole logical request again

constexpr bool status_succeeded(request_status status)
{
    return status.bits <= STATUS_RECOVERED.bits;
}

constexpr bool status_failed(request_status status)
{
    return status.bits > STATUS_CONDITIONAL.bits;
}

constexpr request_status worse_status(request_status a, request_status b)
{
    return a.bits < b.bits ? b : a;
}

}  // namespace tarvo
