// The two tables of routines through which the host driver and the firmware find each other.
#pragma once
#include "firmware/base/records.h"

namespace tarvo {

enum interrupt_request : u32 {
    INTERRUPTS_DISABLE = 0,
    INTERRUPTS_ENABLE = 1,
    INTERRUPT_SERVICE_VECTOR = 2,
    INTERRUPT_NOTHING = 3,
    INTERRUPT_SERVICE_LEGACY = 4,
};

struct raidstack_entries {
    void (*new_command)(CommandList_struct *command);
    void (*interrupt_control)(u32 request, u32 vector);
    void (*background_ios)();
    void (*application_define)();
};

// Defined and filled by the module's entry.
extern raidstack_entries raidstack;

struct driver_callbacks {
    void (*pal_init)(pal_root *vm_root);  // adds a root for every secondary adapter
    void (*resource_info)();
    void (*cache_info)();
};

// Defined by the virtual PAL's glue and filled by its initialize_pal.
extern driver_callbacks g_DrvrCallbackInterface;

}  // namespace tarvo
