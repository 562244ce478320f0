#include "firmware/commands/diags/interfaces/carrier_api.h"

#include <cstring>

#include "firmware/board/nvram/bootstrap_nvram.h"
#include "firmware/commands/diags/interfaces/function_table.h"
#include "firmware/drives/encl/carrier/carrier_access.h"
#include "firmware/drives/encl/carrier/carrier_authentication.h"
#include "firmware/drives/encl/i2c_backplane/backplane_bus.h"
#include "firmware/drives/encl/sep_command.h"
#include "firmware/records/drives/boxes.h"
#include "firmware/records/drives/device_table.h"

namespace tarvo {
namespace {

constexpr u8 INTERFACE_REVISION = 5;

diag_interface<diag_carrier_error> api;

// What is blamed when a carrier doesn't answer.
struct transport {
    const char *name;
    diag_carrier_error error;
};
constexpr transport BY_I2C = {"I2C", VC_DIAG_I2C_ERROR};
constexpr transport BY_SEP = {"SEP", VC_DIAG_SEP_ERROR};

transport transport_of(u32 drive)
{
    return drive < PALMGR.MaxDirectAttachDevices ? BY_I2C : BY_SEP;
}

bool is_present(u32 drive)
{
    return drive < std::min<u32>(PALMGR.MaxDrivesOnCtlr, MAX_DRIVES) && drive_params[drive].drive_present;
}

bool is_authentic(u32 drive)
{
    return drive_params[drive].authentic_qv_vexal_carrier == CARRIER_AUTHENTIC;
}

handler_result no_such_carrier(logical_request *lreq, const char *routine)
{
    return api.fail(lreq, VC_DIAG_NOT_PRESENT, "%s: The specified vexal carrier is not present\n", routine);
}

// ---- Registers and LEDs

handler_result diag_vc_read_registers(logical_request *lreq, const diag_cdb &cdb)
{
    constexpr u32 SETTLING_TICKS = 5;
    if (!is_present(cdb.target))
        return no_such_carrier(lreq, __func__);

    OS_sleep(SETTLING_TICKS);
    carrier_registers registers{};
    if (get_vexal_carrier_registers(carrier_of_drive(cdb.target), &registers))
        return finish_with_reply(lreq, registers);
    const transport way = transport_of(cdb.target);
    return api.fail(lreq, way.error, "%s: Could not read vexal carrier registers because of %s error\n", __func__,
                    way.name);
}

handler_result diag_vc_reset_carriers(logical_request *lreq, const diag_cdb &)
{
    UART_Print(0, "%s: Resetting all vexal carriers attached to the controller\n", __func__);
    i2c_reset_all_da_devices();
    vc_reset_all_exp_devices();
    return HANDLER_FINISHED;
}

handler_result diag_vc_led_control(logical_request *lreq, const diag_cdb &cdb)
{
    constexpr u16 LAST_PATTERN = 10;

    const bool all = cdb.target == DIAG_ALL;
    if (!all && !is_present(cdb.target))
        return no_such_carrier(lreq, __func__);
    if (cdb.parameter > LAST_PATTERN)
        return api.fail(lreq, VC_DIAG_BAD_PARAMETER, "%s: The specified LED parameter is not valid\n", __func__);

    for (u32 drive = 0; drive < MAX_DRIVES; drive++) {
        if (!is_present(drive) || (!all && drive != cdb.target))
            continue;
        const transport way = transport_of(drive);
        if (!is_authentic(drive))
            return api.fail(lreq, way.error, "%s: Could not control LED state because %sD%03u is not authentic\n",
                            __func__, all ? "" : "of ", drive);
        if (!test_write_led_control(carrier_of_drive(drive), cdb.parameter))
            (void)api.fail(lreq, way.error, "%s: Could not control LED state because of %s error on D%03u\n", __func__,
                           way.name, drive);  // the others are tried too
    }
    return HANDLER_FINISHED;
}

handler_result diag_vc_clear_activity_one_shot(logical_request *lreq, const diag_cdb &)
{
    constexpr u8 LAST_VERSION_WITHOUT_ONE_SHOT = 5;

    UART_Print(0, "%s: start\n", __func__);
    for (u32 drive = 0; drive < MAX_DRIVES; drive++) {
        const carrier_route carrier = carrier_of_drive(drive);
        carrier_registers registers{};
        if (!is_present(drive) || !is_authentic(drive) || !get_vexal_carrier_registers(carrier, &registers) ||
            registers.application_version <= LAST_VERSION_WITHOUT_ONE_SHOT ||
            write_vexal_carrier_register(carrier, VC_CONTROL_REG_3, CARRIER_RESET_ACTIVITY))
            continue;

        const diag_carrier_error error = transport_of(drive).error;
        sob_alert("%s: error clearing one shot on D%03u because of %s error.\n", __func__, drive,
                  error == VC_DIAG_I2C_ERROR ? "an I2C" : "a SEP");
        api.set_error(error);
        lreq->status = STATUS_DEVICE_FAILED;
    }
    return HANDLER_FINISHED;
}

// ---- The tray record

struct tray_transfer {
    const char *routine;
    carrier_route carrier;
    u32 offset;
    u32 bytes;
    transport of_read;
    transport of_write;
};

u32 tray_bytes_asked(const logical_request *lreq)
{
    return std::min<u32>(first_segment_bytes(lreq), diag_cdb_of(lreq).extra);
}

// A write leaves the tray unprotected.
handler_result move_tray_data(logical_request *lreq, const tray_transfer &transfer)
{
    const auto fail = [&](const char *what, transport way) {
        return api.fail(lreq, way.error, "%s: Could not %s NVRAM because of %s error\n", transfer.routine, what,
                        way.name);
    };

    u8 data[CARRIER_TRAY_BYTES] = {};
    if (diag_cdb_of(lreq).opcode == CISS_BMIC_READ) {
        if (!get_tray_data(transfer.carrier, data, transfer.offset, transfer.bytes))
            return fail("read the vexal carrier's", transfer.of_read);
        return finish_with_bytes(lreq, data, transfer.bytes);
    }

    bmic_fetch_parse_data(lreq, data, transfer.bytes);
    if (!vexal_carrier_write_protect(transfer.carrier, false))
        return fail("unwrite-protect vexal carrier", transfer.of_write);
    if (!put_tray_data(transfer.carrier, data, transfer.offset, transfer.bytes))
        return fail("write to vexal carrier", transfer.of_write);
    return HANDLER_FINISHED;
}

handler_result diag_vc_read_write_nvram(logical_request *lreq, const diag_cdb &cdb)
{
    const u32 bytes = tray_bytes_asked(lreq);
    if (!is_present(cdb.target))
        return no_such_carrier(lreq, __func__);
    if (bytes == 0)
        return finish_command(lreq, STATUS_INVALID);
    if (cdb.parameter + bytes > CARRIER_TRAY_BYTES)
        return api.fail(lreq, VC_DIAG_BAD_PARAMETER, "%s: Can not read\\write the specified region\n", __func__);

    const transport way = transport_of(cdb.target);
    return move_tray_data(lreq, {__func__, carrier_of_drive(cdb.target), cdb.parameter, bytes, way, way});
}

handler_result diag_vc_read_write_nvram_box_bay(logical_request *lreq, const diag_cdb &cdb)
{
    const u32 bytes = tray_bytes_asked(lreq);
    if (bytes == 0)
        return finish_command(lreq, STATUS_INVALID);
    if (bytes > CARRIER_TRAY_BYTES)
        return api.fail(lreq, VC_DIAG_BAD_PARAMETER, "%s: length is OUT_OF_BOUNDS. length = %u\n", __func__, bytes);

    const box_record *box = present_box(cdb.target);
    return move_tray_data(lreq, {.routine = __func__,
                                 .carrier = carrier_in_bay(cdb.target, cdb.parameter),
                                 .bytes = bytes,
                                 .of_read = {"a transfer", VC_DIAG_I2C_ERROR},
                                 .of_write = box && box->protocol == BOX_I2C_CARRIERS ? BY_I2C : BY_SEP});
}

// ---- Authentication

// A table whose checksum is wrong is read all the same, and called damaged.
bool read_carrier_table(carrier_table *table, bool *damaged)
{
    const platform_table_status status = read_embedded_platform_table(table, sizeof *table, PLATFORM_TABLE_CARRIER);
    *damaged = status == TABLE_BAD_CHECKSUM;
    return status == TABLE_OK || *damaged;
}

// What the carrier of drive 0 answers is what every carrier has to answer from the next start on.
handler_result diag_vc_generate_auth_data(logical_request *lreq, const diag_cdb &)
{
    constexpr u8 ERASED = 0xFF;

    carrier_table table{};
    if (bool damaged; !read_carrier_table(&table, &damaged))
        return api.fail(lreq, VC_DIAG_OK, "%s: vexal carrier table is not found in embedded platform image\n",
                        __func__);

    const auto asked = fetch_command_data<diag_carrier_challenge>(lreq);
    authentication_values values = {asked.key_index, std::to_array(asked.challenge)};
    generate_authentication_response(0, &values);
    if (values.response != values.challenge) {
        UART_Print(0, "%s: saving authentication data\n", __func__);
    } else {
        // The entry is erased all the same.
        (void)api.fail(lreq, VC_DIAG_OK, "%s: Could not generate authentication response data\n", __func__);
        memset(&values, ERASED, sizeof values);
    }

    table.key_index = values.key_index;
    std::ranges::copy(values.challenge, table.challenge);
    std::ranges::copy(values.response, table.response);
    if (write_embedded_platform_table(&table, sizeof table, PLATFORM_TABLE_CARRIER) != NVRAM_OK)
        return api.fail(lreq, VC_DIAG_OK, "%s: error writing to Bootstrap NVRAM\n", __func__);
    return HANDLER_FINISHED;
}

// Null when there is none.
const char *fault_of_carrier_table()
{
    carrier_table table{};
    bool damaged;
    if (!read_carrier_table(&table, &damaged))
        return "The vexal carrier table does not exist";
    if (std::ranges::equal(table.challenge, table.response))
        return "The challenge key and response key are equal";
    return damaged ? "The checksum of the vexal carrier table is not valid" : nullptr;
}

handler_result diag_vc_verify_auth_data(logical_request *lreq, const diag_cdb &)
{
    diag_verification_reply reply{};
    u32 count = 0;
    if (const char *fault = fault_of_carrier_table()) {
        UART_Print(0, "%s: %s\n", __func__, fault);
        reply.failures[count++] = VC_DIAG_BAD_TABLE;
    }
    for (u32 box = 0; box < MAX_BOXES; box++) {
        const u32 sep = sas_enclosure[box].drive;
        if (shelf_offers(box, SEP_FEATURE_CARRIERS) &&
            !relay_succeeds(sep, {.opcode = SCSI_BMIC_DATA_IN, .command = RELAY_CHECK_AUTHENTICATION}))
            reply.failures[count++] = sep;
    }

    reply.count = count;
    if (count != 0) {
        api.set_error(VC_DIAG_VERIFY_FAILED);
        lreq->status = STATUS_DEVICE_FAILED;
    }
    return finish_with_reply(lreq, reply);
}

constexpr diag_function functions[] = {
    {CARRIER_API_REGISTERS, CISS_BMIC_READ, diag_vc_read_registers},
    {CARRIER_API_TRAY, EITHER_WAY, diag_vc_read_write_nvram},
    {CARRIER_API_GENERATE_AUTHENTICATION, CISS_BMIC_WRITE, diag_vc_generate_auth_data},
    {CARRIER_API_RESET, CISS_BMIC_READ, diag_vc_reset_carriers},
    {CARRIER_API_LEDS, CISS_BMIC_WRITE, diag_vc_led_control},
    {CARRIER_API_VERIFY_AUTHENTICATION, CISS_BMIC_READ, diag_vc_verify_auth_data},
    {CARRIER_API_CLEAR_ACTIVITY, CISS_BMIC_WRITE, diag_vc_clear_activity_one_shot},
    {CARRIER_API_TRAY_OF_BAY, EITHER_WAY, diag_vc_read_write_nvram_box_bay},
    {CARRIER_API_ERROR, EITHER_WAY, [](auto *lreq, auto &) { return finish_with_reply(lreq, api.previous_error()); }},
    {CARRIER_API_REVISION, EITHER_WAY, [](auto *lreq, auto &) { return finish_with_reply(lreq, INTERFACE_REVISION); }},
};

}  // namespace

handler_result DiagVexalCarrierAPI(logical_request *lreq)
{
    // In CARRIER_API_TRAY_OF_BAY the target is a box, and says nothing of the drive with that number.
    const diag_cdb &cdb = diag_cdb_of(lreq);
    const bool names_drive = cdb.target < MAX_DRIVES && cdb.function != CARRIER_API_TRAY_OF_BAY;
    const u8 box = names_drive ? drive_params[cdb.target].box_index.get() : NO_BOX;
    if (box < MAX_BOXES && sas_enclosure[box].protocol == BOX_I2C_BACKPLANE_CONTROLLER) {
        UART_Print(0, "%s Invalid enclosure type. sas_enclosure[%d].protocol = %d\n", __func__, box,
                   BOX_I2C_BACKPLANE_CONTROLLER);
        return finish_command(lreq, STATUS_INVALID);
    }
    return api.serve(lreq, "Vexal Carrier", functions);
}

}  // namespace tarvo
