// WRITE_WELLNESS: the host tells the controller the time and how it is doing.
#pragma once
#include "firmware/base/records.h"
#include "firmware/records/requests/handler_result.h"

namespace tarvo {

// The numbers under which the BIOS knows the volumes, once the host has told them.
constexpr u8 BIOS_DRIVE_IN_USE = 0x01;

struct bios_drive {
    u8 flags;
    u8 bios_unit;
    u8 lun_address[8];
};
extern bios_drive bios_drive_map[9];
extern bool bios_drive_map_valid;

handler_result bmic_write_host_wellness(logical_request *lreq);

}  // namespace tarvo
