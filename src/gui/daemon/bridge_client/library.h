// The loaded library's C interface. Everybody else calls it through functions.h.

#pragma once

#include <cstdint>
#include <memory>
#include <stdexcept>
#include <string>

#include "api_wire/app_bridge.h"
#include "api_wire/codec.h"

namespace bridge_client {

// The library and the app do not understand each other, or the library has failed. Whoever awaits
// the call is thrown this.
struct EngineError : std::runtime_error {
  using runtime_error::runtime_error;
};

struct Library {
#define EXPORT(name) decltype(&::app_bridge_##name) name = nullptr
  EXPORT(interface_hash);
  EXPORT(connect);
  EXPORT(disconnect);
  EXPORT(dispatch_primary);
  EXPORT(dispatch_sync);
  EXPORT(free);
  EXPORT(deliver_output);
  EXPORT(add_reference);
  EXPORT(drop_reference);
  EXPORT(read_record);
  EXPORT(new_record);
  EXPORT(live_records);
#undef EXPORT
};

// Throws an EngineError before EngineLib::init() has succeeded.
const Library& library();

// ---- Where the library's messages arrive ----

class Port {
 public:
  virtual ~Port() = default;
  // Called on the library's threads. False once nobody wants messages any more.
  virtual bool on_message(api_wire::Outcome outcome, std::span<const std::uint8_t> content) = 0;
};

std::int64_t open_port(std::shared_ptr<Port> port);
void close_port(std::int64_t number);

// ---- Records ----

// A count on a record in the library, which lives as long as somebody has one.
class Reference {
 public:
  Reference(api_wire::HandleType type, std::uint64_t id) : type_(type), id_(id) {}  // takes it over
  Reference(const Reference& other);
  Reference(Reference&& other) noexcept;
  Reference& operator=(Reference other) noexcept;
  ~Reference();

  std::uint64_t id() const { return id_; }
  // Gives the count to a call.
  std::uint64_t release() && { return std::exchange(id_, 0); }

  // The record itself, as the type that its number stands for.
  void read(void* record) const;
  static Reference to_copy_of(api_wire::HandleType type, const void* record);

 private:
  api_wire::HandleType type_;
  std::uint64_t id_;
};

}  // namespace bridge_client
