// Management commands that the program has no use for.
#pragma once
#include <numeric>

#include "firmware/protocol/bmic/box_replies.h"
#include "firmware/protocol/bmic/opcodes.h"
#include "firmware/protocol/bmic/volume_replies.h"
#include "firmware/protocol/devices/scsi.h"
#include "firmware/protocol/events.h"
#include "tests/support/filled_volume.h"

namespace tarvo::test {

// For `volume_request::alter`, where the surface scan would make copies equal that the test wants to see differ.
inline void never_scan(config_buffer &buffer)
{
    buffer.surface_analysis_control = SURFACE_NEVER_SCAN;
}

// A save that the controller has put off is made with it.
inline void save_the_record(u8 unit = 0)
{
    EXPECT_TRUE(ok(host::bmic_write(BMIC_LABEL_UNIT, bytes_of(label_unit_request{1, "label"}), {unit})));
}

// Asks for `unit` to have this level, these members and at most these spares, at the expense or to the benefit of
// `other`.
inline host::reply change_mirror(u8 unit, u8 other, split_up_bits operation, fault_tolerance_code level, u32 members,
                                 u32 spares = ~0u)
{
    config_buffer buffer = host::sense_configuration(unit);
    buffer.configuration_flags |= CONFIG_ALLOW_ABSENT_DRIVES;
    buffer.extended_spare_assignment_map &= spares;
    buffer.split_config_sig = buffer.configuration_signature + 1000;
    buffer.configuration_signature += 1;
    buffer.split_volume_number = other;
    buffer.split_up_flags = operation;
    buffer.fault_tolerance_mode = level;
    buffer.extended_drive_assignment_map = members;
    buffer.logical_unit_physical_drive_count = static_cast<u16>(std::popcount(members));
    buffer.logical_unit_parity_drive_count = static_cast<u16>(std::popcount(members) * 2 / 3);

    const host::reply answer = host::bmic_write(BMIC_SPLIT_RESYNC, bytes_of(buffer), {unit});
    EXPECT_TRUE(ok(host::rescan()));
    return answer;
}

inline host::reply renumber(const std::vector<std::pair<u8, u8>> &new_and_old)
{
    reorder_units_request request{};
    std::iota(std::begin(request.old_unit), std::end(request.old_unit), 0);
    for (const auto &[number, old] : new_and_old)
        request.old_unit[number] = old;

    const host::reply answer = host::bmic_write(BMIC_REORDER_UNITS, bytes_of(request));
    EXPECT_TRUE(ok(host::rescan()));
    return answer;
}

inline subsystem_reply sense_subsystem()
{
    const host::reply answer = host::bmic_read(BMIC_SENSE_SUBSYS, sizeof(subsystem_reply));
    EXPECT_TRUE(ok(answer));
    return answer.as<subsystem_reply>();
}

inline host::reply notify_on_event(u32 options)
{
    host::command command{.cdb = {SCSI_BMIC_DATA_IN, 0, 0, 0, 0, 0, BMIC_NOTIFY_ON_EVENT, 2, 0, 0},
                          .in_bytes = sizeof(event_notify_record)};
    store_be32(&command.cdb[2], options);
    return host::ciss(host::CONTROLLER_LUN, command);
}

}  // namespace tarvo::test
