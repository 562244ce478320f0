// What each part of the RTOS gives back at unload. For free_os_resources alone.
#pragma once

namespace tarvo {

void stop_master_timer();
void rm_mutex();
void free_dm();
void free_byte_pool();

}  // namespace tarvo
