// The ioctls of management tools, on the controller's character device and on its SCSI devices.
#pragma once
#include "driver/controller.h"

namespace tarvo {

int tarvo_ioctl(scsi_device *device, u32 code, user_ptr argument);
int tarvo_compat_ioctl(scsi_device *device, u32 code, user_ptr argument);

bool register_character_device(ctlr_info *h);

// Waits for the callers, so the commands that they wait for must have ended.
void unregister_character_device();

}  // namespace tarvo
