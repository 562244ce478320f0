// The companion function: its interrupt, and the two ways in which a board switches its drive-carrier buses.
#include "firmware/board/hal_varkel/companion.h"

#include "firmware/board/hal_varkel/i2c.h"
#include "firmware/board/hal_varkel/i2c_engine.h"
#include "firmware/board/nvram/bootstrap_nvram.h"
#include "firmware/drives/hooks.h"
#include "firmware/runtime/resource/console_output.h"

namespace tarvo {

hal_device gen_hal_reg;

namespace {

// Offsets in the memory window.
enum : unsigned {
    KZT_ENGINES = 0x0000,
    KZT_BTE_DATA = 0x0010,
    KZT_BTE_CONTROL = 0x0020,
    KZT_INTERRUPT_STATUS = 0x1000,
    KZT_INTERRUPT_ENABLE = 0x1004,
    KZT_GPIO = 0x1040,
};

constexpr u32 KZT_KZR_I2C_INT = 0x1;
constexpr u32 KZT_KZR_INTERRUPT_DISABLE = 0;
constexpr u32 KZT_KZR_INTERRUPT_ENABLE = 1;

// With a multiplexer the low three outputs reset a bus each.
constexpr u32 GPIO_IDLE = 0;
constexpr u32 GPIO_FET_RESET_BUS = 0x1;
constexpr u32 GPIO_FET_SELECT_BUS = 0x4;
constexpr u32 GPIO_RESET_MUX = 0x8;
constexpr u32 GPIO_SETTLE_MS = 5;

constexpr u8 MUX_NO_CHANNEL = 0;

// While a transfer hangs, so does every write of the NVRAM, and with that every change of the configuration. SMBus lets
// a device hold the clock for 35 ms.
constexpr u32 COMMAND_TIMEOUT_TICKS = 10;

// The interrupt of a command that has ended may be this late on a busy host.
constexpr u32 INTERRUPT_TIMEOUT_TICKS = 500;
constexpr u32 POLL_US = 10;

// Under the engine mutex.
u8 selected_bus = I2C_BUS_MAIN;

// Events count, and one can be left over from a command that was given up or from a shutdown's wake-up of all tasks.
// This tells the event of the running command from those.
shared<bool> command_interrupted;

// The bit of a drive-carrier bus, as a channel of the multiplexer and as a reset output. 0 for any other bus.
u8 bit_of_bus(u8 bus)
{
    return bus >= I2C_BUS_CARRIER_0 && bus <= I2C_BUS_CARRIER_2 ? 1 << (bus - I2C_BUS_CARRIER_0) : 0;
}

void set_gpio(hal_device *hal, u32 outputs, u32 hold_ms = GPIO_SETTLE_MS)
{
    OS_WriteRegisterUlong(hal->gpio, outputs);
    i2c_waitTechnique(hold_ms);
}

void pulse_gpio(hal_device *hal, u32 outputs, u32 duration_ms)
{
    set_gpio(hal, outputs, duration_ms);
    set_gpio(hal, GPIO_IDLE);
}

void kzt_gpio_init(hal_device *hal)
{
    set_gpio(hal, GPIO_IDLE);
}

void kzt_i2c_hard_reset(hal_device *hal)
{
    pulse_gpio(hal, GPIO_RESET_MUX, GPIO_SETTLE_MS);
}

// Stand in until the bootstrap NVRAM has told how the buses are switched.
void kzt_i2c_select_bus_stub(hal_device *hal, u8 bus) {}
void kzt_i2c_reset_bus_stub(hal_device *hal, u8 bus, u32 duration_ms) {}

// A backplane that holds its bus holds the main one too. The multiplexer's reset parts them, and a short one of the
// backplane may make it let go.
void shake_off_backplane()
{
    pulse_gpio(&gen_hal_reg, GPIO_RESET_MUX | bit_of_bus(selected_bus), GPIO_SETTLE_MS);
    backplane_bus_was_reset(selected_bus);
}

void kzt_i2c_select_channel(u8 channel)
{
    constexpr unsigned TRIES = 3;
    if (!detect_fenn_i2c_device_api(I2C_ADDRESS_MUX)) {
        if (hal_i2c_backplane_selected())
            shake_off_backplane();
        return;
    }

    u32 returnCnt = 0;
    for (unsigned i = 0; i < TRIES && returnCnt != 1; i++)
        returnCnt = fenn_i2c_write_api(&i2c_params2[I2C_DEV_MUX], 0, 1, &channel);
    DEBUG_ASSERT(returnCnt == 1);
}

void kzt_i2c_select_bus_with_mux(hal_device *hal, u8 bus)
{
    kzt_i2c_select_channel(MUX_NO_CHANNEL);
    if (const u8 channel = bit_of_bus(bus))
        kzt_i2c_select_channel(channel);
}

void kzt_i2c_reset_bus_with_mux(hal_device *hal, u8 bus, u32 duration_ms)
{
    set_gpio(hal, GPIO_IDLE);
    if (const u8 output = bit_of_bus(bus))
        pulse_gpio(hal, output, duration_ms);
}

// The outputs can reach the first drive-carrier bus only.
void kzt_i2c_select_bus_no_mux(hal_device *hal, u8 bus)
{
    set_gpio(hal, GPIO_IDLE);
    if (bus == I2C_BUS_CARRIER_0)
        set_gpio(hal, GPIO_FET_SELECT_BUS);
}

void kzt_i2c_reset_bus_no_mux(hal_device *hal, u8 bus, u32 duration_ms)
{
    set_gpio(hal, GPIO_IDLE);
    if (bus == I2C_BUS_CARRIER_0)
        pulse_gpio(hal, GPIO_FET_RESET_BUS, duration_ms);
}

void kzt_i2c_update_topology(hal_device *hal)
{
    const bool fet = get_MPI_misc_ctrl() & MPI_MISC_CTRL_FET_GPO;
    UART_Print(0, fet ? "Update topology: Platform uses FET/GPO\n" : "Update topology: Platform uses in-band MUX\n");
    hal->select_bus = fet ? kzt_i2c_select_bus_no_mux : kzt_i2c_select_bus_with_mux;
    hal->reset_bus = fet ? kzt_i2c_reset_bus_no_mux : kzt_i2c_reset_bus_with_mux;
}

// The interrupt is enabled only while a task waits for a command, and each one disables it again.
void kzt_enable_interrupts(hal_device *hal)
{
    if (!(hal->flags & HAL_FLAG_NO_INTERRUPTS))
        OS_WriteRegisterUlong(hal->host_int_enable, KZT_KZR_INTERRUPT_ENABLE);
}

void kzt_disable_interrupts(hal_device *hal)
{
    DEBUG_ASSERT(OS_ReadRegisterUlong(hal->host_int_enable) == KZT_KZR_INTERRUPT_DISABLE);
    if (!(hal->flags & HAL_FLAG_NO_INTERRUPTS))
        OS_WriteRegisterUlong(hal->host_int_enable, KZT_KZR_INTERRUPT_DISABLE);
}

bool kzt_isr_msix(hal_device *hal, u32 vector)
{
    if (vector != 0)
        return false;
    // The message of a command that was given up may come late. It must not end the next command.
    if (!(OS_ReadRegisterUlong(hal->host_int_status) & KZT_KZR_I2C_INT))
        return true;
    OS_WriteRegisterUlong(hal->host_int_enable, KZT_KZR_INTERRUPT_DISABLE);
    hal_i2c_event_set();
    return true;
}

bool kzt_isr_legacy(hal_device *hal, u32 status)
{
    if (!(status & KZT_KZR_I2C_INT) || OS_ReadRegisterUlong(hal->host_int_enable) == KZT_KZR_INTERRUPT_DISABLE)
        return false;
    OS_WriteRegisterUlong(hal->host_int_enable, KZT_KZR_INTERRUPT_DISABLE);
    hal_i2c_event_set();
    return true;
}

// The engine mutex is held.
void kzt_stop_adapter(hal_device *hal)
{
    UART_Print(0, "Stopping KZT... ");
    if (const u32 status = OS_ReadRegisterUlong(hal->host_int_status)) {
        UART_Print(0, "Error! KZT detected outstanding interrupt at shutdown!! int=0x%x\n", status);
        DBGBREAKPOINT();
    }
    OS_WriteRegisterUlong(hal->host_int_enable, KZT_KZR_INTERRUPT_DISABLE);
    fenn_i2c_assign_registers_api(nullptr, nullptr, nullptr);
    UART_Print(0, "Done\n");
}

// Runs an operation of the HAL device, and tells whether it has it.
template <typename Operation, typename... Arguments>
bool call(const shared<Operation> &slot, Arguments... arguments)
{
    const Operation operation = slot;
    if (operation)
        operation(&gen_hal_reg, arguments...);
    return operation != nullptr;
}

bool wait_for_interrupt(u32 limit_ticks)
{
    os_status result;
    do
        result = OS_event_flags_get(EVENT_I2C_TRANSFER, event_wait_ticks(limit_ticks));
    while (result == OS_SUCCESS && !command_interrupted && OS_started);
    return command_interrupted;
}

bool status_shows_end()
{
    return OS_ReadRegisterUlong(gen_hal_reg.host_int_status) & KZT_KZR_I2C_INT;
}

bool poll_for_end(u32 limit_ticks)
{
    const u32 start = OS_time_get();
    while (!status_shows_end()) {
        if (OS_time_get() - start > limit_ticks)
            return false;
        OS_StallExecution(POLL_US);
    }
    return true;
}

// False when the command has ended and only its interrupt is missing.
bool give_up_running_command()
{
    if (status_shows_end() || OS_ReadRegisterUlong(gen_hal_reg.host_int_enable) == KZT_KZR_INTERRUPT_DISABLE)
        return false;
    OS_WriteRegisterUlong(gen_hal_reg.host_int_enable, KZT_KZR_INTERRUPT_DISABLE);
    return true;
}

template <typename... Fields>
void clear(shared<Fields> &...fields)
{
    ((fields = Fields{}), ...);
}

}  // namespace

void init_kzt_kzr(hal_device *hal)
{
    u8 *window = hal->pMemBar;
    hal->engine = window + KZT_ENGINES;
    hal->bte_data = window + KZT_BTE_DATA;
    hal->bte_control = window + KZT_BTE_CONTROL;
    hal->host_int_status = window + KZT_INTERRUPT_STATUS;
    hal->host_int_enable = window + KZT_INTERRUPT_ENABLE;
    hal->gpio = window + KZT_GPIO;

    hal->gpio_init = kzt_gpio_init;
    hal->select_bus = kzt_i2c_select_bus_stub;
    hal->reset_bus = kzt_i2c_reset_bus_stub;
    hal->update_topology = kzt_i2c_update_topology;
    hal->hard_reset = kzt_i2c_hard_reset;
    hal->stop_adapter = kzt_stop_adapter;
    hal->isr_msix = kzt_isr_msix;
    hal->isr_legacy = kzt_isr_legacy;
    hal->enable_interrupts = kzt_enable_interrupts;
    hal->disable_interrupts = kzt_disable_interrupts;

    if (const u32 status = OS_ReadRegisterUlong(hal->host_int_status))
        UART_Print(0, "KZT+ int_status at init: 0x%x.\n", status);
    OS_WriteRegisterUlong(hal->host_int_enable, KZT_KZR_INTERRUPT_DISABLE);
}

// The operations go before the registers that they use. The interrupt's registers stay, as one may be on its way.
void hal_device_clear()
{
    hal_device &hal = gen_hal_reg;
    clear(hal.init, hal.gpio_init, hal.select_bus, hal.reset_bus, hal.update_topology, hal.hard_reset, hal.stop_adapter,
          hal.isr_msix, hal.isr_legacy, hal.enable_interrupts, hal.disable_interrupts);
    clear(hal.kind, hal.flags, hal.gpio, hal.engine, hal.bte_control, hal.bte_data, hal.pMemBar);
}

void hal_device_stop()
{
    assert_task_context();
    // Whoever waits for the mutex, to reset a bus say, must find all of the device or none.
    i2c_mutex_guard guard(I2C_ENGINE_MUTEX);
    call(gen_hal_reg.stop_adapter);
    hal_device_clear();
}

void kzt_i2c_reset_mux(u8 invert)
{
    const u32 outputs = invert ? GPIO_RESET_MUX : GPIO_IDLE;
    UART_Print(0, "kzt_i2c_reset_mux: invert=%d, reg=0x%x\n", invert, outputs);
    i2c_mutex_guard guard(I2C_ENGINE_MUTEX);
    if (gen_hal_reg.gpio)
        set_gpio(&gen_hal_reg, outputs);
}

void hal_i2c_select_bus(u8 bus)
{
    const bool possible = call(gen_hal_reg.select_bus, bus);
    selected_bus = bus;
    if (possible)
        return;
    UART_Print(0, "i2c bus selection not initialized!\n");
    DBGBREAKPOINT();
}

void hal_i2c_reset_bus(u8 bus, u32 duration_ms)
{
    if (!call(gen_hal_reg.reset_bus, bus, duration_ms))
        UART_Print(0, "i2c bus reset not initialized!\n");
    backplane_bus_was_reset(bus);
}

void hal_i2c_hard_reset()
{
    call(gen_hal_reg.hard_reset);
}

void hal_i2c_update_topology()
{
    call(gen_hal_reg.update_topology);
}

os_status hal_i2c_event_get()
{
    if (gen_hal_reg.flags & HAL_FLAG_NO_INTERRUPTS)
        return poll_for_end(COMMAND_TIMEOUT_TICKS) ? OS_SUCCESS : OS_TIMED_OUT;

    command_interrupted = false;
    call(gen_hal_reg.enable_interrupts);
    if (!wait_for_interrupt(COMMAND_TIMEOUT_TICKS)) {
        if (give_up_running_command())
            return OS_TIMED_OUT;
        if (!wait_for_interrupt(INTERRUPT_TIMEOUT_TICKS)) {
            UART_Print(0, "The I2C engine's interrupts don't come. Polling it from now on.\n");
            OS_WriteRegisterUlong(gen_hal_reg.host_int_enable, KZT_KZR_INTERRUPT_DISABLE);
            gen_hal_reg.flags |= HAL_FLAG_NO_INTERRUPTS;
            return OS_SUCCESS;
        }
    }
    call(gen_hal_reg.disable_interrupts);
    return OS_SUCCESS;
}

bool hal_i2c_backplane_selected()
{
    return bit_of_bus(selected_bus) != 0;
}

void hal_i2c_event_set()
{
    command_interrupted = true;
    OS_event_flags_set(EVENT_I2C_TRANSFER);
}

void i2c_waitTechnique(u32 duration_ms)
{
    OS_sleep(duration_ms / MS_PER_TICK + 1);
}

}  // namespace tarvo
