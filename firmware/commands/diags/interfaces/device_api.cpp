#include "firmware/commands/diags/interfaces/device_api.h"

#include <algorithm>

#include "firmware/board/hooks.h"
#include "firmware/commands/diags/interfaces/device_command.h"
#include "firmware/commands/diags/interfaces/device_search.h"
#include "firmware/commands/diags/interfaces/shelf_elements.h"
#include "firmware/commands/diags/request.h"
#include "firmware/records/drives/device_table.h"
#include "firmware/records/drives/drive_parms.h"
#include "firmware/records/drives/pal_root.h"
#include "firmware/runtime/resource/buffers.h"
#include "firmware/runtime/resource/console_output.h"

namespace tarvo {
namespace {

constexpr u16 INTERFACE_REVISION = 2;

// ---- Any device

drive_inquiry inquiry_of(u32 device)
{
    interrupts_off lock;
    return drive_params[device].inquiry_data;
}

handler_result send_wwn(logical_request *lreq, u32 device)
{
    u8 wwn[PAL_WWN_BYTES];
    {
        interrupts_off lock;
        std::ranges::copy(pal_device(device).Path[0].WWN, wwn);
    }
    zprintbuf("Returning WWID", wwn, sizeof wwn);
    return finish_with_reply(lreq, wwn);
}

le64 BuildDriveMap(u32 device)
{
    const box_record *box = present_box(drive_params[device].box_index);
    return box ? box->drive_present_map.get() : 0;
}

// ---- Enclosure processors

request_status move_buffer(internal_op what, const diag_cdb &cdb, u8 *data, u32 bytes)
{
    constexpr u32 PIECE_BYTES = 8192;
    constexpr unsigned BUFFER_ID_SHIFT = 24;

    const u32 start = u32{static_cast<u8>(cdb.parameter)} << BUFFER_ID_SHIFT | cdb.extra;
    request_status status = STATUS_GOOD;
    for (u32 done = 0; done < bytes && !status_failed(status); done += PIECE_BYTES)
        status = internal_command2(what, cdb.target, start + done, data + done, std::min(bytes - done, PIECE_BYTES));
    return status;
}

handler_result transfer_buffer(logical_request *lreq)
{
    constexpr u8 VENDOR_MODE = 1;

    const diag_cdb &cdb = diag_cdb_of(lreq);
    const PALDeviceInfo &device = pal_device(cdb.target);
    if (!device.DevPresStatus || device.DeviceType != PAL_DEV_SES)
        return finish_command(lreq, STATUS_INVALID);
    const u32 bytes = first_segment_bytes(lreq);
    if (bytes == 0)
        return HANDLER_FINISHED;
    const owned_buffer data = SHRAM_buffer(bytes, MEM_NO_WAIT);
    if (!data.data())
        return finish_command(lreq, STATUS_INVALID);

    if (cdb.opcode != CISS_BMIC_READ) {
        bmic_fetch_parse_data(lreq, data, bytes);
        return finish_command(lreq, move_buffer(op::write_buffer(VENDOR_MODE), cdb, data, bytes));
    }
    lreq->status = move_buffer(op::read_buffer(VENDOR_MODE), cdb, data, bytes);
    return finish_with_buffer(lreq, data, bytes);
}

handler_result count_elements(logical_request *lreq, u32 sep, u8 type)
{
    if (!GetEnclosureData(sep)) {
        UART_Print(0, "BAD ENCLOSURE HANDLE\n");
        return HANDLER_FINISHED;
    }
    const u8 count = GetTotalNumberOfElements(sep, type);
    UART_Print(0, "Number of elements of type 0x%02X is %u\n", type, count);
    return finish_with_reply(lreq, count);
}

handler_result send_element_status(logical_request *lreq, u32 sep, u8 type)
{
    UART_Print(0, "Get page status of ElementType 0x%04X\n", type);
    be32 status[MAX_ELEMENTS_OF_TYPE];
    const u32 count = diag_ses_get_status_page(sep, type, status);
    return finish_with_bytes(lreq, status, count * sizeof(be32));
}

// The host sends a value for each element, and may add a mask.
handler_result set_elements(logical_request *lreq, u32 sep, u8 type)
{
    UART_Print(0, "Setting Element type 0x%02X\n", type);
    const u32 count = GetTotalNumberOfElements(sep, type);
    const size_t sent = first_segment_bytes(lreq) / sizeof(be32);
    if (count == 0 || sent < count)
        return finish_command(lreq, STATUS_INVALID);

    be32 words[MAX_ELEMENTS_OF_TYPE + 1];
    bmic_fetch_parse_data(lreq, words, sizeof words);
    const ses_bits mask = {sent > count ? words[count].get() : UINT32_MAX};
    const request_status status =
        SetSelectedEnclosureControl(sep, type, std::span(words).first<MAX_ELEMENTS_OF_TYPE>(), mask);
    return finish_command(lreq, status_failed(status) ? STATUS_FAILED : STATUS_GOOD);
}

handler_result send_expanders(logical_request *lreq, u32 sep)
{
    le16 reply[1 + MAX_DRIVES];
    u16 count = 0;
    if (GetEnclosureData(sep))
        for (u16 device = 0; device < MAX_DRIVES; device++)
            if (is_expander(pal_device(device)) && drive_params[device].box_index == drive_params[sep].box_index)
                reply[++count] = device;
    reply[0] = count;

    UART_Print(0, "NUMBER OF EXPANDERS for SEP %u = %u\n", sep, count);
    return finish_with_bytes(lreq, reply, (1u + count) * sizeof(le16));
}

diag_io_modules_reply io_modules_of(u32 sep)
{
    diag_io_modules_reply reply = {.connector = {{' ', ' '}, {' ', ' '}}};
    interrupts_off lock;
    const box_record *shelf = GetEnclosureData(sep);
    if (!shelf)
        return reply;

    reply.count = shelf->num_io_module;
    reply.present_map = shelf->io_module_present_map;
    for (u32 module = 0; module < MAX_IO_MODULES; module++)
        if (shelf->has_io_module(module))
            board_connector_name_to_qv_format(reply.connector[module], shelf->connector_name);
    return reply;
}

// ---- Expanders

constexpr u8 ANY_RATE = 0xFF;

struct phy_maps {
    u64 at_rate;
    u64 with_drives;
};

phy_maps GetExpanderMap(u32 index, u8 wanted_rate)
{
    constexpr u32 MAPPED_PHYS = 64;

    interrupts_off lock;
    PALDeviceInfo &expander = pal_device(index);
    const pal_root *root = active_path(expander).PALRootPtr;
    phy_maps maps = {};
    for (u32 phy = 0; root && phy < std::min<u32>(expander.NumPhys, MAPPED_PHYS); phy++) {
        const u16 attached = expander.PhytoIndex[phy];
        const pal_device_type type = attached == PAL_ATTACHED_CONTROLLER ? PAL_DEV_THIS_CONTROLLER
                                     : attached < MAX_DRIVES             ? pal_device(attached).DeviceType.get()
                                                                         : PAL_DEV_FORGOTTEN;
        if (type == PAL_DEV_SES || type == PAL_DEV_FORGOTTEN)
            continue;

        const u8 rate = expander.NegLinkRate[phy];
        if (rate >= root->MinSupportedLinkRate && rate <= root->MaxSupportedLinkRate &&
            (wanted_rate == ANY_RATE || rate == wanted_rate))
            maps.at_rate |= u64{1} << phy;
        if (type == PAL_DEV_SAS || type == PAL_DEV_SATA)
            maps.with_drives |= u64{1} << phy;
    }
    return maps;
}

handler_result send_phy_map(logical_request *lreq, u32 expander, u64 phy_maps::*wanted, u8 rate = ANY_RATE)
{
    const phy_maps maps = GetExpanderMap(expander, rate);
    UART_Print(0, "Expander %u PHY RATE (%u phys)\n", expander, pal_device(expander).NumPhys.get());
    UART_Print(0, "RATE MAP  = 0x%016lX\n", maps.at_rate);
    UART_Print(0, "DRIVE MAP = 0x%016lX\n", maps.with_drives);
    return finish_with_reply(lreq, le64{maps.*wanted});
}

}  // namespace

handler_result DiagDeviceApi(logical_request *lreq)
{
    const diag_cdb &cdb = diag_cdb_of(lreq);
    const u16 device = cdb.target;
    const u8 parameter = static_cast<u8>(cdb.parameter);
    if (cdb.function == DEVICE_FIND_NEXT)
        return finish_with_reply(lreq, le16{FindNextDevice(device, cdb.parameter | FILTER_PRESENT)});
    if (device >= MAX_DRIVES) {
        UART_Print(0, "BAD device number\n");
        return finish_command(lreq, STATUS_INVALID);
    }

    switch (cdb.function) {
    case DEVICE_INQUIRY:
        return finish_with_reply(lreq, inquiry_of(device));
    case DEVICE_WWN:
        return send_wwn(lreq, device);
    case DEVICE_BUFFER:
        return transfer_buffer(lreq);
    case DEVICE_COUNT_ELEMENTS:
        return count_elements(lreq, device, parameter);
    case DEVICE_ELEMENT_STATUS:
        return send_element_status(lreq, device, parameter);
    case DEVICE_SET_ELEMENTS:
        return set_elements(lreq, device, parameter);
    case DEVICE_BOX_DRIVE_MAP:
        return finish_with_reply(lreq, BuildDriveMap(device));
    case DEVICE_BOX_EXPANDERS:
        return send_expanders(lreq, device);
    case DEVICE_PHYS_WITH_DRIVES:
        return send_phy_map(lreq, device, &phy_maps::with_drives);
    case DEVICE_PHYS_IN_RANGE:
        return send_phy_map(lreq, device, &phy_maps::at_rate);
    case DEVICE_PHYS_AT_RATE:
        return send_phy_map(lreq, device, &phy_maps::at_rate, static_cast<u8>(parameter + LINK_RATE_1_5G));
    case DEVICE_IO_MODULES:
        return finish_with_reply(lreq, io_modules_of(device));
    case DEVICE_API_REVISION:
        return finish_with_reply(lreq, le16{INTERFACE_REVISION});
    default:
        return finish_command(lreq, STATUS_INVALID);
    }
}

}  // namespace tarvo
