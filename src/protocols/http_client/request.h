#pragma once

#include <optional>

#include "error/error.h"
#include "http/message.h"
#include "url/url.h"

namespace http_client {

// A request as the client sees it: for a URL, on whatever connection.
struct Request {
  http::Method method;
  url::Url url;
  http::HeaderMap headers;
  http::Body body;
};

// "https://example.com:8443". Fails unless the client can fetch the URL.
error::Result<std::string> origin_of(const url::Url& url);

// The request for a connection of this version. A user and a password in the URL become basic
// authorization.
error::Result<http::Request> for_the_wire(const Request& request, http::Version version);

// Turns `request` into the one that the response asks for. False if the response is the answer: it
// is no redirect, or wants a body again that cannot be repeated. `body`: a copy of the one sent.
//
// Credentials stay behind at the first step to another origin, and do not come back.
error::Result<bool> follow_redirect(Request& request, const http::ResponseHead& response,
                                    std::optional<http::Body> body);

}  // namespace http_client
