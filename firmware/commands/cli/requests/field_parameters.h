// Parameters of the form field=value, field.part=value and field[index]=value, which change a record by its table.
#pragma once
#include <span>

#include "firmware/runtime/console/dump.h"

namespace tarvo {

struct described_record {
    void *start;
    const field_description *fields;  // null: it has none
};

// A name may be cut short as long as it fits only one field of all the records. A value is a number, or a text in
// quotes. False, after saying why, at the first parameter that is refused.
[[nodiscard]] bool cli_parse_params(int count, char **parameters, std::span<const described_record> records);

}  // namespace tarvo
