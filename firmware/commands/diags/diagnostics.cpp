// The sub-codes of DIAGS_PASS_THRU, and those of them that are answered at once.
#include "firmware/commands/diags/diagnostics.h"

#include "firmware/board/hal_varkel/pci_identity.h"
#include "firmware/board/halapi/ecc.h"
#include "firmware/commands/diags/interfaces/backplane_api.h"
#include "firmware/commands/diags/interfaces/cable_api.h"
#include "firmware/commands/diags/interfaces/carrier_api.h"
#include "firmware/commands/diags/interfaces/device_api.h"
#include "firmware/commands/diags/interfaces/i2c_api.h"
#include "firmware/commands/diags/request.h"
#include "firmware/commands/diags/results.h"
#include "firmware/commands/diags/self_tests/retention_test.h"
#include "firmware/commands/diags/test_queue.h"
#include "firmware/runtime/resource/console_output.h"
#include "firmware/runtime/version.h"

namespace tarvo {
namespace {

// Answers the diagnostics command by the sub-code that the request carries in block_count.
// diag_main is the only entry and either passes the request to one of the hardware interfaces or
// the test queue, or calls a small function here that builds the reply. Those functions finish the
// request with a reply, with raw bytes or with a status, and diag_main returns their result
// unchanged. Most of them also print what they send on the console.
constexpr u8 DIAGNOSTICS_VERSION = 5;

// The memory test and the controller's LED test run when they are asked for, but aren't offered.
handler_result send_supported_tests(logical_request *lreq)
{
    // The reply starts as zeros, so a test that isn't filled in below reads as having no subtests.
    // Each entry is a bit mask of subtests, and its index is the test's number.
    diag_supported_tests reply{};
    reply.subtests[TEST_CACHE] =
        CACHE_LFSR | CACHE_PATTERN_FILL | CACHE_WALKING_ONES | CACHE_WALKING_ZEROS | CACHE_DATA_INVERSION;
    // If the retention test isn't offered, its entry stays 0. The console then skips it, but the
    // host still gets the full table.
    if (retention_test_is_offered())
        reply.subtests[TEST_DATA_RETENTION] = RETENTION_FILL | RETENTION_VERIFY;
    reply.subtests[TEST_SAS] = SAS_SHORT_RUN | SAS_LONG_RUN;
    reply.subtests[TEST_SAS_PATTERN] =
        PATTERN_JTPAT | PATTERN_RANDOM | PATTERN_JTPAT_THEN_RANDOM | PATTERN_D10_2 | PATTERN_JTPAT_THEN_D10_2;
    reply.subtests[TEST_ENCLOSURE_LEDS] = SLOT_LEDS_SHOW | SLOT_LEDS_STOP | SLOT_LEDS_STOP_TOO;

    for (unsigned test = 0; test < count_of(reply.subtests); test++)
        if (reply.subtests[test] != 0)
            UART_Print(0, "TestID=0x%02X Supported Tests=0x%04X\n", test, reply.subtests[test].get());
    return finish_with_reply(lreq, reply);
}

handler_result send_results(logical_request *lreq)
{
    // Only the first count entries are filled, so both the loop and the length of the reply are
    // limited to them. With no results the reply has a length of 0.
    diag_result results[MAX_DIAG_RESULTS];
    const u32 count = take_diag_results(results);

    UART_Print(0, "returning %u results\n", count);
    for (const diag_result &result : std::span(results, count)) {
        UART_Print(0, "Test ID=0x%02X, Subtest ID=0x%04X, ", result.test, result.subtest.get());
        if (result.error == DIAG_PASSED)
            UART_Print(0, "Error Code=No Error\n");
        else
            UART_Print(0, "Error Code=%u/0x%02X\n", result.error, result.error);
    }
    return finish_with_bytes(lreq, results, count * sizeof(diag_result));
}

handler_result send_version(logical_request *lreq)
{
    UART_Print(0, "EMBEDDED DIAG VERSION %02X %02X %02X\n", fw_rev_major, fw_rev_minor, DIAGNOSTICS_VERSION);
    // The reply holds the three numbers in the reverse order of the printed line: diagnostics
    // version, minor, major.
    return finish_with_reply(lreq, diag_version_reply{DIAGNOSTICS_VERSION, fw_rev_minor, fw_rev_major});
}

// The values are assigned by position, so their order must match the members of
// diag_pcie_registers. The controller's own registers and the upstream ones both go through here.
diag_pcie_registers for_host(const pcie_registers &found)
{
    return {found.device_capabilities, found.device_control, found.device_status,
            found.link_capabilities,   found.link_control,   found.link_status};
}

handler_result send_pcie_info(logical_request *lreq)
{
    // Cleared first, so anything the HAL leaves unset goes out as 0.
    bridge_info bridge{};
    HAL_API_Bridge_GetInfo(&bridge);
    return finish_with_reply(lreq, diag_pcie_reply{.capability_id = bridge.pcie_capability_id,
                                                   .capabilities = bridge.pcie_capabilities,
                                                   .own = for_host(bridge.pcie),
                                                   .upstream = for_host(bridge.upstream)});
}

handler_result serve_ecc_count(logical_request *lreq)
{
    // Read once, so the number on the console and the one in the reply agree even if another error
    // is counted in between.
    const u32 count = corrected_ecc_messages;
    switch (diag_cdb_of(lreq).function) {
    case ECC_COUNT_READ:
        UART_Print(0, "Number of corrected ecc messages = %u\n", count);
        return finish_with_reply(lreq, le32{count});
    case ECC_COUNT_RESET:
        UART_Print(0, "Resetting number of corrected ecc messages\n");
        // Only this function code changes the counter. An unknown one ends in STATUS_INVALID and
        // leaves it as it was.
        corrected_ecc_messages = 0;
        return HANDLER_FINISHED;
    default:
        return finish_command(lreq, STATUS_INVALID);
    }
}

}  // namespace

handler_result diag_main(logical_request *lreq)
{
    // block_count holds the sub-code here, not a length. A new sub-code needs a case of its own,
    // or it ends in the default branch.
    switch (lreq->block_count) {
    case DIAG_DEVICE_API:
        return DiagDeviceApi(lreq);
    case DIAG_CARRIER_API:
        return DiagVexalCarrierAPI(lreq);
    case DIAG_CABLE_API:
        return DiagManagedCableAPI(lreq);
    case DIAG_BACKPLANE_API:
        return DiagTullyBackplaneAPI(lreq);
    case DIAG_SUPPORTED_TESTS:
        return send_supported_tests(lreq);
    case DIAG_QUEUE_TESTS:
        return add_diag_test_to_queue(lreq);
    case DIAG_RESULTS:
        return send_results(lreq);
    case DIAG_I2C_ACCESS:
        return DiagReadWriteI2C(lreq);
    case DIAG_VERSION:
        return send_version(lreq);
    case DIAG_PCIE_INFO:
        return send_pcie_info(lreq);
    // Succeeds without doing anything or sending data.
    case DIAG_NOTHING:
        return HANDLER_FINISHED;
    case DIAG_ECC_COUNT:
        return serve_ecc_count(lreq);
    case DIAG_MESSAGE_COUNTS:
        return finish_with_reply(lreq, get_sob_message_counters());
    // An unknown sub-code is logged and the request is finished with STATUS_INVALID, so the host
    // gets an answer in this case too.
    default:
        UART_Print(0, "INVALID DIAGS CODE: 0x%02X\n", lreq->block_count);
        return finish_command(lreq, STATUS_INVALID);
    }
}

}  // namespace tarvo
