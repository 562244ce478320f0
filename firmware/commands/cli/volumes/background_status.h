// The console's view of background work.
#pragma once
#include "firmware/runtime/console/cli.h"
#include "firmware/runtime/console/dump.h"

namespace tarvo {

// For dumps of a rebuild's progress, the running one or the one in the configuration record.
extern const field_description rebuild_progress_fields[];

cli_result cli_show_bkgnd(int argc, char **argv);

}  // namespace tarvo
