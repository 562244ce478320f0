// The answers of a controller that has no engine for rapid parity initialisation.
#include "firmware/bkgnd/surface/rapid_parity_init.h"

#include "firmware/records/volumes/membership.h"

namespace tarvo {

void RPI_check_drive_capability() {}

void RPI_complete_request() {}

void RPI_remove_drive(unsigned) {}

bool RPI_undergoing_in_drive(unsigned)
{
    return false;
}

u64 RPI_find_least_drive_progress(unsigned)
{
    return 0;
}

void cli_show_RPI_info() {}

bool RPI_add_drive(unsigned, unsigned unit)
{
    const volume_state_code state = get_logical_volume_state(unit);
    return state == VOL_RPI_ONGOING || state == VOL_RPI_PENDING;
}

}  // namespace tarvo
