#include "host/program/commands.h"

#include "host/console.h"
#include "host/program/cache_report.h"

namespace tarvo::host {
namespace {

void proc_command(call &it)
{
    it.arguments.expect_end();
    require(read_proc_file(it.answer));
}

// The console has no status. For words that it doesn't know it says so, or lists what may follow those that it does.
bool console_knew(const std::string &line, const std::string &answer)
{
    const auto says = [&](const char *text) { return answer.find(text) != answer.npos; };
    words given(line);
    given.take("LINE");
    const bool listed_instead = says("Available Commands:") && !given.empty() && given.peek() != "help";
    return !says("Unknown CLI command") && !says("Unrecognized command") && !listed_instead;
}

void console_command(call &it)
{
    const std::string line = it.arguments.take_rest("LINE");
    require(run_console_line(line, it.answer));
    if (!console_knew(line, it.answer))
        throw user_error("the console has no such command; try 'console help'");
    if (it.answer.find("CLI command is disallowed") != it.answer.npos)
        throw user_error("the console can't run that command now");
}

void help_command(call &it)
{
    it.answer = command_help();
}

const command_row COMMANDS[] = {
    {"devices", "", "the controller, its volumes and its drives", devices_command},
    {"detail", "DEVICE", "all about one of them, and what to do", detail_command},
    {"events", "", "the controller's log of what has happened", events_command},
    {"create", "LEVEL DRIVE... [strip=KIB] [blocks=N] [spare=DRIVE] [force]",
     "a new volume; LEVEL is 0, 1 (1+0 on four disks or more), 1-3 (three copies) or 5", create_command},
    {"delete", "VOLUME", "removes a volume with its data", delete_command},
    {"expand", "VOLUME [LEVEL] [+DRIVE...] [strip=KIB] [blocks=N] [force]",
     "gives it more room or another layout, with its data", expand_command},
    {"spare", "VOLUME DRIVE... [force]|none", "sets its spares", spare_command},
    {"accept", "VOLUME [force]", "forces a FAILED volume back, with what its disks hold", accept_command},
    {"read", "VOLUME BLOCK COUNT FILE", "into a file or a pipe; what can't be read is named", read_command},
    {"write", "VOLUME BLOCK FILE", "from a file, and flushes it", write_command},
    {"scsi", "DEVICE CDB [in BYTES|out FILE]", "one SCSI command, the CDB as hex bytes", scsi_command},
    {"ciss", "LUN CDB [in BYTES|out FILE]", "the same to a LUN address of 16 hex digits", ciss_command},
    {"pull", "DRIVE", "takes a disk out", pull_command},
    {"plug", "DRIVE [FILE] [force]", "puts it back, or another one in", plug_command},
    {"bays", "", "what the LEDs of the bays show", bays_command, true},
    {"locate", "DRIVE [SECONDS]", "lights its bay", locate_command},
    {"damage", "DRIVE BLOCK [COUNT]|failing", "makes blocks unreadable, or a disk predict its failure", damage_command,
     true},
    {"erase", "DRIVE [force]|clear", "overwrites a disk with zeros; stops that, or frees the disk", erase_command},
    {"flash", "DRIVE FILE", "schedules new firmware for the next 'load'", flash_command},
    {"cache", "on [force]", "switches it on after a failed backup; 'force' gives up writes to absent disks",
     cache_command},
    {"wait", "DEVICE STATE [SECONDS]", "until a volume is OK, DEGRADED, ..., or a drive ERASED or FLASHED",
     wait_command},
    {"proc", "", "the driver's proc file", proc_command, true},
    {"console", "LINE", "a line for the firmware's console; try 'console help'", console_command, true},
    {"unload", "", "takes the module out; the machine stays", unload_command},
    {"load", "", "and puts it in again", load_command},
    {"help", "", "this list", help_command, true},
};

}  // namespace

void unload_command(call &it)
{
    it.arguments.expect_end();
    it.machine.unload();
}

void load_command(call &it)
{
    it.arguments.expect_end();
    it.machine.load();
    it.answer = cache_troubles_at_load();
}

const command_row &find_command(const std::string &name)
{
    for (const command_row &row : COMMANDS) {
        if (name == row.name)
            return row;
    }
    throw user_error("unknown command '" + name + "'; try 'help'");
}

std::string command_help()
{
    constexpr size_t PURPOSE_COLUMN = 39;

    std::string text;
    for (const command_row &row : COMMANDS) {
        const std::string call = std::string(row.name) + " " + row.usage;
        const bool fits = call.size() < PURPOSE_COLUMN;
        text += call + (fits ? "" : "\n") + std::string(PURPOSE_COLUMN - (fits ? call.size() : 0), ' ') + row.purpose +
                "\n";
    }
    return text + "DEVICE is controller, a volume (U00) or a drive (D003); DRIVE is 3 or D003. There can be " +
           std::to_string(MAX_CONFIGURED_UNITS) +
           " volumes.\nA FILE with blanks in its name stands in double quotes.\n'wait' gives up after SECONDS, or " +
           std::to_string(USUAL_WAIT_SECONDS) +
           ". At the prompt Ctrl-C ends a command, and 'exit' or Ctrl-D the program.\n";
}

}  // namespace tarvo::host
