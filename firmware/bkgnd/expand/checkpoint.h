// What an expansion keeps in backed memory, beside the chunk itself. Its two hooks are in bkgnd/hooks.h.
#pragma once
#include <algorithm>

#include "firmware/base/wire.h"

namespace tarvo {

// Any context; it keeps the global lock. Stores `xp` twice. False when the memory has failed.
[[nodiscard]] bool expand_checkpoint();

// At a start, before the loaded record is saved again: the preserved move began after these drives had left. Theirs is
// then an older record than any checkpoint names, because the first one is preceded by a save.
bool expand_began_without_these_drives();

// The blocks of the chunk that could not be read, as volume blocks.
struct unreadable_blocks {
    static constexpr u32 CAPACITY = 8;

    le32 count;
    le32 checksum;  // all words sum to 0
    le64 block[CAPACITY];

    // False when there is no room for it.
    [[nodiscard]] bool add(u64 lost)
    {
        if (std::find(block, block + count, lost) != block + count)
            return true;
        if (count == CAPACITY)
            return false;
        block[count] = lost;
        count += 1;
        return true;
    }
};
static_assert(sizeof(unreadable_blocks) == 72);

// The list belongs to the chunk that the checkpoint says is in the buffer. The second is false when it is damaged.
[[nodiscard]] bool store_unreadable_blocks(unreadable_blocks list);
[[nodiscard]] bool load_unreadable_blocks(unreadable_blocks *list);

}  // namespace tarvo
