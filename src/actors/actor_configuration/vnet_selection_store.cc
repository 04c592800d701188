#include "actor_configuration/vnet_selection_store.h"

#include "async/blocking.h"
#include "error/try.h"
#include "events/log.h"
#include "paths/paths.h"
#include "vayl_db/vnet_selections.h"

namespace actor_configuration {

using async::Task;
using identifiers::RegistrationId;
namespace table = vayl_db::vnet_selections;

Task<VnetSelectionStore::Choice> VnetSelectionStore::get(RegistrationId registration) {
  auto text = co_await async::blocking([=]() -> error::Result<std::optional<std::string>> {
    auto database = TRY(vayl_db::open(paths::vayl_db_path()));
    return table::get(database, registration.to_text());
  });
  if (!text) LOG_WARN("Could not read the saved virtual network").with("error", text.error());
  if (!text || !*text) co_return std::nullopt;
  auto id = identifiers::VirtualNetworkId::from_text(**text);
  if (id) co_return *id;
  LOG_WARN("Ignoring an unreadable saved virtual network").with("error", id.error());
  co_return std::nullopt;
}

Task<error::Result<>> VnetSelectionStore::set(RegistrationId registration, Choice choice) {
  co_return co_await async::blocking([=]() -> error::Result<> {
    auto database = TRY(vayl_db::open(paths::vayl_db_path()));
    return choice ? table::set(database, registration.to_text(), choice->to_text())
                  : table::remove(database, registration.to_text());
  });
}

}  // namespace actor_configuration
