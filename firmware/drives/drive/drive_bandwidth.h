// The hooks of the drive bandwidth test. This controller measures nothing, so they keep no state.
#pragma once

namespace tarvo {

inline void drive_bandwidth_init() {}
inline void drive_bandwidth_start_all(bool /*forced*/) {}
inline void drive_bandwidth_start(unsigned /*drive*/) {}
inline void drive_bandwidth_wait(unsigned /*limit*/, bool /*verbose*/) {}
inline void drive_removal_update_bandwidth(unsigned /*drive*/) {}

inline bool drive_bandwidth_test_running()
{
    return false;
}

}  // namespace tarvo
