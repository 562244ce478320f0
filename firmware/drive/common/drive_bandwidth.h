// The hooks of the drive bandwidth test. This controller measures nothing, so they keep no state.
#pragma once
#include "platform/types.h"

namespace tarvo {

constexpr u32 BANDWIDTH_UNKNOWN = 0xFFFFFFFF;

inline void drive_bandwidth_init() {}
inline void drive_bandwidth_start_all(bool /*forced*/) {}
inline void drive_bandwidth_start(unsigned /*drive*/) {}
inline void drive_bandwidth_start_service() {}
inline void drive_bandwidth_restore(unsigned /*drive*/) {}
inline void drive_bandwidth_restore_fatal(unsigned /*drive*/) {}
inline void drive_bandwidth_restore_waiting() {}
inline void drive_bandwidth_wait(unsigned /*limit*/, bool /*verbose*/) {}
inline void drive_bandwidth_run_tests() {}
inline void drive_bandwidth_interference_fail() {}
inline void drive_bandwidth_print_results_decoded(unsigned /*drive*/) {}
inline void drive_bandwidth_clear_all() {}
inline void drive_bandwidth_hot_remove(unsigned /*drive*/) {}
inline void drive_bandwidth_hot_add(unsigned /*drive*/) {}
inline void drive_removal_update_bandwidth(unsigned /*drive*/) {}

inline bool drive_bandwidth_restore_needed(unsigned /*drive*/)
{
    return false;
}
inline bool drive_bandwidth_test_running()
{
    return false;
}
inline bool drive_bandwidth_service_break()
{
    return true;
}
inline bool drive_bandwidth_done()
{
    return true;
}
inline u32 drive_bandwidth_get_max_seq()
{
    return BANDWIDTH_UNKNOWN;
}
inline u32 drive_bandwidth_get_max_rand()
{
    return BANDWIDTH_UNKNOWN;
}
inline int drive_bandwidth_bmic_override(u8 /*selector*/, const void * /*values*/)
{
    return -1;
}

}  // namespace tarvo
