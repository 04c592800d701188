/*
 * Folds the product's version and the interface lists into one 32-bit number. The macros turn each
 * entry into a string literal, and the compiler joins these into one text.
 */
#include "api_wire/interface_hash.h"

#include <string_view>

#include "product/version.h"

namespace api_wire {
namespace {

constexpr std::string_view interface =
#define CALL(...) #__VA_ARGS__ "\n"
#define TAKES(...) #__VA_ARGS__ "\n"
#define SENDS(...) #__VA_ARGS__ "\n"
#define GIVES(...) #__VA_ARGS__ "\n"
#define FUNCTION(...) #__VA_ARGS__ "\n"
#define SYNC(...) #__VA_ARGS__ "\n"
#define PART(...) #__VA_ARGS__ "\n"
#define GET(...) #__VA_ARGS__ "\n"
#define SET(...) #__VA_ARGS__ "\n"
#include "api_wire/functions.inc"
#define HANDLE(...) #__VA_ARGS__ "\n"
#include "api_wire/handles.inc"
#include "api_wire/headers_hash.inc"
    ;

// FNV-1a
constexpr std::uint32_t add(std::uint32_t hash, std::string_view text) {
  // Without the cast, a signed char above 127 would spread its sign into the upper bits.
  for (char c : text) hash = (hash ^ static_cast<std::uint8_t>(c)) * 16'777'619;
  return hash;
}

}  // namespace

std::uint32_t interface_hash() {
  static const std::uint32_t hash = add(add(2'166'136'261, product::version), interface);
  return hash;
}

}  // namespace api_wire
