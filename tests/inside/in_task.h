// Ways of running a test's code inside the firmware's own tasks, where it may wait for what only tasks can wait for.
#pragma once
#include <functional>

#include "firmware/base/records.h"

namespace tarvo::test {

// For this long after the start the background task may hold a request, and give it back at a moment of its own.
constexpr unsigned FIRST_CHORES_MS = 2000;

// Types a console command that does the work, and returns when that has begun. One at a time.
void run_in_background_task(std::function<void()> work);

// An internal command that seems to have come back, with the work as its callback. It takes its request when it is
// made, and must outlive the work.
class complete_task_errand {
public:
    explicit complete_task_errand(std::function<void()> work);
    ~complete_task_errand();

    void start();

private:
    std::function<void()> work_;
    logical_request *lreq_;
};

}  // namespace tarvo::test
