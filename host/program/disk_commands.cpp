// `erase` and `flash`, and what `devices` and `detail` say of them.
#include <fstream>

#include "firmware/protocol/devices/scsi.h"
#include "host/drive_firmware.h"
#include "host/erase.h"
#include "host/program/commands.h"
#include "host/program/consent.h"
#include "host/program/detail.h"
#include "host/program/wording.h"
#include "host/status_text.h"
#include "machine/microcode.h"

namespace tarvo::host {
namespace {

void require_disk(unsigned drive)
{
    if (!identify_drive(drive))
        throw user_error("there is no disk in service in " + drive_name(drive));
}

std::string without_padding(const char (&revision)[4])
{
    const std::string text(revision, sizeof(revision));
    return text.substr(0, text.find_last_not_of(std::string_view(" \0", 2)) + 1);
}

// Of a SATA disk's eight characters INQUIRY shows the last four, unless those are blank.
std::string revision_in_inquiry(const bytes &image)
{
    const std::string revision(image.begin(), image.begin() + machine::MICROCODE_REVISION_BYTES);
    return revision.ends_with("    ") ? revision.substr(0, 4) : revision.substr(4);
}

bytes read_image(const std::string &path)
{
    std::ifstream file(path, std::ios::binary);
    bytes image(PACKAGE_AREA_BLOCKS * BLOCK_BYTES);
    file.read(reinterpret_cast<char *>(image.data()), image.size());
    image.resize(file.gcount());
    if (!file.is_open() || file.bad())
        throw user_error("can't read " + path);
    if (image.size() % BLOCK_BYTES != 0 ||
        machine::microcode_download().take(0, image) != machine::microcode_download::state::whole)
        throw user_error(path + " is no firmware image, or a damaged one");
    return image;
}

std::string flash_failure_text(const package_failure &failure)
{
    const u32 sense_code = failure.sense_key << 16 | failure.asc << 8 | failure.ascq;
    return sense_code ? "the disk goes on with its old one: " +
                            describe_scsi_status(SCSI_WRITE_BUFFER, SCSI_STATUS_CHECK_CONDITION, sense_code)
                      : "it was interrupted, or is meant for another disk";
}

std::string package_text(const package_status_reply &package)
{
    switch (package.status.state) {
    case PACKAGE_SCHEDULED:
        return package.status.summary & PACKAGES_FLASHING_NOW ? "waiting for its turn"
                                                              : "scheduled for the next 'load'";
    case PACKAGE_FLASHING:
        return "being flashed";
    case PACKAGE_COMPLETED:
        return "flashed, in place of " + without_padding(package.status.revision_before);
    case PACKAGE_FAILED:
        return "failed: " + flash_failure_text(package.status.failure);
    case PACKAGE_CANCELLED:
        return "cancelled";
    default:
        return "on the disk, but not scheduled";
    }
}

}  // namespace

void erase_command(call &it)
{
    const unsigned drive = it.arguments.take_drive();
    const bool clear = it.arguments.take_if("clear"), forced = !clear && it.arguments.take_if("force");
    it.arguments.expect_end();
    if (clear)
        return require(stop_or_clear_erase(drive));

    // The controller would take an idle spare, but leave its configuration on it.
    require_disk(drive);
    for (const volume_info &volume : list_volumes())
        if (has(volume.members, drive) || has(volume.spares, drive))
            throw user_error(drive_name(drive) + " belongs to " + volume_name(volume.unit));
    if (!forced)
        require_consent(untaken_configurations({drive}));
    require(start_erase(drive));
    warn_of_missing_room(it.machine);
    it.answer = "'wait " + drive_name(drive) + " ERASED' follows it, and 'erase " + drive_name(drive) +
                " clear' stops it or frees the disk afterwards\n";
}

bool waits_for_load(unsigned drive)
{
    const std::optional<package_status_reply> package = sense_package(drive);
    return package && package->status.state == PACKAGE_SCHEDULED && !(package->status.summary & PACKAGES_FLASHING_NOW);
}

std::string flash_pending(unsigned drive)
{
    const std::optional<package_status_reply> package = sense_package(drive);
    if (!package)
        throw user_error(drive_name(drive) + " has no new firmware");
    if (package->status.state == PACKAGE_COMPLETED)
        return "";
    const std::string remark = "new firmware of " + drive_name(drive) + ": " + package_text(*package);
    if (package->status.state != PACKAGE_FLASHING && !(package->status.summary & PACKAGES_FLASHING_NOW))
        throw user_error(remark);
    return remark;
}

std::string erase_pending(unsigned drive)
{
    const erase_word word = sense_erase(drive);
    if (word.state() == erase_state::complete)
        return "";
    if (!word.is_under_way())
        throw user_error(word.state() == erase_state::failed ? "the erase of " + drive_name(drive) + " has failed"
                                                             : drive_name(drive) + " is not being erased");
    std::string remark = drive_name(drive) + " is ERASING " + erase_remark(drive);
    for (const volume_info &volume : list_volumes())
        if (volume.state == VOL_WRONG_REPLACE)
            return remark + ", and stands still because " + volume_name(volume.unit) + " is WRONG_REPLACE";
    return remark;
}

const char *erase_state_name(unsigned drive)
{
    const erase_word word = sense_erase(drive);
    return word.is_under_way() ? "ERASING" : word.state() == erase_state::complete ? "ERASED" : nullptr;
}

std::string erase_remark(unsigned drive)
{
    const erase_word word = sense_erase(drive);
    if (word.is_under_way())
        return "erased=" + std::to_string(word.percent()) + "%";
    return word.state() == erase_state::failed    ? "erase=failed"
           : word.state() == erase_state::aborted ? "erase=stopped"
                                                  : "";
}

void describe_erase(device_report &report, unsigned drive)
{
    const erase_word word = sense_erase(drive);
    const std::string clear = "'erase " + drive_name(drive) + " clear'";
    if (word.is_under_way()) {
        report.add("erase", std::to_string(word.percent()) + "% done");
    } else if (word.state() == erase_state::complete) {
        report.advise("Every block is zero. Pull the disk, or free it for a volume with " + clear + ".");
    } else if (word.state() != erase_state::none) {
        report.add("erase", word.state() == erase_state::failed ? "failed" : "stopped");
        report.advise("The disk may still hold data. Erase it again, or forget this with " + clear + ".");
    }
}

void flash_command(call &it)
{
    const unsigned drive = it.arguments.take_drive();
    const bytes image = read_image(it.arguments.take("FILE"));
    it.arguments.expect_end();
    require_disk(drive);

    // The package is scheduled only once all of it is on the disk.
    package_contents contents = download_in_pieces(drive, image, revision_in_inquiry(image));
    contents.descriptor.flags = PACKAGE_MAY_BE_OLDER | PACKAGE_MAY_BE_SAME;
    require(write_package(drive, lay_out(contents)));
    require(set_package_state(drive, PACKAGE_SCHEDULED));
    it.answer =
        "scheduled: 'unload', 'load', and leave the volumes alone during 'wait " + drive_name(drive) + " FLASHED'\n";
}

void describe_new_firmware(device_report &report, unsigned drive)
{
    if (const std::optional<package_status_reply> package = identify_drive(drive) ? sense_package(drive) : std::nullopt)
        report.add("new firmware", without_padding(package->descriptor.new_revision) + " " + package_text(*package));
}

}  // namespace tarvo::host
