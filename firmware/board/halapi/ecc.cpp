// Errors of the controller's memory and of its PCI Express link.
#include "firmware/board/halapi/ecc.h"

#include "firmware/board/hal_varkel/hal.h"
#include "firmware/cache/hooks.h"
#include "firmware/records/cache_state.h"
#include "firmware/records/start_flags.h"
#include "firmware/runtime/lockup.h"
#include "firmware/runtime/resource/console_output.h"

namespace tarvo {

// Sorts memory errors by severity into uncorrectable and corrected ones, counts them, prints them
// up to a limit and passes both kinds to log_parity_error. An uncorrectable error marks the memory
// test as failed while start-up is running and locks up afterwards; a corrected one at most asks
// for a logged event. Link errors take a separate path: two tables turn their status bits into
// text, and a fatal one locks up.
shared<u32> uncorrectable_ecc_messages;
shared<u32> corrected_ecc_messages;
shared<u8> log_ecc_error;
shared<u16> mem_ecc_test_status;

namespace {

// Bit n: severity n is of this kind.
constexpr u32 UNCORRECTABLE_SEVERITIES = 1 << 2 | 1 << 3 | 1 << 5 | 1 << 7;
// This mask is 0x52 and the one above is 0xAC. They share no bit, so a severity is of one kind at
// most, and 0 or anything above 7 is of neither.
constexpr u32 CORRECTED_SEVERITIES = 1 << 1 | 1 << 4 | 1 << 6;
constexpr u32 SEVERITY_MULTIPLE_UNCORRECTABLE = 3;

// Failing memory must not flood the console.
constexpr u32 MAX_MESSAGES = 1000;
constexpr u32 MAX_RUN_TIME_MESSAGES = 10;

constexpr u16 ECC_TEST_FAILED = 0x1;

shared<u32> run_time_corrected_errors;
// The corrected count at which the next event is asked for. It doubles each time, 256, 512, 1024
// and so on, so a steady stream of errors gives ever rarer events.
constinit shared<u32> next_log_threshold = 256;

bool is_one_of(u32 severity, u32 severities)
{
    // The bound is tested first because shifting a 32-bit value by 32 or more is undefined.
    return severity < 32 && (severities >> severity & 1);
}

void uncorrectable_error(u32 severity, u32 address, u8 detail)
{
    // The count goes on rising after the printing stops: error 1000 is printed, error 1001 is only
    // counted.
    if (++uncorrectable_ecc_messages <= MAX_MESSAGES) {
        sob_alert("%s Uncorrectable ECC Error: Status=0x%08X Addr=0x%08X\n",
                  severity == SEVERITY_MULTIPLE_UNCORRECTABLE ? "Multiple" : "Single", severity, address);
        dump_hw_specific_ecc_error_info(severity);
    }
    log_parity_error(address, 1, CACHE_ERROR_ON_READ);

    // Before start-up is complete the error is only remembered in the test status, and control
    // returns to the caller.
    if (!startup_complete) {
        mem_ecc_test_status |= ECC_TEST_FAILED;
        return;
    }
    wcxc_cache_error_status |= CACHE_ERROR_FATAL;
    LOCKUP(HAL_UNCORRECTABLE_ECC_ERROR, detail, nullptr);
}

void corrected_error(u32 severity, u32 address)
{
    const u32 count = ++corrected_ecc_messages;
    const bool early = !startup_complete && count <= MAX_MESSAGES;
    // During start-up the first 1000 errors are printed. Once it is complete at most ten more are,
    // however many came before.
    if (early || (run_time_corrected_errors++ < MAX_RUN_TIME_MESSAGES && startup_complete)) {
        sob_alert("Corrected ECC Error, Status=0x%08X Addr=0x%08X\n", severity, address);
        dump_hw_specific_ecc_error_info(severity);
    }
    log_parity_error(address, 1, CACHE_ERROR_ON_READ);

    // An equality test is enough because the count rises by one per call. At 256 the flag is set
    // and the threshold becomes 512.
    if (count == next_log_threshold) {
        log_ecc_error = 1;
        next_log_threshold = count * 2;
    }
}

// The bits are those of the advanced error reporting status registers.
struct link_error {
    // A bit position, not a mask: 18 tests 0x40000.
    unsigned bit;
    const char *text;
};

// Bit 12 is a poisoned TLP here but a replay timer timeout in the link layer table, so each status
// must be paired with its own table.
constexpr link_error transaction_errors[] = {
    {18, "Malformed TLP"},
    {17, "Receiver overflow"},
    {16, "Unexpected completion"},
    {15, "Completer abort received"},
    {14, "Completion timeout"},
    {12, "Poisoned TLP received"},
    {20, "Unsupported request received"},
};

constexpr link_error link_layer_errors[] = {
    {4, "Data link protocol error"},
    {8, "Replay num rollover"},
    {12, "Replay timer timeout"},
    {6, "Bad TLP"},
    {7, "BAD DLLP"},
};

// One status can print several lines, in table order and not in bit order. A bit without an entry
// shows up only in the raw values that HAL_CO_Bridge_Error prints.
template <size_t Count>
void report_link_errors(u32 status, const link_error (&errors)[Count])
{
    for (const link_error &error : errors)
        if (status >> error.bit & 1)
            sob_alert("PCIe Error: %s\n", error.text);
}

}  // namespace

void HAL_CO_RAM_ECC_Error(u32 severity, u32 address, u8 detail)
{
    // An unknown severity is printed but neither counted nor passed to log_parity_error.
    if (is_one_of(severity, UNCORRECTABLE_SEVERITIES))
        uncorrectable_error(severity, address, detail);
    else if (is_one_of(severity, CORRECTED_SEVERITIES))
        corrected_error(severity, address);
    else
        sob_alert("HAL_CO_RAM_ECC_Error() called with unknown severity value, severity = %u\n", severity);
}

void HAL_CO_Bridge_Error(bool fatal, u32 link_status, u32 transaction_status)
{
    report_link_errors(transaction_status, transaction_errors);
    report_link_errors(link_status, link_layer_errors);
    UART_Print(0, "ll_status: 0x%08X   tl_status:0x%08X\n", link_status, transaction_status);
    // The lock-up comes last so that the decoded errors are already on the console.
    if (fatal)
        LOCKUP(HAL_PCI_ERROR, link_status, nullptr);
}

void print_ecc_error_info(u64 interrupt_status, u64 data, u32 bit)
{
    constexpr u32 DATA_BITS = 64;
    constexpr u32 CHECK_BITS = 8;

    UART_Print(0, "...Incorr. Bit = ");
    if (bit < DATA_BITS)
        UART_Print(0, "DATA[%02u]\n", bit);
    else if (bit < DATA_BITS + CHECK_BITS)
        UART_Print(0, "ECC[%02u]\n", bit - DATA_BITS);
    else
        UART_Print(0, "??\n");
    // Only the upper 32 bits of the status are shown.
    UART_Print(0, "...Int. Status = %#04x\n", static_cast<u32>(interrupt_status >> 32));
    UART_Print(0, "...Data        = %#016lx\n", data);
}

}  // namespace tarvo
