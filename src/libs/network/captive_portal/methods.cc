/*
 * Implements the detections that send traffic; each compares the answer with the one the genuine
 * host would give. HttpRedirectDetection looks at the status, and ThirdParty runs it for several
 * other hosts at once. ExpectedContent also compares the page, while LegacyDetection goes through
 * DNS, HTTPS and plain HTTP and stops at the first step that settles the verdict. An unexpected
 * answer becomes a portal, but a request without an answer becomes an error. NamedOutcomes gathers
 * the verdicts of detections that run together.
 */
#include "captive_portal/methods.h"

#include "async/task_set.h"
#include "events/log.h"
#include "product/service_addresses.h"
#include "text/quote.h"
#include "text/utf8.h"

namespace captive_portal {
namespace {

constexpr const char* redirect_log = "captive_portal::detections::http_redirect";
constexpr const char* content_log = "captive_portal::detections::expected_content";
constexpr const char* third_party_log = "captive_portal::detections::third_party";
constexpr const char* legacy_log = "captive_portal::detections::legacy";

constexpr const char* expected_path = "/library/test/success.html";
// Compared byte for byte. The two literals join with nothing between them, and a single added
// space or line break would make the genuine page look like a portal.
constexpr std::string_view expected_page =
    R"(<!DOCTYPE HTML PUBLIC "-//W3C//DTD HTML 3.2//EN">)"
    "<HTML><HEAD><TITLE>Success</TITLE></HEAD><BODY>Success</BODY></HTML>";

struct ThirdPartyHost {
  std::string_view host;
  const char* path;
  std::uint16_t expected_status;
};
// Any status but the listed one counts as interception: a 200 is right for the first two hosts but
// means a portal for the last.
constexpr ThirdPartyHost third_party_hosts[] = {
    {product::connect_test_host, "/connecttest.txt", 200},
    {product::hotspot_detect_host, "/hotspot-detect.html", 200},
    {product::generate_204_host, "/generate_204", 204},
};

// The redirect host may be absent. The answer still counts as a portal then, but it does not end a
// run early.
Detection intercepted(const HttpResponse& response) {
  return {.trigger_url = response.url, .redirect_location = extract_redirect_host(response)};
}

// Judges a network in which HTTPS has failed by its answer to plain HTTP.
Verdict judge_without_https(const HttpResponse& response) {
  http::StatusCode status = response.status;
  // Other statuses, 301 among them, go on to the last return, which reports a portal without a
  // redirect location.
  if (status == 302 || status == 303 || status == 307 || status == 308) {
    Detection portal = intercepted(response);
    if (portal.redirect_location) {
      LOG_DEBUG_TO(legacy_log, "Captive portal redirect detected")
          .with("trigger_url", portal.trigger_url)
          .with("redirect_host", *portal.redirect_location);
    }
    return portal;
  }
  // 204 is also what HttpRedirectDetection expects for "/test", so plain HTTP arrives unchanged
  // and only HTTPS is disturbed. That makes it an error and not a portal.
  if (status == 204) {
    LOG_INFO_TO(legacy_log,
                "204 \"NoContent\" response for HTTP test meaning no interception. Possible MITM");
    return std::unexpected(DetectionError::NoHttpsConnectivity);
  }
  LOG_INFO_TO(legacy_log, "Captive portal test url response: {}", response);
  return Detection{.trigger_url = response.url};
}

}  // namespace

async::Task<Verdict> run(HttpRedirectDetection detection) {
  LOG_INFO_TO(redirect_log, "Checking for captive portal with HTTP-Redirect detection")
      .with("host", detection.host)
      .with("ips", detection.ips.value_or(std::vector<ip::Address>()));
  // Only the status is judged, so the body is skipped. A portal that keeps the status and changes
  // the page is left to ExpectedContent.
  auto response = co_await detection.transport.get(detection.host, detection.path, detection.ips,
                                                   detection.timeout, /*skip_body=*/true);
  if (!response) {
    LOG_DEBUG_TO(redirect_log, "Failed to perform HTTP request").with("err", response.error());
    // Silence does not prove a portal. As an error it gives way to any portal that another
    // detection finds.
    co_return std::unexpected(DetectionError::BadNetwork);
  }
  if (response->status == detection.expected_status) {
    LOG_DEBUG_TO(redirect_log, "{} response for HTTP test. No captive portal detected",
                 response->status.number());
    co_return no_captive_portal_detected;
  }
  Detection portal = intercepted(*response);
  if (portal.redirect_location) {
    LOG_DEBUG_TO(redirect_log, "Captive portal redirect detected")
        .with("host", detection.host)
        .with("redirect_host", *portal.redirect_location);
  }
  co_return portal;
}

async::Task<Verdict> run(ExpectedContent detection) {
  auto response = co_await detection.transport.get(detection.host, expected_path, std::nullopt,
                                                   detection.timeout, /*skip_body=*/false);
  if (!response) {
    LOG_DEBUG_TO(content_log, "Failed to perform HTTP request").with("err", response.error());
    co_return std::unexpected(DetectionError::BadNetwork);
  }
  // A refresh header can send a browser elsewhere although status and page are intact, so its
  // presence alone is enough for a portal.
  auto refresh = response->headers.first("refresh");
  if (response->status == 200 && response->body == expected_page && !refresh) {
    LOG_DEBUG_TO(
        content_log,
        "200 response and correct content for HTTP Content test. No captive portal detected");
    co_return no_captive_portal_detected;
  }
  Detection portal = intercepted(*response);
  if (portal.redirect_location) {
    LOG_DEBUG_TO(content_log, "Captive portal redirect detected")
        .with("trigger_url", portal.trigger_url)
        .with("redirect_host", *portal.redirect_location);
  }
  if (refresh) {
    LOG_DEBUG_TO(content_log, "HTTP response contains a refresh header")
        .with("refresh", text::lossy_utf8(*refresh));
  }
  co_return portal;
}

async::Task<Verdict> run(ThirdParty detection) {
  async::TaskSet<Verdict> probes;
  for (const ThirdPartyHost& endpoint : third_party_hosts) {
    std::string host(endpoint.host);
    probes.spawn(host, run(HttpRedirectDetection{
                           .host = host,
                           .transport = detection.transport,
                           .path = endpoint.path,
                           .expected_status = http::StatusCode(endpoint.expected_status)}));
  }
  NamedOutcomes outcomes;
  // Waits for all probes even after one has found a portal, so this takes as long as the slowest.
  // A probe that threw is logged and left out of the verdict.
  while (!probes.empty()) {
    auto ended = co_await probes.next();
    if (ended.outcome) {
      outcomes.add(ended.name, *std::move(ended.outcome));
    } else {
      LOG_WARN_TO(third_party_log, "Third party captive portal detection panicked")
          .with("detection", ended.name)
          .with("err", ended.outcome.error());
    }
  }
  LOG_DEBUG_TO(third_party_log, "Third party detections complete").with("detections", outcomes);
  co_return outcomes.collapse();
}

async::Task<Verdict> run(LegacyDetection detection) {
  // The names refer into the parameter, which lives in the coroutine's frame and so stays valid
  // across each co_await.
  const auto& [hosts, transport] = detection;
  LOG_INFO_TO(legacy_log, "Checking for captive portal with legacy detection").with("urls", hosts);
  // The order decides the verdict: missing DNS is reported before HTTPS is tried, and working
  // HTTPS makes plain HTTP needless. Silent lookups alone take six seconds, more than the five
  // that check_captive_portal grants, so such a run goes on without this verdict.
  if (!co_await have_dns(hosts, transport)) {
    LOG_INFO_TO(legacy_log, "Unable to resolve DNS for captive portal test urls");
    co_return std::unexpected(DetectionError::NoDnsConnectivity);
  }
  LOG_INFO_TO(legacy_log, "Successfully resolved DNS queries");

  if (co_await have_https(hosts, transport)) {
    LOG_INFO_TO(legacy_log, "Successfully retrieved HTTPs page");
    co_return no_captive_portal_detected;
  }
  LOG_INFO_TO(legacy_log, "Unable to retrieve HTTPs page");

  auto response = co_await attempt_http(hosts, transport);
  if (!response) {
    const auto& last = response.error();
    LOG_INFO_TO(legacy_log, "Unable to retrieve an HTTP page: {}",
                last ? "Some(" + last->to_debug() + ")" : "None");
    co_return std::unexpected(DetectionError::BadNetwork);
  }
  LOG_INFO_TO(legacy_log, "Able to load HTTP request");
  co_return judge_without_https(*response);
}

// The text must be built before outcome is moved into the list. Entries a and b with verdicts x
// and y read [(a, x), (b, y)], with the names quoted.
void NamedOutcomes::add(std::string_view name, Verdict outcome) {
  text_ += (text_.empty() ? "(" : ", (") + text::quoted(name) + ", " +
           captive_portal::to_debug(outcome) + ")";
  outcomes_.push_back(std::move(outcome));
}

}  // namespace captive_portal
