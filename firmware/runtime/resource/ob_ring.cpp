#include "firmware/runtime/resource/ob_ring.h"

#include <algorithm>
#include <cstring>

namespace tarvo {
namespace {

// The room in front of the reader that is furthest behind.
u32 room_before_readers(const ob_ring &ring)
{
    u32 room = ring.size;
    for (u32 i = 0; i < ring.reader_count; i++)
        room = std::min(room, ring.size - (ring.total - ring.readers[i].consumed));
    return room;
}

// Hands out up to one line of the `available` bytes at the reader's position, which don't cross the buffer's end.
u32 consume_piece(ob_ring &ring, ob_reader &reader, char *buffer, u32 length, u32 available)
{
    const char *text = ring.buffer + reader.position;
    const u32 limit = std::min(length, available);
    const char *newline = static_cast<const char *>(memchr(text, '\n', limit));

    u32 placed = newline ? static_cast<u32>(newline - text) : limit;
    u32 consumed = placed;
    memcpy(buffer, text, placed);

    // A line end that doesn't fit stays for the next call.
    if (newline && (!reader.crlf || placed + 1 < length)) {
        if (reader.crlf)
            buffer[placed++] = '\r';
        buffer[placed++] = '\n';
        consumed++;
    }

    reader.position = (reader.position + consumed) % ring.size;
    reader.consumed += consumed;
    return placed;
}

}  // namespace

void ob_put_data(ob_ring *ring, u32 length, const char *text)
{
    if (!ring || !ring->valid || !ring->enabled || !ring->buffer)
        return;

    const u32 free = ring->size - ring->used;
    if (length > free) {
        if (!ring->overwrite)
            return;
        length = std::min(length, room_before_readers(*ring));
        const u32 dropped = length > free ? length - free : 0;
        ring->start = (ring->start + dropped) % ring->size;
        ring->used -= dropped;
    }

    const u32 before_end = std::min(length, ring->size - ring->write);
    memcpy(ring->buffer + ring->write, text, before_end);
    memcpy(ring->buffer, text + before_end, length - before_end);
    ring->write = (ring->write + length) % ring->size;
    ring->used += length;
    ring->total += length;
}

u32 ob_consume_message(ob_ring *ring, u32 reader_index, char *buffer, u32 length)
{
    if (!ring || !ring->valid || reader_index >= ring->reader_count || !buffer || length == 0)
        return 0;

    ob_reader &reader = ring->readers[reader_index];
    const u32 unread = ring->total - reader.consumed;
    const u32 before_end = std::min(unread, ring->size - reader.position);
    const u32 placed = consume_piece(*ring, reader, buffer, length, before_end);

    const bool line_wraps = placed == before_end && unread > before_end && buffer[placed - 1] != '\n';
    if (!line_wraps || placed == length)
        return placed;
    return placed + consume_piece(*ring, reader, buffer + placed, length - placed, unread - before_end);
}

u32 ob_data_available(const ob_ring *ring, u32 reader)
{
    if (!ring || !ring->valid)
        return 0;
    if (ring->reader_count == 0)
        return ring->total;
    return reader < ring->reader_count ? ring->total - ring->readers[reader].consumed : 0;
}

}  // namespace tarvo
