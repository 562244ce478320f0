// The table of the tasks: what each runs, and whether it starts at once.
#pragma once

namespace tarvo {

// Creates all of them, and starts those that the table says.
void Task_Init_Varkel();

}  // namespace tarvo
