#include "host/erase.h"

#include "firmware/protocol/bmic/opcodes.h"
#include "host/management.h"

namespace tarvo::host {
namespace {

reply ask(unsigned drive, erase_word how, erase_action action)
{
    if (drive >= MAX_DRIVES)
        throw management_error("there is no such drive");
    erase_buffer request;
    request.drives[drive] = how.with(static_cast<erase_state>(action)).bits;
    return bmic_write(BMIC_ERASE, {reinterpret_cast<const u8 *>(&request), sizeof(request)});
}

}  // namespace

reply start_erase(unsigned drive, erase_word how)
{
    return ask(drive, how, erase_action::start);
}

reply stop_or_clear_erase(unsigned drive)
{
    return ask(drive, {}, erase_action::stop_or_clear);
}

erase_word sense_erase(unsigned drive)
{
    const reply answer = bmic_read(BMIC_SENSE_ERASE, sizeof(erase_buffer));
    if (!answer)
        throw management_error(answer.error);
    return {drive < MAX_DRIVES ? answer.as<erase_buffer>().drives[drive].get() : u16{0}};
}

}  // namespace tarvo::host
