// How a request ended: logical_request::status, and preq_struct::driver_status, which is ORed into it.
#pragma once
#include "platform/types.h"

namespace tarvo {

constexpr u8 STATUS_GOOD = 0;
constexpr u8 STATUS_RECOVERED = 0x02;    // done, but after a retry or with a remark
constexpr u8 STATUS_CONDITIONAL = 0x03;  // done, with a condition that only some callers accept
constexpr u8 STATUS_FAILED = 0x04;
constexpr u8 STATUS_ONE_RETRY = 0x08;  // with STATUS_RETRY: only once. With STATUS_FAILED alone: for good
constexpr u8 STATUS_INVALID = 0x10;    // refused
constexpr u8 STATUS_RETRY = 0x80;      // execute the whole logical request again

constexpr bool status_succeeded(u8 status)
{
    return status <= STATUS_RECOVERED;
}

constexpr bool status_failed(u8 status)
{
    return status > STATUS_CONDITIONAL;
}

}  // namespace tarvo
