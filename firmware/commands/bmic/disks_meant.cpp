#include "firmware/commands/bmic/disks_meant.h"

#include <cstring>

#include "firmware/runtime/resource/console_output.h"
#include "firmware/runtime/rtos_lin/rtos.h"

namespace tarvo {

disks_meant disks_in_their_bays()
{
    disks_meant meant;
    interrupts_off lock;
    for (unsigned drive = 0; drive < MAX_DRIVES; drive++)
        memcpy(meant.serial_number[drive], drive_params[drive].serial_number, sizeof meant.serial_number[drive]);
    return meant;
}

bool is_still_there(const disks_meant &meant, unsigned drive)
{
    interrupts_off lock;
    if (memcmp(meant.serial_number[drive], drive_params[drive].serial_number, sizeof meant.serial_number[drive]) == 0)
        return true;
    UART_Print(0, "D%03u is another disk than when the host sent its command\n", drive);
    return false;
}

}  // namespace tarvo
