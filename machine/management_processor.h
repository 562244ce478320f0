// The server's management processor, as far as the controller knows it: it leaves a command in the window that the two
// share, hands the window over, and waits for it to come back. It needs no host, and outlives the module.
#pragma once
#include <atomic>
#include <optional>
#include <span>
#include <vector>

#include "firmware/protocol/management_processor/window.h"

namespace tarvo::machine {

// One thread at a time may use it.
class management_processor {
public:
    // In the ownership word. No PCI slot has this number.
    static constexpr u16 OWNER_ID = 0x0100;

    // The controller's slot until the host names another.
    static constexpr u8 EMBEDDED_SLOT = 31;

    // Behind the longest reply.
    static constexpr u32 DATA_OFFSET = 512;

    struct answer {
        ErrorInfo error_info;
        std::vector<u8> data;
    };

    // Takes the window for itself.
    void power_on(u64 window_address, u32 window_bytes);

    // From any thread. A command that has not been taken yet is handed to the new slot.
    void set_controller_slot(u8 slot) { slot_ = slot; }

    // A command with its data, if it has any, at DATA_OFFSET. Tests may spoil it before they hand it over.
    CommandList_struct command(const ciss_lun &lun, std::span<const u8> cdb, ciss_direction direction,
                               u32 data_bytes) const;

    void hand_over(const CommandList_struct &command, std::span<const u8> data = {});

    // Nothing when the window is still the controller's after that time.
    std::optional<answer> await(double seconds);

    // Gives the command up.
    void take_back();

    std::span<u8> window() const { return window_; }

private:
    std::atomic_ref<u32> ownership() const;

    std::span<u8> window_;
    std::atomic<u8> slot_{EMBEDDED_SLOT};
    u32 data_bytes_ = 0;
};

}  // namespace tarvo::machine
