#include "firmware/commands/bmic/maintenance/blink_commands.h"

#include <algorithm>

#include "firmware/bkgnd/health/drive_test.h"
#include "firmware/commands/bmic/handler.h"
#include "firmware/drives/encl/drive_leds.h"
#include "firmware/runtime/rtos_lin/rtos.h"

namespace tarvo {
namespace {

constexpr u32 TICKS_PER_TENTH = TICKS_PER_SECOND / 10;
constexpr u32 BASIC_BYTES = offsetof(blink_record, drive);

// Fills `drive`, and returns how many of its entries the host has given.
u32 fetch_map(logical_request *lreq, blink_record &request)
{
    const u64 sent = command_data_bytes(lreq);
    const u32 offset = request.extended_map_offset;
    const u32 count = request.extended_map_count;
    if (sent > BASIC_BYTES && offset != 0 && count <= MAX_DRIVES && offset + count <= sent) {
        MEM_SGHostCopy(lreq, request.drive, count, offset, SGCOPY_FROM_HOST | SGCOPY_DIRECT);
        return count;
    }
    request.extended_map_offset = 0;
    std::ranges::copy(request.basic_map, request.drive);
    return MAX_DRIVES;
}

}  // namespace

handler_result bmic_blink_drive_leds(logical_request *lreq)
{
    blink_record request;
    bmic_fetch_parse_data(lreq, &request, BASIC_BYTES);
    const u32 given = fetch_map(lreq, request);
    request.duration = std::min<u32>(request.duration, UINT32_MAX / TICKS_PER_TENTH) * TICKS_PER_TENTH;
    request.elapsed = 0;

    interrupts_off lock;
    std::copy(blink_data->drive + given, std::end(blink_data->drive), request.drive + given);
    // Nothing would ever end a blinking without a duration.
    if (request.duration == 0)
        std::ranges::fill(request.drive, 0);

    *blink_data = request;
    blink_start_time = OS_time_get();
    drive_test_needed = std::ranges::any_of(request.drive, [](u8 wish) { return wish & BLINK_TESTS; });
    update_locate_leds();
    return HANDLER_FINISHED;
}

handler_result bmic_sense_blinking_drive_leds(logical_request *lreq)
{
    blink_record reply;
    {
        interrupts_off lock;
        reply = *blink_data;
    }
    reply.duration = reply.duration / TICKS_PER_TENTH;
    reply.elapsed = reply.elapsed / TICKS_PER_TENTH;
    reply.extended_map_offset = BASIC_BYTES;
    reply.extended_map_count = MAX_DRIVES;
    reply.reply_length = sizeof reply;
    reply.reply_map_offset = BASIC_BYTES;
    std::ranges::copy(reply.drive, reply.basic_map);
    return finish_with_reply(lreq, reply);
}

}  // namespace tarvo
