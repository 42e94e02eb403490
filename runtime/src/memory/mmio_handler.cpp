/*
 * Emulates guest accesses to device registers by catching the host faults they cause. A fault
 * address inside guest memory is turned into a guest address and looked up among the registered
 * ranges. On a match the faulting x86-64 move is decoded, the range's callback does the read or
 * write, and execution resumes behind the instruction. Other faults in guest memory are either
 * retried, if the page has become accessible, or passed to the access violation callback. Code
 * that already knows a guest address can reach the same ranges without a fault.
 */
#include "zub/memory/mmio_handler.h"

#include <cstring>
#include <optional>
#include <utility>

#include "zub/core/endian.h"
#include "zub/core/host_memory.h"
#include "zub/core/log.h"

namespace zub::runtime {
namespace {

// Does not own the handler: the pointer that Install returns does, and the destructor clears this
// one.
MMIOHandler* global_handler = nullptr;

// The forms of a plain move of a word, by opcode.
struct MovForm {
  uint8_t opcode[3];
  uint32_t opcode_length;
  bool is_load;
  // The instruction reverses the bytes itself, so EmulateAccess must not do it again.
  bool byte_swap;
  bool is_constant;
};

constexpr MovForm kMovForms[] = {
    {{0x89}, 1, false, false, false},
    {{0x8B}, 1, true, false, false},
    {{0xC7}, 1, false, false, true},
    {{0x0F, 0x38, 0xF0}, 3, true, true, false},
    {{0x0F, 0x38, 0xF1}, 3, false, true, false},
};

// Bytes of the address behind the ModRM byte; nothing for an address relative to the instruction,
// which never leads into guest memory.
std::optional<uint32_t> AddressLength(const uint8_t* modrm) {
  const uint32_t mod = modrm[0] >> 6;
  const uint32_t rm = modrm[0] & 7;
  // The operand is a register, so no address bytes follow.
  if (mod == 3) return 0;
  if (mod == 0 && rm == 5) return std::nullopt;
  const uint32_t sib = rm == 4 ? 1 : 0;
  // With mod 0 there is no displacement, except that a SIB byte whose base field is 5 brings four
  // bytes: 1 + 4 = 5.
  if (mod == 0) return sib + (sib && (modrm[1] & 7) == 5 ? 4 : 0);
  return sib + (mod == 1 ? 1 : 4);
}

}  // namespace

// Handles only the forms in kMovForms and answers false for others, with *mov left zeroed. For
// example, 44 89 48 10 is a store from register 9 with one displacement byte, so its length is 4.
bool DecodeMovInstruction(const uint8_t* instruction, DecodedMov* mov) {
  *mov = {};
  const uint8_t* next = instruction;
  // A REX prefix is any byte from 0x40 to 0x4F. It has to be skipped before the opcodes are
  // compared, but is kept for its register bit.
  const uint8_t prefix = (*next & 0xF0) == 0x40 ? *next++ : 0;
  for (const MovForm& form : kMovForms) {
    if (std::memcmp(next, form.opcode, form.opcode_length) != 0) continue;
    // Each path from here returns, so moving next cannot upset the comparison with a later form.
    next += form.opcode_length;
    const std::optional<uint32_t> address_length = AddressLength(next);
    if (!address_length) return false;
    mov->is_load = form.is_load;
    mov->byte_swap = form.byte_swap;
    // The ModRM byte holds three bits of the register number and bit 2 of the prefix the fourth:
    // prefix 0x44 with field 1 gives 1 | 8 = 9.
    mov->value_register = (*next >> 3 & 7) | (prefix & 4 ? 8 : 0);
    next += 1 + *address_length;
    mov->is_constant = form.is_constant;
    // The constant lies behind the address bytes, so it can be read only after they are skipped,
    // and it counts toward the length.
    if (form.is_constant) {
      std::memcpy(&mov->constant, next, sizeof(mov->constant));
      next += sizeof(mov->constant);
    }
    mov->length = static_cast<uint32_t>(next - instruction);
    return true;
  }
  return false;
}

std::unique_ptr<MMIOHandler> MMIOHandler::Install(uint8_t* virtual_membase,
                                                  uint8_t* physical_membase, uint8_t* memory_end,
                                                  HostToGuest host_to_guest,
                                                  const void* host_to_guest_context,
                                                  AccessViolationCallback access_violation,
                                                  void* access_violation_context) {
  // Only one handler can exist at a time; a second call gets null until the first is destroyed.
  if (global_handler) return nullptr;
  std::unique_ptr<MMIOHandler> handler(new MMIOHandler);
  handler->virtual_membase_ = virtual_membase;
  handler->physical_membase_ = physical_membase;
  handler->memory_end_ = memory_end;
  handler->host_to_guest_virtual_ = host_to_guest;
  handler->host_to_guest_context_ = host_to_guest_context;
  handler->access_violation_callback_ = access_violation;
  handler->access_violation_context_ = access_violation_context;
  // Comes after the fields are set, since a fault may reach the handler as soon as it is
  // registered.
  AddHostExceptionHandler(ExceptionCallbackThunk, handler.get());
  global_handler = handler.get();
  return handler;
}

MMIOHandler* MMIOHandler::Instance() { return global_handler; }

MMIOHandler::~MMIOHandler() {
  // Goes first, so that no later fault is sent to an object that is being destroyed.
  RemoveHostExceptionHandler(ExceptionCallbackThunk, this);
  if (global_handler == this) {
    global_handler = nullptr;
  } else {
    ZUB_ERROR(Core, "~MMIOHandler: global_handler_ does not match this instance");
  }
}

bool MMIOHandler::RegisterRange(uint32_t base, uint32_t mask, uint32_t size, void* context,
                                MMIOReadCallback read, MMIOWriteCallback write) {
  mapped_ranges_.push_back({base, mask, size, context, read, write});
  return true;
}

// The first registered match wins. With mask 0xFFFF0000 and base 0x7FC80000, address 0x7FC81234
// matches; a base with bits outside its mask would never match.
MMIOMapping* MMIOHandler::LookupRange(uint32_t address) {
  for (MMIOMapping& range : mapped_ranges_) {
    if ((address & range.mask) == range.base) return &range;
  }
  return nullptr;
}

// Passes on the callback's value without swapping bytes, and leaves *value alone when no range
// matches.
bool MMIOHandler::TryLoad(uint32_t address, uint32_t* value) {
  const MMIOMapping* range = LookupRange(address);
  if (!range) return false;
  *value = range->read(nullptr, range->context, address);
  return true;
}

bool MMIOHandler::TryStore(uint32_t address, uint32_t value) {
  const MMIOMapping* range = LookupRange(address);
  if (!range) return false;
  range->write(nullptr, range->context, address, value);
  return true;
}

bool MMIOHandler::ExceptionCallbackThunk(HostException* exception, void* handler) {
  return static_cast<MMIOHandler*>(handler)->ExceptionCallback(exception);
}

// True means the fault is settled and the guest can go on; false leaves it unhandled.
bool MMIOHandler::ExceptionCallback(HostException* exception) {
  if (exception->kind != HostException::kAccessViolation ||
      exception->access == HostException::kOther) {
    return false;
  }
  auto* const host_address = reinterpret_cast<uint8_t*>(exception->fault_address);
  if (host_address < virtual_membase_ || host_address > memory_end_) return false;
  // Ranges are looked up only for addresses below the physical view; faults above it go straight
  // to the page check.
  if (host_address < physical_membase_) {
    const uint32_t address = host_to_guest_virtual_(host_to_guest_context_, host_address);
    if (const MMIOMapping* range = LookupRange(address)) {
      return EmulateAccess(*range, address, exception);
    }
  }

  const bool is_write = exception->access == HostException::kWrite;
  // Taken before the page is queried and handed on to the callback, so the answer cannot go stale
  // in between for anyone who changes pages under this lock.
  GlobalLock lock = AcquireGlobalMutex();
  size_t region_size;
  memory::PageAccess access;
  memory::HostQueryAccess(host_address, &region_size, &access);
  // Another thread may have made the page accessible since.
  const bool is_refused =
      access == memory::PageAccess::kNone || (access == memory::PageAccess::kRead && is_write);
  // The access simply runs again, this time against the accessible page.
  if (!is_refused) return true;
  return access_violation_callback_ &&
         access_violation_callback_(std::move(lock), access_violation_context_, host_address,
                                    is_write);
}

// Values in memory are big-endian: a plain move sees them reversed, a swapping one as they are.
bool MMIOHandler::EmulateAccess(const MMIOMapping& range, uint32_t address,
                                HostException* exception) {
  HostCpuContext& context = *exception->context;
  const auto* const instruction = reinterpret_cast<const uint8_t*>(context.rip);
  DecodedMov mov;
  if (!DecodeMovInstruction(instruction, &mov)) {
    ZUB_ERROR(Core, "Unable to decode MMIO load or store instruction at {:p}",
              static_cast<const void*>(instruction));
    return false;
  }
  uint64_t& value_register = context.int_registers[mov.value_register];
  if (mov.is_load) {
    const uint32_t value = range.read(nullptr, range.context, address);
    // If the callback gives 0x00000001, a plain move loads 0x01000000 and a swapping one
    // 0x00000001. Assigning 32 bits to the 64-bit register clears its upper half, as the processor
    // does for such a load.
    value_register = mov.byte_swap ? value : ByteSwap(value);
    // Bit n stands for register n.
    exception->modified_int_registers |= 1 << mov.value_register;
  } else {
    const uint32_t value = mov.is_constant ? mov.constant : static_cast<uint32_t>(value_register);
    range.write(nullptr, range.context, address, mov.byte_swap ? value : ByteSwap(value));
  }
  // Without this step the same instruction would run and fault again.
  context.rip += mov.length;
  return true;
}

}  // namespace zub::runtime
