// Proc files, as a driver sees them. Its directories lie under "driver".
#pragma once
#include "platform/user_memory.h"

namespace tarvo {

struct proc_dir_entry;

struct proc_operations {
    // Writes the file's text into `buffer`, which holds `length` bytes, and points `start` at byte `offset` of it.
    // Returns the number of bytes from there on, or a negative error number.
    int (*read)(char *buffer, char **start, long offset, int length, bool *eof, void *data);

    // Returns the number of bytes taken, or a negative error number.
    int (*write)(user_ptr text, size_t count, void *data);
};

// Both are null on failure.
proc_dir_entry *vmklnx_proc_mkdir(const char *name);
proc_dir_entry *vmklnx_create_proc_entry(const char *name, u32 mode, proc_dir_entry *directory,
                                         const proc_operations *operations, void *data);

// Removes a file, or with a null `directory` an empty directory. Waits until the last caller has left the driver.
void vmklnx_remove_proc_entry(const char *name, proc_dir_entry *directory);

}  // namespace tarvo
