// The console's commands: from the words of a line to its handler.
#pragma once
#include "firmware/runtime/console/cli.h"

namespace tarvo {

// Registers the commands that no other module registers as it starts.
void cli_init();

// Splits the line in place and runs the command that it names.
void cli_execute(char *line);

// cli_execute for a command that runs others.
void cli_run_command(char *line);

}  // namespace tarvo
