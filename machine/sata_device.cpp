#include "machine/sata_device.h"

#include <cstring>
#include <mutex>
#include <numeric>

namespace tarvo::machine {

void sata_device::on_command(command_hook hook)
{
    auto replacement = hook ? std::make_shared<command_hook>(std::move(hook)) : nullptr;
    std::lock_guard guard(lock_);
    hook_.swap(replacement);
}

fault sata_device::fault_for(const ata_command &command) const
{
    std::unique_lock guard(lock_);
    const std::shared_ptr<command_hook> hook = hook_;
    guard.unlock();
    return hook ? (*hook)(command) : fault{};
}

void sata_device::go_silent(silence how)
{
    __atomic_store_n(&silence_, int(how), __ATOMIC_RELAXED);
}

void sata_device::reset()
{
    __atomic_add_fetch(&resets_, 1, __ATOMIC_RELAXED);
    int curable = int(silence::until_reset);
    __atomic_compare_exchange_n(&silence_, &curable, int(silence::no), false, __ATOMIC_RELAXED, __ATOMIC_RELAXED);
}

size_t bytes_in(dma_list memory)
{
    size_t bytes = 0;
    for (const iovec &piece : memory)
        bytes += piece.iov_len;
    return bytes;
}

ata_result send_data(dma_list memory, std::span<const u8> data)
{
    ata_result result;
    for (const iovec &piece : memory) {
        const size_t bytes = std::min(piece.iov_len, data.size() - result.transferred);
        memcpy(piece.iov_base, data.data() + result.transferred, bytes);
        result.transferred += bytes;
    }
    result.overflow = result.transferred < data.size();
    return result;
}

void seal(sector &data)
{
    data.back() = -std::accumulate(data.begin(), data.end() - 1, 0);
}

void identify_data::set_text(unsigned first_word, unsigned words, std::string_view text)
{
    const auto character = [text](size_t index) -> u8 { return index < text.size() ? text[index] : ' '; };
    for (unsigned i = 0; i < words; i++)
        word[first_word + i] = character(2 * i) << 8 | character(2 * i + 1);
}

void identify_data::set_number(unsigned first_word, unsigned words, u64 value)
{
    for (unsigned i = 0; i < words; i++)
        word[first_word + i] = value >> 16 * i;
}

sector identify_data::sealed() const
{
    constexpr u8 CHECKSUM_IS_VALID = 0xA5;

    sector data;
    memcpy(data.data(), word.data(), data.size());
    data[SECTOR_BYTES - 2] = CHECKSUM_IS_VALID;
    seal(data);
    return data;
}

}  // namespace tarvo::machine
