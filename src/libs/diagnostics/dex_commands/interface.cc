#include "dex_commands/interface.h"

#include "record/describe.h"

namespace dex_commands {

DESCRIBE_UNION(DexInterface) {
  choice.variant<DefaultInterface>("Default").named("Default");
  choice.variant<TunnelInterface>("Tunnel").named("Tunnel");
  choice.variant<AllInterfaces>("All").named("All");
  choice.variant<NamedInterface>("Named", &NamedInterface::name).named("Named");
}

DexInterface DexInterface::from(std::string_view text) {
  if (text == "default" || text == "_default") return DefaultInterface();
  if (text == "tunnel" || text == "_tun") return TunnelInterface();
  return NamedInterface{std::string(text)};
}

std::string DexInterface::name() const {
  if (std::holds_alternative<DefaultInterface>(*this)) return "default";
  if (std::holds_alternative<TunnelInterface>(*this)) return "tunnel";
  const auto* named = std::get_if<NamedInterface>(this);
  return named ? named->name : "all";
}

DESCRIBE_UNION(DexCommandInterfaceArg) {
  choice.variant<InterfaceName>("InterfaceName", &InterfaceName::name);
  choice.variant<InterfaceIndex>("Index", &InterfaceIndex::index).named("Index");
  choice.variant<AllInterfaces>("All").named("All");
}

std::optional<std::string> DexCommandInterfaceArg::to_arg_value() const {
  if (const auto* name = std::get_if<InterfaceName>(this)) return name->name;
  if (const auto* index = std::get_if<InterfaceIndex>(this)) return std::to_string(index->index);
  return std::nullopt;
}

}  // namespace dex_commands
