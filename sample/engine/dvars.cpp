// Every way to set a variable ends in Dvar_SetValue, whose value is the record's own 16 bytes.

#include "engine/dvars.h"

#include <charconv>
#include <cmath>
#include <span>

#include "engine/common.h"

namespace sample {
namespace {

struct State {
  be_u32 count;
  Dvar dvars[64];
};
constexpr Global<State, Owner::kVariables> state;

// The word goes into the upper half because the record is big-endian: these are the first four of
// its 16 bytes.
void SetWord(Dvar* dvar, uint32_t word) { Dvar_SetValue(dvar, uint64_t{word} << 32, 0); }

// In the form that the variable's type has.
uint32_t WordOf(const Dvar* dvar, double number) {
  // A bool is the first byte of the value, which is the top byte of the big-endian word, so true
  // is 0x01000000.
  if (dvar->type == Dvar::kBool) return (number != 0) << 24;
  number = std::clamp<double>(number, dvar->min, dvar->max);
  if (dvar->type == Dvar::kFloat) return std::bit_cast<uint32_t>(static_cast<float>(number));
  // The fraction is dropped, not rounded: 2.9 becomes 2.
  return static_cast<int32_t>(number);
}

// An unknown variable, passed as null, and a string are left alone. Numbers are brought into range
// here, before Dvar_SetValue, which stores what it gets.
void SetNumber(Dvar* dvar, double number) {
  if (dvar && dvar->type != Dvar::kString) SetWord(dvar, WordOf(dvar, number));
}

double NumberOf(const Dvar* dvar) {
  if (!dvar || dvar->type == Dvar::kString) return 0;
  if (dvar->type == Dvar::kBool) return dvar->enabled;
  if (dvar->type == Dvar::kFloat) return dvar->number;
  return dvar->integer;
}

// A second registration leaves the variable as it is.
Dvar* Register(const char* name, Dvar::Type type, double value, double min, double max) {
  if (Dvar* const known = Dvar_Find(name)) return known;
  // With all 64 records taken, this jumps away and the code below does not run.
  if (state->count == std::size(state->dvars)) COM_ERROR("no room for the variable %s", name);
  Dvar* const dvar = &state->dvars[state->count];
  state->count += 1;
  CopyText(dvar->name_buffer, name);
  // Points to the record's own copy, so the caller's text need not last.
  dvar->name = dvar->name_buffer;
  dvar->type = type;
  dvar->min = min;
  dvar->max = max;
  // Writes all four bytes of the value, whatever its type. A default outside the range is clamped
  // as well.
  dvar->integer = WordOf(dvar, value);
  return dvar;
}

}  // namespace

Dvar* Dvar_Find(const char* name) {
  // Compares names one by one, with case, among the registered records only.
  for (Dvar& dvar : std::span(state->dvars, state->count)) {
    if (std::strcmp(dvar.name, name) == 0) return &dvar;
  }
  return nullptr;
}

Dvar* Dvar_RegisterBool_body(const char* name, bool value) {
  return Register(name, Dvar::kBool, value, 0, 1);
}

Dvar* Dvar_RegisterInt_body(const char* name, int32_t value, int32_t min, int32_t max) {
  return Register(name, Dvar::kInt, value, min, max);
}

Dvar* Dvar_RegisterFloat_body(const char* name, float value, float min, float max) {
  return Register(name, Dvar::kFloat, value, min, max);
}

Dvar* Dvar_RegisterString(const char* name, const char* value) {
  Dvar* const dvar = Register(name, Dvar::kString, 0, 0, 0);
  CopyText(dvar->string_buffer, value);
  dvar->string = dvar->string_buffer;
  return dvar;
}

bool Dvar_GetBool_body(const char* name) { return NumberOf(Dvar_Find(name)) != 0; }
// Strings and unknown names give 0, and a float loses its fraction.
int32_t Dvar_GetInt_body(const char* name) { return NumberOf(Dvar_Find(name)); }

void Dvar_SetValue_body(Dvar* dvar, uint64_t first_half, uint64_t) {
  if (!dvar) return;
  const uint32_t word = first_half >> 32;
  if (dvar->type == Dvar::kString) {
    // For a string the word is the address of the new text, and 0 empties it. The text is copied
    // into the record's buffer, where the string pointer already points, so the pointer itself
    // does not change.
    CopyText(dvar->string_buffer, word ? At<char>(word) : "");
  } else {
    dvar->integer = word;
  }
}

void Dvar_SetBool_body(Dvar* dvar, bool value) { SetNumber(dvar, value); }
void Dvar_SetInt_body(Dvar* dvar, int32_t value) { SetNumber(dvar, value); }
void Dvar_SetFloat_body(Dvar* dvar, float value) { SetNumber(dvar, value); }
void Dvar_SetFromBool_body(Dvar* dvar, bool value) { Dvar_SetBool(dvar, value); }

void Dvar_SetFromString_body(Dvar* dvar, const char* text) {
  if (!dvar) return;
  if (dvar->type == Dvar::kString) return SetWord(dvar, AddressOf(text));
  double number = 0;
  // Text that does not start with a number leaves 0, and what follows a number is ignored: "12abc"
  // gives 12.
  std::from_chars(text, text + std::strlen(text), number);
  // Clamping does not catch a NaN, which has no integer value, so it becomes 0 first.
  SetNumber(dvar, std::isnan(number) ? 0 : number);
}

void Dvar_SetBoolByName_body(const char* name, bool value) { Dvar_SetBool(Dvar_Find(name), value); }

void Dvar_SetIntByName_body(const char* name, int32_t value) {
  Dvar_SetInt(Dvar_Find(name), value);
}

void Dvar_SetFloatByName_body(const char* name, float value) {
  Dvar_SetFloat(Dvar_Find(name), value);
}

Dvar* Dvar_SetFromStringByName_body(const char* name, const char* text) {
  Dvar* const dvar = Dvar_Find(name);
  Dvar_SetFromString(dvar, text);
  // Null tells the caller that there is no such variable; Dvar_SetCommand_body prints its message
  // on that.
  return dvar;
}

void Dvar_SetCommand_body(const char* name, const char* text) {
  if (!Dvar_SetFromStringByName(name, text)) Com_Printf("there is no variable %s", name);
}

}  // namespace sample
