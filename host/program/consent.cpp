#include "host/program/consent.h"

#include "host/erase.h"
#include "host/program/wording.h"
#include "host/program/words.h"
#include "host/repair.h"

namespace tarvo::host {

void require_consent(const std::vector<std::string> &costs)
{
    std::string text;
    for (const std::string &cost : costs)
        text += (text.empty() ? "" : "; ") + cost;
    if (!text.empty())
        throw user_error(text + ": add 'force' if that is meant");
}

std::vector<std::string> untaken_configurations(const std::vector<unsigned> &drives)
{
    const std::vector<volume_info> volumes = list_volumes();
    std::vector<std::string> costs;
    for (const unsigned drive : drives)
        if (identify_drive(drive) && !role_in(drive, volumes) && !sense_erase(drive).is_under_way() &&
            carries_configuration(drive))
            costs.push_back(drive_name(drive) + " holds a configuration that the controller has not taken, and would " +
                            "lose it");
    return costs;
}

std::vector<std::string> costs_of_configuring(const std::vector<unsigned> &drives)
{
    std::vector<std::string> costs = untaken_configurations(drives);
    for (const unsigned drive : drives)
        if (sense_erase(drive).is_under_way())
            costs.push_back(drive_name(drive) + " is being erased, and that would stop");
    for (const volume_info &volume : list_volumes())
        if (volume.state == VOL_WRONG_REPLACE)
            costs.push_back(volume_name(volume.unit) +
                            " is WRONG_REPLACE, and the change would be saved over what its " +
                            "disks hold (see 'detail " + volume_name(volume.unit) + "')");
    return costs;
}

}  // namespace tarvo::host
