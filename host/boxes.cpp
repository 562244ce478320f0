#include "host/boxes.h"

#include "firmware/protocol/bmic/blink_record.h"
#include "firmware/protocol/bmic/identify_physical_drive_reply.h"
#include "firmware/protocol/bmic/opcodes.h"
#include "firmware/protocol/devices/scsi.h"
#include "host/management.h"
#include "host/transport.h"

namespace tarvo::host {
namespace {

reply accepted(reply answer)
{
    if (!answer)
        throw management_error(answer.error);
    return answer;
}

}  // namespace

drive_place place_of(unsigned drive)
{
    constexpr u8 IN_NO_BOX = 255;
    const auto identity =
        accepted(bmic_read(BMIC_ID_PHYS_DRIVE, sizeof(identify_physical_drive_reply), {.drive = u16(drive)}))
            .as<identify_physical_drive_reply>();

    drive_place place = {{identity.phys_connector, sizeof identity.phys_connector}, {}, identity.phys_bay_in_box};
    if (identity.box_index != IN_NO_BOX)
        place.box = identity.phys_box_on_port;
    return place;
}

box_reply sense_box(unsigned box_index)
{
    command sense{.cdb = {SCSI_BMIC_DATA_IN, 0, 0, 0, 0, u8(box_index), BMIC_SENSE_BUS_PARAMS, 0, 0, 0},
                  .in_bytes = sizeof(box_reply)};
    store_be16(&sense.cdb[7], sizeof(box_reply));
    return accepted(ciss(CONTROLLER_LUN, sense)).as<box_reply>();
}

void locate_drive(unsigned drive, u32 seconds)
{
    blink_record request{};
    request.duration = 10 * seconds;
    request.basic_map[drive] = BLINK_LOCATE;
    accepted(bmic_write(BMIC_BLINK_DRIVE_LEDS, {reinterpret_cast<const u8 *>(&request), sizeof request}));
}

}  // namespace tarvo::host
