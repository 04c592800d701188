#pragma once

#include <string_view>

namespace product {

namespace detail {
// A fixed number of bytes in every program: the marker, the version, and NULs. Packaging writes
// another version over it (tools/package/make_package.py), so that tests have the next release
// without a second build.
extern const char version_stamp[64];
inline constexpr std::string_view version_marker = "product-version:";
}  // namespace detail

// The version of this client, 2026.9.3927.0 for one.
inline const std::string_view version = detail::version_stamp + detail::version_marker.size();

}  // namespace product
