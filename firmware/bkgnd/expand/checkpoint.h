// What an expansion keeps in backed memory, beside the chunk itself. Its two hooks are in bkgnd/hooks.h.
#pragma once
#include <span>

#include "firmware/base/wire.h"

namespace tarvo {

// Any context; it keeps the global lock. Stores `xp` twice. False when the memory has failed.
[[nodiscard]] bool expand_checkpoint();

// At a start, before the loaded record is saved again: the preserved move began after these drives had left. Theirs is
// then an older record than any checkpoint names, because the first one is preceded by a save.
bool expand_began_without_these_drives();

// The blocks of the chunk that could not be read, as volume blocks. Neighbours share an entry, because a drive with
// large physical sectors loses eight at once.
struct unreadable_blocks {
    static constexpr u32 CAPACITY = 8;

    struct run {
        wire_integer<u64, byte_order::little, 6> first;
        le16 more;

        u64 end() const { return first + more + 1; }
    };

    le32 count;
    le32 checksum;  // all words sum to 0
    run runs[CAPACITY];

    // False when there is no room for it.
    [[nodiscard]] bool add(u64 lost)
    {
        for (run &it : std::span(runs, count)) {
            const bool is_next = lost == it.end() && it.more != UINT16_MAX;
            if (is_next)
                it.more += 1;
            if (is_next || (lost >= it.first && lost < it.end()))
                return true;
        }
        if (count == CAPACITY)
            return false;
        runs[count] = {lost, 0};
        count += 1;
        return true;
    }
};
static_assert(sizeof(unreadable_blocks) == 72);

// The list belongs to the chunk that the checkpoint says is in the buffer. The second is false when it is damaged.
[[nodiscard]] bool store_unreadable_blocks(unreadable_blocks list);
[[nodiscard]] bool load_unreadable_blocks(unreadable_blocks *list);

}  // namespace tarvo
