// What tests of the host driver share: raw ioctls, attributes, messages, and a volume to work on.
#pragma once
#include "driver/ciss_ioctl.h"
#include "firmware/protocol/devices/scsi.h"
#include "host/management.h"
#include "platform/system_calls.h"
#include "tests/support/rig.h"

namespace tarvo::test {

constexpr char PROC_FILE[] = "driver/tarvo/tarvo0";

// A volume that the SCSI host shows.
inline unsigned visible_volume(host::volume_request request)
{
    const unsigned unit = host::create_volume(request);
    EXPECT_TRUE(ok(host::rescan()));
    return unit;
}

inline std::string attribute_of_host(std::string_view name)
{
    std::string text;
    EXPECT_EQ(scsi_host_attribute(*scsi_hosts().at(0), name, text), 0) << name;
    return text;
}

inline int controller_ioctl(u32 code, const user_space &space, u64 argument, caller_width width = caller_width::bits64)
{
    const std::vector<std::string> devices = character_devices();
    return devices.empty() ? -ENODEV : chardev_ioctl(devices.front(), code, space, argument, width);
}

inline passthru_command command_for(const host::lun_address &lun, const bytes &cdb, u8 direction = CISS_XFER_NONE,
                                    u8 type = CISS_TYPE_COMMAND)
{
    passthru_command command = {.CdbLength = u8(cdb.size()),
                                .TypeAttrDir = ciss_type_attr_dir(type, CISS_ATTR_SIMPLE, direction)};
    std::ranges::copy(lun, command.lun.bytes);
    std::ranges::copy(cdb, command.Cdb);
    return command;
}

// The command must reach the firmware. Returns its answer.
inline passthru_error_info pass_through(const passthru_command &command, std::span<u8> data = {})
{
    user_space space;
    passthru_request request = {command, u16(data.size()), {}, space.map(data.data(), data.size())};
    EXPECT_EQ(controller_ioctl(CISS_PASSTHRU, space, space.map(&request, sizeof(request))), 0);
    return request.command.error_info;
}

inline passthru_error_info send_message(const host::lun_address &lun, const bytes &cdb)
{
    return pass_through(command_for(lun, cdb, CISS_XFER_NONE, CISS_TYPE_MESSAGE));
}

inline bytes cdb_10(u8 opcode, u32 block, u16 count)
{
    bytes cdb(10);
    cdb[0] = opcode;
    store_be32(&cdb[2], block);
    store_be16(&cdb[7], count);
    return cdb;
}

}  // namespace tarvo::test
