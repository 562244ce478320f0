// The board's general-purpose pins and LEDs. Only a cache module has any, so most answers are fixed.
#pragma once
#include "firmware/board/halapi/hal_status.h"
#include "platform/types.h"

namespace tarvo {

enum gpio_pin : u32 {
    HAL_GPIO_BATTERY_ENABLE = 9,
    HAL_GPIO_PIN_10 = 10,
    HAL_GPIO_PIN_11 = 11,
    HAL_GPIO_PIN_12 = 12,
    HAL_GPIO_FLASH_ABSENT = 17,

    HAL_GPIO_MANCAB_INTERRUPT = 18,  // low while a cable asks for attention
    HAL_GPIO_CPLD_ADDRESS_0 = 19,    // and the three after it
    HAL_GPIO_CPLD_STROBE = 23,
    HAL_GPIO_CPLD_DATA = 24,
};

// A board with managed cables has the last seven, and names their driver before the tasks run. Any context.
struct gpio_driver {
    u32 (*read)(u32 pin);
    void (*write)(u32 pin, u32 value);
    void (*on_interrupt)(void (*callback)());
};
extern const gpio_driver *cable_pins;

// HAL_UNAVAILABLE for a pin that can't be served.
hal_status HAL_API_GPIO_Read_Pin(u32 pin, u32 *value);
hal_status HAL_API_GPIO_Write_Pin(u32 pin, u32 value);

// HAL_FAILED for a pin that doesn't interrupt.
hal_status HAL_API_GPIO_Setup_Callback(u32 pin, void (*callback)());  // nothing that runs calls it

void HAL_API_LEDs_Write(u32 pattern);

// Where a board would show a lock-up on its LEDs.
void led_lockup(u32 code);

}  // namespace tarvo
