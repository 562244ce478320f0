#include "machine/i2c_device.h"

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <fcntl.h>
#include <system_error>
#include <unistd.h>
#include <utility>

#include "platform/log.h"

namespace tarvo::machine {

void i2c_registers::take(u8 byte)
{
    if (std::exchange(number_follows_, false))
        next_register_ = byte;
    else
        write_register(next_register_++, byte);
}

eeprom::eeprom(u8 on_bus, u8 at_address, eeprom_shape shape, std::span<const u8> factory_contents,
               const std::string &path)
    : i2c_device(on_bus, at_address), shape_(shape), contents_(factory_contents.begin(), factory_contents.end())
{
    contents_.resize(shape.bytes);
    if (path.empty())
        return;

    file_ = open(path.c_str(), O_RDWR | O_CREAT | O_CLOEXEC, 0644);
    const ssize_t found = file_ < 0 ? -1 : pread(file_, contents_.data(), contents_.size(), 0);

    // The file gets all its room now, so that no later store finds the file system full. A short write sets no errno.
    if (found >= 0)
        errno = ENOSPC;
    if (found < 0 || (found < shape.bytes && pwrite(file_, contents_.data(), shape.bytes, 0) != shape.bytes)) {
        const std::system_error failure(errno, std::generic_category(), path);
        if (file_ >= 0)
            close(file_);
        throw failure;
    }
}

eeprom::~eeprom()
{
    if (file_ >= 0)
        close(file_);
}

void eeprom::start()
{
    offset_bytes_taken_ = 0;
    page_.clear();
}

void eeprom::take(u8 byte)
{
    if (offset_bytes_taken_ < shape_.offset_bytes) {
        position_ = ((offset_bytes_taken_++ ? position_ << 8 : 0) | byte) % shape_.bytes;
        return;
    }
    if (page_.empty())
        page_.assign(&contents_[page_start()], &contents_[page_start()] + shape_.page_bytes);
    page_[position_ % shape_.page_bytes] = byte;
    position_ = page_start() + (position_ + 1) % shape_.page_bytes;
}

u8 eeprom::give()
{
    const u8 byte = contents_[position_];
    position_ = (position_ + 1) % shape_.bytes;
    return byte;
}

bool eeprom::stop()
{
    if (page_.empty())
        return false;
    store(page_start(), page_);
    page_.clear();
    pages_written_++;
    return true;
}

void eeprom::store(unsigned offset, std::span<const u8> bytes)
{
    if (offset + bytes.size() > contents_.size())
        panic("a store runs past the end of EEPROM 0x%02X", address);
    if (file_ >= 0 && pwrite(file_, bytes.data(), bytes.size(), offset) != std::ssize(bytes))
        return printk("<2>The file of EEPROM 0x%02X can't be written: %s\n", address, strerror(errno));
    std::ranges::copy(bytes, contents_.begin() + offset);
}

}  // namespace tarvo::machine
