// The commands that the driver sends of its own accord. Each sleeps, and most only tell whether the command succeeded.
#pragma once
#include "driver/controller.h"

namespace tarvo {

constexpr u8 STANDARD_INQUIRY = 0;

enum class command_answer { good, refused, none };

// `page` is a page of vital product data, or STANDARD_INQUIRY. What the device doesn't return reads as zero. No answer
// in time, or no memory for the question, says nothing of the device.
command_answer send_inquiry(ctlr_info *h, const ciss_lun &lun, u8 page, void *data, u8 bytes);

// CISS_REPORT_LOGICAL_LUNS or CISS_REPORT_PHYSICAL_LUNS. It waits for as long as the firmware's start-up takes.
bool send_report_luns(ctlr_info *h, u8 opcode, void *data, u32 bytes);

bool send_test_unit_ready(ctlr_info *h, const ciss_lun &lun);
bool send_device_reset(ctlr_info *h, const ciss_lun &lun);

// The flush that ends the firmware. It has no time limit.
bool send_final_flush(ctlr_info *h);

}  // namespace tarvo
