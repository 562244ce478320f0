// Stand-in: managed cables. No board has an external connector for one.
#include "firmware/board/hw/managed_cable/managed_cable.h"

namespace tarvo {

u32 managed_cable_type(u32 connector)
{
    return MANAGED_CABLE_NONE;
}

void display_managed_cable_info() {}

void mancab_fill_async_event_info(event_notify_record *event, u32 detail, u32 connector) {}

}  // namespace tarvo
