// A registry for tests that are built into the firmware.
#include "firmware/runtime/console/unit_tests.h"

#include <cstring>
#include <strings.h>

#include "firmware/runtime/resource/console_output.h"
#include "firmware/runtime/resource/memory.h"

namespace tarvo {

unit_test_tracker *ut_category[UNIT_TEST_CATEGORIES];

namespace {

bool insert(unit_test_tracker *added)
{
    interrupts_off lock;
    unit_test_tracker **link = &ut_category[added->category];
    while (*link && strcasecmp((*link)->name, added->name) > 0)
        link = &(*link)->next;

    if (const unit_test_tracker *twin = *link; twin && strcasecmp(twin->name, added->name) == 0) {
        UART_Print(0, "Duplicate unit test detected: (%p, 0x%X, %s) (%p, 0x%X, %s)\n", twin->operations, twin->category,
                   twin->name, added->operations, added->category, added->name);
        return false;
    }
    added->next = *link;
    *link = added;
    return true;
}

}  // namespace

bool unit_test_register(const unit_test_operations *operations, unsigned category, const char *name)
{
    if (category >= UNIT_TEST_CATEGORIES) {
        UART_Print(0, "Registering unit test %s in an invalid category 0x%X\n", name, category);
        return false;
    }
    if (!operations) {
        UART_Print(0, "No function pointer provided for unit test %s\n", name);
        return false;
    }
    auto *tracker = mem_alloc_zeroed<unit_test_tracker>(MEM_LPRAM, MEM_NO_WAIT);
    if (!tracker) {
        UART_Print(0, "Insufficent memory to allocate unit test tracker %s\n", name);
        return false;
    }

    constexpr char PREFIX[] = "ut_";
    const bool prefixed = strncmp(name, PREFIX, strlen(PREFIX)) == 0;
    *tracker = {.operations = operations, .category = category, .name = prefixed ? name + strlen(PREFIX) : name};
    if (insert(tracker))
        return true;
    __mem_free(MEM_LPRAM, tracker);
    return false;
}

int unit_test_setup_run_teardown(const unit_test_operations *operations, void *context, void *argument)
{
    if (operations->setup(context) != 0)
        return UNIT_TEST_SETUP_FAILED;
    const int result = operations->run(argument);
    operations->teardown(context);
    return result;
}

}  // namespace tarvo
