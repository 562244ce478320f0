// A registry for tests that are built into the firmware. This firmware brings none, so nothing calls it.
#pragma once
#include "platform/types.h"

namespace tarvo {

// The first two return 0 when all is well.
struct unit_test_operations {
    int (*setup)(void *context);
    int (*run)(void *argument);
    void (*teardown)(void *context);
};

struct unit_test_tracker {
    unit_test_tracker *next;
    const unit_test_operations *operations;
    unsigned category;
    const char *name;
};

// Each list runs from the last name in the alphabet to the first. Under the global lock.
constexpr unsigned UNIT_TEST_CATEGORIES = 4;
extern unit_test_tracker *ut_category[UNIT_TEST_CATEGORIES];

// The name must stay where it is, and loses a leading "ut_". False after saying why not.
[[nodiscard]] bool unit_test_register(const unit_test_operations *operations, unsigned category, const char *name);

// The result of the run, or this.
constexpr int UNIT_TEST_SETUP_FAILED = -1;
[[nodiscard]] int unit_test_setup_run_teardown(const unit_test_operations *operations, void *context, void *argument);

}  // namespace tarvo
