/*
 * Loads the library app_bridge into a table of function pointers, and keeps what its calls and
 * messages share in this process. init_from() fills the table, marks the ports connected and then
 * hands post() to the library; from there on a message comes in through post(), which finds its
 * port by number. When the EngineLib goes, it disconnects first and then drops the ports still
 * open. Reference holds a count on a record in the library, and records cross as JSON in both
 * directions.
 */
#include "bridge_client/engine_lib.h"

#include <dlfcn.h>

#include <atomic>
#include <map>
#include <mutex>

#include "api_wire/interface_hash.h"
#include "bridge_client/library.h"
#include "error/try.h"
#include "paths/bundle.h"

namespace bridge_client {
namespace {

// The library and its table are never freed: handles may be dropped until the process ends.
std::atomic<const Library*> loaded = nullptr;

// The mutex guards the three other fields. Numbers begin at 1, since last is raised before it is
// used, and go on rising under a later EngineLib, so a late message for a closed port finds
// nothing rather than somebody else's port.
struct Ports {
  std::mutex mutex;
  bool connected = false;  // while an EngineLib lives; no port is opened without one
  std::int64_t last = 0;
  std::map<std::int64_t, std::shared_ptr<Port>> open;
};

Ports& ports() {
  static auto& ports = *new Ports;
  return ports;
}

// Copies the shared pointer under the lock and lets the lock go before on_message(), so a port may
// open or close ports from there, and one closed meanwhile lives until the call returns. The first
// byte is the outcome, the rest the content: 5 bytes give an outcome and 4 bytes of content, 1
// byte gives empty content.
bool post(void*, std::int64_t number, const std::uint8_t* message, std::int32_t size) {
  if (size < 1) return false;
  std::unique_lock lock(ports().mutex);
  auto entry = ports().open.find(number);
  if (entry == ports().open.end()) return false;
  auto port = entry->second;
  lock.unlock();
  return port->on_message(api_wire::Outcome{message[0]},
                          {message + 1, static_cast<std::size_t>(size) - 1});
}

template <class Function>
bool find(void* handle, const char* name, Function& function) {
  function = reinterpret_cast<Function>(::dlsym(handle, name));
  return function != nullptr;
}

// The table belongs to the unique_ptr until each symbol is found and the hashes agree. After a
// failure loaded is still null, so init_from() can be tried again.
error::Result<const Library*> load(const std::string& path) {
  void* handle = ::dlopen(path.c_str(), RTLD_NOW | RTLD_LOCAL);
  if (!handle) return std::unexpected(std::string(::dlerror()));
  auto table = std::make_unique<Library>();
#define FIND(name)                                     \
  if (!find(handle, "app_bridge_" #name, table->name)) \
  return std::unexpected(path + " has no app_bridge_" #name)
  FIND(interface_hash);
  FIND(connect);
  FIND(disconnect);
  FIND(dispatch_primary);
  FIND(dispatch_sync);
  FIND(free);
  FIND(deliver_output);
  FIND(add_reference);
  FIND(drop_reference);
  FIND(read_record);
  FIND(new_record);
  FIND(live_records);
#undef FIND
  // Equal names do not show that both sides mean the same arguments and records, so no other
  // function of the library is called before the hashes match.
  auto ours = api_wire::interface_hash();
  if (auto its = table->interface_hash(); its != ours) {
    return std::unexpected("Content hash on Gui side (" + std::to_string(ours) +
                           ") is different from Engine side (" + std::to_string(its) +
                           "), indicating out-of-sync code: " + path);
  }
  return table.release();
}

}  // namespace

const Library& library() {
  const Library* table = loaded;
  if (!table) throw EngineError("the library has not been loaded: EngineLib::init() comes first");
  return *table;
}

error::Result<EngineLib> EngineLib::init() {
  return init_from(paths::bundled_library("libapp_bridge.dylib"));
}

error::Result<EngineLib> EngineLib::init_from(const std::string& path) {
  {
    std::lock_guard lock(ports().mutex);
    if (ports().connected) return std::unexpected("the library must not be initialised twice");
    // A later EngineLib takes the table that is there already, and its path is then not looked at.
    if (!loaded) loaded = TRY(load(path));
    ports().connected = true;
  }
  // Called after the lock is gone, because post() takes the same mutex and would block if a
  // message came in during connect().
  library().connect(post, nullptr);
  return EngineLib();
}

EngineLib::~EngineLib() {
  if (!connected_) return;
  library().disconnect();
  // Declared before the guard and so destroyed after it: a port whose destructor calls
  // close_port() would otherwise wait for a mutex that this thread holds.
  std::map<std::int64_t, std::shared_ptr<Port>> closing;  // destroyed without the lock
  std::lock_guard lock(ports().mutex);
  ports().connected = false;
  closing.swap(ports().open);
}

std::int64_t open_port(std::shared_ptr<Port> port) {
  std::lock_guard lock(ports().mutex);
  // Checked under the lock with which ~EngineLib() clears it, so no port can slip into the map
  // after it has been emptied.
  if (!ports().connected) throw EngineError("the library has been let go");
  ports().open.emplace(++ports().last, std::move(port));
  return ports().last;
}

void close_port(std::int64_t number) {
  std::unique_lock lock(ports().mutex);
  // A number that is no longer open gives an empty node, and nothing happens.
  auto closing = ports().open.extract(number);
  lock.unlock();  // the port goes without it
}

// ---- Records ----

Reference::Reference(const Reference& other) : type_(other.type_), id_(other.id_) {
  // Id 0 stands for no count: a reference that was moved from or released has it, and neither adds
  // nor drops one.
  if (id_ != 0) library().add_reference(std::to_underlying(type_), id_);
}

Reference::Reference(Reference&& other) noexcept
    : type_(other.type_), id_(std::exchange(other.id_, 0)) {}

// The parameter is already a copy or a moved value, so a swap is enough: the old count goes with
// other's destructor, and assigning a reference to itself leaves the count as it was.
Reference& Reference::operator=(Reference other) noexcept {
  std::swap(type_, other.type_);
  std::swap(id_, other.id_);
  return *this;
}

Reference::~Reference() {
  if (id_ != 0) library().drop_reference(std::to_underlying(type_), id_);
}

void Reference::read(void* record) const {
  auto json = library().read_record(std::to_underlying(type_), id_);
  record::ReadError error;
  bool is_read = record::read_json(
      *api_wire::json_type(type_),
      {reinterpret_cast<const char*>(json.data), static_cast<std::size_t>(json.size)}, record,
      error);
  // Given back before the result is looked at, so that the throw below does not leak the buffer.
  library().free(json);
  if (!is_read) throw EngineError("a record of the library does not read: " + error.to_text());
}

Reference Reference::to_copy_of(api_wire::HandleType type, const void* record) {
  auto json = record::to_json(*api_wire::json_type(type), record, json::Layout::compact);
  auto id = library().new_record(std::to_underlying(type),
                                 reinterpret_cast<const std::uint8_t*>(json.data()),
                                 static_cast<std::int32_t>(json.size()));
  if (id == 0) throw EngineError("the library does not read a record of the app");
  return Reference(type, id);
}

}  // namespace bridge_client
