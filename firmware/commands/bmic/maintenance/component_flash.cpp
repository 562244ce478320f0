// COMPONENT_FLASH finds the target, and keeps the host and the background work away while the microcontroller's own
// module checks the image and programs it.
#include "firmware/commands/bmic/maintenance/component_flash.h"

#include <cstring>
#include <string_view>

#include "firmware/bkgnd/hooks.h"
#include "firmware/board/hw/gb/backup_power.h"
#include "firmware/cache/cache_memory.h"
#include "firmware/cache/status/cache_control.h"
#include "firmware/commands/bmic/handler.h"
#include "firmware/commands/hooks.h"
#include "firmware/drives/encl/carrier/carrier_flash.h"
#include "firmware/drives/encl/i2c_backplane/backplane_bus.h"
#include "firmware/drives/encl/i2c_backplane/tully_flash.h"
#include "firmware/protocol/bmic/component_buffers.h"
#include "firmware/records/drives/boxes.h"
#include "firmware/records/drives/device_table.h"
#include "firmware/records/drives/drive_address.h"
#include "firmware/records/drives/drive_parms.h"
#include "firmware/runtime/resource/buffers.h"
#include "firmware/runtime/resource/rom_layout.h"
#include "firmware/volumes/ris/ris_update.h"

namespace tarvo {
namespace {

// The cache module's image ends at the first byte of 0xFF, and the host may have sent none.
constexpr u32 PADDING_BYTES = 64;

template <typename Program>
[[nodiscard]] request_status undisturbed(logical_request *lreq, Program program)
{
    // Only the cache module cares whether the cache could be drained, and it looks for itself.
    const standstill quiet(lreq);
    const bool programmed = program();
    surface_restart();
    return programmed ? STATUS_GOOD : STATUS_FAILED;
}

[[nodiscard]] request_status flash_cache_module(logical_request *lreq, const u8 *image)
{
    if (!cache_board_present())
        return STATUS_INVALID;

    // A microcontroller that is left in its boot loader takes any version.
    RLOT_ADDR_FLASH_PIC_FW = image;
    const bool force = !gb_verify_pic_loaded_image();
    const request_status status = gb_validate_pic_flash_fw(force)
                                      ? undisturbed(lreq, [=] { return reflash_backup_controller(force) == HAL_OK; })
                                      : STATUS_INVALID;
    RLOT_ADDR_FLASH_PIC_FW = nullptr;
    return status;
}

bool box_is(unsigned box, box_protocol protocol)
{
    interrupts_off lock;
    return box < MAX_BOXES && sas_enclosure[box].present && sas_enclosure[box].protocol == protocol;
}

[[nodiscard]] request_status flash_backplane(logical_request *lreq, unsigned box, std::string_view image)
{
    if (box >= MAX_I2C_SIGNAL_GROUPS || !box_is(box, BOX_I2C_BACKPLANE_CONTROLLER))
        return STATUS_INVALID;
    return undisturbed(lreq,
                       [=] { return tully_backplane_pic_flash(tully_signal_group_to_handle_map[box], image, true); });
}

[[nodiscard]] request_status flash_carrier(logical_request *lreq, unsigned drive, std::string_view image)
{
    if (drive >= PALMGR.MaxDrivesOnCtlr || !drive_params[drive].drive_present ||
        !box_is(drive_params[drive].box_index, BOX_I2C_CARRIERS))
        return STATUS_INVALID;
    return undisturbed(lreq, [=] { return online_vexal_carrier_flash(drive, image); });
}

}  // namespace

handler_result bmic_component_flash(logical_request *lreq)
{
    const u32 length = lreq->block_count;
    if (length == 0 || length > LONGEST_COMPONENT_IMAGE)
        return finish_command(lreq, STATUS_INVALID);
    const owned_buffer buffer = heap_buffer(length + PADDING_BYTES);
    bmic_fetch_parse_data(lreq, buffer, length);
    memset(buffer + length, 0xFF, PADDING_BYTES);

    const std::string_view image(&buffer.as<char>(), length);
    const unsigned target = extract_drive_from_block(lreq);
    switch (static_cast<u8>(lreq->block >> 16)) {
    case COMPONENT_CACHE_MODULE:
        return finish_command(lreq, flash_cache_module(lreq, buffer));
    case COMPONENT_BACKPLANE:
        return finish_command(lreq, flash_backplane(lreq, target, image));
    case COMPONENT_CARRIER:
    case COMPONENT_CARRIER_TOO:
        return finish_command(lreq, flash_carrier(lreq, target, image));
    default:
        return finish_command(lreq, STATUS_INVALID);
    }
}

}  // namespace tarvo
