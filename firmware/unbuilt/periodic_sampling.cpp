// Stand-in: the management processor's commands are never polled.
#include "firmware/commands/bmic/management_processor/periodic_sampling.h"

namespace tarvo {

void drvr_initiate_periodic_sampling() {}
void check_for_obel_command() {}
void period_sampling_command_complete(listbuff *command) {}
void periodic_sampling_cfgtable_updated(u32 control) {}
void periodic_sampling_flush_received() {}
void periodic_sampling_flush_completed() {}

}  // namespace tarvo
