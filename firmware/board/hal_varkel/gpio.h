// The board's general-purpose pins and LEDs. This hardware has none, so the answers are fixed.
#pragma once
#include "firmware/board/halapi/hal_status.h"
#include "platform/types.h"

namespace tarvo {

enum gpio_pin : u32 {
    HAL_GPIO_BATTERY_ENABLE = 9,
    HAL_GPIO_PIN_10 = 10,
    HAL_GPIO_PIN_11 = 11,
    HAL_GPIO_PIN_12 = 12,
};

// HAL_UNAVAILABLE for a pin that can't be served.
hal_status HAL_API_GPIO_Read_Pin(u32 pin, u32 *value);
hal_status HAL_API_GPIO_Write_Pin(u32 pin, u32 value);

// Always 1: no pin interrupts.
hal_status HAL_API_GPIO_Setup_Callback(u32 pin, void (*callback)());

void HAL_API_LEDs_Write(u32 pattern);

// Where a board would show a lock-up on its LEDs.
void led_lockup(u32 code);

}  // namespace tarvo
