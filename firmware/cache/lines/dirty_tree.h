// Each volume's sorted dirty lines: a red-black tree by tag. Global lock held. A line keeps its tag while it is in one.
#pragma once
#include "firmware/cache/lines/line_table.h"

namespace tarvo {

struct dirty_node {
    dirty_node *child[2];  // lower and higher tags
    dirty_node *parent;
    bool red;
};

// Empties all trees. There is one node for each real line, so they never run out.
void dirty_trees_init(dirty_node *nodes);

void RBTInsertKey(u32 line);
void RBTDeleteKey(u32 line);

// The volume's line with the next higher tag, or else with the lowest. NO_LINE when it has none.
u32 next_sorted_line(unsigned unit, u64 tag);

}  // namespace tarvo
