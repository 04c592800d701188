// The messages that the library sends to the app, and the arguments that it reads from there.

#pragma once

#include <cstdint>
#include <expected>
#include <string>
#include <string_view>
#include <vector>

#include "api_wire/app_bridge.h"
#include "api_wire/codec.h"
#include "app_bridge/records.h"

namespace app_bridge {

// Once a message is delivered, its records belong to the app. Otherwise they go with the message.
class Message final : public api_wire::Encoder {
 public:
  explicit Message(api_wire::Outcome outcome) { write(static_cast<std::uint8_t>(outcome)); }
  Message(Message&&) noexcept = default;
  Message& operator=(Message&&) = delete;
  ~Message() {
    for (auto [type, id] : records_) drop_reference(type, id);
  }

  void delivered() { records_.clear(); }

  template <class T>
  void write_handle(const T& record) {
    write_id<T>(HandlePool<T>::get().add(std::make_shared<T>(record)));
  }
  template <class T>
  void write_id(HandleId id) {
    records_.emplace_back(api_wire::handle_type<T>, id);
    write(id);
    write(static_cast<std::int32_t>(sizeof(T)));
  }

 private:
  std::vector<std::pair<api_wire::HandleType, HandleId>> records_;
};

class Arguments final : public api_wire::Decoder {
 public:
  using Decoder::Decoder;

  template <class T>
  T read_handle() {
    auto record = HandlePool<T>::get().take(read<HandleId>());
    return *record;  // a copy: a reader may still have it
  }
};

inline Message panic(std::string_view what) {
  Message message(api_wire::Outcome::panic);
  message.write(std::string(what));
  return message;
}

inline Message success() { return Message(api_wire::Outcome::success); }
template <class T>
Message success(const T& result) {
  Message message(api_wire::Outcome::success);
  message.write(result);
  return message;
}
template <class Error>
Message failure(const Error& error) {
  Message message(api_wire::Outcome::error);
  message.write(error);
  return message;
}

template <class T>
Message outcome_of(const T& result) {
  return success(result);
}
template <class T, class Error>
Message outcome_of(const std::expected<T, Error>& result) {
  if (!result) return failure(result.error());
  if constexpr (std::is_void_v<T>) {
    return success();
  } else {
    return success(*result);
  }
}

}  // namespace app_bridge
