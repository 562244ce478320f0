// The error counters of SAS links. A marginal cable shows here long before a command fails.
#pragma once
#include "firmware/base/records.h"
#include "firmware/base/shared.h"

namespace tarvo {

extern shared<u32> last_phy_error_check_time;

// 1 prints the counters of each drive that is examined, 2 its log data as well.
extern shared<u8> verbose_link_monitor;

// Task context. Reports every phy whose counters have grown beyond their limit. The request and the buffer (48 bytes of
// SHRAM) may be null. Checks nothing while a device scan runs.
void check_all_phy_DWORD_errors(logical_request *lreq, void *buffer);

// Task context. Asks the port driver about a phy of the controller, by its physical number; `errors` lies in SHRAM.
// False when the phy has no link.
struct pal_link_errors;
[[nodiscard]] bool read_controller_phy_errors(logical_request *lreq, u32 phy, pal_link_errors &errors);

// Marks the expander's I/O module as having errors.
void note_error_in_box(unsigned expander);

}  // namespace tarvo
