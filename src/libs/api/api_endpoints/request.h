// Requests to the device API. A kind of request is one struct, which says all about itself:
//
//   struct GetCertificates {
//     static constexpr std::string_view name = "get_certificates";   // in logs and statistics
//     using Answer = std::vector<AccountCertificate>;
//
//     api_session::GuildSessionContext gf_session_ctx;
//
//     RequestTraits traits() const;
//     Endpoint to_endpoint(const Attempt&) const;   // or AccessExchange access_exchange() const;
//     static Read<Answer> read_answer(const json::Value& result);   // unless it is a record
//   };
//
// A request may also have is_equivalent, batch_with, prepare_request_attempt and
// compute_retry_decision, as ApiRequest has them, with its own type for the other request.
// api_client/api_client.h sends requests.

#pragma once

#include <memory>
#include <string_view>
#include <typeinfo>

#include "api_endpoints/endpoint.h"
#include "api_request/api_request_error.h"
#include "api_request/request_config.h"
#include "api_session/session_context.h"
#include "error/try.h"
#include "json/value.h"

namespace api_endpoints {

enum class AuthMethod : std::uint8_t { Legacy, ExpandedToken };

// The device API has a host for consumers and one for organisations.
enum class ApiEndpoint : std::uint8_t { Consumer, Gatefold };

struct RequestTraits {
  api_session::MaybeSessionContext session_ctx;
  std::optional<AuthMethod> auth_method = AuthMethod::Legacy;
  std::optional<ApiEndpoint> api_endpoint = {};  // not set: the one of the session's registration
  // Makes or fetches a registration. The answer decides on global acceleration by where it comes
  // from, so it may have to go to the host's own addresses.
  bool is_registration_level = false;
  // The answer is delivered even if another registration has become active in the meantime.
  bool expect_registration_mismatch = false;
  api_request::RequestConfig config;

  ApiEndpoint endpoint_in_use() const;
};

// The failure of an attempt, with what the API has said about it.
struct AttemptFailure {
  std::optional<std::uint16_t> status;
  std::optional<std::uint64_t> error_code;
};

template <class T>
using Read = std::expected<T, record::ReadError>;

// The answer of requests that only need to know whether they succeeded.
struct Done {};

// The type-erased Answer of any kind of request.
class AnyAnswer {
 public:
  template <class T>
  static AnyAnswer of(T answer) {
    return {typeid(T), std::make_shared<T>(std::move(answer))};
  }
  // Null if it is of another type.
  template <class T>
  T* as() {
    return *type_ == typeid(T) ? static_cast<T*>(value_.get()) : nullptr;
  }

 private:
  AnyAnswer(const std::type_info& type, std::shared_ptr<void> value)
      : type_(&type), value_(std::move(value)) {}

  const std::type_info* type_;
  std::shared_ptr<void> value_;
};

template <class R>
concept RequestKind = requires(const R& request) {
  typename R::Answer;
  { request.traits() } -> std::same_as<RequestTraits>;
};

// A request of any kind. It never changes; copies share it, on any thread.
class ApiRequest {
 public:
  template <RequestKind R>
  ApiRequest(R request) : held_(std::make_shared<const Held<R>>(std::move(request))) {}

  // Null if it is of another kind.
  template <RequestKind R>
  std::shared_ptr<const R> as() const {
    auto* held = dynamic_cast<const Held<R>*>(held_.get());
    return held ? std::shared_ptr<const R>(held_, &held->request) : nullptr;
  }

  std::string_view name() const { return held_->name; }
  const RequestTraits& traits() const { return held_->traits; }
  const api_request::RequestConfig& config() const { return traits().config; }
  const api_session::MaybeSessionContext& session_ctx() const { return traits().session_ctx; }
  std::string to_debug() const;  // the name in quotes

  // Whether the ConflictPolicy applies to the two requests. Unless the kind defines this, it
  // applies to any two requests of the same kind.
  bool is_equivalent(const ApiRequest& other) const {
    return name() == other.name() && held_->is_equivalent(other);
  }
  // Merges this request and a newer one into one, if the kind supports that.
  std::optional<ApiRequest> batch_with(const ApiRequest& newer) const {
    return name() == newer.name() ? held_->batch_with(newer) : std::nullopt;
  }

  // Before each attempt.
  std::expected<void, api_request::ApiRequestError> prepare_request_attempt(Attempt& next) const {
    return held_->prepare_request_attempt(next);
  }
  std::variant<Endpoint, AccessExchange> exchange(const Attempt& attempt) const {
    return held_->exchange(attempt);
  }
  bool is_access() const { return held_->is_access; }
  // True for another attempt, as far as the retry policy allows; false leaves it to the usual
  // rules.
  bool compute_retry_decision(const AttemptFailure& failure, Attempt& next) const {
    return held_->compute_retry_decision(failure, next);
  }

  // The kind's Answer. A missing result is null.
  Read<AnyAnswer> read_answer(const json::Value& result) const {
    return held_->read_answer(result);
  }

 private:
  struct Kind {
    Kind(std::string_view kind_name, RequestTraits kind_traits, bool goes_to_access);
    virtual ~Kind();

    virtual bool is_equivalent(const ApiRequest& other) const = 0;
    virtual std::optional<ApiRequest> batch_with(const ApiRequest& newer) const = 0;
    virtual std::expected<void, api_request::ApiRequestError> prepare_request_attempt(
        Attempt& next) const = 0;
    virtual std::variant<Endpoint, AccessExchange> exchange(const Attempt& attempt) const = 0;
    virtual bool compute_retry_decision(const AttemptFailure& failure, Attempt& next) const = 0;
    virtual Read<AnyAnswer> read_answer(const json::Value& result) const = 0;

    std::string_view name;
    RequestTraits traits;
    bool is_access;
  };

  template <class R>
  struct Held;

  std::shared_ptr<const Kind> held_;
};

template <class R>
struct ApiRequest::Held final : Kind {
  static constexpr bool for_access = requires { &R::access_exchange; };

  explicit Held(R held) : Kind(R::name, held.traits(), for_access), request(std::move(held)) {}

  bool is_equivalent(const ApiRequest& other) const override {
    if constexpr (requires { &R::is_equivalent; }) return request.is_equivalent(*other.as<R>());
    return true;
  }
  std::optional<ApiRequest> batch_with(const ApiRequest& newer) const override {
    if constexpr (requires { &R::batch_with; }) {
      if (auto merged = request.batch_with(*newer.as<R>())) return ApiRequest(std::move(*merged));
    }
    return std::nullopt;
  }
  std::expected<void, api_request::ApiRequestError> prepare_request_attempt(
      Attempt& next) const override {
    if constexpr (requires { &R::prepare_request_attempt; })
      return request.prepare_request_attempt(next);
    return {};
  }
  std::variant<Endpoint, AccessExchange> exchange(const Attempt& attempt) const override {
    if constexpr (for_access) {
      return request.access_exchange();
    } else {
      return request.to_endpoint(attempt);
    }
  }
  bool compute_retry_decision(const AttemptFailure& failure, Attempt& next) const override {
    if constexpr (requires { &R::compute_retry_decision; })
      return request.compute_retry_decision(failure, next);
    return false;
  }
  Read<AnyAnswer> read_answer(const json::Value& result) const override {
    if constexpr (requires { &R::read_answer; }) {
      return AnyAnswer::of(TRY(R::read_answer(result)));
    } else {
      return AnyAnswer::of(TRY(record::from_value<typename R::Answer>(result)));
    }
  }

  R request;
};

}  // namespace api_endpoints
