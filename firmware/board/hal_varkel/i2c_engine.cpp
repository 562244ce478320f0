// Transfers as sequences of engine commands, and the recovery of a bus that hangs.
#include "firmware/board/hal_varkel/i2c_engine.h"

#include "firmware/board/hal_varkel/companion.h"
#include "firmware/board/hal_varkel/hal.h"
#include "firmware/board/hal_varkel/i2c.h"
#include "firmware/runtime/resource/console_output.h"
#include "platform/memory.h"

#include <array>

namespace tarvo {
namespace {

// The registers of one engine.
enum : unsigned {
    // Read as a 16-bit word, of which REG_STATUS_HIGH is the upper byte.
    REG_STATUS = 0,
    REG_STATUS_HIGH = 1,
    REG_RECEIVED = 2,
    // Takes a 16-bit word with the command in the low byte and the address or data in the high
    // one.
    REG_COMMAND = 4,
    REG_LINES = 8,
    REG_SETUP_A = 9,
    REG_SETUP_B = 10,
    REG_SETUP_C = 11,
    REG_TIMING = 12,
    // Also the distance from one engine's registers to the next.
    ENGINE_BYTES = 16,
};

constexpr u16 STATUS_BUSY = 0x0001;
constexpr u16 STATUS_ACK = 0x0008;
constexpr u16 STATUS_ERRORS = 0xE050;

// REG_LINES, as it reads and as it is written.
constexpr u8 LINES_MASK = 0x03;
// Both lines are high: nobody holds the bus.
constexpr u8 LINES_IDLE = 0x03;
// What the lines must read after an acknowledged START; any other state counts as a failed start.
constexpr u8 LINES_ADDRESSED = 0x02;
constexpr u8 LINES_RESET_ENGINE = 0xB0;
constexpr u8 LINES_CLOCK_LOW = 0x20;
constexpr u8 LINES_RELEASE = 0x30;

enum engine_command : u8 {
    PROBE = 0x01,
    SEND = 0x80,
    START = 0x81,
    STOP = 0x82,
    // Fetches the final byte of a read, while RECEIVE fetches those before it.
    RECEIVE_LAST = 0x84,
    RESTART = 0x85,
    RECEIVE = 0x8C,
};
// The direction bit of an address byte: 0xA0 addresses a device for writing, 0xA1 for reading.
constexpr u8 ADDRESS_READ = 0x01;
// Tells i2c_reset_engine that there is no device to probe afterwards.
constexpr u8 NO_ADDRESS = 0;

// The numbers are those that the messages show.
enum acknowledgement : u32 { ACK = 0, NACK = 1, ACK_TIMED_OUT = 16 };

// The block-transfer engine. Its data registers lie where engine 1 has its own.
enum : unsigned { BTE_STATUS, BTE_ADDRESS, BTE_SEND_COUNT, BTE_RECEIVE_COUNT };
// The first byte carries the register number and, after a read, the answer; the second carries the
// data of a write.
enum : unsigned { BTE_FIRST_BYTE, BTE_SECOND_BYTE };
constexpr u8 BTE_BUSY = 0x01;
constexpr u8 BTE_CLEAR = 0x02;
constexpr u8 BTE_ERROR = 0x04;
constexpr u8 BTE_NACK = 0x08;

constexpr unsigned HOST_ENGINE = 0;
constexpr unsigned BTE_ENGINE = 1;

// With a stall of 1 microsecond per poll this is at least 20 ms.
constexpr u32 MAX_BUSY_POLLS = 20000;
constexpr u32 SUSPICIOUS_BUSY_POLLS = 10000;
// 200 polls with pauses of 10 microseconds make 2 ms, plus the time of the probes themselves.
constexpr u32 MAX_WRITE_CYCLE_POLLS = 200;
constexpr u32 SUSPICIOUS_WRITE_CYCLE_POLLS = 100;
constexpr u32 WRITE_CYCLE_POLL_US = 10;
constexpr unsigned PROBE_ATTEMPTS = 3;

// The cache module's microcontroller needs time to fetch its next byte, and its sensor gives up on a slow master.
constexpr u32 BACKUP_CONTROLLER_BYTE_US = 100;
constexpr u32 CACHE_SENSOR_PATIENCE_LP_COUNTS = 2499;

// Null until fenn_i2c_assign_registers_api has been called, which must come before any other call
// into the engine.
u8 *engine_window;
u8 *bte_control_registers;
u8 *bte_data_registers;

using register_copy = std::array<u8, ENGINE_BYTES>;

// Just a pointer to the registers, so copies are cheap and refer to the same hardware. The const
// methods change the hardware, not the object.
struct engine {
    u8 *registers;

