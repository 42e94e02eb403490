// The program's functions and its imports, as things to call.
//
// A row of functions.inc makes `Name`, which calls the function by its symbol, and declares
// `Name_body`, which the function's own file defines. Everything that has no row is as if the
// console's compiler had inlined it.
#pragma once

#include "guest/guest.h"

namespace sample {

enum class Align : uint32_t;
enum class Key : uint32_t;
enum class Primitive : uint32_t;
enum class Stage : uint32_t;

// Rows that name no address are given one here.
inline constexpr uint32_t kFirstOwnFunction = 0x820C2000;
inline constexpr uint32_t kFirstThunk = 0x82557000;
inline constexpr uint32_t kRowSize = 0x10;

enum class OwnRow : uint32_t {
#define FUNCTION_AT(address, symbol, name, ...)
#define FUNCTION(name, ...) name,
#include "guest/functions.inc"
#undef FUNCTION
#undef FUNCTION_AT
};

enum class ImportRow : uint32_t {
#define IMPORT(name, ...) name,
#include "guest/imports.inc"
#undef IMPORT
};

#define FUNCTION_AT(address, symbol, name, ...)  \
  extern "C" zub::guest::GuestFunction symbol;   \
  std::type_identity_t<__VA_ARGS__> name##_body; \
  inline constexpr Function<__VA_ARGS__> name = {address, symbol};
#define FUNCTION(name, ...)                                                                   \
  FUNCTION_AT(kFirstOwnFunction + kRowSize * static_cast<uint32_t>(OwnRow::name), zub_##name, \
              name, __VA_ARGS__)
#include "guest/functions.inc"
#undef FUNCTION
#undef FUNCTION_AT

#define IMPORT(name, ...)                             \
  extern "C" zub::guest::GuestFunction __imp__##name; \
  inline constexpr Function<__VA_ARGS__> name = {     \
      kFirstThunk + kRowSize * static_cast<uint32_t>(ImportRow::name), __imp__##name};
#include "guest/imports.inc"
#undef IMPORT

}  // namespace sample
