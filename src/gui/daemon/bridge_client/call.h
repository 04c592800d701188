// How a function of the library is called: its arguments on their way there, its outcome on the way
// back.

#pragma once

#include <cstdint>
#include <expected>
#include <optional>
#include <string>

#include "api_wire/codec.h"
#include "async/channel.h"
#include "async/oneshot.h"
#include "async/task.h"
#include "bridge_client/library.h"

namespace bridge_client {

struct Arguments final : api_wire::Encoder {
  template <class T>
  void write_handle(const T& record) {
    write(Reference::to_copy_of(api_wire::handle_type<T>, &record).release());
  }
};

struct Reader final : api_wire::Decoder {
  using Decoder::Decoder;

  Reference read_reference(api_wire::HandleType type) {
    auto id = read<std::uint64_t>();
    read<std::int32_t>();  // the record's size
    return Reference(type, id);
  }
  template <class T>
  T read_handle() {
    T record;
    read_reference(api_wire::handle_type<T>).read(&record);
    return record;
  }
};

// Refers to an object in the library. Copies refer to the same object, which goes with the last.
template <class T>
class Handle {
 public:
  static Handle read_from(Reader& reader) {
    return Handle(reader.read_reference(api_wire::handle_type<T>));
  }
  template <class Encoder>
  void write_to(Encoder& encoder) const {
    encoder.write(Reference(reference_).release());
  }

 private:
  explicit Handle(Reference reference) : reference_(std::move(reference)) {}
  Reference reference_;
};

// An argument by which the library calls back repeatedly. Each call sends its value to `values`.
template <class T>
class Callback {
 public:
  explicit Callback(async::UnboundedSender<T> values) : values_(std::move(values)) {}

  template <class Encoder>
  void write_to(Encoder& encoder) const {
    auto port = std::make_shared<Stream>(values_);
    port->number = open_port(port);
    encoder.write(port->number);
  }

 private:
  struct Stream final : Port {
    explicit Stream(async::UnboundedSender<T> sender) : values(std::move(sender)) {}

    bool on_message(api_wire::Outcome outcome, std::span<const std::uint8_t> content) override {
      if (outcome == api_wire::Outcome::closed) {
        close_port(number);
        return true;
      }
      Reader reader(content);
      auto call = reader.read<std::int32_t>();
      Arguments answer;
      try {
        values.send(reader.read<T>());  // lost when nobody follows the stream any more
        answer.write(std::uint8_t{0});
      } catch (const std::exception& thrown) {
        answer.write(std::uint8_t{1});
        answer.write(std::string(thrown.what()));
      }
      auto bytes = answer.bytes();
      library().deliver_output(call, bytes.data(), static_cast<std::int32_t>(bytes.size()));
      return true;
    }

    async::UnboundedSender<T> values;
    std::int64_t number = 0;
  };

  async::UnboundedSender<T> values_;
};

namespace detail {

// A result that may be an error has its own.
template <class Result>
struct ResultOf {
  static Result read(api_wire::Outcome, Reader& reader) {
    if constexpr (!std::is_void_v<Result>) return reader.read<Result>();
  }
  static constexpr bool may_fail = false;
};
template <class T, class Error>
struct ResultOf<std::expected<T, Error>> {
  static std::expected<T, Error> read(api_wire::Outcome outcome, Reader& reader) {
    if (outcome == api_wire::Outcome::error) return std::unexpected(reader.read<Error>());
    if constexpr (std::is_void_v<T>) {
      return {};
    } else {
      return reader.read<T>();
    }
  }
  static constexpr bool may_fail = true;
};

// Throws what is no result.
template <class Result>
Result result_from(api_wire::Outcome outcome, std::span<const std::uint8_t> content) {
  using api_wire::Outcome;
  Reader reader(content);
  if (outcome == Outcome::panic) throw EngineError(reader.read<std::string>());
  if (outcome != Outcome::success && !(outcome == Outcome::error && ResultOf<Result>::may_fail)) {
    throw EngineError("Unsupported message (action=" + std::to_string(std::to_underlying(outcome)) +
                      ")");
  }
  return ResultOf<Result>::read(outcome, reader);
}

// Waits for the outcome of one call. The result is made where the message arrives, so that the
// records in it are dropped with it when nobody waits any more.
template <class Result>
class Reply {
 public:
  using Value = std::conditional_t<std::is_void_v<Result>, std::monostate, Result>;
  using Outcome = std::expected<Value, std::string>;

  Reply() : Reply(async::oneshot<Outcome>()) {}
  Reply(const Reply&) = delete;
  ~Reply() { close_port(number_); }

  std::int64_t port() const { return number_; }
  auto receive() { return receiver_.receive(); }

 private:
  struct Receiving final : Port {
    explicit Receiving(async::OneshotSender<Outcome> to) : sender(std::move(to)) {}
    bool on_message(api_wire::Outcome outcome, std::span<const std::uint8_t> content) override {
      try {
        if constexpr (std::is_void_v<Result>) {
          result_from<Result>(outcome, content);
          sender.send(Value());
        } else {
          sender.send(result_from<Result>(outcome, content));
        }
      } catch (const std::exception& thrown) {
        sender.send(std::unexpected(thrown.what()));
      }
      return true;
    }
    async::OneshotSender<Outcome> sender;
  };

  explicit Reply(async::OneshotChannel<Outcome> channel)
      : receiver_(std::move(channel.receiver)),
        number_(open_port(std::make_shared<Receiving>(std::move(channel.sender)))) {}

  async::OneshotReceiver<Outcome> receiver_;
  std::int64_t number_;
};

}  // namespace detail

// A function of the library. Calling it throws an EngineError if the library fails.
template <std::int32_t number, class Result, class... Parameters>
struct Function {
  async::Task<Result> operator()(Parameters... parameters) const {
    return call(std::move(parameters)...);
  }

 private:
  static async::Task<Result> call(Parameters... parameters) {
    detail::Reply<Result> reply;
    {
      Arguments arguments;
      (arguments.write(parameters), ...);
      auto bytes = arguments.bytes();
      library().dispatch_primary(number, reply.port(), bytes.data(),
                                 static_cast<std::int32_t>(bytes.size()));
    }
    auto outcome = co_await reply.receive();
    if (!outcome) throw EngineError("the library has been let go");
    if (!*outcome) throw EngineError(outcome->error());
    if constexpr (!std::is_void_v<Result>) co_return std::move(**outcome);
  }
};

// One that answers at once.
template <std::int32_t number, class Result, class... Parameters>
struct SyncFunction {
  Result operator()(const Parameters&... parameters) const {
    Arguments arguments;
    (arguments.write(parameters), ...);
    auto bytes = arguments.bytes();
    auto message =
        library().dispatch_sync(number, bytes.data(), static_cast<std::int32_t>(bytes.size()));
    std::unique_ptr<const std::uint8_t, Free> owned(message.data);
    if (message.size < 1) throw EngineError("the library has not answered");
    return detail::result_from<Result>(
        api_wire::Outcome{message.data[0]},
        {message.data + 1, static_cast<std::size_t>(message.size) - 1});
  }

 private:
  struct Free {
    void operator()(const std::uint8_t* data) const { library().free({data, 0}); }
  };
};

}  // namespace bridge_client
