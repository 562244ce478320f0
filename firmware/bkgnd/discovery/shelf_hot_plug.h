// The arrival and removal of what a shelf is made of. All of it runs in the PAL_EVENT task.
#pragma once

namespace tarvo {

void handle_expander_hot_plug(unsigned index);
void handle_sep_hot_plug(unsigned arrived_at);
void take_expander_out_of_box(unsigned index, unsigned path, unsigned box_index);

// For whatever has arrived behind an expander.
void take_box_of_expander(unsigned device);

}  // namespace tarvo
