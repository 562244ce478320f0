// SENSE_CACHE and SET_CACHE.
#include "firmware/commands/bmic/cache_commands.h"

#include <optional>

#include "firmware/board/hw/board/board.h"
#include "firmware/cache/status/cache_control.h"
#include "firmware/cache/status/status_word.h"
#include "firmware/commands/bmic/handler.h"
#include "firmware/commands/diags/test_queue.h"
#include "firmware/commands/hooks.h"
#include "firmware/records/volumes/ris.h"
#include "firmware/runtime/resource/buffers.h"
#include "firmware/runtime/resource/console_output.h"

namespace tarvo {
namespace {

// The command's unit byte says which cache is meant, and there is only this one.
constexpr u8 CACHE_ON_BOARD = 0;

bool cache_type_is_known(const logical_request *lreq)
{
    if (lreq->unit != CACHE_ON_BOARD)
        sob_passfail(true, "Unknown cache type (%u)\n", lreq->unit);
    return lreq->unit == CACHE_ON_BOARD;
}

void complain(const char *text)
{
    sob_passfail(true, "Set Cache Configuration: %s\n", text);
}

bool may_set_cache(const logical_request *lreq)
{
    if (board_get_marketing_restrictions() & RESTRICT_NO_CACHE_SETTINGS)
        complain("feature not supported");
    else if (!global_ris)
        complain("No RIS");
    else if (diag_data_retention_testing())
        complain("Diag Data Retention Testing");
    else if (!cache_type_is_known(lreq))
        return false;
    else if (command_data_bytes(lreq) == 0)
        complain("No S/G information");
    else
        return true;
    return false;
}

// `sent` is what the host has sent; `settings` begins with it, and is zero where that was shorter.
std::optional<cache_configuration> parse_settings(const cache_settings &settings, std::span<const u8> sent)
{
    const ris_controller &record = global_ris->ctlr;
    cache_configuration wanted = {.disable_flag = settings.disable_flag,
                                  .read_MiB = settings.mbytes_for_read_cache,
                                  .write_MiB = settings.mbytes_for_write_cache,
                                  .uncached_units = settings.uncached_units,
                                  .cache_cfg_flags = record.cache_cfg_flags,
                                  .more_cache_cfg_flags = record.more_cache_cfg_flags};
    if (settings.settings_length >= offsetof(cache_settings, more_cache_cfg_flags))
        wanted.cache_cfg_flags = {settings.cache_cfg_flags};
    if (settings.settings_length >= sizeof settings)
        wanted.more_cache_cfg_flags = {settings.more_cache_cfg_flags};

    const size_t map_offset = settings.uncached_map_offset;
    if (map_offset == 0)
        return wanted;
    if (map_offset + std::max<size_t>(settings.map_bits / 8, sizeof(le64)) > sent.size()) {
        complain("Offset to ECDU map is invalid");
        return {};
    }
    wanted.uncached_units = *reinterpret_cast<const le64 *>(&sent[map_offset]);
    return wanted;
}

}  // namespace

handler_result bmic_sense_cache_status(logical_request *lreq)
{
    if (!cache_type_is_known(lreq))
        return finish_command(lreq, STATUS_FAILED);
    return finish_with_reply(lreq, report_cache_status());
}

handler_result bmic_set_cache_configuration(logical_request *lreq)
{
    // No offset and no map reaches further.
    constexpr u64 LONGEST_OF_USE = UINT16_MAX + UINT16_MAX / 8;

    end_diag_tests(lreq);
    if (!may_set_cache(lreq))
        return finish_command(lreq, STATUS_FAILED);

    const u32 sent = static_cast<u32>(std::min(command_data_bytes(lreq), LONGEST_OF_USE));
    const owned_buffer buffer = heap_buffer(std::max<size_t>(sent, sizeof(cache_settings)), MEM_NO_WAIT);
    if (!buffer.data()) {
        sob_passfail(true, "Set Cache Configuration: unable to allocate buffer (%u)\n", sent);
        return finish_command(lreq, STATUS_FAILED);
    }
    bmic_fetch_parse_data(lreq, buffer, sent);

    // The zeros behind a short buffer would be the order to configure the cache anew, which may give data up.
    const auto wanted = parse_settings(buffer.as<cache_settings>(), {buffer.data(), sent});
    const request_status status = !wanted                         ? STATUS_FAILED
                                  : sent < sizeof(cache_settings) ? STATUS_INVALID
                                                                  : cache_set_configuration(*wanted);
    if (status != STATUS_GOOD)
        complain("unsuccessful");
    return finish_command(lreq, status);
}

}  // namespace tarvo
