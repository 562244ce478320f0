// An optical drive with an empty tray: something on a port that is not a disk.
#pragma once
#include "machine/sata_device.h"

namespace tarvo::machine {

class atapi_drive : public sata_device {
public:
    u32 signature() const override;
    ata_result execute(const ata_command &command, dma_list memory, u32 only_blocks) override;

private:
    ata_result packet(const ata_command &command, dma_list memory);
    ata_result refuse(u8 key, u8 code);

    u8 sense_key_ = 0;
    u8 sense_code_ = 0;
};

}  // namespace tarvo::machine
