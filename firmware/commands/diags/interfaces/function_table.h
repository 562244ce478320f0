// The functions of an interface that keeps an error for the host to fetch, and whose functions each go one way.
#pragma once
#include <algorithm>
#include <cstdarg>
#include <span>
#include <utility>

#include "firmware/commands/diags/request.h"
#include "firmware/runtime/resource/console_output.h"

namespace tarvo {

constexpr u8 EITHER_WAY = 0;

struct diag_function {
    u8 function;
    u8 opcode;  // CISS_BMIC_READ, CISS_BMIC_WRITE or EITHER_WAY
    handler_result (*handler)(logical_request *lreq, const diag_cdb &cdb);
};

// Serves the functions of one diagnostic interface. Only the Parse task uses it, so it has no lock.
template <typename Error>
class diag_interface {
public:
    // Every function that exists starts without an error, and may ask for the one before.
    handler_result serve(logical_request *lreq, const char *name, std::span<const diag_function> functions)
    {
        const diag_cdb &cdb = diag_cdb_of(lreq);
        const auto row = std::ranges::find(functions, cdb.function, &diag_function::function);
        if (row == functions.end()) {
            UART_Print(0, "Invalid %s API function: 0x%02X\n", name, cdb.function);
            return finish_command(lreq, STATUS_INVALID);
        }

        previous_error_ = std::exchange(error_, Error{});
        if (row->opcode != EITHER_WAY && row->opcode != cdb.opcode)
            return finish_command(lreq, STATUS_INVALID);
        return row->handler(lreq, cdb);
    }

    void set_error(Error error) { error_ = error; }
    Error previous_error() const { return previous_error_; }

    // Prints the message, and ends the command with STATUS_DEVICE_FAILED.
    PRINTF_LIKE(4, 5) handler_result fail(logical_request *lreq, Error error, const char *format, ...)
    {
        va_list arguments;
        va_start(arguments, format);
        vUART_Print(0, format, arguments);
        va_end(arguments);
        error_ = error;
        return finish_command(lreq, STATUS_DEVICE_FAILED);
    }

private:
    Error error_;
    Error previous_error_;
};

}  // namespace tarvo
