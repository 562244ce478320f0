// The cable CPLD. Four pins select a register, one shows its bit, and a pulse on another acts on it. The global lock
// keeps two accesses from mixing on the pins.
#include "firmware/board/hw/managed_cable/cpld.h"

#include "firmware/board/hal_varkel/gpio.h"
#include "firmware/board/hal_varkel/i2c.h"
#include "firmware/board/hw/managed_cable/managed_cable.h"
#include "firmware/runtime/resource/console_output.h"

namespace tarvo {
namespace {

constexpr u32 ADDRESS_BITS = 4;
constexpr u32 REGISTERS_PER_MAP = 4;

bool is_valid_address(u32 address)
{
    if (address >= CPLD_REGISTERS)
        sob_error("Invalid CPLD register address access (0x%X)\n", address);
    return address < CPLD_REGISTERS;
}

bool drive_address(u32 address)
{
    assert_interrupts_off();
    for (u32 bit = ADDRESS_BITS; bit-- != 0;)
        if (HAL_API_GPIO_Write_Pin(HAL_GPIO_CPLD_ADDRESS_0 + bit, address >> bit & 1) != HAL_OK)
            return false;
    return true;
}

// HAL_API_Timer_Delay doesn't wait under the global lock.
bool drive_strobe(u32 level)
{
    constexpr u32 SETTLING_US = 1;
    const bool driven = HAL_API_GPIO_Write_Pin(HAL_GPIO_CPLD_STROBE, level) == HAL_OK;
    OS_StallExecution(SETTLING_US);
    return driven;
}

// Returns the register's bit as it was before the strobe; false too when a pin fails.
bool access(u32 address, bool strobe)
{
    interrupts_off lock;
    if (!drive_address(address))
        return false;
    u32 bit = 0;
    const bool done = drive_strobe(0) && HAL_API_GPIO_Read_Pin(HAL_GPIO_CPLD_DATA, &bit) == HAL_OK &&
                      (!strobe || (drive_strobe(1) && drive_strobe(0)));
    return drive_address(0) && done && bit != 0;
}

// True when it had to be switched.
bool switch_power(u32 index, bool on)
{
    interrupts_off lock;
    if (!check_valid_cable_index(index) || access(CPLD_POWER + index, false) == on)
        return false;
    managed_cable_qv_cpld_toggle_register(CPLD_POWER + index);
    return true;
}

u32 present_among(u32 groups)
{
    return managed_cable_qv_cpld_read_register_map(CPLD_PRESENT) & groups;
}

}  // namespace

void managed_cable_qv_cpld_toggle_register(u32 address)
{
    if (is_valid_address(address))
        access(address, true);
}

bool managed_cable_qv_cpld_read_register(u32 address, bool strobe_after)
{
    return is_valid_address(address) && access(address, strobe_after);
}

u8 managed_cable_qv_cpld_read_register_map(u32 first)
{
    if (first >= CPLD_POWER) {
        sob_error("Invalid CPLD register address access (0x%X + 4)\n", first);
        return 0;
    }

    // A map that starts between the groups runs into the power registers, which a strobe would flip.
    interrupts_off lock;
    u32 map = 0;
    for (u32 bit = 0; bit < REGISTERS_PER_MAP; bit++)
        map |= u32{access(first + bit, first >= CPLD_PRESENT && first + bit < CPLD_POWER)} << bit;
    return static_cast<u8>(map);
}

u32 managed_cable_qv_cpld_get_ext_cable_interrupt_map()
{
    interrupts_off lock;
    return present_among(managed_cable_qv_cpld_read_register_map(CPLD_INTERRUPT));
}

u32 managed_cable_qv_cpld_get_bp_presence_map()
{
    interrupts_off lock;
    return present_among(~managed_cable_qv_cpld_read_register_map(CPLD_EXTERNAL));
}

u32 managed_cable_qv_cpld_get_cable_presence_map()
{
    interrupts_off lock;
    return present_among(managed_cable_qv_cpld_read_register_map(CPLD_EXTERNAL));
}

bool managed_cable_qv_cpld_is_sig_group_internal(u32 group)
{
    return group >= REGISTERS_PER_MAP || !access(CPLD_EXTERNAL + group, false);
}

void managed_cable_qv_cpld_enable_power_for_cable(u32 index)
{
    constexpr unsigned MAX_LOOKS = 5;
    if (!switch_power(index, true))
        return;

    // A cable that doesn't come up fails its configuration, which is next.
    u8 flags = CABLE_STILL_STARTING;
    for (unsigned looks = 0; looks < MAX_LOOKS && flags & CABLE_STILL_STARTING; looks++)
        (void)HAL_API_I2C_Direct_Read(&managed_cable_devices[index], offsetof(cable_lower_page, start_flags), 1,
                                      &flags);
}

void managed_cable_qv_cpld_disable_power_for_cable(u32 index)
{
    switch_power(index, false);
}

}  // namespace tarvo
