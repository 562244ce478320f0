// A started firmware to reach into, and the board under it.
#pragma once
#include "tests/support/rig.h"

namespace tarvo::test {

// The body runs in a process of its own, with an empty log. `prepare` comes before the start.
inline void with_started_board(const std::function<void(rig &, machine::companion &)> &body,
                               const std::function<void(machine::companion &)> &prepare = {})
{
    in_own_process([&] {
        rig r({.disks = 0, .server = without_backplanes(), .load = false});
        machine::companion &board = *r.server().controller_function();
        if (prepare)
            prepare(board);
        r.load();
        r.clear_log();
        body(r, board);
    });
}

inline bytes part_of(const bytes &all, size_t offset, size_t length)
{
    return {all.begin() + offset, all.begin() + offset + length};
}

}  // namespace tarvo::test
