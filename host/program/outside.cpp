#include "host/program/outside.h"

#include "firmware/base/limits.h"
#include "host/program/words.h"

namespace tarvo::host {

bytes read_blocks_of(const machine::disk_image &image, u64 block, u64 count)
{
    bytes data(count * BLOCK_BYTES);
    const iovec memory{data.data(), data.size()};
    return image.read(block, {&memory, 1}) ? data : bytes();
}

std::vector<outside_disk> disks_outside(const installation &machine, const volume_info &volume)
{
    std::vector<outside_disk> disks;
    for (const std::string &path : machine.images_outside())
        machine.look_at_image(path, [&](const machine::disk_image &image) {
            const bytes record = record_of_newcomer(
                image.blocks(), [&](u64 block, u64 count) { return read_blocks_of(image, block, count); });
            if (const std::optional<past_service> service = service_of(record, volume))
                disks.push_back({path, *service});
        });
    return disks;
}

std::vector<outside_disk> disks_with_unserved_data(const installation &machine, const volume_info &volume)
{
    std::vector<outside_disk> disks = disks_outside(machine, volume);
    std::erase_if(disks, [&](const outside_disk &it) {
        return !it.service.had_data || (!is_down(volume) && !it.service.has_gone_on);
    });
    return disks;
}

std::string names_of(const std::vector<unsigned> &drives, const std::vector<outside_disk> &outside,
                     const installation &machine)
{
    std::string text;
    for (const unsigned drive : drives) {
        std::string images;
        for (const outside_disk &disk : outside)
            if (disk.service.drive == drive)
                images += (images.empty() ? "" : " or ") + disk.image;
        const bool is_plain = images.empty() || images == machine.image_in(drive);
        text += (text.empty() ? "" : ",") + drive_name(drive) + (is_plain ? "" : " (" + images + ")");
    }
    return text;
}

}  // namespace tarvo::host
