// The table of the tasks: what each runs, and whether it starts at once.
#pragma once

namespace tarvo {

// Creates the nine tasks and starts ERROR, PARSE, CMPLT, FLUSH and HEARTBEAT.
void Task_Init_Varkel();

}  // namespace tarvo
