// The handlers of clients' requests. Each function is all of the file of its topic.

#pragma once

namespace actor_ipc {

class Dispatcher;

void add_connection_requests(Dispatcher& dispatcher);
void add_debugging_requests(Dispatcher& dispatcher);
void add_diagnostics_requests(Dispatcher& dispatcher);
void add_list_requests(Dispatcher& dispatcher);
void add_network_requests(Dispatcher& dispatcher);
void add_override_requests(Dispatcher& dispatcher);
void add_registration_requests(Dispatcher& dispatcher);
void add_settings_requests(Dispatcher& dispatcher);
void add_tunnel_requests(Dispatcher& dispatcher);
void add_user_job_requests(Dispatcher& dispatcher);

}  // namespace actor_ipc
