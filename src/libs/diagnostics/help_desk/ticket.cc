/*
 * Builds the JSON that opens a ticket. to_json() copies the ticket into private records shaped
 * like the request, and the descriptions below give their keys and order. The ticket itself stays
 * as it was.
 */
#include "help_desk/ticket.h"

#include "record/describe.h"

namespace help_desk {
namespace {

struct Requester {
  std::string name;
  std::string email;
  RECORD(Requester);
};

// The number goes out as a JSON number and the value as a string, even for flags:
// {"id":900000000017,"value":"true"}.
struct FieldValue {
  std::uint64_t id = 0;
  std::string value;
  RECORD(FieldValue);
};

struct Content {
  Requester requester;
  std::string subject;
  Comment comment;
  std::vector<FieldValue> custom_fields;
  RECORD(Content);
};

struct CreateRequest {
  Content request;
  RECORD(CreateRequest);
};

}  // namespace

DESCRIBE_RECORD(FieldValue) {
  record.field("id", id);
  record.field("value", value);
}

DESCRIBE_RECORD(Comment) {
  record.field("body", body);
  // An unset list drops the key, while an empty one is written as [].
  record.field("uploads", uploads).omit_unset();
}

DESCRIBE_RECORD(Requester) {
  record.field("name", name);
  record.field("email", email);
}

DESCRIBE_RECORD(Content) {
  record.field("requester", requester);
  record.field("subject", subject);
  record.field("comment", comment);
  record.field("custom_fields", custom_fields);
}

// Wraps everything in the outer object {"request": ...}.
DESCRIBE_RECORD(CreateRequest) { record.field("request", request); }

std::string Ticket::to_json() const {
  // The help desk wants a name, and the address is all that is known of the person.
  Content content{{email, email}, subject, comment, {}};
  // Keeps the order of the fields and does not merge repeated ones. Field::platform becomes
  // 900000000002.
  for (const auto& [field, value] : fields)
    content.custom_fields.push_back({std::to_underlying(field), value});
  return record::to_json(CreateRequest{std::move(content)});
}

}  // namespace help_desk
