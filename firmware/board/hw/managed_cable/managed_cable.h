// External cables that describe themselves over I2C.
#pragma once
#include "platform/types.h"

namespace tarvo {

struct event_notify_record;

constexpr u32 MANAGED_CABLE_NONE = 4;
u32 managed_cable_type(u32 connector);

void display_managed_cable_info();

// Writes the details and the text of a cable event.
void mancab_fill_async_event_info(event_notify_record *event, u32 detail, u32 connector);

}  // namespace tarvo
