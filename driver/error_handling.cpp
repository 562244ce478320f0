// What the mid-layer's error handler calls for a command that is overdue.
#include "driver/error_handling.h"

#include "driver/disk_adapter.h"
#include "driver/internal_commands.h"
#include "driver/scan.h"
#include "driver/scsi_path.h"
#include "platform/log.h"

namespace tarvo {
namespace {

constexpr unsigned GRACE_SECONDS = 30;
constexpr unsigned SECONDS_AFTER_RESET = 3;
constexpr unsigned READINESS_POLLS = 20;
constexpr unsigned LONGEST_POLL_DELAY_SECONDS = 32;

// False when there is no point in going on: the firmware has locked up, or is being stopped.
bool sleep_seconds(unsigned seconds)
{
    for (; !raid_shutting_down && firmware_can_answer(); seconds--) {
        if (seconds == 0)
            return true;
        msleep(1000);
    }
    return false;
}

bool comes_back_within(ctlr_info *h, const scsi_cmnd *cmd, unsigned seconds)
{
    while (tarvo_cmd_waiting(h, cmd)) {
        if (seconds-- == 0 || !sleep_seconds(1))
            return false;
    }
    return true;
}

bool reset_device_of(ctlr_info *h, const scsi_cmnd *cmd)
{
    tarvo_scsi_dev entry;
    return copy_device_entry(cmd->device, &entry) && send_device_reset(h, entry.scsi3addr);
}

bool wait_until_ready(ctlr_info *h)
{
    unsigned delay_seconds = 1;
    for (unsigned polls = 0; polls < READINESS_POLLS && sleep_seconds(delay_seconds); polls++) {
        if (send_test_unit_ready(h, CISS_CONTROLLER_LUN)) {
            printk("tarvo: Device has been successfully reset\n");
            return true;
        }
        if (delay_seconds < LONGEST_POLL_DELAY_SECONDS)
            delay_seconds *= 2;
    }
    printk("tarvo: Device failed to become ready\n");
    return false;
}

}  // namespace

int tarvo_eh_abort_handler(scsi_cmnd *cmd)
{
    ctlr_info *h = controller_of(cmd->device->host);
    const bool aborted = !comes_back_within(h, cmd, GRACE_SECONDS) && reset_device_of(h, cmd) && wait_until_ready(h) &&
                         comes_back_within(h, cmd, SECONDS_AFTER_RESET);
    return aborted ? SCSI_EH_SUCCESS : SCSI_EH_FAILED;
}

int tarvo_eh_device_reset_handler(scsi_cmnd *cmd)
{
    return SCSI_EH_SUCCESS;
}

int tarvo_eh_bus_reset_handler(scsi_cmnd *cmd)
{
    ctlr_info *h = controller_of(cmd->device->host);
    const bool reset = reset_device_of(h, cmd);
    return wait_until_ready(h) && reset ? SCSI_EH_SUCCESS : SCSI_EH_FAILED;
}

}  // namespace tarvo
