/*
 * Finds the Mach service name of the packet tunnel extension by reading the Info.plist in its
 * bundle. The file is read anew on each call, and a failure at any step returns an error.
 */
#include "extension_channel/service.h"

#include "error/try.h"
#include "fs/file.h"
#include "network_extension/system_extensions.h"
#include "plist/plist.h"
#include "product/packet_tunnel.h"

namespace extension_channel {

namespace {

// Accepts a null parent and passes the null on, so lookups can be nested and need just one check
// at the end.
const plist::Value* member(const plist::Value* parent, std::string_view key) {
  const plist::Dictionary* dictionary = parent ? parent->as_dictionary() : nullptr;
  return dictionary ? dictionary->find(key) : nullptr;
}

}  // namespace

error::Result<std::string> mach_service_name() {
  std::string path =
      network_extension::extension_bundle(std::string(product::packet_tunnel_identifier)) +
      "/Contents/Info.plist";
  auto bytes = TRY(fs::read_nofollow(path), "reading " + path);
  plist::Value info = TRY(plist::parse(bytes), "parsing Info.plist");
  const plist::Value* name = member(member(&info, "NetworkExtension"), "NEMachServiceName");
  if (!name || !name->as_string())
    return std::unexpected("missing NetworkExtension.NEMachServiceName");
  // Code that takes the name as a C string would stop at the NUL and use a different name.
  if (name->as_string()->contains('\0'))
    return std::unexpected("NEMachServiceName contains a NUL byte");
  return *name->as_string();
}

}  // namespace extension_channel
