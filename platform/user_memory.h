// The memory of a program that has called the kernel, as a driver reaches it.
#pragma once
#include "platform/types.h"

namespace tarvo {

class user_space;

// An address in the caller's memory. Nothing says that the caller owns it.
struct user_ptr {
    const user_space *space;
    u64 address;

    explicit operator bool() const { return address != 0; }
    user_ptr operator+(u64 bytes) const { return {space, address + bytes}; }

    // Another address that the same caller has given.
    user_ptr at(u64 other) const { return {space, other}; }
};

// Both copies may sleep. Each moves all of the bytes or none, and returns how many it has not moved.
size_t copy_from_user(void *to, user_ptr from, size_t bytes);
size_t copy_to_user(user_ptr to, const void *from, size_t bytes);

}  // namespace tarvo
