/*
 * Lets callers that have just a type number and an id work on the typed pools. with_pool() turns
 * the number into a pool through a switch with one case for each entry of handles.inc, and the
 * functions hand it generic lambdas that are compiled for each type. A number outside that list
 * gives the fallback value.
 */
#include "app_bridge/records.h"

#include "app_bridge/ipc_client.h"
#include "app_bridge/transient_subscription.h"
#include "events/log.h"

namespace app_bridge {
namespace {

using namespace api_wire;

// Calls `use` with the type's pool, or gives `otherwise`.
template <class Use, class Result>
Result with_pool(HandleType type, Use use, Result otherwise) {
  switch (type) {
#define HANDLE(name, T)  \
  case HandleType::name: \
    return use(HandlePool<T>::get());
#include "api_wire/handles.inc"
#undef HANDLE
  }
  return otherwise;
}

// An unknown type and an unknown id both arrive as false, so both are logged here. The flag is
// passed through for the caller to return.
bool known(bool is_known, HandleType type, HandleId id) {
  if (!is_known)
    LOG_ERROR("The app named a record that does not exist")
        .with("type", std::to_underlying(type))
        .with("handle", id);
  return is_known;
}

}  // namespace

bool add_reference(HandleType type, HandleId id) {
  return known(
      with_pool(type, [&](auto& pool) { return pool.add_reference(id); }, false), type, id);
}

bool drop_reference(HandleType type, HandleId id) {
  return known(
      with_pool(type, [&](auto& pool) { return pool.drop_reference(id); }, false), type, id);
}

std::string read_record(HandleType type, HandleId id) {
  return with_pool(
      type,
      [&]<class T>(HandlePool<T>& pool) {
        std::string json;
        // Decided at compile time, so types without a JSON form need no JSON functions and give
        // empty text.
        if constexpr (is_record<T>) {
          if (auto record = pool.find(id))
            json = record::to_json(*json_type(type), record.get(), json::Layout::compact);
        }
        return json;
      },
      std::string());
}

HandleId new_record(HandleType type, std::string_view json) {
  return with_pool(
      type,
      [&]<class T>(HandlePool<T>& pool) -> HandleId {
        if constexpr (is_record<T>) {
          auto record = std::make_shared<T>();
          record::ReadError error;
          // The record joins the pool after it was read completely. If that fails, the partly
          // filled record is dropped and the id is 0.
          if (record::read_json(*json_type(type), json, record.get(), error))
            return pool.add(std::move(record));
        }
        return 0;
      },
      HandleId{0});
}

std::int32_t live_records() {
  std::size_t count = 0;
#define HANDLE(name, T) count += HandlePool<T>::get().size();
#include "api_wire/handles.inc"
#undef HANDLE
  return static_cast<std::int32_t>(count);
}

}  // namespace app_bridge
