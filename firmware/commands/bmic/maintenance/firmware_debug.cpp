// The sub-commands of FIRMWARE_DEBUG. Each tells whether it has succeeded.
#include "firmware/commands/bmic/maintenance/firmware_debug.h"

#include <algorithm>
#include <cstring>

#include "firmware/base/codes.h"
#include "firmware/board/hw/board/board.h"
#include "firmware/board/hw/sensors/sensors.h"
#include "firmware/commands/bmic/handler.h"
#include "firmware/drives/drive/drive_specific.h"
#include "firmware/protocol/bmic/component_buffers.h"
#include "firmware/records/drives/device_table.h"
#include "firmware/records/drives/drive_parms.h"
#include "firmware/records/memory_pools.h"
#include "firmware/runtime/resource/console_output.h"
#include "firmware/runtime/resource/xrram.h"

namespace tarvo {
namespace {

bool has_room(const logical_request *lreq, u16 bytes)
{
    return bmic_is_transfer_length_correct(lreq->command, static_cast<u32>(lreq->block),
                                           static_cast<u16>(lreq->block_count), bytes);
}

template <typename Reply>
bool answer(logical_request *lreq, const Reply &reply)
{
    if (!has_room(lreq, sizeof reply))
        return false;
    send_reply(lreq, reply);
    return true;
}

bool sensor_exists(u32 index)
{
    if (!sensor_index_is_valid(index))
        UART_Print(0, "sensor index %u is not valid\n", index);
    return sensor_index_is_valid(index);
}

bool override_sensor(logical_request *lreq)
{
    const auto asked = fetch_command_data<debug_sensor_override>(lreq);
    if (asked.mode > OVERRIDE_SUBTRACT) {
        UART_Print(0, "override_command not found\n");
        return false;
    }
    u32 reading;
    return sensor_override(asked.index, asked.mode == OVERRIDE_NONE ? 0 : asked.value.get()) == HAL_OK &&
           sensor_read(asked.index, &reading) == HAL_OK;
}

bool describe_sensor(logical_request *lreq, u32 index)
{
    if (!has_room(lreq, sizeof(debug_sensor_reply)) || !sensor_exists(index))
        return false;

    debug_sensor_reply reply = {.location = sensor_loc(index),
                                .maximum = static_cast<u32>(sensor_maximum(index)),
                                .last_reading = static_cast<u32>(sensor_last_reading(index)),
                                .sensor_class = code_of(sensor_class(index)),
                                .ocsd_location = sensor_loc_ocsd(index)};
    memcpy(reply.name, sensor_at(index).name, sizeof(reply.name));
    u32 reading;
    (void)sensor_read(index, &reading);  // a failure shows in the count
    reply.reading = reading;
    reply.read_failures = sensor_read_fail_count(index);
    return answer(lreq, reply);
}

bool set_sensor_failures(u32 index, u8 count)
{
    if (!sensor_exists(index))
        return false;
    sensor_set_read_fail_count(index, count);
    return true;
}

bool describe_pool(logical_request *lreq, u8 pool)
{
    if (pool > MEM_PREQS) {
        UART_Print(0, "segment %u is not valid\n", pool);
        return false;
    }
    mem_info info{};
    get_mem_info(&info, pool);
    const u32 used = info.size - info.available;
    return answer(lreq, debug_memory_reply{info.size, info.available, used,
                                           info.size != 0 ? static_cast<u32>(u64{used} * 100 / info.size) : 0,
                                           info.largest, pool == MEM_XRRAM ? get_xrram_sector_size_in_bytes() : 0});
}

debug_link_rates_reply link_rates()
{
    debug_link_rates_reply reply{};
    for (u32 phy = 0; phy < std::min<u32>(board_get_number_of_phys(), std::size(reply.rate)); phy++)
        if (const u32 physical = board_logical_to_physical_phy(phy); physical < PAL_MAX_CTLR_PHYS)
            reply.rate[phy] = PALMGR.PhyNegLinkRate[physical];
    return reply;
}

bool describe_bandwidth(logical_request *lreq, unsigned drive)
{
    if (drive >= MAX_DRIVES)
        return false;
    drive_specific_record record{};
    (void)drive_specific_read(drive, &record);  // without one it stays zero

    const measured_bandwidth &known = drive_params[drive].bandwidth;
    const stored_bandwidth &stored = record.bandwidth;
    return answer(
        lreq, debug_bandwidth_reply{{known.reading, known.test_state, static_cast<u8>(known.link_limiting_rate)},
                                    {stored.reading, stored.test_state, static_cast<u8>(stored.link_limiting_rate)}});
}

bool run_subcommand(logical_request *lreq)
{
    switch (lreq->block) {
    case DEBUG_OVERRIDE_SENSOR:
        return override_sensor(lreq);
    case DEBUG_READ_SENSOR:
        return describe_sensor(lreq, lreq->unit);
    case DEBUG_STATIC_POWER:
        return answer(lreq, le32{board_static_power()});
    case DEBUG_SET_SENSOR_FAILURES:
        return set_sensor_failures(lreq->unit, lreq->cdb[9]);
    case DEBUG_MEMORY:
        return describe_pool(lreq, lreq->unit);
    case DEBUG_LINK_RATES:
        return answer(lreq, link_rates());
    case DEBUG_DRIVE_BANDWIDTH:
        return describe_bandwidth(lreq, lreq->unit);
    case DEBUG_PHY_COUNT:
        return answer(lreq, board_get_number_of_phys());

    // This controller has no power test, one power setting, and measures no bandwidth.
    case DEBUG_POWER_TEST_STATIC:
        return answer(lreq, le64{0});
    case DEBUG_MAX_BANDWIDTH:
        return answer(lreq, le32{UINT32_MAX});
    case DEBUG_RUN_BANDWIDTH_TESTS:
    case DEBUG_CLEAR_BANDWIDTHS:
        return true;
    case DEBUG_POWER_TEST_STATE:
    case DEBUG_POWER_TEST_STATELESS:
    case DEBUG_NEW_POWER_SETTING:
    case DEBUG_OVERRIDE_BANDWIDTH:
        return false;

    default:
        UART_Print(0, "firmware debug subcommand %lu not found\n", lreq->block);
        return false;
    }
}

}  // namespace

handler_result bmic_firmware_debug(logical_request *lreq)
{
    return finish_command(lreq, run_subcommand(lreq) ? STATUS_GOOD : STATUS_FAILED);
}

}  // namespace tarvo
