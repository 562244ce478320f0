// All that the floors below may tell the commands, or ask of them.
#pragma once
#include <optional>

#include "firmware/base/bit_set.h"
#include "firmware/base/records.h"
#include "firmware/base/shared.h"

namespace tarvo {

// ---- The Complete task hands requests back for execution, and whoever waits in the Parse task keeps it turning.

// Task context. On return the request is complete or in flight.
void execute_logical_request(logical_request *lreq);

// Before each piece of a read or write is mapped. True when it has to wait for memory: the request has been put aside,
// and will be mapped from there on later.
[[nodiscard]] bool put_aside_for_memory(logical_request *lreq);

// Idle task. Does what the requests wait for that others have put aside (parse/put_aside.h).
void serve_requests_put_aside();

// Any context. Uses up one of the request's retries and queues it for another attempt.
void Retry_SubmitRequest(logical_request *lreq);

// Any context, after queuing work for the dispatch round: asks for a round and wakes the task that runs it.
void request_dispatch_round();

// Task context. The background task sleeps until the console's request has ended. Whoever keeps the Parse task waiting
// for an expansion's next step must keep calling it, or that request would wait for him, and he for that task.
void let_background_task_go_on();

// ---- While the Parse task waits in a command's handler, the Dispatch task stands in for it (parse/stand_in.h).

// The caller is the one of the two that takes in the host's requests and runs what is queued, just now.
bool serves_host_requests();

// The waits of the runtime have this around their sleep. It does nothing in the other tasks.
bool begin_wait();
void end_wait();

class others_turn {
public:
    others_turn() : given_(begin_wait()) {}
    ~others_turn()
    {
        if (given_)
            end_wait();
    }
    others_turn(const others_turn &) = delete;

private:
    const bool given_;
};

// No read or write of the host to these volumes is taken in during its scope, however long the handler waits. Those
// that are out go on. Does nothing outside a handler.
class host_io_held {
public:
    explicit host_io_held(u64 units = ALL_UNITS);
    ~host_io_held();
    host_io_held(const host_io_held &) = delete;

private:
    const u64 units_;
};

// For what a handler changes under host and background: the configuration, a drive's place in it. In its scope none of
// their requests is outstanding but `own`, which may be null, and the cache is drained. It waits for whatever takes
// long first, and only then holds the host up.
class standstill {
public:
    explicit standstill(logical_request *own);
    ~standstill();
    standstill(const standstill &) = delete;

    // False when lines are stuck.
    bool cache_is_drained() const { return drained_; }

    // The change is made, and only has to reach the drives: just the volumes that it was about go on waiting.
    void let_go_on_but(u64 units);

private:
    std::optional<host_io_held> hold_;
    bool drained_;
};

// ---- A parity write asks whether the host has sent more to map.

// Whether the host has sent commands that have not been taken yet.
bool commands_are_waiting();

// ---- A drive request that has failed for good tells the host's command why, if the host wants to know.

extern shared<u8> VXEER_enabled;

// Stages the detail of a failed drive request for the host command behind the logical request.
void Update_VXEER_ErrorInfo(const preq_struct *preq, logical_request *lreq);

// ---- An injected reset shows the links as they were before it.

void display_link_rates();

// ---- The background and Heartbeat tasks poll the management processor, and the transport hands its command back.

// Once, when the background task starts.
void drvr_initiate_periodic_sampling();

// One polling step, from the heartbeat or the background task.
void check_for_obel_command();

// Takes the place of the host's completion for the fetched command.
void period_sampling_command_complete(listbuff *command);

// ---- The background task runs the diagnostics; those who use the cache's memory ask whether a test has it.

// Once in each pass of the background task: runs the queued tests.
void process_diag_tests();
bool diag_batch_is_open();  // one is queued or running

// For debugging the host's tools: logs the next of a list of made-up events.
void auto_generate_event();

// While one of these runs, the cache's memory holds test patterns.
bool diag_data_retention_testing();
bool diag_cache_memory_testing();

// The test of the cache's data retention, which goes on across a restart of the server.
void check_for_data_retention_testing();
bool diag_data_retention_discarded();

// ---- The background task, the Heartbeat task and a lock-up serve the console.

// Reads what has come in, and runs a finished line if this is the context for it.
void check_for_cli_input();

// Registers "bkgnd process", when the background task starts.
void bkgnd_process_init();

enum cli_pass_through_result { CLI_ACCEPTED = 0, CLI_NO_TEXT = 1, CLI_BUSY = 2 };

// The HAL may queue a line of its own, as the host does with host_cli_pass_through.
cli_pass_through_result cli_pass_through(const char *text);

// ---- The console's engine asks for the variables that can stand for a number.

// Of a variable, of "rand" or of "rand%N". False for any other word.
[[nodiscard]] bool cli_value_of_name(const char *name, u64 *value);
u64 cli_address_of_global(const char *name);  // 0 when there is no such variable

// ---- Discovery and changes of the configuration put the console's reports into the log.

// At the end of discovery: prints the discovered-device report.
void device_info_init();
void display_discovered_device_info();

// The summary of one unit, or with ANY_UNIT of the whole configuration.
void print_ris(unsigned unit);
void print_ris_all();

}  // namespace tarvo
