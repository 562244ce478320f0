// The console's "drive" commands.
#pragma once
#include "firmware/runtime/console/cli.h"

namespace tarvo {

void drive_cli_init();

cli_result cli_show_drive_params(int argc, char **argv);
cli_result cli_drive_temperature_show(int argc, char **argv);
cli_result cli_show_drv_errlog(int argc, char **argv);
cli_result cli_show_drv_errlog_all(int argc, char **argv);
cli_result cli_drv_clear_errlog(int argc, char **argv);
cli_result cli_drive_get_phy_rate(int argc, char **argv);
cli_result cli_is_drive_direct_attached(int argc, char **argv);

// The error log of a drive; of all that are present or configured for MAX_DRIVES and above.
void show_drv_errlog(unsigned drive);

cli_result cli_show_chkblk(int argc, char **argv);
cli_result cli_set_verbose_failure(int argc, char **argv);

}  // namespace tarvo
