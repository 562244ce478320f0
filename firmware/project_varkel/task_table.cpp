// The table of the tasks.
#include "firmware/project_varkel/task_table.h"

#include "firmware/bkgnd/background.h"
#include "firmware/bkgnd/heartbeat.h"
#include "firmware/board/hw/services/services.h"
#include "firmware/cache/flush/flush_task.h"
#include "firmware/commands/parse/parse_task.h"
#include "firmware/commands/parse/stand_in.h"
#include "firmware/drives/core/complete_task.h"
#include "firmware/ports/pal/pal_events.h"
#include "firmware/runtime/lockup.h"
#include "firmware/runtime/tasks/task_control.h"
#include "firmware/volumes/raid/recovery/error_task.h"

namespace tarvo {

namespace {

enum task_birth { CREATED_ASLEEP, STARTED_AT_ONCE };

struct task_row {
    task_id id;
    task_birth birth;
    void (*entry)();
};

constexpr task_row Table[] = {
    {TASK_PAL_EVENT, CREATED_ASLEEP, PAL_Event_Task},  {TASK_ERROR, STARTED_AT_ONCE, Error_Task},
    {TASK_PARSE, STARTED_AT_ONCE, Parse_Task},         {TASK_CMPLT, STARTED_AT_ONCE, Complete_Task},
    {TASK_FLUSH, STARTED_AT_ONCE, Flush_Task},         {TASK_BKGND, CREATED_ASLEEP, Bkgnd_Disk_Task},
    {TASK_SERVICES, CREATED_ASLEEP, services_task},    {TASK_IDLE, CREATED_ASLEEP, Idle_Task},
    {TASK_HEARTBEAT, STARTED_AT_ONCE, Heartbeat_Task}, {TASK_DISPATCH, STARTED_AT_ONCE, Dispatch_Thread},
};
static_assert(count_of(Table) == CREATED_TASKS);

}  // namespace

void Task_Init_Varkel()
{
    for (const task_row &row : Table) {
        if (!task_create(row.id, row.entry))
            return LOCKUP(LU_THREAD_UNAVAILABLE, 0, nullptr);
    }
    for (const task_row &row : Table) {
        if (row.birth == STARTED_AT_ONCE)
            task_start(row.id);
    }
}

}  // namespace tarvo
