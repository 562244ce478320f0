// The pins and LEDs that this hardware doesn't have.
#include "firmware/board/hal_varkel/gpio.h"

#include "firmware/board/hal_varkel/companion.h"
#include "firmware/runtime/resource/console_output.h"

namespace tarvo {

int HAL_API_GPIO_Read_Pin(u32 pin, u32 *value)
{
    constexpr u32 WITHOUT_HAL_DEVICE = 3;
    if (!value)
        return -1;

    *value = 0;
    switch (pin) {
    case HAL_GPIO_PIN_10:
        return -1;
    case HAL_GPIO_PIN_11:
        return 0;
    case HAL_GPIO_PIN_12:
        if (gen_hal_reg.kind == HAL_DEVICE_NONE)
            *value = WITHOUT_HAL_DEVICE;
        return 0;
    default:
        UART_Print(0, "Unknown GPIO request %d\n", pin);
        return -1;
    }
}

int HAL_API_GPIO_Write_Pin(u32 pin, u32 value)
{
    if (pin != HAL_GPIO_BATTERY_ENABLE) {
        UART_Print(0, "Unknown GPIO write request %i, value=%c\n", pin, value ? '1' : '0');
        return -1;
    }
    if (value == 0)
        return 0;
    UART_Print(0, "Unexpected battery enable!\n");
    DBGBREAKPOINT();
    return -1;
}

int HAL_API_GPIO_Setup_Callback(u32 pin, void (*callback)())
{
    return 1;
}

void HAL_API_LEDs_Write(u32 pattern) {}

void led_lockup(u32 code) {}

}  // namespace tarvo
