// The batches of tests: the Parse task queues them, and the background task runs one after the other.
#include "firmware/commands/diags/test_queue.h"

#include "firmware/base/list.h"
#include "firmware/bkgnd/rebuild/rebuild_quiesce.h"
#include "firmware/commands/diags/give_way.h"
#include "firmware/commands/diags/request.h"
#include "firmware/commands/diags/results.h"
#include "firmware/commands/diags/self_tests/cache_test.h"
#include "firmware/commands/diags/self_tests/led_tests.h"
#include "firmware/commands/diags/self_tests/link_test.h"
#include "firmware/commands/diags/self_tests/memory_test.h"
#include "firmware/commands/diags/self_tests/retention_test.h"
#include "firmware/commands/parse/dispatch.h"
#include "firmware/drives/hooks.h"
#include "firmware/runtime/resource/console_output.h"
#include "firmware/runtime/resource/memory.h"

namespace tarvo {
namespace {

struct diag_test_batch {
    logical_request *lreq;
    diag_test_batch *next;
    u8 count;
    diag_test_cmd commands[UINT8_MAX];
};

// Both change under the global lock. The background and the Parse task read the flag without it.
list_queue<&diag_test_batch::next> diag_tests;
shared<bool> diag_tests_running;

void print_banner(const char *opening, const diag_test_cmd &command)
{
    UART_Print(0, "%s0x%02X SubTestID=0x%04X Iter=%u>\n", opening, command.test, command.subtest.get(),
               command.iterations.get());
}

request_status run_retention_test(u16 subtest)
{
    UART_Print(0, "DATA RETENTION TEST <TestID=0x%02X SubTestID=0x%04X\n", TEST_DATA_RETENTION, subtest);
    if (!retention_test_is_offered() || (subtest == RETENTION_FILL && !diag_data_retention_okay_to_test())) {
        UART_Print(0, "The requirements for the Data Retention Test are not met\n");
        UART_Print(0, "Please ensure a fully charged super-cap is attached\n");
        UART_Print(0, "  and flash memory is present\n");
        return STATUS_INVALID;
    }
    diag_execute_data_retention_test(subtest);
    return STATUS_GOOD;
}

// A test that fails has been run all the same: only one that can't be run ends the batch.
request_status run_test(logical_request *lreq, const diag_test_cmd &command)
{
    constexpr u8 LED_TEST_ANSWER = 0;

    zprintbuf("Diagnostic Test Command", &command, sizeof command);
    switch (command.test) {
    case TEST_MEMORY:
        print_banner("MEMORY TEST <TestID=", command);
        diag_execute_memory_test(command.subtest, command.iterations);
        return STATUS_GOOD;
    case TEST_CACHE:
        print_banner("CACHE TEST <TestID=", command);
        diag_execute_cache_test(command.subtest, command.iterations);
        return STATUS_GOOD;
    case TEST_DATA_RETENTION:
        return run_retention_test(command.subtest);
    case TEST_CONTROLLER_LEDS:
        print_banner("CONTROLLER/SGPIO LED TEST <TestID=", command);
        diag_execute_LED_test(command.subtest, command.iterations);
        send_reply(lreq, LED_TEST_ANSWER);
        return STATUS_GOOD;
    case TEST_SAS:
        print_banner("SAS TEST <TestID= ", command);
        diag_execute_SAS_test(command.subtest);
        return STATUS_GOOD;
    case TEST_SAS_PATTERN:
        print_banner("SAS PATTERN TEST <TestID= ", command);
        diag_execute_SAS_pattern_test(command.subtest, command.iterations);
        return STATUS_GOOD;
    case TEST_ENCLOSURE_LEDS:
        UART_Print(0, "ENCLOSURE LED TEST <TestID=0x%02X SubTestID=0x%04X>\n", command.test, command.subtest.get());
        diag_execute_enclosure_LED_test(command.subtest);
        return STATUS_GOOD;
    default:
        UART_Print(0, "Invalid TestID given by application\n");
        record_diag_result({command.test, DIAG_INVALID_TEST, u16{command.test}});
        return STATUS_INVALID;
    }
}

request_status run_batch(const diag_test_batch &batch)
{
    request_status status = STATUS_GOOD;
    for (unsigned i = 0; i < batch.count && status == STATUS_GOOD && !diag_must_give_way(); i++)
        status = run_test(batch.lreq, batch.commands[i]);
    return diag_batch_gave_way() ? STATUS_FAILED : status;
}

diag_test_batch *take_batch()
{
    interrupts_off lock;
    diag_test_batch *batch = diag_tests.pop_front();
    diag_tests_running = batch != nullptr;
    return batch;
}

}  // namespace

handler_result add_diag_test_to_queue(logical_request *lreq)
{
    diag_test_batch *batch = mem_alloc_zeroed<diag_test_batch>(MEM_LPRAM, MEM_WAIT);
    batch->lreq = lreq;
    batch->count = diag_cdb_of(lreq).function;
    bmic_fetch_parse_data(lreq, batch->commands, batch->count * sizeof(diag_test_cmd));

    interrupts_off lock;
    diag_tests.push_back(batch);
    diag_tests_running = true;
    return HANDLER_IN_FLIGHT;
}

void end_diag_tests(logical_request *lreq)
{
    if (diag_tests_running)
        wait_for_earlier_host_requests(lreq);
}

bool diag_batch_is_open()
{
    return diag_tests_running;
}

void process_diag_tests()
{
    if (!diag_tests_running)
        return;
    rebuild_quiesce_cancel_for_pause();
    while (diag_test_batch *batch = take_batch()) {
        batch->lreq->status = run_batch(*batch);
        logical_request_complete(batch->lreq);
        __mem_free(MEM_LPRAM, batch);
    }
}

}  // namespace tarvo
