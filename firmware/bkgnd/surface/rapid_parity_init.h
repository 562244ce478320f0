// The points at which rapid parity initialisation would be started, fed or asked about. This controller has no such
// engine: parity is built by the surface scan, and every question is answered with "none running".
#pragma once
#include "firmware/base/records.h"
#include "firmware/bkgnd/hooks.h"

namespace tarvo {

// Where a unit or a drive is asked for, MAX_UNITS stands for all.
inline void RPI_init() {}
inline void RPI_start() {}
inline void RPI_complete_unit_in_bkgnd() {}
inline void RPI_halt(unsigned /*unit*/) {}
inline void RPI_resume(unsigned /*unit*/) {}
inline void RPI_handle_unit_request() {}
inline void RPI_handle_OPO_config_request(unsigned /*unit*/) {}
inline void RPI_handle_OPO_rebuild_request(unsigned /*drive*/) {}
inline void RPI_delete_unit(unsigned /*unit*/) {}
inline void RPI_show_status() {}

bool RPI_undergoing_in_drive(unsigned drive);
u64 RPI_find_least_drive_progress(unsigned unit);
void cli_show_RPI_info();

}  // namespace tarvo
