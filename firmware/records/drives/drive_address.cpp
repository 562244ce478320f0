// How the host's commands name a drive.
#include "firmware/records/drives/drive_address.h"

#include "firmware/records/requests/logical_request.h"

namespace tarvo {

namespace {

// Bus 0 is not used for drives.
constexpr u32 TARGETS_PER_BUS = 256;
constexpr u32 FIRST_BUS = 1;
constexpr u32 BUSES = 64;

constexpr unsigned CDB_DRIVE_HIGH_BYTE = 9;

}  // namespace

u8 set_lun_address(u8 *target_and_bus, u32 drive)
{
    target_and_bus[0] = static_cast<u8>(drive % TARGETS_PER_BUS);
    target_and_bus[1] = static_cast<u8>((drive / TARGETS_PER_BUS + FIRST_BUS) % BUSES);
    return target_and_bus[1];
}

u32 extract_drive_from_lun_address(const u8 *target_and_bus)
{
    return (target_and_bus[1] % BUSES - FIRST_BUS) * TARGETS_PER_BUS + target_and_bus[0];
}

u16 extract_drive_from_block(const logical_request *lreq)
{
    return static_cast<u16>(lreq->cdb[CDB_DRIVE_HIGH_BYTE] << 8 | static_cast<u8>(lreq->block >> 24));
}

}  // namespace tarvo
