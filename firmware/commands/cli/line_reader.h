// The debug console: how a line gets in, and in which context it runs. Lines come from the host and run in the
// background task.
#pragma once
#include "firmware/base/records.h"
#include "firmware/commands/hooks.h"
#include "firmware/entry_points.h"

namespace tarvo {

// As host_cli_pass_through, for the text in a host command's buffer.
cli_pass_through_result cli_pass_through_from_host(logical_request *lreq);

// Global lock held, for a command that waits for the next line: makes room for that, and tells whether it has come.
bool cli_further_text_waits();

}  // namespace tarvo
