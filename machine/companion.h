// The board's controller function.
#pragma once
#include <string>

#include "platform/pci_bus.h"

namespace tarvo::machine {

class companion : public pci_function {
public:
    explicit companion(const std::string &nvram_folder);

    u32 read(unsigned bar, u32 offset, unsigned width) override;
    void write(unsigned bar, u32 offset, unsigned width, u32 value) override;
    void lose_power();
};

}  // namespace tarvo::machine
