#include "firmware/commands/diags/interfaces/cable_api.h"

#include "firmware/base/bit_set.h"
#include "firmware/board/hal_varkel/gpio.h"
#include "firmware/board/hal_varkel/i2c.h"
#include "firmware/board/hw/managed_cable/cpld.h"
#include "firmware/board/hw/managed_cable/managed_cable.h"
#include "firmware/commands/diags/interfaces/function_table.h"

namespace tarvo {
namespace {

constexpr u8 INTERFACE_REVISION = 1;

diag_interface<diag_cable_error> api;

handler_result refuse(logical_request *lreq)
{
    api.set_error(CABLE_DIAG_BAD_PARAMETER);
    return finish_command(lreq, STATUS_INVALID);
}

handler_result send_registers(logical_request *lreq, const diag_cdb &)
{
    UART_Print(0, "DIAGS: reading Managed Cable CPLD registers\n");
    diag_cable_registers reply = {.external = managed_cable_qv_cpld_read_register_map(CPLD_EXTERNAL),
                                  .present = managed_cable_qv_cpld_read_register_map(CPLD_PRESENT),
                                  .interrupt = managed_cable_qv_cpld_read_register_map(CPLD_INTERRUPT)};
    if (u32 level; HAL_API_GPIO_Read_Pin(HAL_GPIO_MANCAB_INTERRUPT, &level) == HAL_OK)
        reply.interrupt_pin = static_cast<u8>(level);
    return finish_with_reply(lreq, reply);
}

handler_result toggle_registers(logical_request *lreq, const diag_cdb &cdb)
{
    const u16 target = cdb.target;
    UART_Print(0, "DIAGS: toggle Managed Cable CPLD register(s): 0x%04X\n", target);
    if (target == DIAG_ALL) {
        for (u32 address = 0; address < CPLD_REGISTERS - 1; address++)
            managed_cable_qv_cpld_toggle_register(address);
        return HANDLER_FINISHED;
    }

    const u8 address = static_cast<u8>(target);
    if (address >= CPLD_REGISTERS)
        return refuse(lreq);
    managed_cable_qv_cpld_toggle_register(address);
    return HANDLER_FINISHED;
}

handler_result reset_cables(logical_request *lreq, const diag_cdb &cdb)
{
    constexpr u32 RESET_MS = 500;
    constexpr u32 RECOVERY_TICKS = 2;

    const u16 target = cdb.target;
    UART_Print(0, "DIAGS: reset Managed Cable : 0x%04X\n", target);
    u32 cables = 0;
    for (u32 index = 0; index < MANCAB_MAX_EXT_PORTS; index++)
        if ((target == DIAG_ALL || static_cast<u8>(target) == index) && check_valid_cable_index(index))
            cables |= 1u << index;
    if (cables == 0 && target != DIAG_ALL)
        return refuse(lreq);

    for (const unsigned index : bits_in(cables))
        HAL_API_I2C_Reset_Bus(managed_cable_devices[index].bus, RESET_MS);
    OS_sleep(RECOVERY_TICKS);
    for (const unsigned index : bits_in(cables)) {
        if (get_managed_cable_data(index) != HAL_OK) {
            api.set_error(CABLE_DIAG_UNREADABLE);
            lreq->status = STATUS_DEVICE_FAILED;
        }
    }
    return HANDLER_FINISHED;
}

constexpr diag_function functions[] = {
    {CABLE_API_REGISTERS, CISS_BMIC_READ, send_registers},
    {CABLE_API_TOGGLE, EITHER_WAY, toggle_registers},
    {CABLE_API_RESET, EITHER_WAY, reset_cables},
    {CABLE_API_ERROR, EITHER_WAY, [](auto *lreq, auto &) { return finish_with_reply(lreq, api.previous_error()); }},
    {CABLE_API_REVISION, EITHER_WAY, [](auto *lreq, auto &) { return finish_with_reply(lreq, INTERFACE_REVISION); }},
};

}  // namespace

handler_result DiagManagedCableAPI(logical_request *lreq)
{
    return api.serve(lreq, "Managed Cable", functions);
}

}  // namespace tarvo
