// What the server's management processor has asked for, and the command that was last fetched from it.
#pragma once
#include "firmware/base/records.h"
#include "firmware/base/shared.h"

namespace tarvo {

// In bkgnd_sampling_control: the management processor wants the temperatures of these drives.
constexpr u32 SAMPLE_INTERNAL_DRIVE_TEMPERATURE = 1u << 20;
constexpr u32 SAMPLE_EXTERNAL_DRIVE_TEMPERATURE = 1u << 21;

struct periodic_sampling_state {
    shared<listbuff *> obel_cmd_parent;  // the record of the fetched command; null until polling starts
    void *obel_host_virt_addr;           // the shared window; null without one
    shared<u32> bkgnd_sampling_control;
    shared<u32> obel_command_fetch_interval;  // in ticks; 0 is off
};
extern periodic_sampling_state ps;

}  // namespace tarvo
