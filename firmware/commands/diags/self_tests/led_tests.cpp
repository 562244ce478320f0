/*
 * Drives the controller's LEDs and those of the drive slots in each shelf that is present, for an
 * operator to judge. The controller's test blinks for a limited time and then ends. A slot test
 * shows one state and returns at once, with a code for that state in its result, and the LEDs stay
 * so until another state or a stop is asked for. The set of states already shown outlives the
 * calls, so that a cycle shows each state once.
 */
#include "firmware/commands/diags/self_tests/led_tests.h"

#include <algorithm>
#include <bit>

#include "firmware/board/hal_varkel/gpio.h"
#include "firmware/commands/diags/give_way.h"
#include "firmware/commands/diags/interfaces/device_search.h"
#include "firmware/commands/diags/interfaces/shelf_elements.h"
#include "firmware/commands/diags/results.h"
#include "firmware/drives/encl/drive_leds.h"
#include "firmware/runtime/random.h"
#include "firmware/runtime/resource/console_output.h"

namespace tarvo {
namespace {

// ---- The controller

diag_error blink(u32 seconds)
{
    constexpr u32 ALL_LEDS = 0xFF;
    UART_Print(0, "CONTROLLER BLINK TIME = %u\n", seconds);
    // A round takes about a second, half of it for each value. The 0 comes last, so a blink that
    // is cut short ends on it too.
    for (u32 second = 0; second < seconds && !diag_must_give_way(); second++) {
        for (const u32 leds : {ALL_LEDS, 0u}) {
            HAL_API_LEDs_Write(leds);
            diag_rest_and_give_way(TICKS_PER_SECOND / 2);
        }
        UART_Print(0, ".");
    }
    UART_Print(0, "\n");
    return diag_must_give_way() ? DIAG_UNFINISHED : DIAG_PASSED;
}

// ---- The slots

constexpr ses_bits TESTED_BITS = SLOT_PRDFAIL | SLOT_RQST_OK | SLOT_RQST_REBUILD | SLOT_RQST_IDENT | SLOT_RQST_FAULT;

constexpr struct {
    const char *text;
    ses_bits bits;
} slot_states[] = {
    {"---GREEN---\n", SLOT_RQST_OK},     {"---BLINKING GREEN---\n", SLOT_RQST_REBUILD},
    {"---BLUE---\n", SLOT_RQST_IDENT},   {"---BLINKING YELLOW---\n---BLUE---\n", SLOT_PRDFAIL | SLOT_RQST_IDENT},
    {"---YELLOW---\n", SLOT_RQST_FAULT}, {"---BLINKING YELLOW---\n", SLOT_PRDFAIL},
};
constexpr u32 STATES = count_of(slot_states);

// The states of this cycle, a bit each. It is 0 only before the first run.
u32 bp_LED_tests_run;

// The operator has to name what he sees, so he must not be able to foresee it.
u8 draw_state()
{
    // With all six bits set (0x3F) the cycle is over. Clearing them here also keeps the count of
    // unshown states, the divisor below, from being zero.
    if (bp_LED_tests_run == (1u << STATES) - 1)
        bp_LED_tests_run = 0;
    // If states 0, 2 and 5 have been shown, 0b011010 remains. A remainder of 1 drops the lowest
    // bit, and the next lowest gives state 3.
    u32 unshown = ~bp_LED_tests_run & ((1u << STATES) - 1);
    for (u32 skipped = rand32() % static_cast<u32>(std::popcount(unshown)); skipped != 0; skipped--)
        unshown &= unshown - 1;

    const int state = std::countr_zero(unshown);
    bp_LED_tests_run |= 1u << state;
    return static_cast<u8>(state);
}

// A shelf ignores an element that isn't selected.
void SendToAllEnclosure(ses_bits bits)
{
    be32 values[MAX_ELEMENTS_OF_TYPE];
    std::ranges::fill(values, (SES_SELECT | bits).bits);
    for (u16 sep = DIAG_NO_DEVICE; (sep = FindNextDevice(sep, FILTER_SHELF | FILTER_PRESENT)) != DIAG_NO_DEVICE;)
        (void)SetSelectedEnclosureControl(sep, SES_ARRAY_SLOT, values, SES_SELECT | TESTED_BITS);  // the eye judges
}

u8 show_next_state()
{
    const u8 state = draw_state();
    UART_Print(0, "%s", slot_states[state].text);
    SendToAllEnclosure(slot_states[state].bits);

    // The rotation moves bit 0 to the top: state 2 becomes 1, and state 3 becomes 0x81, printed as
    // 129. Rotating left by one gives the state back.
    const u8 code = std::rotr(state, 1);
    UART_Print(0, "LED test is %u\n", code);
    return code;
}

// A drive that has failed must show that again.
void stop_showing()
{
    UART_Print(0, "STOP LED BLINKING\n");
    // Before the first draw there is nothing to clear. A stop leaves the set as it is, so the
    // cycle goes on afterwards.
    if (bp_LED_tests_run == 0)
        return;
    // The tested bits are cleared first, and then the drives' own LED states are asked for. The
    // other order would wipe those out.
    SendToAllEnclosure({});
    update_drive_leds(ALL_DRIVE_LEDS);
}

}  // namespace

void diag_execute_LED_test(u16 subtest, u32 seconds)
{
    constexpr u32 SHORTEST_S = 5;
    constexpr u32 LONGEST_S = 20;

    // The code stays DIAG_INVALID_TEST unless the subtest is known.
    diag_result result = {TEST_CONTROLLER_LEDS, DIAG_INVALID_TEST, subtest};
    // A request for 0 seconds blinks for 5, and one for 60 blinks for 20.
    if (subtest == CONTROLLER_LEDS_BLINK)
        result.error = blink(std::clamp(seconds, SHORTEST_S, LONGEST_S));
    else
        UART_Print(0, "Invalid LED Test\n");
    record_diag_result(result);
}

void diag_execute_enclosure_LED_test(u16 subtest)
{
    // DIAG_PASSED means that the subtest was known, not that a shelf obeyed, since the status of
    // the sending is dropped.
    diag_result result = {TEST_ENCLOSURE_LEDS, DIAG_PASSED, subtest};
    if (subtest == SLOT_LEDS_SHOW || subtest == SLOT_LEDS_SHOW_TOO) {
        result.data_1 = show_next_state();
    } else if (subtest == SLOT_LEDS_STOP || subtest == SLOT_LEDS_STOP_TOO) {
        stop_showing();
    } else {
        UART_Print(0, "Invalid Enclosure LED Test!\n");
        result.error = DIAG_INVALID_TEST;
    }
    record_diag_result(result);
}

}  // namespace tarvo
