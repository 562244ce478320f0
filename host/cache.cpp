// The management tool's side of the cache and of the controller's parameters.
#include "host/cache.h"

#include "firmware/protocol/bmic/flush_cache_buffer.h"
#include "firmware/protocol/bmic/opcodes.h"
#include "firmware/protocol/devices/backup_controller.h"
#include "host/console.h"
#include "host/transport.h"

namespace tarvo::host {
namespace {

constexpr u8 WITHOUT_BACKUP_POWER = 0x02;  // in `cache_cfg_flags`

template <typename Layout>
Layout sense(u8 opcode, const std::string &what)
{
    const reply answer = bmic_read(opcode, sizeof(Layout));
    if (!answer)
        throw management_error("can't read " + what + ": " + answer.error);
    return answer.as<Layout>();
}

template <typename Layout>
void send(u8 opcode, const Layout &layout, const std::string &what)
{
    if (const reply answer = bmic_write(opcode, {reinterpret_cast<const u8 *>(&layout), sizeof layout}); !answer)
        throw management_error("can't " + what + ": " + answer.error);
}

}  // namespace

cache_status_reply sense_cache()
{
    return sense<cache_status_reply>(BMIC_SENSE_CACHE, "the cache's state");
}

// A cache that isn't configured gives no reason for being off. Its microcontroller shows that it is still holding on.
bool holds_foreign_data(const cache_status_reply &cache)
{
    if (cache.settings.disable_flag)
        return cache.fbwc_hw_status[PIC_STATUS_1] & (PIC_RESTORED | PIC_BROWNOUT);
    return status_of(cache).has(CACHE_STATUS_OFF_FOR_GOOD) && cache.disable_code == DISABLE_WRONG_CONFIGURATION;
}

bool waits_for_set_cache(const cache_status_reply &cache)
{
    return !is_on(cache) && !cache.settings.disable_flag && !holds_foreign_data(cache) &&
           (cache.disable_code == DISABLE_BACKUP_FAILED || cache.disable_code == DISABLE_RESTORE_FAILED);
}

// The controller uses all the memory that it has, so no sizes are named.
void set_cache(const cache_request &request)
{
    struct {
        cache_settings settings;
        le64 uncached_units;
    } const buffer = {
        {.disable_flag = !request.on,
         .uncached_map_offset = sizeof(cache_settings),
         .cache_cfg_flags = u8(request.cache_cfg_flags | (request.without_backup_power ? WITHOUT_BACKUP_POWER : 0)),
         .map_bits = MAX_UNITS,
         .settings_length = sizeof(cache_settings),
         .more_cache_cfg_flags = request.more_cache_cfg_flags},
        request.uncached_units};
    send(BMIC_SET_CACHE, buffer, "configure the cache");
}

void flush_cache(bool stay_off)
{
    send(BMIC_FLUSH_CACHE, flush_cache_buffer{.disable_flag = stay_off}, "flush the cache");
}

// No line has a block as high as this one, so only the counts are printed.
unsigned dirty_cache_lines()
{
    constexpr std::string_view COUNT = "dirty lines, tbl/usage/DQ  = ";

    std::string answer;
    const outcome asked = run_console_line("show cache_table lba=0xffffffffffffff", answer);
    const size_t at = answer.find(COUNT);
    if (!asked || at == answer.npos)
        throw management_error("the console doesn't tell what is dirty" + (asked ? "" : ": " + asked.error));
    return std::stoul(answer.substr(at + COUNT.size()));
}

controller_parameter_buffer sense_parameters()
{
    return sense<controller_parameter_buffer>(BMIC_SENSE_CTLR_PARAMS, "the controller's parameters");
}

void set_parameters(const controller_parameter_buffer &parameters)
{
    send(BMIC_SET_CTLR_PARAMS, parameters, "set the controller's parameters");
}

void raise_initial_priorities()
{
    constexpr u8 MEDIUM_PRIORITY = 64;
    controller_parameter_buffer parameters = sense_parameters();
    if (parameters.rebuild_priority != 0 || parameters.expand_priority != 0)
        return;
    parameters.rebuild_priority = parameters.expand_priority = MEDIUM_PRIORITY;
    set_parameters(parameters);
}

}  // namespace tarvo::host
