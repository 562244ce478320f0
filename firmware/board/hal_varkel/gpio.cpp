// The cache module's two pins, and the pins and LEDs that this hardware doesn't have.
#include "firmware/board/hal_varkel/gpio.h"

#include "firmware/board/hal_varkel/backed_memory.h"
#include "firmware/board/hal_varkel/companion.h"
#include "firmware/runtime/resource/console_output.h"

namespace tarvo {

const gpio_driver *cable_pins;

namespace {

bool is_cable_pin(u32 pin)
{
    return cable_pins && pin >= HAL_GPIO_MANCAB_INTERRUPT && pin <= HAL_GPIO_CPLD_DATA;
}

}  // namespace

hal_status HAL_API_GPIO_Read_Pin(u32 pin, u32 *value)
{
    constexpr u32 WITHOUT_HAL_DEVICE = 3;
    if (!value)
        return HAL_UNAVAILABLE;

    if (is_cable_pin(pin)) {
        *value = cable_pins->read(pin);
        return HAL_OK;
    }

    *value = 0;
    if (pin == HAL_GPIO_FLASH_ABSENT && hal_backed_memory_bytes() != 0) {
        *value = hal_flash_absent_pin();
        return HAL_OK;
    }

    switch (pin) {
    case HAL_GPIO_PIN_10:
        return HAL_UNAVAILABLE;
    case HAL_GPIO_PIN_11:
        return HAL_OK;
    case HAL_GPIO_PIN_12:
        if (gen_hal_reg.kind == HAL_DEVICE_NONE)
            *value = WITHOUT_HAL_DEVICE;
        return HAL_OK;
    default:
        UART_Print(0, "Unknown GPIO request %d\n", pin);
        return HAL_UNAVAILABLE;
    }
}

hal_status HAL_API_GPIO_Write_Pin(u32 pin, u32 value)
{
    if (is_cable_pin(pin)) {
        cable_pins->write(pin, value);
        return HAL_OK;
    }
    if (pin != HAL_GPIO_BATTERY_ENABLE) {
        UART_Print(0, "Unknown GPIO write request %i, value=%c\n", pin, value ? '1' : '0');
        return HAL_UNAVAILABLE;
    }
    if (hal_backed_memory_bytes() != 0) {
        hal_set_preservation_pin(value != 0);
        return HAL_OK;
    }
    if (value == 0)
        return HAL_OK;
    UART_Print(0, "Unexpected battery enable!\n");
    DBGBREAKPOINT();
    return HAL_UNAVAILABLE;
}

hal_status HAL_API_GPIO_Setup_Callback(u32 pin, void (*callback)())
{
    if (!cable_pins || pin != HAL_GPIO_MANCAB_INTERRUPT)
        return HAL_FAILED;
    cable_pins->on_interrupt(callback);
    return HAL_OK;
}

void HAL_API_LEDs_Write(u32 pattern) {}

void led_lockup(u32 code) {}

}  // namespace tarvo
