// What a module shows to the kernel.
#pragma once
#include "platform/types.h"

namespace tarvo {

// A table of these ends with a null name.
struct module_parameter {
    const char *name;
    int *value;
    const char *description;
};

struct module_descriptor {
    const char *name;
    const module_parameter *parameters;

    // The module's heap, read after the parameters are set. It can't start larger than it may grow.
    const int *heap_initial_bytes;
    const int *heap_max_bytes;

    int (*init)();  // 0, or a negative error number, and then exit is not called
    void (*exit)();
};

// The one symbol that a module exports.
extern "C" __attribute__((visibility("default"))) const module_descriptor this_module;

}  // namespace tarvo
