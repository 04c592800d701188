// The codec's exceptions for single types: those that cross as another type, and unions whose
// variants are numbered in another order than they are declared.

#pragma once

#include <algorithm>
#include <array>
#include <cstdint>
#include <optional>
#include <string>
#include <tuple>
#include <utility>

#include "api_wire/records.h"
#include "daemon_status/unable_reason.h"
#include "record/record.h"
#include "secret/redacted.h"
#include "secret/secret.h"
#include "settings/byte_texts.h"
#include "vayl_ipc/payloads.h"
#include "vayl_ipc/status.h"

namespace api_wire {

// Specialised for a T that crosses as a Type.
template <class T>
struct Form;
template <class T>
concept HasForm = requires { typename Form<T>::Type; };

template <>
struct Form<secret::Text> {
  using Type = std::string;
  static Type to(const secret::Text& text) { return std::string(text.reveal()); }
  static secret::Text from(Type text) { return secret::Text::take(text); }
};

template <class T>
struct Form<secret::Redacted<T>> {
  using Type = T;
  static const T& to(const secret::Redacted<T>& value) { return value.value; }
  static secret::Redacted<T> from(T value) { return {std::move(value)}; }
};

template <>
struct Form<settings::GatewayID> {
  using Buffer = std::array<std::uint8_t, settings::GatewayID::capacity>;
  using Type = std::pair<std::uint8_t, Buffer>;  // how much of the buffer is the id
  static Type to(const settings::GatewayID& id) {
    Type form{static_cast<std::uint8_t>(id.bytes.size()), {}};
    std::ranges::copy(id.bytes, form.second.begin());
    return form;
  }
  static settings::GatewayID from(const Type& form) {
    auto size = std::min<std::size_t>(form.first, form.second.size());
    return {std::string(form.second.begin(), form.second.begin() + size)};
  }
};

// The texts of the next two types stay in the library, so they cross as handles.
template <>
struct Form<daemon_status::TLSInterceptionBlockingDOH> {
  using Type = SharedText;
  static Type to(const daemon_status::TLSInterceptionBlockingDOH& reason) {
    return {reason.gateway_url};
  }
  static daemon_status::TLSInterceptionBlockingDOH from(Type url) { return {std::move(url.text)}; }
};

template <>
struct Form<daemon_status::IncludedLan> {
  using Type = std::pair<ip::Network, std::pair<ip::Network, std::optional<SharedText>>>;
  static Type to(const daemon_status::IncludedLan& conflict) {
    const auto& [network, description] = conflict.rule;
    Type form{conflict.lan, {network, std::nullopt}};
    if (description) form.second.second = SharedText{*description};
    return form;
  }
  static daemon_status::IncludedLan from(Type form) {
    auto& [network, description] = form.second;
    daemon_status::IncludedLan conflict{form.first, {network, std::nullopt}};
    if (description) conflict.rule.second = std::move(description->text);
    return conflict;
  }
};

// ---- A status crosses as its number and what it carries. ----

using StatusDetails = std::tuple<vayl_ipc::ApiFailure, vayl_ipc::AdminOverrideFailure,
                                 vayl_ipc::UninstallProtectionFailure, vayl_ipc::TargetApiError,
                                 vayl_ipc::PcapFailure, vayl_ipc::LongestOverride>;

inline constexpr std::int32_t unused_status = 25;
std::int32_t number_on_wire(vayl_ipc::IpcStatus::Code code);
std::optional<vayl_ipc::IpcStatus::Code> status_code(std::int32_t number);

// ---- The variants' numbers ----

template <class T>
inline constexpr std::array<std::int32_t, 0> numbers_on_wire = {};
template <>
inline constexpr std::array<std::int32_t, 4>
    numbers_on_wire<registration::RegistrationMissingReason> = {2, 0, 1, 3};
template <>
inline constexpr std::array<std::int32_t, 2> numbers_on_wire<vayl_ipc::SuppressBroadcastMode> = {1,
                                                                                                 0};

template <class T>
constexpr std::int32_t index_on_wire(std::size_t index) {
  if constexpr (numbers_on_wire<T>.empty()) {
    return static_cast<std::int32_t>(index);
  } else {
    return numbers_on_wire<T>[index];
  }
}

}  // namespace api_wire
