// What others want of the controller while the host reads and writes its volumes: somebody types at the console or
// looks for a disk, a management tool looks around and runs self-tests, the server's management processor uses its own
// door, and a disk that belongs to no volume is swapped or erased.
//
// None of it may fail a command of the host's, hang, or change a byte of a volume but by a write that the ledger knows.
#pragma once
#include <random>

#include "tests/support/volume_ledger.h"

namespace tarvo::test {

struct errand_scene {
    rig &machine;
    std::vector<volume_ledger *> volumes;
    unsigned loose_bay;  // the bay of the disk without a volume
    machine::disk &loose_disk;
    std::mt19937_64 dice;

    u64 below(u64 bound) { return dice() % bound; }
    bool one_in(u64 odds) { return below(odds) == 0; }
};

struct errand {
    const char *what;
    void (*run)(errand_scene &);
    bool takes_cache_memory = false;  // so that writes go past it meanwhile
    bool resets_disks = false;
};

const errand &any_errand(std::mt19937_64 &dice);

}  // namespace tarvo::test
