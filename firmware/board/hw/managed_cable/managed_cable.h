// External cables that describe themselves over I2C.
#pragma once
#include "firmware/board/hooks.h"
#include "platform/types.h"

namespace tarvo {

struct event_notify_record;

constexpr u32 MANAGED_CABLE_NONE = 4;
u32 managed_cable_type(u32 connector);

void display_managed_cable_info();

}  // namespace tarvo
