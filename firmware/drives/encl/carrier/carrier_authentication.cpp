// The challenge that a carrier must answer.
#include "firmware/drives/encl/carrier/carrier_authentication.h"

#include <algorithm>
#include <numeric>

#include "firmware/base/codes.h"
#include "firmware/drives/encl/i2c_backplane/backplane.h"
#include "firmware/drives/encl/sep_command.h"
#include "firmware/runtime/resource/console_output.h"

namespace tarvo {
namespace {

constexpr u8 FIRST_QUICK_VERSION = 4;
constexpr u32 QUICK_ANSWER_TICKS = 50;
constexpr u32 SLOW_ANSWER_TICKS = 400;

authentication_values authentication_data;

// Where an exchange broke off.
enum class exchange_fault {
    none,
    challenge_unsent,
    challenge_unread,
    challenge_changed,
    key_unsent,
    key_unread,
    response_unread
};
using enum exchange_fault;

struct exchange {
    exchange_fault fault;
    u32 unsent_byte;
};

u32 read_text(u32 handle, carrier_register window, carrier_text &text)
{
    return i2c_backplane_read_device(handle, window, sizeof text, &text);
}

bool send_key(u32 handle, u8 key_index)
{
    const auto send = [handle](char character) {
        return write_backplane_register(handle, VC_CONTROL_REG_2, character);
    };
    return std::ranges::all_of(CARRIER_AUTHENTICATION_KEY, send) && send(key_index);
}

bool key_register_answers(u32 handle)
{
    constexpr unsigned ATTEMPTS = 3;
    for (unsigned attempt = 0; attempt < ATTEMPTS; attempt++)
        if (read_backplane_register(handle, VC_CONTROL_REG_2))
            return true;
    return false;
}

// Without a fault the carrier computes its response now.
exchange send_challenge(u32 handle, const authentication_values &values)
{
    interrupts_on unlocked;
    for (u32 i = 0; i < values.challenge.size(); i++)
        if (!write_backplane_register(handle, VC_CHALLENGE_WINDOW + i, values.challenge[i]))
            return {challenge_unsent, i};

    carrier_text text;
    if (read_text(handle, VC_CHALLENGE_WINDOW, text) != sizeof text)
        return {challenge_unread};
    if (text != values.challenge)
        return {challenge_changed};

    // A carrier that has missed part of the key gives no response, and must not be called false for that.
    if (!send_key(handle, values.key_index))
        return {key_unsent};
    return {key_register_answers(handle) ? none : key_unread};
}

void wait_for_answer(u32 ticks)
{
    interrupts_on unlocked;
    OS_sleep(ticks);
}

std::optional<carrier_text> read_response(u32 handle)
{
    carrier_text text;
    if (read_text(handle, VC_RESPONSE_WINDOW, text) != sizeof text)
        return std::nullopt;
    return text;
}

// CARRIER_AUTHENTIC stands for a carrier that has yet to answer.
carrier_state challenge_vexal_carrier(u32 handle, u32 &answer_ticks)
{
    constexpr const char *CALLER = "authenticate_vexal_carrier";
    if (!is_carrier_handle(handle)) {
        UART_Print(0, "%s: bad handle.. handle = %u\n", CALLER, handle);
        return CARRIER_NOT_ANSWERING;
    }
    const std::optional<u8> version = read_backplane_register(handle, VC_VERSION_REG);
    const std::optional<u8> type = version ? read_backplane_register(handle, VC_TYPE_REG) : std::nullopt;
    if (!type)
        return CARRIER_NOT_ANSWERING;

    const bool slow = type == CARRIER_TYPE_1 && version < FIRST_QUICK_VERSION;
    const exchange result = send_challenge(handle, authentication_data);
    switch (result.fault) {
    case none:
        answer_ticks = std::max(answer_ticks, slow ? SLOW_ANSWER_TICKS : QUICK_ANSWER_TICKS);
        return CARRIER_AUTHENTIC;
    case challenge_changed:
        UART_Print(0, "%s: error validating challenge value.\n", CALLER);
        return CARRIER_NOT_AUTHENTIC;
    case challenge_unsent:
        UART_Print(0, "%s: error sending challenge value i = %u\n", CALLER, result.unsent_byte);
        break;
    case challenge_unread:
        UART_Print(0, "%s: error reading challenge values the second time\n", CALLER);
        break;
    default:
        UART_Print(0, "%s: error reading VC_CONTROL_REG_2. handle = %u status = 0x%08X\n", CALLER, handle, 0);
    }
    return CARRIER_NOT_ANSWERING;
}

// ---- For the diagnostics.

constexpr const char *DIAGNOSTIC = "generate_authentication_response";

std::optional<carrier_text> response_for_host(u32 handle, const authentication_values &values, bool slow)
{
    static constexpr const char *errors[] = {nullptr,
                                             "sending challenge value.",
                                             "reading challenge values the second time",
                                             "validating challenge value.",
                                             "sending key_index ",
                                             "reading VC_CONTROL_REG_2.",
                                             "reading respone value."};
    exchange_fault fault = send_challenge(handle, values).fault;
    if (fault == none) {
        wait_for_answer(slow ? SLOW_ANSWER_TICKS : QUICK_ANSWER_TICKS);
        if (const auto response = read_response(handle))
            return response;
        fault = response_unread;
    }
    UART_Print(0, "%s: error %s\n", DIAGNOSTIC, errors[code_of(fault)]);
    return std::nullopt;
}

// The answer will be what every carrier is judged by, so it has to come twice.
void ask_carrier(u32 handle, authentication_values *values)
{
    const std::optional<u8> version = read_backplane_register(handle, VC_VERSION_REG);
    if (!version)
        return UART_Print(0, "%s: error reading firmware version.\n", DIAGNOSTIC);

    const bool slow = *version < FIRST_QUICK_VERSION;
    const std::optional<carrier_text> first = response_for_host(handle, *values, slow);
    if (first && first == response_for_host(handle, *values, slow))
        values->response = *first;
}

// Sends a command to a shelf with carriers. False for any other box, and when the command fails.
bool tell_shelf(u32 box, u8 opcode, carrier_relay_command command, relayed_challenge &data, u16 length)
{
    if (!shelf_offers(box, SEP_FEATURE_CARRIERS))
        return false;
    const u32 sep = sas_enclosure[box].drive;
    const sep_relay_cdb cdb = {.opcode = opcode, .command = command, .length = length};
    const request_status status = send_command_to_expander(sep, &cdb, sizeof cdb, &data, length);
    if (status_failed(status))
        sob_alert("%s: status %sfrom internal_command = 0x%02X sep_index = %u\n", DIAGNOSTIC,
                  command == RELAY_READ_RESPONSE ? "READ_AUTHENTICATION VALUES " : "", status.bits, sep);
    return status_succeeded(status);
}

void ask_shelves(authentication_values *values)
{
    for (u32 box = 0; box < MAX_BOXES; box++) {
        relayed_challenge reply = {};
        if (tell_shelf(box, SCSI_BMIC_DATA_IN, RELAY_READ_RESPONSE, reply, sizeof reply) &&
            reply.response != reply.challenge && reply.challenge == values->challenge &&
            reply.key_index == values->key_index) {
            values->response = reply.response;
            return;
        }
    }
}

}  // namespace

void set_authen_data(u8 key_index, const u8 *challenge, const u8 *response)
{
    authentication_data.key_index = key_index;
    std::copy_n(challenge, sizeof(carrier_text), authentication_data.challenge.begin());
    std::copy_n(response, sizeof(carrier_text), authentication_data.response.begin());
}

// The values that the bootstrap NVRAM of a new board has.
void set_default_authen_data()
{
    authentication_data.key_index = 0;
    std::iota(authentication_data.challenge.begin(), authentication_data.challenge.end(), 'A');
    std::iota(authentication_data.response.begin(), authentication_data.response.end(), 'a');
}

void authenticate_vexal_carriers(std::span<carrier_verdict> carriers)
{
    u32 answer_ticks = 0;
    for (carrier_verdict &it : carriers)
        it.state = challenge_vexal_carrier(it.handle, answer_ticks);
    if (answer_ticks != 0)
        wait_for_answer(answer_ticks);

    for (carrier_verdict &it : carriers) {
        if (it.state != CARRIER_AUTHENTIC)
            continue;
        const std::optional<carrier_text> response = read_response(it.handle);
        it.state = !response                                  ? CARRIER_NOT_ANSWERING
                   : response == authentication_data.response ? CARRIER_AUTHENTIC
                                                              : CARRIER_NOT_AUTHENTIC;
    }
}

void generate_authentication_response(u32 drive, authentication_values *values)
{
    values->response = values->challenge;
    const bool present = drive < MAX_DRIVES && drive_params[drive].drive_present;
    if (present && is_carrier_handle(drive_params[drive].i2c_device_id))
        ask_carrier(drive_params[drive].i2c_device_id, values);

    relayed_challenge question = {values->challenge, values->key_index};
    for (u32 box = 0; box < MAX_BOXES; box++)
        tell_shelf(box, SCSI_BMIC_DATA_OUT, RELAY_SEND_CHALLENGE, question, offsetof(relayed_challenge, response));
    if (!present)
        ask_shelves(values);
}

}  // namespace tarvo
