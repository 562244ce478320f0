// Parameters that change a record by its table. None writes beyond the field that it names.
#include "firmware/commands/cli/requests/field_parameters.h"

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <string_view>
#include <strings.h>

#include "firmware/entry_points.h"
#include "firmware/runtime/console/arguments.h"

namespace tarvo {
namespace {

// What is left of a field, from the chosen element on.
struct place {
    const field_description *field;
    u8 *start;
    size_t elements;
};

// A name that is given in full wins over those that merely begin with it.
std::optional<place> find_field(std::string_view name, std::span<const described_record> records, const char *parameter)
{
    place found = {};
    unsigned matches = 0;
    for (const described_record &record : records) {
        for (const field_description *field = record.fields; field && field->name; field++) {
            if (strncasecmp(field->name, name.data(), name.size()) != 0)
                continue;
            found = {field, static_cast<u8 *>(record.start) + field->offset, field->count};
            if (field->name[name.size()] == '\0')
                return found;
            matches++;
        }
    }
    if (matches == 1)
        return found;
    UART_Print(0, "   %s, %s\n", matches == 0 ? "Unrecognized field name" : "Ambiguous field name abbreviation",
               parameter);
    return std::nullopt;
}

// `rest` begins behind the opening bracket. Returns what follows "]=", or null.
const char *choose_element(place &at, const char *rest, const char *parameter)
{
    const char *end = strstr(rest, "]=");
    if (!end) {
        UART_Print(0, "   Error parsing index in parameter '%s'\n", parameter);
        return nullptr;
    }

    char digits[CLI_MAX_LINE + 1];
    snprintf(digits, sizeof(digits), "%.*s", static_cast<int>(end - rest), rest);
    const std::optional<u64> index = cli_value<u64>(digits, "Index");
    if (!index || *index >= at.elements) {
        UART_Print(0, "   Index out of bounds in parameter '%s'\n", parameter);
        return nullptr;
    }
    at = {at.field, at.start + *index * at.field->width, at.elements - *index};
    return end + strlen("]=");
}

bool store(const place &at, const char *value)
{
    const size_t length = strlen(value);
    const u32 width = at.field->width;
    if (length >= 2 && value[0] == '"' && value[length - 1] == '"') {
        memcpy(at.start, value + 1, std::min(length - 2, at.elements * width));
        return true;
    }

    if (width != sizeof(u8) && width != sizeof(u16) && width != sizeof(u32) && width != sizeof(u64)) {
        sob_alert("Unsupported field length for field %s\n", at.field->name);
        return false;
    }
    const std::optional<u64> number = cli_number(value, 0, UINT64_MAX >> 8 * (sizeof(u64) - width), at.field->name);
    if (number)
        memcpy(at.start, &*number, width);
    return number.has_value();
}

bool apply(const char *text, std::span<const described_record> records, const char *parameter)
{
    const size_t name_length = strcspn(text, ".=[");
    const char mark = text[name_length];
    if (name_length == 0 || mark == '\0') {
        UART_Print(0, "   Parameter format is: field_name=value, or field.subfield=value, or array[index]=value\n");
        return false;
    }
    std::optional<place> at = find_field({text, name_length}, records, parameter);
    if (!at)
        return false;

    const char *rest = text + name_length + 1;
    if (mark == '.' && at->field->sub_table) {
        const described_record part = {at->start, at->field->sub_table};
        return apply(rest, {&part, 1}, parameter);
    }
    if (mark == '[')
        rest = choose_element(*at, rest, parameter);
    return rest && store(*at, rest);
}

}  // namespace

bool cli_parse_params(int count, char **parameters, std::span<const described_record> records)
{
    return std::all_of(parameters, parameters + count, [=](const char *text) { return apply(text, records, text); });
}

}  // namespace tarvo
