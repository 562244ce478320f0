#include "host/program/wording.h"

#include <algorithm>

#include "firmware/base/limits.h"
#include "host/drive_firmware.h"
#include "host/program/detail.h"
#include "host/program/words.h"
#include "host/repair.h"

namespace tarvo::host {
namespace {

struct failure_row {
    std::vector<failure_reason> reasons;
    const char *text;
    bool never_served = false;
};

const failure_row FAILURES[] = {
    {{FAIL_HOT_REMOVED}, "it was pulled"},
    {{FAIL_HOST_REQUEST, FAIL_WITHOUT_SELF_TEST}, "a command from the host failed it"},
    {{FAIL_RIS_WRITE, FAIL_RIS_ERASE, FAIL_NOT_READY_FOR_SAVE}, "the configuration could not be written to it"},
    {{FAIL_REMAP, FAIL_REMAP_AT_START, FAIL_WRITE_AFTER_REMAP}, "a bad block on it could not be repaired"},
    {{FAIL_TIMEOUT, FAIL_RESET_RECOVERY}, "it stopped answering"},
    {{FAIL_FATAL_MEDIUM_ERROR, FAIL_POSITIONING_ERROR}, "its medium is damaged"},
    {{FAIL_NOT_READY, FAIL_STILL_NOT_READY, FAIL_SPIN_UP_IN_RECOVERY}, "it did not become ready"},
    {{FAIL_HARDWARE_ERROR, FAIL_UNHANDLED_SENSE, FAIL_AUTOSENSE, FAIL_REPORTED_BY_PORT},
     "it reported a hardware fault"},
    {{FAIL_ABORTED_COMMAND, FAIL_REQUEST_REFUSED}, "it kept aborting commands"},
    {{FAIL_WRITE_PROTECTED}, "it is write-protected"},
    {{FAIL_REBUILD_WRITE, FAIL_WRITE_RETRY, FAIL_MEDIA_RETEST_WRITE}, "a write to it failed"},
    {{FAIL_ADAPTER}, "its adapter failed"},
    {{FAIL_PREDICTED}, "it predicted its own failure"},
    {{FAIL_BACKGROUND_TEST}, "it failed a test"},
    {{FAIL_NO_LINK}, "its link never came up"},
    {{OFFLINE_FOR_ERASE, FAIL_AFTER_ERASE}, "it was taken out of service to be erased"},
    {{FAIL_TOO_SMALL_AT_LOAD, FAIL_TOO_SMALL_AT_HOT_PLUG, OFFLINE_TOO_SMALL},
     "it is too small for the volumes of its bay",
     true},
    {{FAIL_WRONG_TYPE_AT_LOAD, FAIL_WRONG_TYPE_AT_HOT_PLUG, OFFLINE_WRONG_TYPE, FAIL_NOT_A_DISK},
     "it is of the wrong kind for the volumes of its bay",
     true},
    {{FAIL_BLOCK_FORMAT}, "its blocks are not of 512 bytes", true},
    {{FAIL_REQUEST_SENSE_AT_START, FAIL_REQUEST_SENSE_AT_HOT_PLUG, FAIL_SPIN_UP_AT_START, FAIL_SPIN_UP_AT_HOT_PLUG},
     "it did not start",
     true},
    {{FAIL_INQUIRY, FAIL_READ_CAPACITY, FAIL_VPD_PAGE, FAIL_MODE_SENSE}, "it could not be identified", true},
};

const failure_row *row_of(failure_reason reason)
{
    const auto row = std::ranges::find_if(
        FAILURES, [=](const failure_row &it) { return std::ranges::count(it.reasons, reason) != 0; });
    return row != std::end(FAILURES) ? row : nullptr;
}

// The controller's remarks by their beginnings. One about a drive or a volume ends with its name, for which the '%'
// stands.
const std::pair<const char *, const char *> REFUSALS[] = {
    {"drive in map is not present", "there is no disk in service in %"},
    {"drive in spare map is not present", "there is no disk in service in %"},
    {"data drive in spare map", "% can't be both a member and a spare"},
    {"drive is a member of one volume and a spare", "% can't be a member of one volume and a spare of another"},
    {"check drive type", "the disks are not all of one kind"},
    {"invalid strip size", "strip= takes a power of two, in RAID 5 up to 512"},
    {"spare not large enough", "a spare must be as large as the smallest member"},
    {"spare not allowed for RAID 0", "RAID 0 has no use for a spare"},
    {"RAID 1/10 requires even", "RAID 1 needs an even number of disks"},
    {"insufficient drive count", "RAID 5 needs at least three disks"},
    {"parity drive count incorrect", "RAID 5 needs at least three disks"},
    {"multi-group but not enough", "RAID 5 needs at least three disks"},
    {"N-Way Mirroring", "a three-way mirror needs three, six or nine disks"},
    {"blocks per row too large", "the strips are too large for so many disks"},
    {"FAILED - ", "the strips are too large for so many disks"},
    {"not enough space on disks", "there is no room left on these disks"},
    {"C*H*S exceeds", "there is not that much room on these disks in one piece"},
    {"too many blocks", "there is not that much room on these disks in one piece"},
    {"new vol would overlap existing data", "% leaves no room for that"},
    {"zero size volume", "that is less than one row of strips"},
    {"Drives of one volume have", "the disks of a volume have each gone on without the others"},
    {"Set Config not available", "the volume is being moved"},
};

// Empty for a remark that isn't known.
std::string in_plain_words(const std::string &remark)
{
    for (const auto &[beginning, words] : REFUSALS) {
        if (!remark.starts_with(beginning))
            continue;
        std::string text = words;
        const size_t name = remark.find_last_of("( ") + 1;
        if (const size_t gap = text.find('%'); gap != text.npos)
            text.replace(gap, 1, remark, name, remark.find(')', name) - name);
        return text;
    }
    return {};
}

}  // namespace

bool has(const std::vector<unsigned> &drives, unsigned drive)
{
    return std::ranges::find(drives, drive) != drives.end();
}

std::string drive_list(const std::vector<unsigned> &drives)
{
    std::string text;
    for (const unsigned drive : drives)
        text += (text.empty() ? "" : ",") + drive_name(drive);
    return text;
}

std::string size_text(u64 blocks)
{
    const char *const units[] = {"KiB", "MiB", "GiB", "TiB"};
    double size = double(blocks) * BLOCK_BYTES / KiB;
    size_t unit = 0;
    for (; size >= 1024 && unit + 1 < count_of(units); unit++)
        size /= 1024;

    char text[32];
    snprintf(text, sizeof(text), "%.1f%s", size, units[unit]);
    return text;
}

std::vector<unsigned> wrong_members(const volume_info &volume)
{
    return to_list(to_mask(volume.failed_drives) & to_mask(volume.drives_to_rebuild));
}

const char *role_in(unsigned drive, const std::vector<volume_info> &volumes)
{
    if (std::ranges::any_of(volumes, [=](const volume_info &it) { return has(wrong_members(it), drive); }))
        return "wrong";
    const std::pair<std::vector<unsigned> volume_info::*, const char *> roles[] = {
        {&volume_info::failed_drives, "failed"}, {&volume_info::drives_to_rebuild, "stale"},
        {&volume_info::members, "member"},       {&volume_info::active_spares, "active-spare"},
        {&volume_info::spares, "spare"},
    };
    for (const auto &[list, role] : roles) {
        if (std::ranges::any_of(volumes, [&, drives = list](const volume_info &it) { return has(it.*drives, drive); }))
            return role;
    }
    return nullptr;
}

std::string disk_state(unsigned drive, const std::vector<volume_info> &volumes)
{
    if (identify_drive(drive)) {
        if (const char *erase = erase_state_name(drive))
            return erase;
        const char *role = role_in(drive, volumes);

        // The controller leaves a disk alone that has come with an array of its own, and the member is still missing.
        if (role && role == std::string_view("failed"))
            return "foreign";
        if (role)
            return role;
        return !disks_are_being_flashed() && carries_configuration(drive) ? "foreign" : "free";
    }

    // The reason for which the last disk left says nothing about the one that is there now.
    const failure_reason reason = last_failure_of(drive);
    if (reason == FAIL_NONE || reason == FAIL_HOT_REMOVED)
        return "settling";
    return row_of(reason) && row_of(reason)->never_served ? "refused" : "failed";
}

std::string failure_text(failure_reason reason)
{
    return row_of(reason) ? row_of(reason)->text : "the controller doesn't say why";
}

// Later checks may fail only because an earlier one has, so the first remark that is known is the one to tell.
std::string refusal_text(const std::string &log)
{
    std::string remark;
    for (const std::string_view label : {"set_cfg: ", "Set Configuration failure: "}) {
        for (size_t at = 0; (at = log.find(label, at)) != log.npos;) {
            at += label.size();
            remark = log.substr(at, log.find('\n', at) - at);
            if (const std::string text = in_plain_words(remark); !text.empty())
                return text;
        }
    }
    return remark;
}

}  // namespace tarvo::host
