// Definitions come from the service, with URIs and headers of whoever configured them.

#include <cstdlib>

#include "dex/dex_test_definition.h"

using dex::DexTestDefinition;

extern "C" int LLVMFuzzerTestOneInput(const char* data, std::size_t size) {
  auto definition = record::from_json<DexTestDefinition>({data, size});
  if (!definition) return 0;
  to_debug(*definition);
  auto again = record::from_json<DexTestDefinition>(record::to_json(*definition));
  if (!again || !(*again == *definition)) std::abort();
  if (std::hash<DexTestDefinition>()(*again) != std::hash<DexTestDefinition>()(*definition)) {
    std::abort();
  }
  return 0;
}
