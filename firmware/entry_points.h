// All that the host driver may call or read in the firmware, and for what.
#pragma once
#include "firmware/board/hal_varkel/hal.h"           // the controller function's interrupts
#include "firmware/commands/bmic/flush_cache.h"      // the layout of the final flush
#include "firmware/commands/parse/ciss_transport.h"  // CISS_NewCommand, get_ciss_config_table
#include "firmware/ports/pal/pal_api.h"              // PAL_LISR
#include "firmware/project_varkel/raidstack.h"       // the table of entries
#include "firmware/project_varkel/start.h"           // starting, and stopping the background work
#include "firmware/protocol/bmic/opcodes.h"          // its opcode
#include "firmware/runtime/console/cli.h"            // host_cli_pass_through
#include "firmware/runtime/rtos_lin/rtos.h"          // the global lock, the log switch, OS_started, the unload
#include "firmware/runtime/tasks/task_control.h"     // stopping the tasks
