// SENSE_EXP_ABILITY.
#include "firmware/commands/bmic/maintenance/expand_commands.h"

#include <algorithm>

#include "firmware/board/hw/board/board.h"
#include "firmware/cache/cache_memory.h"
#include "firmware/commands/bmic/handler.h"
#include "firmware/protocol/bmic/expand_ability.h"
#include "firmware/records/io_path.h"
#include "firmware/records/volumes/membership.h"

namespace tarvo {

handler_result bmic_expand_sense_capability(logical_request *lreq)
{
    constexpr u16 FIXED_LENGTH = offsetof(expand_ability_reply, units);
    expand_ability_reply reply{.offset_to_units = FIXED_LENGTH,
                               .units_covered = MAX_UNITS,
                               .total_length = sizeof reply,
                               .fixed_length = FIXED_LENGTH};
    if (IoPathVars.all_connectors_hba || !board_supports_data_preservation())
        return finish_with_reply(lreq, reply);

    reply.abilities = EXPAND_EVERY_WAY;
    reply.buffer_KiB = static_cast<u32>(cache_data_only_size / KiB);
    for (unsigned unit = 0; unit < MAX_UNITS; unit++) {
        const volume_state_code state = get_logical_volume_state(unit);
        reply.units[unit] = state == VOL_UNUSED   ? unit_expandability::unused
                            : state == VOL_FAILED ? unit_expandability::failed
                                                  : unit_expandability::expandable;
    }
    std::copy_n(reply.units, count_of(reply.first_units), reply.first_units);
    return finish_with_reply(lreq, reply);
}

}  // namespace tarvo
