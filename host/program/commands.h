// The program's commands. Each takes its words, appends its answer, and throws what went wrong.
#pragma once
#include "host/management.h"
#include "host/program/installation.h"
#include "host/program/words.h"

namespace tarvo::host {

struct call {
    installation &machine;
    words arguments;
    std::string answer;
};

struct command_row {
    const char *name;
    const char *usage;
    const char *purpose;
    void (*run)(call &);
    bool works_after_lockup = false;
};

constexpr unsigned USUAL_WAIT_SECONDS = 600;

// Throws when there is none of that name.
const command_row &find_command(const std::string &name);

std::string command_help();

// The module.
void load_command(call &);
void unload_command(call &);

// Data commands.
void scsi_command(call &);
void ciss_command(call &);
void read_command(call &);
void write_command(call &);

// Volumes and drives.
volume_info existing_volume(unsigned unit);  // throws when there is none
void warn_of_missing_room(const installation &machine);
void devices_command(call &);
void detail_command(call &);
void events_command(call &);
void create_command(call &);
void delete_command(call &);
void expand_command(call &);
void spare_command(call &);
void accept_command(call &);
void wait_command(call &);
void pull_command(call &);
void plug_command(call &);
void damage_command(call &);
void erase_command(call &);
void flash_command(call &);
void bays_command(call &);
void locate_command(call &);
void cache_command(call &);

}  // namespace tarvo::host
