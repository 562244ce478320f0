// The driver of the companion PCI function, which carries the I2C engine and the outputs that switch the buses.
#pragma once
#include "firmware/base/shared.h"
#include "firmware/runtime/rtos_lin/rtos.h"

namespace tarvo {

enum hal_device_kind : u32 { HAL_DEVICE_NONE = 0, HAL_DEVICE_KZT = 2 };

constexpr u32 HAL_FLAG_NO_INTERRUPTS = 0x1;

// The shutdown clears this record while tasks and interrupts still look at it, so every field is read once.
struct hal_device {
    shared<hal_device_kind> kind;
    shared<u32> flags;
    shared<u8 *> gpio;
    shared<u8 *> engine;
    shared<u8 *> bte_control;
    shared<u8 *> bte_data;
    shared<u8 *> host_int_status;
    shared<u8 *> host_int_enable;
    shared<u8 *> pMemBar;

    shared<void (*)(hal_device *)> init;
    shared<void (*)(hal_device *)> gpio_init;
    shared<void (*)(hal_device *, u8 bus)> select_bus;
    shared<void (*)(hal_device *, u8 bus, u32 duration_ms)> reset_bus;
    shared<void (*)(hal_device *)> update_topology;
    shared<void (*)(hal_device *)> hard_reset;
    shared<void (*)(hal_device *)> stop_adapter;
    shared<bool (*)(hal_device *, u32 vector)> isr_msix;
    shared<bool (*)(hal_device *, u32 status)> isr_legacy;
    shared<void (*)(hal_device *)> enable_interrupts;
    shared<void (*)(hal_device *)> disable_interrupts;
};
extern hal_device gen_hal_reg;

// Fills the record from its `pMemBar`.
void init_kzt_kzr(hal_device *hal);

// Empties `gen_hal_reg`.
void hal_device_clear();

// Task context, without the global lock. Runs the stop operation, if there is one, and empties `gen_hal_reg`. Every
// I2C request fails afterwards.
void hal_device_stop();

// Task context, without the engine mutex. Holds the multiplexer in reset, or lets it go.
void kzt_i2c_reset_mux(u8 invert);

// The operations of `gen_hal_reg`. All but the topology update, which reads an NVRAM, need the engine mutex held.
void hal_i2c_select_bus(u8 bus);
void hal_i2c_reset_bus(u8 bus, u32 duration_ms);
void hal_i2c_hard_reset();
void hal_i2c_update_topology();
bool hal_i2c_backplane_selected();

// Waits for the engine to finish its command: OS_SUCCESS or OS_TIMED_OUT.
os_status hal_i2c_event_get();
void hal_i2c_event_set();

// Sleeps for at least this long.
void i2c_waitTechnique(u32 duration_ms);

}  // namespace tarvo
