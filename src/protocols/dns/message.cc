/*
 * Converts DNS messages between their wire form and the Message struct. Decoding reads the header,
 * the four counts and then the sections in order; the Reader remembers a failure, which is looked
 * at once at the end. Record data is stored with its names written out, so that it stands without
 * the message it came from, and layout_of tells both directions where those names are. The OPT
 * record never appears among the records: it is moved to `edns` on reading and made anew on
 * writing. Encoding drops parts of a message step by step until it fits the limit.
 */
#include "dns/message.h"

#include <algorithm>

#include "dns/wire.h"

namespace dns {
namespace {

// The id, the flags and four counts, each of two bytes.
constexpr std::size_t header_size = 12;
constexpr std::uint16_t extended_error_option = 15;
// Counted within the 32-bit time to live of the OPT record, whose lower half holds the flags.
constexpr std::uint32_t dnssec_ok_bit = 0x8000;

// Reading and writing go through the same table, so a flag added there works in both directions.
struct Flag {
  bool Header::* member;
  std::uint16_t bit;
};
constexpr Flag flags[] = {
    {&Header::is_response, 0x8000},       {&Header::authoritative, 0x0400},
    {&Header::truncated, 0x0200},         {&Header::recursion_desired, 0x0100},
    {&Header::recursion_available, 0x80}, {&Header::authentic_data, 0x20},
    {&Header::checking_disabled, 0x10},
};

// Where names stand in the data of a type. They may have been compressed, and a pointer means
// nothing in another message (RFC 3597, 4).
//
//   c  a name that we compress too     1-9  so many bytes      *  all that is left
//   n  a name that we write out        s    a text
std::string_view layout_of(RecordType type) {
  switch (std::to_underlying(type)) {
    case 2:   // NS
    case 3:   // MD
    case 4:   // MF
    case 5:   // CNAME
    case 7:   // MB
    case 8:   // MG
    case 9:   // MR
    case 12:  // PTR
      return "c";
    case 6:  // SOA
      // Two names, then five numbers of four bytes each.
      return "cc44444";
    case 14:  // MINFO
      return "cc";
    case 15:  // MX
      return "2c";
    case 17:  // RP
      return "nn";
    case 18:  // AFSDB
    case 21:  // RT
    case 36:  // KX
      return "2n";
    case 24:  // SIG
      // The fixed fields add up to 18 bytes; the signer's name and the signature follow.
      return "2114442n*";
    case 26:  // PX
      return "2nn";
    case 30:  // NXT
      return "n*";
    case 33:  // SRV
      return "222n";
    case 35:  // NAPTR
      return "22sssn";
    case 39:     // DNAME
    case 65305:  // ANAME
      return "n";
    default:
      // Data of any other type is copied as it stands.
      return "*";
  }
}

bool is_name(char field) { return field == 'c' || field == 'n'; }

// A field that is no name, of data that ends at `end`.
std::string_view take_field(Reader& reader, char field, std::size_t end) {
  // An earlier field may already have run past `end`. The minimum then makes this take nothing
  // instead of wrapping around, and read_record notices the wrong position.
  if (field == '*') return reader.take(end - std::min(end, reader.position()));
  if (field != 's') return reader.take(static_cast<std::size_t>(field - '0'));
  // The length byte is part of what is taken: a text of 3 characters takes 4 bytes. When nothing
  // is left, one byte is asked for, so that the missing length is not passed over. The cast keeps
  // lengths above 127 from turning negative.
  std::string_view rest = reader.rest();
  return reader.take(rest.empty() ? 1 : 1u + static_cast<std::uint8_t>(rest.front()));
}

// ---- Reading ----

Header read_header(Reader& reader) {
  Header header{.id = reader.u16()};
  std::uint16_t bits = reader.u16();
  for (auto [member, bit] : flags) header.*member = bits & bit;
  header.opcode = static_cast<Opcode>(bits >> 11 & 0xf);
  // Only the lower four bits of the code are here; read_edns adds the upper ones.
  header.code = static_cast<ResponseCode>(bits & 0xf);
  return header;
}

Question read_question(Reader& reader) {
  // Braces evaluate their parts from left to right, which these reads depend on. Arguments in
  // parentheses would have no such order.
  return {reader.name(), RecordType{reader.u16()}, RecordClass{reader.u16()}};
}

Record read_record(Reader& reader) {
  // A record begins with the same three fields as a question.
  auto [name, type, record_class] = read_question(reader);
  Record record{std::move(name), type, record_class, reader.u32(), {}};
  std::size_t size = reader.u16();
  // The end is fixed before the data is read, because a compressed name takes fewer bytes in the
  // message than in `record.data`.
  std::size_t end = reader.position() + size;
  for (char field : layout_of(type)) {
    if (is_name(field)) {
      (record.data += reader.name().labels()) += '\0';
    } else {
      record.data += take_field(reader, field, end);
    }
  }
  // The fields must end exactly where the length said, so a name that runs over the end or stops
  // short of it is refused.
  if (reader.position() != end) reader.fail(WireError::bad_record_data);
  return record;
}

// The OPT record keeps its numbers where others have class and time to live (RFC 6891, 6.1).
bool read_edns(const Record& opt, Message& message) {
  // A message may have one OPT record, and its owner must be the root.
  if (message.edns || !opt.name.is_root()) return false;
  Edns& edns = message.edns.emplace();
  edns.max_payload = std::to_underlying(opt.record_class);
  edns.version = static_cast<std::uint8_t>(opt.ttl >> 16);
  edns.dnssec_ok = opt.ttl & dnssec_ok_bit;
  // The top byte of the time to live holds the upper eight bits of the code: a 1 there and a 0 in
  // the header give 16. This needs the header to have been read before.
  message.header.code =
      static_cast<ResponseCode>(opt.ttl >> 24 << 4 | std::to_underlying(message.header.code));
  Reader options(opt.data);
  while (!options.rest().empty())
    edns.options.push_back({options.u16(), std::string(options.take(options.u16()))});
  return !options.failure();
}

void read_section(Reader& reader, std::size_t count, std::vector<Record>& section,
                  Message& message) {
  // The count is only a claim of the sender, so the loop also ends at the first failure.
  for (; count > 0 && !reader.failure(); --count) {
    Record record = read_record(reader);
    if (record.type != RecordType::OPT) {
      if (record.ttl >> 31) record.ttl = 0;  // RFC 2181, 8
      section.push_back(std::move(record));
    } else if (&section != &message.additionals || !read_edns(record, message)) {
      reader.fail(WireError::bad_edns);
    }
  }
}

// ---- Writing ----

void write_header(Writer& writer, const Header& header) {
  unsigned bits =
      (std::to_underlying(header.opcode) & 0xfu) << 11 | (std::to_underlying(header.code) & 0xfu);
  // The mirror of read_header. Of a code above 15 only the lower four bits go here, and write_edns
  // writes the others.
  for (auto [member, bit] : flags) bits |= header.*member ? bit : 0u;
  writer.u16(header.id);
  writer.u16(static_cast<std::uint16_t>(bits));
}

// Writes the length of what `write` writes before it. One that is too long for that makes the
// message too large as well.
void with_length(Writer& writer, auto write) {
  // Holds the place of the length until it is known. The place is remembered as an offset, since
  // the string may move while it grows; calls can be nested, as write_edns does for its options.
  writer.u16(0);
  std::size_t start = writer.bytes.size();
  write();
  writer.overwrite_u16(start - 2, static_cast<std::uint16_t>(writer.bytes.size() - start));
}

void write_subject(Writer& writer, const Name& name, RecordType type, RecordClass record_class) {
  writer.compressed_name(name.labels());
  writer.u16(std::to_underlying(type));
  writer.u16(std::to_underlying(record_class));
}

// False when the data is not what its type has.
bool write_record(Writer& writer, const Record& record) {
  write_subject(writer, record.name, record.type, record.record_class);
  writer.u32(record.ttl);
  Reader data(record.data);
  with_length(writer, [&] {
    for (char field : layout_of(record.type)) {
      // Taken before the name is read, to have the bytes at which the name starts.
      std::string_view rest = data.rest();
      if (!is_name(field)) {
        writer.bytes += take_field(data, field, record.data.size());
      } else if (Name name = data.name(); field == 'c' && rest.starts_with(name.labels())) {
        writer.compressed_name(rest.substr(0, name.labels().size()));
      } else {
        writer.name(name);
      }
    }
  });
  // Refuses data that ends too early as well as data with bytes left over, such as an MX record
  // with something behind its name.
  return !data.failure() && data.rest().empty();
}

void write_edns(Writer& writer, const Edns& edns, ResponseCode code) {
  // The class field carries the payload size. The next three writes together fill the four bytes
  // of the time to live: upper code bits, version and flags.
  write_subject(writer, Name(), RecordType::OPT, RecordClass{edns.max_payload});
  writer.byte(static_cast<std::uint8_t>(std::to_underlying(code) >> 4));
  writer.byte(edns.version);
  writer.u16(edns.dnssec_ok ? dnssec_ok_bit : 0);
  with_length(writer, [&] {
    for (const auto& option : edns.options) {
      writer.u16(option.code);
      with_length(writer, [&] { writer.bytes += option.data; });
    }
  });
}

std::expected<std::string, WireError> write_message(const Message& message, std::size_t limit) {
  Writer writer;
  writer.bytes.reserve(plain_datagram_size);
  Header header = message.header;
  // The lower bits of a large code alone would say something else, even "no error".
  if (std::to_underlying(header.code) > 0xf && !message.edns) header.code = ResponseCode::ServFail;
  write_header(writer, header);
  // The OPT record counts as one more additional, and it is written after all the others.
  for (std::size_t count :
       {message.questions.size(), message.answers.size(), message.authorities.size(),
        message.additionals.size() + message.edns.has_value()})
    writer.u16(static_cast<std::uint16_t>(count));

  for (const auto& [name, type, record_class] : message.questions)
    write_subject(writer, name, type, record_class);
  for (const auto* section : {&message.answers, &message.authorities, &message.additionals}) {
    for (const Record& record : *section)
      if (!write_record(writer, record)) return std::unexpected(WireError::bad_record_data);
  }
  if (message.edns) write_edns(writer, *message.edns, header.code);

  // Checked after everything is written, so malformed record data is reported even when the
  // message is too large as well.
  if (writer.bytes.size() > std::min(limit, largest_message))
    return std::unexpected(WireError::too_large);
  return std::move(writer.bytes);
}

// Only this error can be cured by leaving something out; encode returns malformed data at once.
bool is_too_large(const std::expected<std::string, WireError>& written) {
  return !written && written.error() == WireError::too_large;
}

}  // namespace

std::string_view to_text(WireError error) {
  switch (error) {
    case WireError::cut_short:
      return "unexpected end of the message";
    case WireError::bad_name:
      return "malformed name";
    case WireError::bad_record_data:
      return "malformed record data";
    case WireError::bad_edns:
      return "malformed or misplaced OPT record";
    // Leaves the switch for the final return, which gives the function a result on every path.
    case WireError::too_large:
      break;
  }
  return "the message is too large";
}

std::string to_text(ResponseCode code) {
  constexpr std::array names = {"NOERROR", "FORMERR", "SERVFAIL", "NXDOMAIN", "NOTIMP", "REFUSED"};
  auto number = std::to_underlying(code);
  // The names stand at the index of their code: 3 gives NXDOMAIN, while 9 has no name and becomes
  // RCODE9.
  if (number < names.size()) return names[number];
  return code == ResponseCode::BadVers ? "BADVERS" : "RCODE" + std::to_string(number);
}

std::expected<Header, WireError> Header::decode(std::string_view bytes) {
  // Asks for the whole header although only the id and the flags are read, so a message cut within
  // its counts is refused too.
  if (bytes.size() < header_size) return std::unexpected(WireError::cut_short);
  Reader reader(bytes);
  return read_header(reader);
}

std::string Question::to_text() const {
  return name.to_text() + " " + std::string(dns::to_text(type));
}

Edns::Option Edns::extended_error(std::uint16_t info_code, std::string_view text) {
  // The data of the option is the code followed by the text, which needs no length of its own
  // because the option has one.
  Writer data;
  data.u16(info_code);
  return {extended_error_option, std::move(data.bytes += text)};
}

Message Message::query(Question question) {
  Message query;
  query.header.recursion_desired = true;
  query.questions.push_back(std::move(question));
  return query;
}

Message Message::reply(ResponseCode code) const {
  // Neither records nor `edns` are taken over. A reply with a code above 15 needs `edns` to be set
  // before encoding, or ServFail is written instead.
  Message reply;
  reply.header = {.id = header.id,
                  .is_response = true,
                  .opcode = header.opcode,
                  .recursion_desired = header.recursion_desired,
                  .recursion_available = true,
                  .checking_disabled = header.checking_disabled,
                  .code = code};
  reply.questions = questions;
  return reply;
}

std::size_t Message::max_payload() const {
  // An announced size below the plain one counts as the plain one.
  return std::max<std::size_t>(plain_datagram_size, edns ? edns->max_payload : 0);
}

std::expected<Message, WireError> Message::decode(std::string_view bytes) {
  Reader reader(bytes);
  Message message;
  message.header = read_header(reader);
  // The braces of the array keep the four reads in order, as in read_question.
  auto [questions, answers, authorities, additionals] =
      std::array{reader.u16(), reader.u16(), reader.u16(), reader.u16()};
  while (message.questions.size() < questions && !reader.failure())
    message.questions.push_back(read_question(reader));
  read_section(reader, answers, message.answers, message);
  read_section(reader, authorities, message.authorities, message);
  read_section(reader, additionals, message.additionals, message);
  if (auto failure = reader.failure()) return std::unexpected(*failure);
  return message;
}

std::expected<std::string, WireError> Message::encode(std::size_t limit) const {
  auto written = write_message(*this, limit);
  if (!is_too_large(written)) return written;

  // Additionals are optional help, so they go first and without setting the truncated flag; `edns`
  // is a separate member and stays.
  Message smaller = *this;
  smaller.additionals.clear();
  if (written = write_message(smaller, limit); !is_too_large(written)) return written;

  // The last attempt keeps the questions and the bare OPT record, and the flag tells the receiver
  // that answers are missing. If even this exceeds the limit, the caller gets too_large.
  smaller.header.truncated = true;
  smaller.answers.clear();
  smaller.authorities.clear();
  if (smaller.edns) smaller.edns->options.clear();
  return write_message(smaller, limit);
}

}  // namespace dns
