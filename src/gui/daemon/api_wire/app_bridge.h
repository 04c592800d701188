// The C interface of the library `app_bridge`.
//
// A call names a function of functions.inc and brings its arguments in the form of codec.h. Its
// outcome is a message: an Outcome in the first byte, and what that carries. Messages and arguments
// belong to whoever made them; the other side copies what it keeps.

#pragma once

#include <cstdint>

namespace api_wire {

enum class Outcome : std::uint8_t {
  success = 0,  // the function's result
  error = 1,    // its own error
  closed = 2,   // nothing: no more calls come to this callback
  panic = 3,    // a text: the arguments make no sense, or something is broken
};

}  // namespace api_wire

extern "C" {

struct AppBridgeMessage {
  const std::uint8_t* data;
  std::int32_t size;
};

// Takes a message for a port: false if nobody waits there. Called on any thread, but one after the
// other for one port. It must not wait, and of the functions below it may call only those about
// records and app_bridge_deliver_output().
using AppBridgePost = bool (*)(void* context, std::int64_t port, const std::uint8_t* message,
                               std::int32_t size);

// Differs between libraries whose functions do.
std::uint32_t app_bridge_interface_hash();

// Starts the library's threads. Without them only what is SYNC can be called, and records dropped.
void app_bridge_connect(AppBridgePost post, void* context);
// Ends all calls without an outcome, closes the clients and returns when no message can come any
// more. The app calls it before it exits.
void app_bridge_disconnect();

// Does not wait. The outcome is posted to the port, which is any number that the app chooses,
// sometimes before this returns.
void app_bridge_dispatch_primary(std::int32_t function, std::int64_t port,
                                 const std::uint8_t* arguments, std::int32_t size);
// For functions that are SYNC. The outcome is the caller's to free.
AppBridgeMessage app_bridge_dispatch_sync(std::int32_t function, const std::uint8_t* arguments,
                                          std::int32_t size);
void app_bridge_free(AppBridgeMessage message);

// A function may take callbacks: ports (int64) to which the library posts calls. Such a message is
// a `success` with the call's number (int32) and one argument. The app answers with an outcome:
// `success` alone, or `error` and a text.
void app_bridge_deliver_output(std::int32_t call, const std::uint8_t* outcome, std::int32_t size);

// Records stay in the library while somebody counts on them; handles.inc has their types. Who
// receives a handle has one count, and who passes one in a call gives one away.
void app_bridge_add_reference(std::int32_t type, std::uint64_t handle);
void app_bridge_drop_reference(std::int32_t type, std::uint64_t handle);
// A record as JSON, the caller's to free; empty if there is none, or if its type has no such form.
AppBridgeMessage app_bridge_read_record(std::int32_t type, std::uint64_t handle);
// A new record from JSON, with one count; 0 if it does not read.
std::uint64_t app_bridge_new_record(std::int32_t type, const std::uint8_t* json, std::int32_t size);
// How many records there are. To find those that nobody drops.
std::int32_t app_bridge_live_records();
}
