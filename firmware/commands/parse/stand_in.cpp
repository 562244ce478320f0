// The Dispatch task stands in for the Parse task while that waits in the middle of a command.
#include "firmware/commands/parse/stand_in.h"

#include "firmware/bkgnd/hooks.h"
#include "firmware/cache/drain.h"
#include "firmware/commands/parse/ciss_parse.h"
#include "firmware/commands/parse/dispatch.h"
#include "firmware/commands/parse/parse_task.h"
#include "firmware/records/cache_state.h"
#include "firmware/records/io_path.h"
#include "firmware/records/requests/logical_request.h"
#include "firmware/records/volumes/ris.h"
#include "firmware/runtime/tasks/task_control.h"
#include "firmware/runtime/tasks/wait.h"

namespace tarvo {
namespace {

// ---- The turn. Only the Parse task has it outside a handler's scope.

OS_SpinLock turn_lock = {{.rank = RANK_INNER}};
constexpr int NEITHER = MAX_TASKS;  // both wait for something else
shared<int> on_turn = TASK_PARSE;
shared<bool> turn_wanted;  // by the one who hasn't got it

bool intake_pauses;         // of whoever takes in the host's requests
shared<bool> handler_runs;  // the Parse task is in a handler's scope
bool has_waited;            // ... and has given its turn up there. The rest is for whoever has the turn.
bool standing_in;           // the Dispatch task is at work, be it in a wait of its own
u64 held_units;             // no read or write of these is taken in

os_event turn_event(int task)
{
    return task == TASK_PARSE ? EVENT_PARSE_TURN : EVENT_DISPATCH_TURN;
}

void take_turn()
{
    const int me = current_task_id();
    {
        spin_guard guard(turn_lock);
        if (on_turn == NEITHER)
            on_turn = me;
        else
            turn_wanted = true;
    }
    // The event alone doesn't give the turn: the stop sets every event once.
    while (on_turn != me)
        OS_event_flags_get(turn_event(me));
}

void give_turn_up()
{
    const int other = on_turn == TASK_PARSE ? TASK_DISPATCH : TASK_PARSE;
    {
        spin_guard guard(turn_lock);
        const bool wanted = turn_wanted.exchange(false);
        on_turn = wanted ? other : NEITHER;
        if (!wanted)
            return;
    }
    OS_event_flags_set(turn_event(other));
}

// ---- The intake

bool takes_in_requests()
{
    const int me = current_task_id();
    return (me == TASK_PARSE ? !handler_runs : me == TASK_DISPATCH && standing_in) && !intake_pauses;
}

// The task that sleeps on this event takes the host's requests from now on. What has come meanwhile has woken another
// one, or nobody.
void hand_intake_to(os_event event)
{
    IoPathVars.intake_event = event;
    if (IoPathVars.dispatch_needed || commands_are_waiting())
        wake_intake();
}

// Commands that are no reads or writes keep their order, and wait for the Parse task.
listbuff *take_read_or_write()
{
    spin_guard guard(IoPathVars.inbound_lock);
    listbuff *previous = nullptr;
    while (listbuff *record = IoPathVars.inbound.after(previous)) {
        const unsigned unit = record->command->LunAddrBytes[0] % MAX_UNITS;
        if (is_read_or_write(record->command) && !(held_units & unit_bit(unit)))
            return IoPathVars.inbound.remove_after(previous);
        previous = record;
    }
    IoPathVars.intake_event = EVENT_DISPATCH;
    return nullptr;
}

// A read or write that has begun in the Dispatch task has to end there, though it may be waiting.
void stop_intake_of(u64 units)
{
    held_units |= units;
    wait_without_limit([] { return !standing_in || threads_should_stop; });
}

// The volumes with reads or writes at their drives, or parked for the cache.
u64 busy_units()
{
    interrupts_off lock;
    u64 units = 0;
    for (unsigned unit = 0; unit < MAX_UNITS; unit++)
        if (IoPathVars.unit_io_count[unit] != 0 || cache.cache_volume[unit].retry_q_len != 0)
            units |= unit_bit(unit);
    return units;
}

void stand_in()
{
    while (!threads_should_stop) {
        wait_for_logical_requests();
        listbuff *record = take_read_or_write();
        if (record)
            run_command(record);
        dispatch_ready_logicals();
        if (!record)
            return;

        if (turn_wanted) {
            standing_in = false;
            give_turn_up();
            take_turn();
            standing_in = true;
        }
    }
}

}  // namespace

handler_scope::handler_scope() : outermost_(!handler_runs && current_task_id() == TASK_PARSE)
{
    if (!outermost_)
        return;
    was_awake_ = IoPathVars.intake_event.exchange(INTAKE_AWAKE) == INTAKE_AWAKE;
    has_waited = false;
    handler_runs = true;
}

handler_scope::~handler_scope()
{
    if (!outermost_)
        return;

    stop_intake_of(ALL_UNITS);
    held_units = 0;

    handler_runs = false;
    if (has_waited || !was_awake_)
        hand_intake_to(EVENT_PARSE);
}

bool serves_host_requests()
{
    return current_task_id() == (handler_runs ? TASK_DISPATCH : TASK_PARSE);
}

host_io_held::host_io_held(u64 units)
    : units_(handler_runs && current_task_id() == TASK_PARSE ? units & ~held_units : 0)
{
    if (units_ != 0)
        stop_intake_of(units_);
}

host_io_held::~host_io_held()
{
    if (units_ == 0)
        return;
    held_units &= ~units_;
    if (has_waited)
        hand_intake_to(EVENT_DISPATCH);
}

// All that takes long comes before the hold on all volumes. One whose requests take long is held up before the others,
// so that these needn't wait for its drives.
standstill::standstill(logical_request *own)
{
    constexpr u32 SHORT_TICKS = 5;
    background_suspend();
    for (u64 slow = 0;; slow |= busy_units()) {
        hold_.emplace(slow);
        wait_for_earlier_host_requests(own);
        (void)cease_cache_activity(true);  // only the last attempt counts
        hold_.emplace();
        if (wait_until([=] { return other_host_requests_have_ended(own); }, SHORT_TICKS))
            break;
    }
    drained_ = quiesce_other_host_requests(own, true);
}

standstill::~standstill()
{
    background_resume();
}

void standstill::let_go_on_but(u64 units)
{
    hold_.emplace(units);
}

bool begin_wait()
{
    assert_context(!takes_in_requests() || threads_should_stop);
    if (!handler_runs || on_turn != current_task_id())
        return false;
    if (on_turn == TASK_PARSE && !std::exchange(has_waited, true))
        hand_intake_to(EVENT_DISPATCH);
    give_turn_up();
    return true;
}

void end_wait()
{
    take_turn();
}

intake_pause::intake_pause()
{
    intake_pauses = true;
}

intake_pause::~intake_pause()
{
    intake_pauses = false;
}

void leave_turns()
{
    give_turn_up();
}

void Dispatch_Thread()
{
    for (;;) {
        OS_event_flags_get(EVENT_DISPATCH);
        if (thread_exit())
            return;
        take_turn();
        standing_in = true;
        stand_in();
        standing_in = false;
        give_turn_up();
    }
}

}  // namespace tarvo
