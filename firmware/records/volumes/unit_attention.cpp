// The unit attentions that wait for each unit.
#include "firmware/records/volumes/unit_attention.h"

#include "firmware/records/io_path.h"
#include "firmware/records/volumes/ldd.h"

namespace tarvo {

void SetPendingUAcondition(u32 unit, u32 conditions)
{
    if (unit >= MAX_UNITS)
        return;

    shared<u32> &pending = ldd[unit].pending_unit_attentions;
    u32 before = pending;
    while (!pending.replace(before, before | conditions))
        before = pending;
    if (before == 0 && conditions != 0)
        IoPathVars.units_with_attention++;
}

void ClearPendingUAconditions(u32 unit)
{
    if (unit >= MAX_UNITS)
        return;
    take_attentions(unit);
}

u32 take_attentions(u32 unit)
{
    const u32 conditions = ldd[unit].pending_unit_attentions.exchange(0);
    if (conditions != 0)
        IoPathVars.units_with_attention--;
    return conditions;
}

}  // namespace tarvo
