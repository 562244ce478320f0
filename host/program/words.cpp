#include "host/program/words.h"

#include <charconv>
#include <optional>
#include <utility>

#include "firmware/base/limits.h"

namespace tarvo::host {
namespace {

std::optional<u64> number_in(std::string_view digits, int base)
{
    u64 value;
    const auto [end, error] = std::from_chars(digits.begin(), digits.end(), value, base);
    return error == std::errc{} && end == digits.end() ? std::optional(value) : std::nullopt;
}

bool is_blank(char character)
{
    return isspace(static_cast<u8>(character));
}

unsigned parse_device(const std::string &word, char letter, unsigned limit, const std::string &what)
{
    const bool lettered = !word.empty() && toupper(static_cast<u8>(word[0])) == letter;
    const std::optional<u64> number = number_in(std::string_view(word).substr(lettered), 10);
    if (!number || *number >= limit)
        throw user_error("'" + word + "' is not " + what);
    return *number;
}

std::string numbered(char letter, int digits, unsigned number)
{
    char name[16];
    snprintf(name, sizeof(name), "%c%0*u", letter, digits, number);
    return name;
}

}  // namespace

void require(const outcome &result)
{
    if (!result)
        throw user_error(result.error);
}

void words::skip_blanks()
{
    while (!empty() && is_blank(line_[at_]))
        at_++;
}

bool words::take_if(const std::string &word)
{
    const bool follows = !empty() && peek() == word;
    if (follows)
        take(word);
    return follows;
}

void words::expect_more(const std::string &what) const
{
    if (empty())
        throw user_error(what + " is missing after '" + line_ + "'" +
                         (others_follow_ ? ": quote a command with its words, as in 'create 1 0 1'" : ""));
}

std::string words::take(const std::string &what)
{
    expect_more(what);
    std::string word;
    bool quoted = false;
    for (; !empty() && (quoted || !is_blank(line_[at_])); at_++) {
        if (line_[at_] == '"')
            quoted = !quoted;
        else
            word += line_[at_];
    }
    if (quoted)
        throw user_error("a quote is not closed");
    skip_blanks();
    return word;
}

u64 words::take_number(const std::string &what)
{
    return parse_number(take(what), what);
}

unsigned words::take_drive()
{
    return parse_drive(take("DRIVE"));
}

unsigned words::take_volume()
{
    return parse_volume(take("VOLUME"));
}

std::string words::take_rest(const std::string &what)
{
    expect_more(what);
    return line_.substr(std::exchange(at_, line_.size()));
}

void words::expect_end() const
{
    if (!empty())
        throw user_error("'" + peek() + "' is one word too many");
}

u64 parse_number(const std::string &word, const std::string &what)
{
    const bool hex = word.starts_with("0x");
    if (const std::optional<u64> number = number_in(std::string_view(word).substr(hex ? 2 : 0), hex ? 16 : 10))
        return *number;
    throw user_error(what + " must be a number, not '" + word + "'");
}

u64 parse_size(const std::string &word)
{
    const size_t digits = std::min(word.find_first_not_of("0123456789"), word.size());
    std::string unit = word.substr(digits);
    for (char &character : unit)
        character = toupper(static_cast<u8>(character));

    const std::optional<u64> number = number_in(std::string_view(word).substr(0, digits), 10);
    const std::string prefixes[] = {"", "K", "M", "G", "T"};
    for (unsigned power = 0; number && power < count_of(prefixes); power++) {
        const std::string &prefix = prefixes[power];
        if ((unit == prefix || unit == prefix + "B" || unit == prefix + "IB") &&
            *number <= u64{INT64_MAX} >> 10 * power)
            return *number << 10 * power;
    }
    throw user_error("'" + word + "' is not a size such as 256M or 2G");
}

bytes parse_hex(const std::string &word, const std::string &what)
{
    bytes parsed;
    for (size_t at = 0; at < word.size(); at += 2) {
        const std::optional<u64> byte = number_in(std::string_view(word).substr(at, 2), 16);
        if (!byte || (word.size() > 1 && word.size() % 2))
            throw user_error(what + " must be hex bytes, not '" + word + "'");
        parsed.push_back(*byte);
    }
    return parsed;
}

unsigned parse_drive(const std::string &word)
{
    return parse_device(word, 'D', MAX_DRIVES, "a drive such as 3 or D003");
}

unsigned parse_volume(const std::string &word)
{
    const std::string what = "a volume such as U00";
    if (word.empty() || isdigit(static_cast<u8>(word[0])))
        throw user_error("'" + word + "' is not " + what);
    return parse_device(word, 'U', MAX_UNITS, what);
}

std::string drive_name(unsigned drive)
{
    return numbered('D', 3, drive);
}

std::string volume_name(unsigned unit)
{
    return numbered('U', 2, unit);
}

}  // namespace tarvo::host
