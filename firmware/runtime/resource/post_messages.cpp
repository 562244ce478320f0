// The numbered messages that the server shows when it is switched on.
#include "firmware/runtime/resource/post_messages.h"

#include <algorithm>

#include "firmware/runtime/resource/console_output.h"

namespace tarvo {

namespace {

constexpr size_t MAX_MESSAGE_CHARACTERS = 2048;

// Written in hexadecimal so that they read like the numbers on the screen.
constexpr u16 critical_messages[] = {
    0x1703, 0x1710, 0x1713, 0x1714, 0x1715, 0x1716, 0x1717, 0x1722, 0x1725, 0x1727, 0x1728, 0x1747,
    0x1748, 0x1753, 0x1754, 0x1755, 0x1756, 0x1757, 0x1758, 0x1759, 0x1762, 0x1763, 0x1765, 0x1766,
    0x1767, 0x1769, 0x1776, 0x1779, 0x1783, 0x1784, 0x1785, 0x1793, 0x1794, 0x1795, 0x1796, 0x1797,
    0x1798, 0x1799, 0x179A, 0x1804, 0x1807, 0x1808, 0x1830, 0x1831, 0x1833,
};

}  // namespace

bool post_message_is_critical(u16 code)
{
    return std::ranges::binary_search(critical_messages, code);
}

void post_message_print(const char *text)
{
    for (size_t i = 0; i < MAX_MESSAGE_CHARACTERS; i++) {
        if (text[i] == '\0')
            return;
        if (text[i] != '\r')
            UART_Print(0, "%c", text[i]);
    }
    UART_Print(0, "\n(log buffer full)\n");
}

}  // namespace tarvo
