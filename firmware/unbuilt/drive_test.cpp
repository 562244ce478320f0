// Stands in for locating and testing drives: nothing blinks and no test is asked for.
#include "firmware/bkgnd/health/drive_test.h"

#include "firmware/commands/bmic/maintenance/blink_commands.h"
#include "firmware/commands/scsi_targets/scsi_target.h"

namespace tarvo {

shared<u8> drive_test_needed;

void expire_blinking(u32) {}
void background_drive_test() {}

handler_result bmic_blink_drive_leds(logical_request *lreq)
{
    return scsi_invalid_command(lreq);
}

handler_result bmic_sense_blinking_drive_leds(logical_request *lreq)
{
    return scsi_invalid_command(lreq);
}

}  // namespace tarvo
