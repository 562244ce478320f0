// A ring of text with several readers. No reader is ever overrun: new text is cut instead. Its user does the locking.
#pragma once
#include "platform/types.h"

namespace tarvo {

struct ob_reader {
    u32 position;
    u32 consumed;  // bytes read since the ring was made
    bool crlf;     // hand out line ends as carriage return and line feed
};

struct ob_ring {
    bool valid;
    bool enabled;
    bool overwrite;  // a full ring may drop its oldest text
    u32 start;
    u32 write;
    u32 used;
    u32 size;
    u32 total;  // bytes written since the ring was made; wraps
    u32 reader_count;
    char *buffer;
    ob_reader *readers;
};

void ob_put_data(ob_ring *ring, u32 length, const char *text);

// Copies the reader's next line, or as much of it as fits, and returns the bytes placed in `buffer`.
u32 ob_consume_message(ob_ring *ring, u32 reader, char *buffer, u32 length);

u32 ob_data_available(const ob_ring *ring, u32 reader);

}  // namespace tarvo
