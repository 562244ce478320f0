// The Dispatch task stands in for the Parse task while that waits in the middle of a command.
#include "firmware/commands/parse/stand_in.h"

#include "firmware/bkgnd/hooks.h"
#include "firmware/cache/flush/flush_task.h"
#include "firmware/commands/parse/ciss_parse.h"
#include "firmware/commands/parse/dispatch.h"
#include "firmware/commands/parse/parse_task.h"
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

shared<bool> handler_runs;  // the Parse task is in a handler's scope
bool has_waited;            // ... and has given its turn up there. The rest is for whoever has the turn.
bool standing_in;           // the Dispatch task is at work, be it in a wait of its own
unsigned holds;             // scopes in which no read or write is taken in
unsigned held_unit = ANY_UNIT;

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
    while (listbuff *record = holds == 0 ? IoPathVars.inbound.after(previous) : nullptr) {
        if (is_read_or_write(record->command) && record->command->LunAddrBytes[0] != held_unit)
            return IoPathVars.inbound.remove_after(previous);
        previous = record;
    }
    IoPathVars.intake_event = EVENT_DISPATCH;
    return nullptr;
}

// A read or write that has begun in the Dispatch task has to end there, though it may be waiting.
void stop_intake()
{
    holds++;
    wait_without_limit([] { return !standing_in || threads_should_stop; });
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
        let_flush_task_catch_up();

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

    stop_intake();
    holds--;

    handler_runs = false;
    if (has_waited || !was_awake_)
        hand_intake_to(EVENT_PARSE);
}

bool serves_host_requests()
{
    return current_task_id() == (handler_runs ? TASK_DISPATCH : TASK_PARSE);
}

host_io_held::host_io_held(bool needed) : holds_(needed && handler_runs && current_task_id() == TASK_PARSE)
{
    if (holds_)
        stop_intake();
}

host_io_held::~host_io_held()
{
    if (holds_ && --holds == 0 && has_waited)
        hand_intake_to(EVENT_DISPATCH);
}

standstill::standstill(logical_request *own, bool drain_cache)
{
    background_suspend();
    wait_for_earlier_host_requests(own);
    hold_.emplace();
    drained_ = quiesce_other_host_requests(own, drain_cache);
}

standstill::~standstill()
{
    held_unit = ANY_UNIT;
    background_resume();
}

void standstill::let_go_on_but(unsigned unit)
{
    held_unit = unit;
    hold_.reset();
}

bool begin_wait()
{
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
