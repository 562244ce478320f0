#include "host/drive_firmware.h"

#include <cstring>

#include "firmware/base/crc32.h"
#include "firmware/protocol/bmic/opcodes.h"
#include "firmware/protocol/devices/scsi.h"
#include "host/management.h"

namespace tarvo::host {
namespace {

constexpr size_t SEGMENT_BYTES = 48 * KiB;

// So large that the commands for the longest image fit into the head of the package.
constexpr size_t PIECE_BYTES = 64 * KiB;

package_command write_buffer(size_t offset, size_t length)
{
    constexpr u8 PIECE_AND_SAVE = 0x07, CDB_BYTES = 10;
    package_command command{.kind = PACKAGE_DRIVE_COMMAND,
                            .data_offset = offset,
                            .data_length = length,
                            .attempts = 1,
                            .cdb_length = CDB_BYTES,
                            .cdb = {SCSI_WRITE_BUFFER, PIECE_AND_SAVE}};
    store_be24(&command.cdb[3], offset);
    store_be24(&command.cdb[6], length);
    return command;
}

bytes inquire(unsigned drive, u8 page, u8 length)
{
    reply answer = ciss(drive_lun(drive), {{SCSI_INQUIRY, page != 0, page, 0, length, 0}, length});
    if (!answer)
        throw management_error("the disk doesn't say who it is: " + answer.error);
    answer.data.resize(length);
    return answer.data;
}

}  // namespace

package_contents download_in_pieces(unsigned drive, const bytes &image, const std::string &revision)
{
    constexpr size_t VENDOR_AT = 8, PRODUCT_AT = 16, REVISION_AT = 32, SERIAL_NUMBER_AT = 4;
    const bytes standard = inquire(drive, 0, 96), serial = inquire(drive, VPD_SERIAL_NUMBER, 64);

    package_contents contents{.image = image};
    package_descriptor &descriptor = contents.descriptor;
    revision.copy(descriptor.new_revision, sizeof(descriptor.new_revision));
    memcpy(descriptor.format, NEWEST_PACKAGE_FORMAT, sizeof(descriptor.format));
    memcpy(descriptor.vendor, &standard[VENDOR_AT], sizeof(descriptor.vendor));
    memcpy(descriptor.product, &standard[PRODUCT_AT], sizeof(descriptor.product));
    memcpy(descriptor.running_revision, &standard[REVISION_AT], sizeof(descriptor.running_revision));
    memcpy(descriptor.serial_number, &serial[SERIAL_NUMBER_AT],
           std::min<size_t>(serial[SERIAL_NUMBER_AT - 1], sizeof(descriptor.serial_number)));

    for (size_t offset = 0; offset < image.size(); offset += PIECE_BYTES)
        contents.commands.push_back(write_buffer(offset, std::min(PIECE_BYTES, image.size() - offset)));
    return contents;
}

bytes lay_out(const package_contents &contents)
{
    const size_t list_bytes = contents.commands.size() * sizeof(package_command);
    if (sizeof(package_front) + list_bytes > PACKAGE_HEAD_BYTES ||
        PACKAGE_HEAD_BYTES + contents.image.size() > PACKAGE_AREA_BLOCKS * BLOCK_BYTES)
        throw management_error("the image is too large for the room that a disk has for it");

    package_front front{
        .header = {.magic = PACKAGE_MAGIC,
                   .length = sizeof(package_header),
                   .status = {offsetof(package_front, status), sizeof(package_status)},
                   .commands = {offsetof(package_front, descriptor), sizeof(package_descriptor) + list_bytes},
                   .image = {PACKAGE_HEAD_BYTES, contents.image.size(),
                             crc32(contents.image.data(), contents.image.size())}},
        .status = {.length = sizeof(package_status), .state = contents.state},
        .descriptor = contents.descriptor};
    front.descriptor.length = front.descriptor.first_command = sizeof(package_descriptor);
    front.descriptor.command_count = contents.commands.size();
    front.descriptor.command_bytes = sizeof(package_command);

    bytes package(PACKAGE_HEAD_BYTES + contents.image.size());
    memcpy(package.data(), &front, sizeof(front));
    std::ranges::copy(contents.commands, reinterpret_cast<package_command *>(&package[sizeof(front)]));
    std::ranges::copy(contents.image, package.begin() + PACKAGE_HEAD_BYTES);
    seal_package(package);
    return package;
}

void seal_package(bytes &package)
{
    package_header &header = *reinterpret_cast<package_header *>(package.data());
    for (package_region *region : {&header.status, &header.commands})
        if (region->end() <= package.size())
            region->crc = crc32(package.data() + region->offset, region->length);
    header.crc = crc32(&header.status, sizeof(header) - offsetof(package_header, status));
}

reply write_package(unsigned drive, const bytes &package)
{
    const size_t segments = div_round_up(package.size(), SEGMENT_BYTES);
    reply answer;
    for (size_t i = 0; i < segments && answer; i++) {
        const std::span rest = std::span(package).subspan(i * SEGMENT_BYTES);
        answer = bmic_write(BMIC_WRITE_DRIVE_FW_UPDATE, rest.first(std::min(rest.size(), SEGMENT_BYTES)),
                            {.parameter = package_segment_parameter(drive, i + 1, segments)});
    }
    return answer;
}

reply set_package_state(unsigned drive, u32 request)
{
    return bmic_write(BMIC_SET_DRIVE_FW_STATUS, le32{request}.bytes, {.drive = u16(drive)});
}

std::optional<package_status_reply> sense_package(unsigned drive)
{
    const reply answer = bmic_read(BMIC_SENSE_DRIVE_FW_STATUS, BLOCK_BYTES, {.drive = u16(drive)});
    const auto found = answer.as<package_status_reply>();
    return answer && found.status.length != 0 ? std::optional(found) : std::nullopt;
}

bool disks_are_being_flashed()
{
    return bmic_read(BMIC_SENSE_DRIVE_FW_STATUS, BLOCK_BYTES).as<package_status>().summary & PACKAGES_FLASHING_NOW;
}

}  // namespace tarvo::host
