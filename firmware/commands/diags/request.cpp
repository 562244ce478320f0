/*
 * Prints a buffer on the console as a hex dump, in rows of 16 bytes with their offset and
 * printable text.
 */
#include "firmware/commands/diags/request.h"

#include "firmware/runtime/resource/console_output.h"

namespace tarvo {

void zprintbuf(const char *title, const void *buffer, u32 bytes)
{
    constexpr u32 ROW_BYTES = 16;
    const u8 *data = static_cast<const u8 *>(buffer);

    UART_Print(0, "<%s>\n", title);
    for (u32 row = 0; row < bytes; row += ROW_BYTES) {
        char text[ROW_BYTES + 1] = {};
        UART_Print(0, "%04X: ", row);
        // Absent bytes become three blanks, so the text column lines up: 20 bytes give a second
        // row of 4 values and 12 blanks.
        for (u32 at = row; at < row + ROW_BYTES; at++) {
            if (at >= bytes) {
                UART_Print(0, "   ");
                continue;
            }
            UART_Print(0, "%02X ", data[at]);
            text[at - row] = data[at] >= ' ' && data[at] <= '~' ? static_cast<char>(data[at]) : '.';
        }
        UART_Print(0, "%s\n", text);
    }
}

}  // namespace tarvo
