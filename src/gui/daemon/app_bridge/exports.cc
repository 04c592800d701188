// The library's C interface; exports.map names it.

#include <cstdlib>
#include <cstring>

#include "api_wire/interface_hash.h"
#include "app_bridge/app.h"
#include "app_bridge/dispatch.h"
#include "app_bridge/records.h"

namespace {

// A negative size counts as 0. Cast directly, -1 would become the largest std::size_t.
app_bridge::Arguments arguments_of(const std::uint8_t* data, std::int32_t size) {
  return app_bridge::Arguments({data, static_cast<std::size_t>(std::max(size, 0))});
}

// The copy belongs to the app, which returns it through app_bridge_free(). No bytes give a null
// pointer and size 0, which free() accepts. Without memory the process ends, so callers need not
// handle a failed copy.
AppBridgeMessage copy_of(std::span<const std::uint8_t> bytes) {
  if (bytes.empty()) return {nullptr, 0};
  auto* copy = static_cast<std::uint8_t*>(std::malloc(bytes.size()));
  if (!copy) std::abort();
  std::memcpy(copy, bytes.data(), bytes.size());
  return {copy, static_cast<std::int32_t>(bytes.size())};
}

}  // namespace

std::uint32_t app_bridge_interface_hash() { return api_wire::interface_hash(); }

void app_bridge_connect(AppBridgePost post, void* context) { app_bridge::connect(post, context); }
void app_bridge_disconnect() { app_bridge::disconnect(); }

void app_bridge_dispatch_primary(std::int32_t function, std::int64_t port,
                                 const std::uint8_t* arguments, std::int32_t size) {
  app_bridge::dispatch_primary(function, port, arguments_of(arguments, size));
}

AppBridgeMessage app_bridge_dispatch_sync(std::int32_t function, const std::uint8_t* arguments,
                                          std::int32_t size) {
  auto message = app_bridge::dispatch_sync(function, arguments_of(arguments, size));
  // The message can be marked before it is copied, since copy_of() either returns the bytes or
  // ends the process.
  message.delivered();
  return copy_of(message.bytes());
}

void app_bridge_free(AppBridgeMessage message) {
  std::free(const_cast<std::uint8_t*>(message.data));
}

// The call number is the one that Callback::begin() put into its message. The outcome is a 0 byte
// for success, or another byte and an error text.
void app_bridge_deliver_output(std::int32_t call, const std::uint8_t* outcome, std::int32_t size) {
  app_bridge::deliver_output(call, arguments_of(outcome, size));
}

// A handle means something only together with its type: each type has its own pool that counts
// from 1, so handle 1 can exist in several.
void app_bridge_add_reference(std::int32_t type, std::uint64_t handle) {
  app_bridge::add_reference(api_wire::HandleType{type}, handle);
}
void app_bridge_drop_reference(std::int32_t type, std::uint64_t handle) {
  app_bridge::drop_reference(api_wire::HandleType{type}, handle);
}

// The JSON text has no terminating zero; its length is the size in the message.
AppBridgeMessage app_bridge_read_record(std::int32_t type, std::uint64_t handle) {
  auto json = app_bridge::read_record(api_wire::HandleType{type}, handle);
  return copy_of({reinterpret_cast<const std::uint8_t*>(json.data()), json.size()});
}
std::uint64_t app_bridge_new_record(std::int32_t type, const std::uint8_t* json,
                                    std::int32_t size) {
  return app_bridge::new_record(
      api_wire::HandleType{type},
      {reinterpret_cast<const char*>(json), static_cast<std::size_t>(std::max(size, 0))});
}

std::int32_t app_bridge_live_records() { return app_bridge::live_records(); }
