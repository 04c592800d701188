// Commands come from the service: any text must be read or refused, and what was read printed.

#include <cstdlib>

#include "dex_commands/remote_command.h"

using dex_commands::RemoteDexCommand;

extern "C" int LLVMFuzzerTestOneInput(const char* data, std::size_t size) {
  auto command = record::from_json<RemoteDexCommand>({data, size});
  if (!command) {
    if (command.error().message.empty()) std::abort();
    return 0;
  }
  to_debug(*command);
  auto again = record::from_json<RemoteDexCommand>(record::to_json(*command));
  if (!again || !(*again == *command)) std::abort();
  return 0;
}