    u16 status() const { return readw(registers + REG_STATUS); }
    u16 errors() const { return status() & STATUS_ERRORS; }
    u8 lines() const { return readb(registers + REG_LINES) & LINES_MASK; }
    u8 received() const { return readb(registers + REG_RECEIVED); }
    // Being free of errors isn't enough: the engine must not be busy and both lines must be high.
    bool healthy() const { return !(status() & (STATUS_ERRORS | STATUS_BUSY)) && lines() == LINES_IDLE; }

    void set(unsigned reg, u8 value) const { writeb(value, registers + reg); }
    void clear_errors() const { set(REG_STATUS_HIGH, 0); }

    void reset() const
    {
        set(REG_LINES, LINES_RESET_ENGINE);
        set(REG_LINES, LINES_RELEASE);
    }

    // Takes the registers one at a time, so that the state before a recovery can be printed next
    // to the state after it.
    register_copy copy() const
    {
        register_copy bytes;
        for (unsigned i = 0; i < ENGINE_BYTES; i++)
            bytes[i] = readb(registers + i);
        return bytes;
    }
};

engine engine_at(unsigned number)
{
    return {engine_window + number * ENGINE_BYTES};
}

void print_registers(const char *title, const register_copy &bytes)
{
    UART_Print(0, "%s", title);
    for (u8 byte : bytes)
        UART_Print(0, "%02x ", byte);
    UART_Print(0, "\n");
}

// The second set is read during this call, so it has to come after the step that is being
// documented.
void print_before_and_after(const register_copy &before, engine e)
{
    print_registers("i2c regs before: ", before);
    print_registers("i2c regs after:  ", e.copy());
}

bool command_finished()
{
    // Whatever isn't a timeout counts as finished; success is judged from the status register
    // afterwards.
    if (hal_i2c_event_get() != OS_TIMED_OUT)
        return true;
    UART_Print(0, "I2C ACK timed out!\n");
    return false;
}

acknowledgement i2c_waitForACK(engine e)
{
    if (!command_finished())
        return ACK_TIMED_OUT;
    return e.status() & STATUS_ACK ? ACK : NACK;
}

acknowledgement run(engine e, engine_command command, u8 byte = 0)
{
    // START with address 0xA0 is written as 0xA081. One write hands over both, and the engine
    // starts with the right byte.
    writew(byte << 8 | command, e.registers + REG_COMMAND);
    return i2c_waitForACK(e);
}

// Stricter than run: an acknowledged command still fails if an error bit is set.
bool run_cleanly(engine e, engine_command command, u8 byte = 0)
{
    return run(e, command, byte) == ACK && !e.errors();
}

// Both engines have their busy bit in the same place. Returns the polls that it took.
u32 poll_while_busy(const u8 *status)
{
    // Allows one function to poll either status register with the same mask.
    static_assert(STATUS_BUSY == BTE_BUSY);
    u32 polls = 0;
    // Gives up after MAX_BUSY_POLLS, so that value as a result means the bus was still busy at the
    // last look.
    for (; polls < MAX_BUSY_POLLS && readb(status) & STATUS_BUSY; polls++)
        OS_StallExecution(1);
    return polls;
}

// ---- Recovery: ever stronger measures, until the bus is at rest.

void stop_quietly(engine e)
{
    // Doesn't use fenn_i2c_writeStopBit, which can itself start a recovery and would lead back
    // here.
    e.set(REG_COMMAND, STOP);
    poll_while_busy(e.registers + REG_STATUS);
}

void reset_and_settle(engine e)
{
    constexpr u32 SETTLE_MS = 25;
    e.reset();
    i2c_waitTechnique(SETTLE_MS);
    // Cleared after the settling time, so errors raised by the reset itself don't count.
    e.clear_errors();
}

void clear_errors(engine e)
{
    e.clear_errors();
}

// A device that was cut off in the middle of a byte holds the data line until it has been clocked to the end of it.
void clock_out(engine e)
{
    constexpr unsigned MAX_PULSES = 11;
    unsigned pulses = 0;
    do {
        e.set(REG_LINES, LINES_CLOCK_LOW);
        i2c_waitTechnique(1);
        e.set(REG_LINES, LINES_RELEASE);
        // The lines are checked after each full pulse. At least one pulse is given, and a byte
        // with its acknowledgement takes nine, so eleven are enough to get past it.
        i2c_waitTechnique(1);
    } while (++pulses < MAX_PULSES && e.lines() != LINES_IDLE);
    stop_quietly(e);
    e.clear_errors();
}

void reset_carrier_buses(engine e)
{
    constexpr u32 RESET_MS = 500;
    // Goes through each carrier bus, whether or not the board has the third.
    for (u8 bus = I2C_BUS_CARRIER_0; bus <= I2C_BUS_CARRIER_2; bus++)
        hal_i2c_reset_bus(bus, RESET_MS);
    e.clear_errors();
}

void reset_everything(engine e)
{
    hal_i2c_hard_reset();
}

// The order is the escalation: i2c_reset_engine starts at the front and stops at the first measure
// after which the engine is healthy.
constexpr void (*recovery_measures[])(engine) = {stop_quietly, reset_and_settle,    clear_errors,
                                                 clock_out,    reset_carrier_buses, reset_everything};

// True when no error is left and the device, if one is named, answers again.
bool i2c_reset_engine(engine e, u8 address)
{
    constexpr u32 AFTER_PROBE_MS = 10;

    const register_copy before = e.copy();
    UART_Print(0, "Enter i2c_reset_engine. control_byte= 0x%x. data_clock= 0x%x. status=0x%x \n", address, e.lines(),
               e.status());

    unsigned measures = 0;
    // The first measure runs even on an engine that looks healthy, since callers also come here
    // after a timeout that left no error.
    do
        recovery_measures[measures++](e);
    while (measures < count_of(recovery_measures) && !e.healthy());
    // One bit per measure tried: after three of them the map is 0x7.
    const u32 tried_map = (1u << measures) - 1;

    acknowledgement answer = e.healthy() ? ACK : NACK;
    // A bus at rest doesn't prove that the device is back, so a named device has to acknowledge a
    // probe too.
    if (answer == ACK && address != NO_ADDRESS) {
        answer = run(e, PROBE, address);
        i2c_waitTechnique(AFTER_PROBE_MS);
    }

    // Read after the probe, because the probe can raise errors of its own.
    const u16 errors = e.errors();
    const bool recovered = !errors && answer == ACK;
    if (recovered) {
        UART_Print(0, "I2C recovered.  whatFixedIt?=%d. tryMap=0x%x\n", measures, tried_map);
    } else {
        UART_Print(0, "Unable to resolve I2C issue. Device may have been removed.\n");
        UART_Print(0, "addr=0x%x, i2c_errors=0x%x, ack_status=0x%x, tryMap=0x%x\n", address, errors, answer, tried_map);
        // Leaves the engine freshly reset for the next request, although this recovery has failed.
        e.reset();
    }
    print_before_and_after(before, e);
    return recovered;
}

void wait_out_bus_busy(engine e, const u8 *status)
{
    const u32 polls = poll_while_busy(status);
    // Polling may go on to 20000, but more than 10000 polls lead to a recovery even if the bus
    // became free in the end.
    if (polls <= SUSPICIOUS_BUSY_POLLS)
        return;
    UART_Print(0, "BUS BUSY exited after %d iterations of 1 usec.\n", polls);
    print_registers("", e.copy());
    i2c_reset_engine(e, NO_ADDRESS);
}

void fenn_i2c_writeStopBit(engine e)
{
    e.set(REG_COMMAND, STOP);
    wait_out_bus_busy(e, e.registers + REG_STATUS);
}

// ---- The parts of a transfer.

bool start_once(engine e, u8 address)
{
    return run_cleanly(e, START, address) && e.lines() == LINES_ADDRESSED;
}

// A recovery leaves the bus at rest, so the device has to be addressed again after it.
bool start(engine e, u8 address)
{
    // The second try depends on a successful recovery. If that fails or the device still doesn't
    // respond, a stop condition ends the attempt.
    if (start_once(e, address) || (i2c_reset_engine(e, address) && start_once(e, address)))
        return true;
    fenn_i2c_writeStopBit(e);
    return false;
}

bool send_high_offset(engine e, const i2c_entry *entry, u32 offset)
{
    // An offset of 0x1234 sends 0x12 here, and the caller sends 0x34. For the other widths nothing
    // is sent and the step counts as done.
    return entry->offset_width != I2C_OFFSET_WORD || run_cleanly(e, SEND, static_cast<u8>(offset >> 8));
}

// Some register devices don't acknowledge the register number of a read. An EEPROM that doesn't would answer from
// wherever it stood before.
bool seek_for_read(engine e, const i2c_entry *entry, u32 offset)
{
    if (!start(e, entry->address) || !send_high_offset(e, entry, offset))
        return false;
    // The tolerance applies to the low byte alone; a failed start or high byte ends the read for
    // any device.
    return run_cleanly(e, SEND, static_cast<u8>(offset)) || entry->device_type != I2C_TYPE_MEMORY;
}

// An EEPROM ignores its address until it has stored what it was sent.
void wait_for_write_cycle(engine e, u8 address, u32 offset)
{
    u32 polls = 0;
    acknowledgement answer;
    while ((answer = run(e, PROBE, address)) != ACK) {
        // Each unanswered probe is closed with a stop before the pause, so the next one starts on
        // a free bus.
        fenn_i2c_writeStopBit(e);
        OS_StallExecution(WRITE_CYCLE_POLL_US);
        if (++polls == MAX_WRITE_CYCLE_POLLS)
            break;
    }
    // Judges by the number of polls, so a device that did answer after more than 100 is reported
    // too.
    if (polls <= SUSPICIOUS_WRITE_CYCLE_POLLS)
        return;
    UART_Print(0, "I2C write exited after %d iterations of 10 usec. location= 0x%x, status=%x\n", polls, offset,
               answer);
    DBGBREAKPOINT();
}

bool receive_last(engine e, u8 *byte, u32 offset, u32 received)
{
    const acknowledgement answer = run(e, RECEIVE_LAST);
    // A missing acknowledgement is accepted, as a master doesn't acknowledge the last byte it
    // reads. A timeout or an error bit fails the read.
    if (answer == ACK_TIMED_OUT || e.errors()) {
        UART_Print(0, "I2C Error ocurred at final read. ack= 0x%x, i2c=0x%x., offset=0x%x, cnt=%d!!!\n", answer,
                   e.status(), offset, received);
        return false;
    }
    *byte = e.received();
    return true;
}

// Tells a device that hangs from an engine that does, by reading one that is always there.
void test_engine(engine e, u8 probed_address)
{
    const register_copy before = e.copy();
    u8 byte;
    // The local NVRAM is on the main bus, so the test makes sense just while that bus is selected.
    // The caller leaves before this point when a backplane is.
    const bool passed = fenn_i2c_read_api(&i2c_params2[I2C_DEV_LOCAL_NVRAM], 0, 1, &byte) == 1;
    UART_Print(0, passed ? "Sanity test passed\n" : "Sanity test failed! Result:\n");
    print_before_and_after(before, e);
    if (passed)
        return;

    UART_Print(0, "\nSanity test failed! Trying reset engine...\n");
    i2c_reset_engine(e, probed_address);
    print_before_and_after(before, e);
}

// Writing the address starts the transfer.
bool bte_transfer(u8 address, u8 send_count, u8 receive_count)
{
    // Both counts must be in place before the address is written.
    writeb(send_count, bte_control_registers + BTE_SEND_COUNT);
    writeb(receive_count, bte_control_registers + BTE_RECEIVE_COUNT);
    writeb(address | ADDRESS_READ, bte_control_registers + BTE_ADDRESS);
    const bool finished = command_finished();
    // Fetched before BTE_CLEAR is written further down, so the outcome is judged from the state
    // the transfer left.
    const u8 status = readb(bte_control_registers + BTE_STATUS);
    // A timeout takes precedence over the status bits, which may not belong to a finished
    // transfer.
    const acknowledgement answer = !finished ? ACK_TIMED_OUT : status & BTE_NACK ? NACK : ACK;
    writeb(BTE_CLEAR, bte_control_registers + BTE_STATUS);

    const bool good = answer == ACK && !(status & BTE_ERROR);
    if (!good) {
        UART_Print(0,
                   receive_count ? "BTE error on read! ack=0x%x. status=0x%x\n"
                                 : "BTE error on write! ack=0x%x. status=0x%x\n",
                   answer, status);
        i2c_reset_engine(engine_at(BTE_ENGINE), NO_ADDRESS);
    }
    // Done after success and failure alike, so the next transfer doesn't start on a busy engine.
    wait_out_bus_busy(engine_at(BTE_ENGINE), bte_control_registers + BTE_STATUS);
    return good;
}

void fenn_set_default_registers(engine e)
{
    constexpr u8 timing[] = {20, 98, 15, 0};
    constexpr u32 SETTLE_TICKS = 25;

    // The four values fill registers 12 to 15, the end of the engine's window.
    for (unsigned i = 0; i < count_of(timing); i++)
        e.set(REG_TIMING + i, timing[i]);
    e.reset();
    // The engine rests after the reset before the remaining registers are written.
    OS_sleep(SETTLE_TICKS);
    e.set(REG_SETUP_A, 0);
    e.set(REG_SETUP_B, 0);
    e.clear_errors();
    e.set(REG_SETUP_C, 0xFF);
    e.clear_errors();
}

}  // namespace

void fenn_i2c_assign_registers_api(u8 *engines, u8 *bte_control, u8 *bte_data)
{
    engine_window = engines;
    bte_control_registers = bte_control;
    bte_data_registers = bte_data;
}

// Needs the register pointers and sets up the host engine alone. It allows one recovery for lines
// that are held and one for errors that remain.
hal_status fenn_i2c_register_setup_api()
{
    const engine e = engine_at(HOST_ENGINE);
    fenn_set_default_registers(e);

    if (e.lines() != LINES_IDLE) {
        UART_Print(0, "I2C lines in use at init!  SDA/SCL = %x. Attempting reset...\n", e.lines());
        i2c_reset_engine(e, NO_ADDRESS);
        // The lines themselves decide, not the result of the recovery: while they are held no
        // transfer can work.
        if (const u8 data_clock = e.lines(); data_clock != LINES_IDLE) {
            DEBUG_ASSERT(data_clock == 0x03);
            UART_Print(0, "I2C reset did not work! SDA/SCL = %x. Mayday..\n", data_clock);
            return HAL_FAILED;
        }
    }
    if (e.healthy())
        return HAL_OK;

    UART_Print(0, "I2C error detected at init!\n");
    if (i2c_reset_engine(e, NO_ADDRESS))
        return HAL_OK;
    UART_Print(0, "I2C error detected after reset!");
    return HAL_FAILED;
}

// Sends a START and checks both the acknowledgement and the lines. It doesn't select a bus, so the
// answer holds for the one selected now.
bool detect_fenn_i2c_device_api(u8 address)
{
    const engine e = engine_at(HOST_ENGINE);
    for (unsigned attempt = 0; attempt < PROBE_ATTEMPTS; attempt++) {
        const acknowledgement answer = run(e, START, address);
        const bool addressed = answer == ACK && e.lines() == LINES_ADDRESSED;
        // Sent whatever the answer was, since the START has claimed the bus.
        fenn_i2c_writeStopBit(e);
        if (addressed)
            return true;
        // A plain refusal is tried again without recovery; an absent device thus costs three short
        // probes.
        if (answer != ACK_TIMED_OUT)
            continue;

        UART_Print(0, "\nDETECT ACK TIMEOUT\n");
        // The recovery takes many seconds, for which the NVRAMs could not be reached. Leaving the bus is enough.
        if (hal_i2c_backplane_selected())
            break;
        // The first timeout leads to a recovery, a later one to the test that tells a hanging
        // device from a hanging engine.
        if (attempt != 0)
            test_engine(e, address);
        else if (!i2c_reset_engine(e, address))
            break;
    }
    return false;
}

// Returns the number of data bytes acknowledged, without the offset. It doesn't split at pages;
// write_in_pages does that beforehand.
u32 fenn_i2c_write_api(const i2c_entry *entry, u32 offset, u32 count, const u8 *data)
{
    const engine e = engine_at(HOST_ENGINE);
    if (!start(e, entry->address) || !send_high_offset(e, entry, offset))
        return 0;
    // A device without offsets, such as the mux, gets its data right after the address.
    if (entry->offset_width != I2C_OFFSET_NONE && !run_cleanly(e, SEND, static_cast<u8>(offset)))
        return 0;

    u32 sent = 0;
    while (sent < count && run_cleanly(e, SEND, data[sent]))
        sent++;
    fenn_i2c_writeStopBit(e);
    // After a short write the wait is skipped, and the caller sees the short count.
    if (sent == count)
        wait_for_write_cycle(e, entry->address, offset);
    return sent;
}

u32 fenn_i2c_read_api(const i2c_entry *entry, u32 offset, u32 count, u8 *buffer)
{
    const engine e = engine_at(HOST_ENGINE);
    // Sets the position with a write of the offset; the RESTART below then turns the direction
    // without giving up the bus.
    if (entry->offset_width != I2C_OFFSET_NONE && !seek_for_read(e, entry, offset))
        return 0;
    // Taken after the offset has been sent, so the sensor's time limit covers the address and data
    // phase.
    const u32 start_time = HAL_API_Timer_ReadLPTimer();
    if (!run_cleanly(e, RESTART, entry->address | ADDRESS_READ))
        return 0;

    u32 received = 0;
    // Stops one byte short, because the last byte needs its own command. Four bytes take three
    // RECEIVE and one RECEIVE_LAST; a single byte skips the loop.
    while (received + 1 < count && run_cleanly(e, RECEIVE)) {
        buffer[received++] = e.received();
        if (entry->is_on_main_bus_at(I2C_ADDRESS_BACKUP_CONTROLLER))
            OS_StallExecution(BACKUP_CONTROLLER_BYTE_US);
    }
    if (received + 1 == count && receive_last(e, buffer + received, offset, received)) {
        const bool too_slow = entry->is_on_main_bus_at(I2C_ADDRESS_CACHE_SENSOR) &&
                              HAL_API_Timer_ReadLPTimer() - start_time > CACHE_SENSOR_PATIENCE_LP_COUNTS;
        // A read that took too long counts as no bytes at all, although the buffer has been
        // filled.
        received = too_slow ? 0 : count;
    }
    fenn_i2c_writeStopBit(e);
    return received;
}

u32 fenn_i2c_bte_write_api(const i2c_entry *entry, u32 offset, u32 count, const u8 *data)
{
    // The register number and one data byte fill the two data registers used here, so longer
    // writes are refused before anything is sent.
    if (count != 1) {
        UART_Print(0, "BTE hasn't implemented multi byte write!\n");
        return 0;
    }
    writeb(static_cast<u8>(offset), bte_data_registers + BTE_FIRST_BYTE);
    writeb(*data, bte_data_registers + BTE_SECOND_BYTE);
    return bte_transfer(entry->address, 2, 0);
}

u32 fenn_i2c_bte_read_api(const i2c_entry *entry, u32 offset, u32 count, u8 *buffer)
{
    if (count != 1) {
        UART_Print(0, "BTE hasn't implemented multi byte read!\n");
        return 0;
    }
    writeb(static_cast<u8>(offset), bte_data_registers + BTE_FIRST_BYTE);
    // Sends the register number and receives one byte, which replaces it in the same data
    // register. The buffer stays untouched on failure.
    if (!bte_transfer(entry->address, 1, 1))
        return 0;
    *buffer = readb(bte_data_registers + BTE_FIRST_BYTE);
    return 1;
}

}  // namespace tarvo
