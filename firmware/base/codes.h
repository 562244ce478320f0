// The number behind a code that has a type of its own.
#pragma once
#include <type_traits>

namespace tarvo {

// For the places where a code is printed, put into an event, or indexes a table.
template <typename Code>
constexpr std::underlying_type_t<Code> code_of(Code code)
{
    return static_cast<std::underlying_type_t<Code>>(code);
}

}  // namespace tarvo
