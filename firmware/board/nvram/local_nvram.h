// The controller's own persistent record.
#pragma once
#include "firmware/board/nvram/nvram_access.h"
#include "firmware/protocol/nvram/nvram_layout.h"

namespace tarvo {

// Change it under the global lock, then write it whole: I2C_WriteDevice(I2C_DEV_LOCAL_NVRAM, &local_nvram_contents).
extern local_nvram_image local_nvram_contents;

extern shared<u8> nvram_init_complete;
extern nvram_flag_set powerup_nvram_flags;

inline bool nvram_ssp_initiator_flag()
{
    return local_nvram_contents.more_nvram_flags.has(MORE_NVRAM_SSP_INITIATOR);
}

inline bool nvram_certification_flag()
{
    return local_nvram_contents.nvram_flags.has(NVRAM_FLAG_CERTIFICATION_MODE);
}

// Changes part of the image and writes it, unless it already holds these bytes.
nvram_status local_nvram_write(const void *data, u32 offset, u32 length);
void local_nvram_read(void *destination, u32 offset, u32 length);

// Records the PCI slot, which is always the same for an embedded controller.
void local_nvram_pci_init();
bool local_nvram_moved_pci_slot();

// The full start of a board that keeps all its settings in NVRAM: loads the image, upgrades an old format and replaces
// a damaged one with the factory's.
void local_nvram_init();  // nothing that runs calls it

}  // namespace tarvo
