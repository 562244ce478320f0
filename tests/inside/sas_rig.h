// A controller with the scripted SAS port beside its AHCI ports.
#pragma once
#include "firmware/ports/pal/pal_events.h"
#include "firmware/records/drives/drive.h"
#include "firmware/runtime/rtos_lin/rtos.h"
#include "tests/inside/in_task.h"
#include "tests/support/drive_queries.h"
#include "tests/support/sas_port.h"

namespace tarvo::test {

inline const rig_options NO_SATA_DISKS = {.disks = 0};

// Runs the work in the background task and waits for its end.
inline void in_task(const std::function<void()> &work)
{
    std::atomic<bool> done{false};
    run_in_background_task([&] {
        work();
        done = true;
    });
    ASSERT_TRUE(eventually([&] { return done.load(); }, 600));
}

inline void wait_for_hot_plug()
{
    ASSERT_TRUE(eventually([] { return PALEvtQRdPtr == PALEvtQWrPtr; }, 600));
}

// For reading or changing a scripted device while the controller runs.
template <typename Action>
auto locked(Action action)
{
    interrupts_off lock;
    return action();
}

// A script that gives every command with this operation code the same answer.
inline auto answering(u8 opcode, sas_answer answer)
{
    return
        [=](const sas_command &command) { return command.opcode() == opcode ? std::optional(answer) : std::nullopt; };
}

}  // namespace tarvo::test
