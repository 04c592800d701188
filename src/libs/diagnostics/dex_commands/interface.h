#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <variant>

#include "record/record.h"

namespace dex_commands {

struct DefaultInterface {};
struct TunnelInterface {};
struct AllInterfaces {};
struct NamedInterface {
  std::string name;
};

// The interface that a speed test or a capture is asked to use.
struct DexInterface
    : std::variant<DefaultInterface, TunnelInterface, AllInterfaces, NamedInterface> {
  using variant::variant;
  UNION(DexInterface);

  // "default" and "tunnel", or "_default" and "_tun" as the tool's command line spells them, become
  // the first two kinds. Any other text is an interface's name, even "all".
  static DexInterface from(std::string_view text);
  std::string name() const;
};

// Clients select an interface with the same record.
using InterfaceDescriptor = DexInterface;

struct InterfaceName {
  std::string name;  // the tool knows "_default" and "_tun"
};
struct InterfaceIndex {
  std::uint32_t index = 0;
};

// An interface in the form of the tool's command line.
struct DexCommandInterfaceArg : std::variant<InterfaceName, InterfaceIndex, AllInterfaces> {
  using variant::variant;
  UNION(DexCommandInterfaceArg);

  // The value that follows the command-line option, if there is one.
  std::optional<std::string> to_arg_value() const;
};

}  // namespace dex_commands
