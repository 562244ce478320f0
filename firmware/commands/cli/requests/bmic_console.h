// "bmic" and "ciss": a management or SCSI command as the host might have sent it, with its data by field or in hex.
#pragma once
#include "firmware/runtime/console/cli.h"

namespace tarvo {

// Gets the whole line.
cli_result cli_bmic(int argc, char **argv);

}  // namespace tarvo
