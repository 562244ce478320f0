#include "firmware/drives/encl/ses/enclosure_error.h"

#include <cstdio>
#include <utility>

#include "firmware/records/drives/boxes.h"

namespace tarvo {
namespace {

constexpr const char *EnclErrors[] = {"has no active IO module", "invalid bay number", "Invalid page length",
                                      "Invalid array element number"};

// Under the global lock.
bool EnclErrorMap[MAX_BOXES][count_of(EnclErrors)];

}  // namespace

void SetEnclError(const char *file, u32 line, u32 box, u32 type, const char *format, ...)
{
    const u32 error = type & ~u32{ENCL_ONCE};
    if (error >= count_of(EnclErrors) || box >= MAX_BOXES) {
        UART_Print(0, "SetEnclError() called with box = %u and ErrorType = %u\n", box, error);
        return;
    }

    interrupts_off lock;
    if ((type & ENCL_ONCE) && std::exchange(EnclErrorMap[box][error], true))
        return;

    char detail[96];
    va_list arguments;
    va_start(arguments, format);
    vsnprintf(detail, sizeof detail, format, arguments);
    va_end(arguments);
    sob_alert("ENCLOSURE ERROR: Box %u %s %s...\n", box, EnclErrors[error], detail);
    UART_Print(0, " - See %s LINE %u\n", file, line);
}

}  // namespace tarvo
