// What the port layer asks of the firmware while it starts an adapter.
#pragma once
#include "firmware/records/drives/pal_root.h"

namespace tarvo {

// The init routine of the chip's port driver. Also stores the board id and the protocol in root 0.
pal_init_routine get_swr_pal_init(u32 chip);

// Makes the device table.
void PAL_CO_Init(pal_root *root);

// A chip has one mapped window, whichever BAR is asked for.
void *PAL_CO_GetMemBARVirtAddr(u32 chip, u32 bar);

// Copies 16 bytes.
void PAL_CO_GetOCSDControlInfo(void *out);

}  // namespace tarvo
