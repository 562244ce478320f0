// The words in which the program speaks of sizes, drives and their states.
#pragma once
#include "firmware/protocol/failure_reason.h"
#include "host/management.h"

namespace tarvo::host {

bool has(const std::vector<unsigned> &drives, unsigned drive);

std::string drive_list(const std::vector<unsigned> &drives);  // "D000,D003"
std::string size_text(u64 blocks);                            // "2.9GiB"

// Those whose disks are the reason for WRONG_REPLACE.
std::vector<unsigned> wrong_members(const volume_info &volume);

// What a drive is to these volumes: "member", "spare", "stale", ... Null when it is nothing to them.
const char *role_in(unsigned drive, const std::vector<volume_info> &volumes);

// Of a disk that is in its bay: its role; "free" or "foreign" without one; or "failed", "refused" or "settling".
std::string disk_state(unsigned drive, const std::vector<volume_info> &volumes);

// "it is too small for its place"
std::string failure_text(failure_reason reason);

// The reason for which the controller refused a configuration, from what it logged meanwhile. Empty without one.
std::string refusal_text(const std::string &log);

}  // namespace tarvo::host
