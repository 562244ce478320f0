// The host's way to the backplanes' microcontrollers. A command's `target` is a box or a drive. In a shelf its
// `parameter` says which microcontroller is meant.
#include "firmware/commands/diags/interfaces/backplane_api.h"

#include "firmware/commands/diags/interfaces/function_table.h"
#include "firmware/drives/encl/i2c_backplane/backplane.h"
#include "firmware/drives/encl/i2c_backplane/tully.h"
#include "firmware/drives/encl/i2c_backplane/tully_relay.h"

namespace tarvo {
namespace {

constexpr u8 INTERFACE_REVISION = 1;

diag_interface<diag_backplane_error> api;

bool is_on_own_bus(u32 box)
{
    return box < MAX_I2C_SIGNAL_GROUPS && sas_enclosure[box].protocol == BOX_I2C_BACKPLANE_CONTROLLER;
}

bool is_shelf(u32 box)
{
    return box < MAX_BOXES && sas_enclosure[box].protocol == BOX_SES;
}

handler_result no_such_box(logical_request *lreq, const char *routine, u32 box)
{
    return api.fail(lreq, TULLY_DIAG_BAD_PARAMETER, "%s: The specified box index is %s. box_index = %u\n", routine,
                    box < MAX_BOXES ? "not present" : "out of bounds", box);
}

handler_result no_such_drive(logical_request *lreq, const char *routine, u32 drive)
{
    return api.fail(lreq, TULLY_DIAG_BAD_PARAMETER, "%s: The specified drive is not valid. drive = %u\n", routine,
                    drive);
}

handler_result diag_tully_read_registers(logical_request *lreq, const diag_cdb &cdb)
{
    const u32 box = cdb.target;
    if (box >= MAX_BOXES)
        return no_such_box(lreq, __func__, box);

    tully_pic_registers registers{};
    if (is_on_own_bus(box)) {
        if (!get_tully_pic_registers(tully_signal_group_to_handle_map[box], &registers))
            return api.fail(lreq, TULLY_DIAG_ACCESS_FAILED, "%s: Could not read Tully Backplane PIC registers.\n",
                            __func__);
    } else if (is_shelf(box)) {
        if (!get_tully_pic_registers_exp(box, static_cast<u8>(cdb.parameter), &registers, sizeof registers))
            return api.fail(lreq, TULLY_DIAG_ACCESS_FAILED, "%s: Error reading PIC registers from expander.\n",
                            __func__);
    } else {
        return api.fail(lreq, TULLY_DIAG_NOT_TULLY,
                        "%s: The specified enclosure is not a Tully backplane. box_index = %u\n", __func__, box);
    }
    return finish_with_reply(lreq, registers);
}

handler_result diag_tully_reset_pics(logical_request *lreq, const diag_cdb &cdb)
{
    const u32 box = cdb.target;
    const u8 pic = static_cast<u8>(cdb.parameter);
    if (!present_box(box))
        return no_such_box(lreq, __func__, box);

    if (is_on_own_bus(box))
        i2c_reset_signal_group(box);
    else if (!is_shelf(box))
        return api.fail(lreq, TULLY_DIAG_BAD_PARAMETER,
                        "%s: The specified box index does not support Tully Backplane PIC. box_index = %u\n", __func__,
                        box);
    else if (!reset_tully_pic_exp(box, pic))
        return api.fail(lreq, TULLY_DIAG_ACCESS_FAILED, "%s: Error resetting PIC %u behind expander in box %u\n",
                        __func__, pic, box);
    return HANDLER_FINISHED;
}

handler_result diag_tully_led_control(logical_request *lreq, const diag_cdb &cdb)
{
    constexpr u16 LAST_DRIVE_NUMBER = 254;
    constexpr bay_leds leds_by_value[] = {
        {}, BAY_LED_FAULT, BAY_LED_PREDICTED_FAILURE, BAY_LED_ONLINE, BAY_LED_REBUILD, BAY_LED_IDENTIFY};

    const u16 target = cdb.target;
    if (target > LAST_DRIVE_NUMBER && target != DIAG_ALL)
        return no_such_drive(lreq, __func__, target);
    if (cdb.parameter >= count_of(leds_by_value))
        return api.fail(lreq, TULLY_DIAG_BAD_PARAMETER,
                        "%s: The specified LED parameter is not valid. led_state = 0x%04x\n", __func__,
                        cdb.parameter.get());

    for (u32 drive = 0; drive < MAX_DRIVES; drive++) {
        const bool is_meant = target == DIAG_ALL ? drive_params[drive].drive_present != 0 : drive == target;
        if (is_meant && !tully_set_led_state(drive, leds_by_value[cdb.parameter])) {
            api.set_error(TULLY_DIAG_ACCESS_FAILED);
            lreq->status = STATUS_DEVICE_FAILED;
        }
    }
    return HANDLER_FINISHED;
}

handler_result diag_tully_clear_activity_one_shot(logical_request *lreq, const diag_cdb &cdb)
{
    constexpr u8 CONTROL_REGISTER = offsetof(tully_pic_registers, control_1);
    constexpr u8 CLEAR_ONE_SHOTS = 0x02;

    const u32 box = cdb.target;
    const u8 pic = static_cast<u8>(cdb.parameter);
    if (!present_box(box) || !(is_on_own_bus(box) || is_shelf(box)))
        return no_such_box(lreq, __func__, box);

    if (is_shelf(box)
            ? write_tully_pic_register_exp(box, pic, CONTROL_REGISTER, CLEAR_ONE_SHOTS)
            : write_backplane_register(tully_signal_group_to_handle_map[box], CONTROL_REGISTER, CLEAR_ONE_SHOTS))
        return HANDLER_FINISHED;
    return api.fail(lreq, TULLY_DIAG_ACCESS_FAILED, "%s: Error writing register for PIC %u of box %u\n", __func__, pic,
                    box);
}

handler_result diag_tully_get_num_pics(logical_request *lreq, const diag_cdb &cdb)
{
    if (!present_box(cdb.target))
        return no_such_box(lreq, __func__, cdb.target);
    return finish_with_reply(lreq, le32{static_cast<u8>(get_tully_pic_count(cdb.target))});
}

handler_result diag_tully_get_activity_oneshot(logical_request *lreq, const diag_cdb &cdb)
{
    if (cdb.target >= MAX_DRIVES)
        return no_such_drive(lreq, __func__, cdb.target);
    return finish_with_reply(lreq, le32{get_tully_oneshot_val(cdb.target)});
}

constexpr diag_function functions[] = {
    {BACKPLANE_API_REGISTERS, CISS_BMIC_READ, diag_tully_read_registers},
    {BACKPLANE_API_RESET, CISS_BMIC_WRITE, diag_tully_reset_pics},
    {BACKPLANE_API_LEDS, CISS_BMIC_WRITE, diag_tully_led_control},
    {BACKPLANE_API_CLEAR_ACTIVITY, CISS_BMIC_WRITE, diag_tully_clear_activity_one_shot},
    {BACKPLANE_API_COUNT, CISS_BMIC_READ, diag_tully_get_num_pics},
    {BACKPLANE_API_ACTIVITY, CISS_BMIC_READ, diag_tully_get_activity_oneshot},
    {BACKPLANE_API_ERROR, EITHER_WAY, [](auto *lreq, auto &) { return finish_with_reply(lreq, api.previous_error()); }},
    {BACKPLANE_API_REVISION, EITHER_WAY,
     [](auto *lreq, auto &) { return finish_with_reply(lreq, INTERFACE_REVISION); }},
};

}  // namespace

handler_result DiagTullyBackplaneAPI(logical_request *lreq)
{
    return api.serve(lreq, "Tully Backplane", functions);
}

}  // namespace tarvo
