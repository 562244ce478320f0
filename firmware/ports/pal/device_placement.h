// The choice of the index at which a newly reported device is entered into the table.
#pragma once
#include "firmware/records/drives/device_table.h"

namespace tarvo {

struct placement {
    enum {
        NEW_ENTRY,
        FURTHER_PATH,  // of the device at `index`
        NEW_HANDLE,    // of the device at `index`, whose departure was missed while events were suspended
        IGNORED,
        TABLE_FULL,
    } verdict;
    u32 index = PAL_NO_DEVICE;
    device_flags flags = {};  // of a new entry

    // Where the device belongs, when `index` is only for the meantime: its last visit may still occupy that entry.
    u32 persistent_index = PAL_NO_DEVICE;
};

// The description's parent has been looked up. The caller holds the global lock.
placement place_device(const pal_dev_base_info &description);

}  // namespace tarvo
