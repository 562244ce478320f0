// The bits of a line's two bytes, by name and counted.
#pragma once
#include "platform/types.h"

namespace tarvo {

constexpr unsigned LINE_BITS = 8;
constexpr const char *usage_bit_names[LINE_BITS] = {"Locked", "R_Lock", "F_Lock", "Dirty_",
                                                    "Stuck_", "ECCErr", "DMA_Wr", "DMA_Rd"};
constexpr const char *flag_bit_names[LINE_BITS] = {"FSkipped", "Priority", "NoNewWrt", "FRd_Pend",
                                                   "F_Rd_Err", "LPDirty",  "Rsvd6",    "Rsvd7"};

struct bit_counts {
    u32 of_bit[LINE_BITS];
    u32 with_any;

    void add(u8 bits)
    {
        with_any += bits != 0;
        for (unsigned bit = 0; bit < LINE_BITS; bit++)
            of_bit[bit] += bits >> bit & 1;
    }
};

}  // namespace tarvo
