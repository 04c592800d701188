"""Uses the library `app_bridge` as a program that shares no code with it.

The layouts are written out by hand.

usage: foreign_caller.py LIBRARY CONFIGURATION SOURCES
    Calls every function once, and plays the daemon's end of the socket: it records each request and
    gives the answer that the call expects. The last two are files with the daemon's configuration, and
    with its sources, as JSON.

usage: foreign_caller.py LIBRARY
    Enrols with the daemon that runs, connects, and waits until another one has taken its place.

PLATFORM_ROOT names the directory that has the socket.
"""

import ctypes
import json
import os
import queue
import re
import shutil
import socket
import struct
import subprocess
import sys
import threading
import time

# ---- The byte form ----


def u8(n):
    return struct.pack("<B", n)


def u16(n):
    return struct.pack("<H", n)


def i32(n):
    return struct.pack("<i", n)


def u32(n):
    return struct.pack("<I", n)


def i64(n):
    return struct.pack("<q", n)


def u64(n):
    return struct.pack("<Q", n)


def f32(n):
    return struct.pack("<f", n)


def f64(n):
    return struct.pack("<d", n)


def text(s):
    return i32(len(s.encode())) + s.encode()


def items(*elements):
    return i32(len(elements)) + b"".join(elements)


def some(value):
    return u8(1) + value


NONE = u8(0)
YES = u8(1)
NO = u8(0)

SUCCESS, ERROR, CLOSED, PANIC = range(4)

# ---- Handles, by their place in the table of types ----

(CLIENT, APP_SETTINGS, NETWORK_INFO, INTERFACE, REGISTRATION_INFO, ACCOUNT, ACCOUNT_ID, REGISTRATION_ID,
 GUILD_ID, CONSUMER_ID, DEVICE_ID, API_TOKEN, ALTERNATE_NETWORK, NETWORK_CHECK, SHARED_TEXT, IP_RANGE,
 IP_NETWORK, IP_ADDRESS, SOCKET_ADDRESS, CONFIGURATION, SOURCES, STATUS_REASON, INTERFACE_DESCRIPTOR,
 DNS_FALLBACKS, SPEED_TEST, SUBSCRIPTION) = range(26)


class New:
    """Stands in an expected result for a new handle, and then knows its id."""

    def __init__(self, kind):
        self.kind = kind


class Message(ctypes.Structure):
    _fields_ = [("data", ctypes.POINTER(ctypes.c_uint8)), ("size", ctypes.c_int32)]


POST = ctypes.CFUNCTYPE(ctypes.c_bool, ctypes.c_void_p, ctypes.c_int64, ctypes.POINTER(ctypes.c_uint8),
                        ctypes.c_int32)


class Bridge:
    def __init__(self, path):
        self.c = ctypes.CDLL(path)
        self.c.app_bridge_dispatch_sync.restype = Message
        self.c.app_bridge_read_record.restype = Message
        self.c.app_bridge_new_record.restype = ctypes.c_uint64
        self.ports = {}
        self.called = set()
        self.post = POST(self.on_message)  # kept, or it would be collected
        self.c.app_bridge_connect(self.post, None)

    def on_message(self, _, port, data, size):
        if port not in self.ports:
            return False
        self.ports[port].put(ctypes.string_at(data, size))
        return True

    def open_port(self):
        port = len(self.ports) + 1
        self.ports[port] = queue.Queue()
        return port

    def call(self, function, arguments=b""):
        self.called.add(function)
        port = self.open_port()
        self.c.app_bridge_dispatch_primary(function, ctypes.c_int64(port), arguments, len(arguments))
        return self.ports[port].get(timeout=60)

    def call_sync(self, function, arguments=b""):
        self.called.add(function)
        return self.take(self.c.app_bridge_dispatch_sync(function, arguments, len(arguments)))

    def take(self, message):
        copy = ctypes.string_at(message.data, message.size)
        self.c.app_bridge_free(message)
        return copy

    def read(self, handle):
        return json.loads(self.take(self.c.app_bridge_read_record(handle.kind, ctypes.c_uint64(handle.id))))

    def new(self, kind, value):
        form = json.dumps(value).encode()
        handle = New(kind)
        handle.id = self.c.app_bridge_new_record(kind, form, len(form))
        assert handle.id != 0, value
        return handle

    def drop(self, *handles):
        for handle in handles:
            self.c.app_bridge_drop_reference(handle.kind, ctypes.c_uint64(handle.id))

    def lend(self, handle):
        """The call gets a count of its own."""
        self.c.app_bridge_add_reference(handle.kind, ctypes.c_uint64(handle.id))
        return u64(handle.id)


def give(handle):
    return u64(handle.id)


def match(message, outcome, *expected):
    """Compares a message with the parts that it shall have, and finds out the new handles' ids."""
    assert message[0] == outcome, message
    rest = message[1:]
    for part in expected:
        if isinstance(part, New):
            part.id, size = struct.unpack_from("<Qi", rest)
            assert part.id > 0 and size > 0, message
            rest = rest[12:]
        else:
            assert rest.startswith(part), (message, part)
            rest = rest[len(part):]
    assert not rest, (message, rest)


# ---- The daemon's end ----


class Daemon:
    def __init__(self, path):
        self.listener = socket.socket(socket.AF_UNIX)
        self.listener.bind(path)
        self.listener.listen()
        self.requests = queue.Queue()
        self.answers = queue.Queue()
        threading.Thread(target=self.serve, daemon=True).start()

    def serve(self):
        self.connection, _ = self.listener.accept()
        while size := self.receive(8):
            frame = json.loads(self.receive(struct.unpack("<Q", size)[0]))
            self.requests.put(frame["request"])
            self.say(id=frame["id"], response=self.answers.get())

    def receive(self, size):
        data = b""
        while len(data) < size:
            more = self.connection.recv(size - len(data))
            if not more:
                return b""
            data += more
        return data

    def say(self, **message):
        frame = json.dumps(message).encode()
        self.connection.sendall(struct.pack("<Q", len(frame)) + frame)


DONE = {"ipc_status": "success"}

# ---- What is expected ----

UUID = "8f14e45f-ceea-467f-a2f4-5e3b1c0d9a77"
ID = "0b0e0c0a-0000-4000-8000-000000000001"
REGISTRATION = {
    "id": [UUID, None],
    "device_id": ID,
    "public_key": [1, 2, 255],
    "managed": True,
    "account": {"account_type": "team", "id": ID, "managed": "managed", "organization": "acme"},
    "alternate_networks": [{"name": "office", "tls_sockaddr": "192.0.2.1:443", "sha256": "ab" * 32}],
    "virtual_networks": [{"id": "v1", "name": "main", "comment": "", "is_default": True}],
    "virtual_network_in_use": "v1",
}
NETWORK = {
    "v4_iface": {"name": "en0", "id": "A", "addr": "192.168.1.20", "kind": {"WiFi": {"ssid": "Office"}},
                 "gateway": "192.168.1.1"},
    "v6_iface": None,
    "dns_servers": [{"address": "192.168.1.1"}, {"address": "2001:db8::1"}],
    "captive_network": False,
    "setup_dns": [],
    "non_primary_interfaces": [],
    "tunnel_interface_v4": "100.96.0.2",
}
LOAD = {
    "cpu_pct": 0.5, "cpu_pct_by_app": [{"name": "a", "cpu_pct": 0.25}],
    "ram_used_pct": 0.75, "ram_used_pct_by_app": [{"name": "b", "ram_used_pct": 0.125}],
    "ram_total_kb": 2**63, "num_cpus": 2**32, "disk_used_pct": 0.5,
    "battery": {"battery_pct": 1.0, "battery_cycles": None, "battery_charging": True},
    "wifi_signal": {"strength_dbm": -60, "age_secs": 2**32},
    "new_key": 1,
}
LOAD_FORM = (f32(0.5) + items(text("a") + f32(0.25)) + f32(0.75) + items(text("b") + f32(0.125))
             + i64(2**63 - 1) + u32(2**32 - 1) + f32(0.5) + some(f32(1) + NONE + YES)
             + some(struct.pack("<i", -60) + u32(2**32 - 1)))
STATS = {
    "v4_endpoint": [192, 0, 2, 1], "v6_endpoint": [0x2001, 0xdb8, 0, 0, 0, 0, 0, 1], "vayl_is_on": True,
    "time_since_handshake": 7, "bytes_sent": 2**63, "bytes_received": 1, "estimated_latency_ms": 20,
    "estimated_loss": 0.5, "protocol": "masque",
    "tls_info": {"version": "TLSv1.3", "curve": "X25519", "cipher": "c", "post_quantum_enabled": True,
                 "sni": None},
    "edge_info": {"colo": "AMS", "metal": "1"},
}
STATS_FORM = (items(u8(192), u8(0), u8(2), u8(1)) + items(*map(u16, (0x2001, 0xdb8, 0, 0, 0, 0, 0, 1))) + YES
              + i64(7) + u64(2**63) + u64(1) + i32(20) + f32(0.5) + i32(1)
              + some(text("TLSv1.3") + text("X25519") + text("c") + YES + NONE)
              + some(text("AMS") + text("1")))
SSID = u8(5) + items(*map(u8, b"Cafe!".ljust(32, b"\0")))
SSID_JSON = {"len": 5, "ssid": list(b"Cafe!".ljust(32, b"\0"))}


def string(value):
    return {"string": value if isinstance(value, str) else json.dumps(value)}


def daemon_calls(bridge, configuration, sources):
    """Rows of: function, arguments after the client, request, answer, result..."""

    def address(value="192.0.2.9"):
        return give(bridge.new(IP_ADDRESS, value))

    def ip_range():
        return give(bridge.new(IP_RANGE, ["192.0.2.10/24", "lab"]))

    host = text("example.org") + some(text(""))
    pair = ["example.org", ""]
    entries = string([{"value": "a", "description": ""}, {"value": "b", "description": "x", "y": 1}])
    entries_form = items(text("a") + NONE, text("b") + some(text("x")))
    ranges = string([{"value": "10.0.0.1/8", "description": None}])
    diagnostics = {"diagnostics_collection": {"state": {"Running": "CaptivePortal"},
                                              "oldest_daemon_log_unix_ms": 5}}
    diagnostics_form = i32(1) + i32(1) + some(i64(5))
    speed_test = {"speed_test_results": {"InProgress": None}}
    gateway = items(*map(u8, b"gw".ljust(64, b"\0")))
    acceleration = {
        "vayl_stats": None,
        "global_acceleration": {
            "masque_endpoints": ["192.0.2.1:443"], "wireguard_endpoints": [], "api_endpoints": [],
            "autoswitch": True, "decision_in_region": False, "decision_reason": "why",
            "allow_manual_override": True},
        "global_acceleration_override": "Anycast",
        "selected_vayl_endpoints": "GlobalAcceleration", "selected_api_endpoints": "Anycast"}

    yield 31, host, {"add_excluded_host": pair}, DONE
    yield 32, ip_range(), {"add_excluded_i_p": ["192.0.2.10/24", "lab"]}, DONE
    yield 33, text("corp") + NONE, {"add_fallback_domain": ["corp", None]}, DONE
    yield 34, b"", "new_registration", DONE
    yield 35, text("jwt"), {"guild_registration": "jwt"}, DONE
    yield 36, b"", "delete_all_registrations", DONE
    yield 37, b"", "delete_registration", DONE
    yield 38, b"", {"set_disable_connectivity_checks": True}, DONE
    yield 39, b"", "disable_frequent_connection_stats", DONE
    yield 40, b"", {"set_disable_connectivity_checks": False}, DONE
    yield 41, b"", "enable_frequent_connection_stats", DONE
    yield 42, b"", "force_panic", DONE
    yield 43, u32(8), {"get_override_code": 8}, string("123"), text("123")
    yield 44, b"", "get_allow_mode_switch", {"bool": True}, YES
    yield 45, b"", "get_alternate_network", string(""), NONE
    yield 46, b"", "get_app_settings", {"app_settings": configuration}, New(APP_SETTINGS)
    yield 47, b"", "get_organization", string(""), text("")
    yield 48, b"", "get_daemon_status", {"status": {"Disconnected": "Manual"}}
    yield 49, b"", "get_default_dns_fallbacks", {"dns_fallbacks": "Disabled"}, New(DNS_FALLBACKS)
    yield 50, i32(1), {"get_device_posture": "Json"}, string("{}"), text("{}")
    yield 51, b"", {"get_device_posture": "Text"}, string("ok"), text("ok")
    yield 52, i32(0), {"get_device_posture": "Text"}, string("ok"), text("ok")
    yield (53, b"", "get_devices",
           string([{"id": "d", "type": "mac", "name": None, "model": "m", "active": True}]),
           items(text("d") + text("mac") + NONE + some(text("m")) + YES))
    yield 54, b"", "get_dex_data", string("x"), text("x")
    yield 55, b"", "get_diagnostics_collection", diagnostics, diagnostics_form
    yield 56, NONE + NONE, {"get_enhanced_stats": {"metric": None, "group_by": None}}, string(""), text("")
    yield 57, b"", "get_excluded_hosts", entries, entries_form
    yield 58, b"", "get_excluded_ips", ranges, i32(1), New(IP_RANGE)
    yield 59, b"", "get_fallback_domains", entries, entries_form
    yield (60, b"", "get_global_acceleration_status", {"global_acceleration_status": acceleration},
           NONE + u8(1) + i32(1), New(SOCKET_ADDRESS), i32(0) + i32(0) + YES + NO + text("why") + YES
           + some(i32(1)) + i32(1) + i32(0))
    yield 61, b"", "get_app_settings", {"app_settings": configuration}, New(CONFIGURATION)
    yield 62, b"", "in_flight_requests", string("none"), text("none")
    yield 63, b"", "get_included_hosts", entries, entries_form
    yield 64, b"", "get_include_routes", ranges, i32(1), New(IP_RANGE)
    yield 65, b"", "get_m_d_m_configurations", string({"available": ["a"]}), NONE + items(text("a"))
    yield 66, b"", "get_network_info", string(NETWORK), New(NETWORK_INFO)
    yield 67, b"", "get_network_info", string("no JSON"), text("no JSON")
    yield 68, b"", "get_package_update_in_progress", {"bool": False}, NO
    yield 69, b"", "get_power_state", string('"asleep"'), i32(1)
    yield 70, b"", "get_registration_info", {"registration_info": REGISTRATION}, New(REGISTRATION_INFO)
    yield 71, b"", "get_seconds_until_local_network_access_end", {"uint": 2**64 - 1}, u64(2**64 - 1)
    yield 72, b"", "get_override_end", {"uint": 0}, u64(0)
    yield 73, b"", "get_pause_end", {"uint": 9}, u64(9)
    yield 74, b"", "get_settings_and_sources", {"settings_with_sources": sources}, New(SOURCES)
    yield 75, i32(0), {"get_speed_test_results": "Text"}, speed_test, New(SPEED_TEST)
    yield 76, b"", {"get_speed_test_results": "Json"}, speed_test, text('{"InProgress":null}')
    yield 77, i32(1), {"get_stats": "Json"}, string("{}"), text("{}")
    yield 78, b"", "get_support_url", string("u"), text("u")
    yield 79, b"", "get_system_load", string(LOAD), LOAD_FORM
    yield 80, b"", "get_tunnel_routes", {"networks": ["10.0.0.0/8"]}, i32(1), New(IP_NETWORK)
    yield (81, b"", "get_uninstall_protection_status",
           {"uninstall_protection_status": {"enabled": True, "grace_period_remaining_seconds": 3}},
           YES + some(u64(3)))
    yield (82, b"", "get_vayl_dns_stats",
           {"dns_stats": {"dns_proxy_enabled": True, "avg_duration_millis": 1.5, "timed_out": 1,
                          "no_records_found": 2, "other_error": 3, "success": 4, "total": 10}},
           YES + f64(1.5) + u32(1) + u32(2) + u32(3) + u32(4) + u32(10))
    yield 83, b"", "get_vayl_stats", {"stats": STATS}, STATS_FORM
    yield 84, i32(3), {"inject_power_event": "SuspendCancelled"}, DONE
    yield (85, some(text("a.example")), {"notify_guild_reauth_complete": {"callback_url_host": "a.example"}},
           DONE)
    yield 86, b"", "dump_task_state", string("t"), text("t")
    yield 87, b"", "upload_stats", DONE
    yield 88, b"", "reconnect", DONE
    yield 89, YES, {"reconnect_extra_logging": {"force": True, "keep_state": False}}, DONE
    yield 90, NO + YES, {"reconnect_extra_logging": {"force": False, "keep_state": True}}, DONE
    yield 91, b"", "refresh_mdm", DONE
    yield 92, b"", "refresh_registration", DONE
    yield 93, host, {"clear_excluded_host": pair}, DONE
    yield 94, ip_range(), {"clear_excluded_i_p": ["192.0.2.10/24", "lab"]}, DONE
    yield 95, host, {"clear_fallback_domain": pair}, DONE
    yield 96, SSID, {"clear_trusted_s_s_i_d": SSID_JSON}, DONE
    yield 97, b"", "renew_api_certificate", DONE
    yield (98, text("{" + UUID.upper() + "}") + i32(1) + i32(7),
           {"report_sso_token": {"id": UUID, "result": {"Err": "Busy"}}}, DONE)
    yield 99, text("u"), {"request_gui_enrollment": "u"}, DONE
    yield 100, b"", {"set_allow_unrestricted_lan_override": None}, DONE
    yield 101, b"", "clear_vayl_override_ip", DONE
    yield 102, b"", {"set_compliance_environment": None}, DONE
    yield 103, b"", "exclude_private_ips", DONE
    yield 104, b"", "reset_device_active_state_enabled", DONE
    yield 105, b"", "clear_doh_endpoint", DONE
    yield 106, b"", "reset_doh_mss_clamp_enabled", DONE
    yield 107, b"", {"set_dynamic_log_filter": ""}, DONE
    yield 108, b"", {"set_gateway_id": []}, DONE
    yield 109, b"", {"set_high_timeouts": None}, DONE
    yield 110, b"", "reset_pmtud_enabled", DONE
    yield 111, b"", "reset_settings", DONE
    yield 112, b"", {"set_custom_endpoint": []}, DONE
    yield 113, b"", {"set_masque_protocol_options": None}, DONE
    yield 114, b"", {"set_tunnel_m_t_u": None}, DONE
    yield 115, b"", {"set_tunnel_protocol": None}, DONE
    yield 116, b"", "restore_default_fallback_domains", DONE
    yield 117, b"", "rotate_keys", DONE
    yield 118, i32(0), {"run_device_posture": "Text"}, string("p"), text("p")
    yield 119, NO, {"set_allow_unrestricted_lan_override": False}, DONE
    yield 120, YES, {"set_always_on": True}, DONE
    yield 121, address(), {"set_vayl_override_ip": "192.0.2.9"}, DONE
    yield 122, i32(0), {"set_compliance_environment": "fedramp_high"}, DONE
    yield 123, YES, {"set_device_active_state_enabled": True}, DONE
    yield 124, YES, {"set_disable_ethernet": True}, DONE
    yield 125, NO, {"set_disable_wi_fi": False}, DONE
    yield 126, address("2001:db8::1"), {"set_doh_endpoint": "2001:db8::1"}, DONE
    yield 127, YES, {"set_doh_mss_clamp_enabled": True}, DONE
    yield 128, text("debug"), {"set_dynamic_log_filter": "debug"}, DONE
    yield 129, YES, {"set_enable_dns_logs": True}, DONE
    yield 130, i32(2), {"set_families_mode": "Full"}, DONE
    yield 131, u8(2) + gateway, {"set_gateway_id": [103, 119]}, DONE
    yield 132, some(i32(0)), {"set_global_acceleration_override": "GlobalAcceleration"}, DONE
    yield 133, NO, {"set_high_timeouts": False}, DONE
    yield (134, text("en0") + i32(1), {"set_interface_state": {"interface_name": "en0", "state": "Down"}},
           DONE)
    yield 135, i32(1), {"modify_local_network_access": "StopCurrentAccess"}, DONE
    yield 137, text("two"), {"set_m_d_m_configuration": "two"}, DONE
    yield 138, i32(5), {"set_mode": "VaylProxy"}, DONE
    yield 139, u32(4711), {"override_code": 4711}, {"uint": 24}, u64(24)
    yield 140, YES, {"set_pmtud_enabled": True}, DONE
    yield 141, i32(1), {"set_qlog": "enabled"}, DONE
    yield 142, i32(0), {"set_suppress_broadcast": {"mode": "PowerStatus"}}, DONE
    yield 143, SSID, {"set_trusted_s_s_i_d": SSID_JSON}, DONE
    yield (144, give(bridge.new(SOCKET_ADDRESS, "192.0.2.1:443")),
           {"set_custom_endpoint": list(b"192.0.2.1:443")}, DONE)
    yield 145, i32(2), {"set_masque_protocol_options": {"masque_http_version": "h3_with_h2_fallback"}}, DONE
    yield 146, u64(1280), {"set_tunnel_m_t_u": 1280}, DONE
    yield 147, i32(1), {"set_tunnel_protocol": "wireguard"}, DONE
    yield 148, text("v1"), {"set_virtual_network": "v1"}, DONE
    yield 149, u16(40000), {"set_vayl_proxy_port": 40000}, DONE
    yield 150, i32(1), {"start_diagnostics_collection": "CaptivePortal"}, diagnostics, diagnostics_form
    yield 151, b"", "start_extra_logging", DONE
    yield (152, items(give(bridge.new(INTERFACE_DESCRIPTOR, {"Named": "en0"}))) + i32(1),
           {"start_speed_test": [[{"Named": "en0"}], "Json"]}, speed_test, New(SPEED_TEST))
    yield 153, b"", {"start_speed_test": [["Default", "Tunnel"], "Json"]}, speed_test, text(
        '{"InProgress":null}')
    yield 154, b"", "stop_extra_logging", DONE
    yield (156, b"", "get_daemon_status",
           {"status": {"Connecting": {"EstablishingConnection": "192.0.2.1:443"}}},
           i32(1) + i32(3), New(SOCKET_ADDRESS))


def connect(bridge, daemon, log_file=NONE):
    """The client, and its ports for statuses and updates."""
    ports = bridge.open_port(), bridge.open_port()
    daemon.answers.put(DONE)
    client = New(CLIENT)
    match(bridge.call(218, log_file + i64(ports[0]) + i64(ports[1])), SUCCESS, client)
    assert daemon.requests.get() == {"set_suppress_broadcast": {"mode": {"OnDemand": {"suppress": False}}}}
    return client, *(bridge.ports[port] for port in ports)


def expect_callback(bridge, port, *expected, outcome=u8(SUCCESS)):
    message = port.get(timeout=60)
    call = message[1:5]
    match(message, SUCCESS, call, *expected)
    bridge.c.app_bridge_deliver_output(struct.unpack("<i", call)[0], outcome, len(outcome))


def check_requests(bridge, daemon, client, configuration, sources):
    records = {}
    for function, arguments, request, answer, *result in daemon_calls(bridge, configuration, sources):
        daemon.answers.put(answer)
        message = bridge.call(function, bridge.lend(client) + arguments)
        assert (got := daemon.requests.get()) == request, (function, got)
        match(message, SUCCESS, *result)
        for record in result:
            if isinstance(record, New):
                records.setdefault(record.kind, []).append(record)
    return records


def check_errors(bridge, daemon, client):
    for answer, *error in (
        ({"ipc_status": {"api_error": {"code": 403, "message": None}}}, i32(3), i32(2), b"\1\x93\1\0"),
        ({"ipc_status": "api_error_too_many_devices"}, i32(3), i32(26)),
        ({"ipc_status": "virtual_network_not_allowed"}, i32(3), i32(55)),
        ({"ipc_status": "timeout"}, i32(2)),
        ({"bool": True}, i32(1)),
    ):
        daemon.answers.put(answer)
        match(bridge.call(88, bridge.lend(client)), ERROR, *error)
    for _ in range(5):
        daemon.requests.get()

    # None of these sends anything.
    match(bridge.call(98, bridge.lend(client) + text("x") + i32(1) + i32(7))[:5], ERROR, i32(4))
    for function, arguments in ((120, YES + YES), (120, b""), (130, i32(3)), (35, i32(1) + b"\xff"),
                                (96, u8(1) + items(u8(1))), (33, i32(2**31 - 1))):
        assert bridge.call(function, bridge.lend(client) + arguments)[0] == PANIC, function
    for function in (136, -1):
        assert bridge.call(function)[0] == PANIC
        bridge.called.remove(function)
    assert daemon.requests.empty()


def check_many_at_once(bridge, daemon, client):
    ports = [bridge.open_port() for _ in range(50)]
    for number, port in enumerate(ports):
        daemon.answers.put({"uint": number})
        arguments = bridge.lend(client)
        bridge.c.app_bridge_dispatch_primary(73, ctypes.c_int64(port), arguments, len(arguments))
    assert {bridge.ports[port].get(timeout=60) for port in ports} == {u8(SUCCESS) + u64(n) for n in range(50)}
    for _ in ports:
        daemon.requests.get()


def wait_for_log(path, line):
    deadline = time.monotonic() + 60
    while line not in open(path).read():
        assert time.monotonic() < deadline, line
        time.sleep(0.01)


def check_callbacks(bridge, daemon, statuses, updates, log_file):
    daemon.say(response={"status": {"Unable": {"RegistrationMissing": {"Invalidated": "Revoked"}}}})
    expect_callback(bridge, statuses, i32(3) + i32(1) + i32(0) + i32(5))
    daemon.say(response={"transient_update": {"tunnel_mtu_changed": {"state": "Degraded"}}})
    expect_callback(bridge, updates, i32(20) + i32(1))

    # One that fails and one that is never answered do not keep the next from coming.
    for _ in range(3):
        daemon.say(response={"status": {"Disconnected": "Paused"}})
    expect_callback(bridge, statuses, i32(0) + i32(5), outcome=u8(ERROR) + text("no window"))
    assert statuses.get(timeout=60)[5:] == i32(0) + i32(5)
    expect_callback(bridge, statuses, i32(0) + i32(5))
    wait_for_log(log_file, "Gui callback failed stream=daemon status err=no window")
    wait_for_log(log_file, "Gui callback did not complete in time; continuing with the next update")


def check_settings(bridge, settings):
    """With the defaults that the daemon has sent."""
    for function, result in (
        (10, None), (11, NONE), (12, i32(1)), (13, NO), (14, NO), (15, items()), (16, NO), (18, i32(0)),
        (17, text("DNS over VAYL")), (19, NONE), (20, i32(0)), (21, NO), (22, i32(2)), (23, NO), (24, NONE),
        (25, u16(0)), (26, NO), (27, NO), (28, NO), (29, None), (30, None),
    ):
        message = bridge.call(function, bridge.lend(settings))
        assert message[0] == SUCCESS and (result is None or message[1:] == result), (function, message)


def check_network(bridge, network):
    interface = New(INTERFACE)
    match(bridge.call(167, bridge.lend(network)), SUCCESS, NO)
    match(bridge.call(168, bridge.lend(network)), SUCCESS, items(text("192.168.1.1"), text("2001:db8::1")))
    match(bridge.call(169, bridge.lend(network)), SUCCESS, some(text("100.96.0.2")))
    match(bridge.call(170, bridge.lend(network)), SUCCESS, NONE)
    match(bridge.call(171, bridge.lend(network)), SUCCESS, u8(1), interface)
    match(bridge.call(172, bridge.lend(network)), SUCCESS, NONE)
    match(bridge.call(157, bridge.lend(interface)), SUCCESS, text("192.168.1.20"))
    match(bridge.call(158, bridge.lend(interface)), SUCCESS, some(text("192.168.1.1")))
    match(bridge.call(159, bridge.lend(interface)), SUCCESS, i32(3) + text("Office"))
    match(bridge.call(160, bridge.lend(interface)), SUCCESS, text("en0"))
    bridge.drop(interface)


def check_registration(bridge, info):
    account, network, device, ident = New(ACCOUNT), New(ALTERNATE_NETWORK), New(DEVICE_ID), New(REGISTRATION_ID)
    match(bridge.call_sync(181, bridge.lend(info)), SUCCESS, account)
    match(bridge.call_sync(182, bridge.lend(info)), SUCCESS, u8(1) + i32(1), network)
    match(bridge.call_sync(183, bridge.lend(info)), SUCCESS, device)
    match(bridge.call_sync(184, bridge.lend(info)), SUCCESS, ident)
    virtual_networks = items(text("v1") + text("main") + text("") + YES)
    for get, set_, before, after in ((185, 193, YES, NO), (186, 194, items(u8(1), u8(2), u8(255)), items()),
                                     (187, 195, some(text("v1")), NONE), (188, 196, virtual_networks, items())):
        match(bridge.call_sync(get, bridge.lend(info)), SUCCESS, before)
        match(bridge.call_sync(set_, bridge.lend(info) + after), SUCCESS)
        match(bridge.call_sync(get, bridge.lend(info)), SUCCESS, after)

    account_id = New(ACCOUNT_ID)
    match(bridge.call(198, bridge.lend(account)), SUCCESS, i32(3))
    match(bridge.call(199, bridge.lend(account)), SUCCESS, account_id)
    match(bridge.call(200, bridge.lend(account)), SUCCESS, YES)
    match(bridge.call(201, bridge.lend(account)), SUCCESS, YES)
    match(bridge.call(203, bridge.lend(account)), SUCCESS, some(text("acme")))
    match(bridge.call(204, bridge.lend(account) + bridge.lend(account)), SUCCESS, YES)
    match(bridge.call(1, bridge.lend(account_id)), SUCCESS)
    match(bridge.call(173, bridge.lend(device)), SUCCESS)
    match(bridge.call(174, bridge.lend(device)), SUCCESS, text(ID))

    guild = New(GUILD_ID)
    match(bridge.call(175, bridge.lend(ident)), SUCCESS)
    match(bridge.call(176, bridge.lend(ident)), SUCCESS, NONE)
    match(bridge.call(177, bridge.lend(ident)), SUCCESS, u8(1), guild)
    match(bridge.call(178, bridge.lend(ident)), SUCCESS, text("t." + UUID))
    match(bridge.call(179, bridge.lend(ident)), SUCCESS, text(UUID))
    match(bridge.call(180, bridge.lend(ident)), SUCCESS, YES)
    match(bridge.call(197, bridge.lend(guild)), SUCCESS, text(UUID))

    token, bearer = New(API_TOKEN), re.compile(
        f"Bearer [!-~]{{8}}:{ID.replace('-', '')}:{UUID}:0{{8}}(-0{{4}}){{3}}-0{{12}}")
    match(bridge.call(9), SUCCESS, token)
    match(bridge.call(7, bridge.lend(token)), SUCCESS, text("Bearer 00000000-0000-0000-0000-000000000000"))
    # A record that others use is not given away.
    assert bridge.call(8, bridge.lend(token) + bridge.lend(account_id) + bridge.lend(ident))[0] == PANIC
    bridge.drop(account_id, ident)
    message = bridge.call(8, bridge.lend(token) + give(account_id) + give(ident))
    assert message[0] == SUCCESS and bearer.fullmatch(message[5:].decode()), message

    check, name, probed = New(NETWORK_CHECK), New(SHARED_TEXT), New(SOCKET_ADDRESS)
    match(bridge.call_sync(3, bridge.lend(network)), SUCCESS, check)
    match(bridge.call(2, bridge.lend(check)), SUCCESS, u8(1), probed)
    assert bridge.read(probed) == "192.0.2.1:443"
    match(bridge.call_sync(4, bridge.lend(network)), SUCCESS, name)
    match(bridge.call_sync(5, bridge.lend(network) + give(check)), SUCCESS)
    match(bridge.call_sync(6, bridge.lend(network) + give(bridge.new(SHARED_TEXT, "home"))), SUCCESS)
    assert bridge.read(network)["name"] == "home" and bridge.read(name) == "office"

    match(bridge.call_sync(189, bridge.lend(info) + give(account)), SUCCESS)
    match(bridge.call_sync(190, bridge.lend(info) + some(items(give(network)))), SUCCESS)
    match(bridge.call_sync(191, bridge.lend(info) + give(device)), SUCCESS)
    match(bridge.call_sync(192, bridge.lend(info) + give(bridge.new(REGISTRATION_ID, ID))), SUCCESS)
    assert bridge.read(info)["id"] == ID
    bridge.drop(guild, token, name, probed)


def check_helpers(bridge):
    ip_range, network = New(IP_RANGE), New(IP_NETWORK)
    for wrong in ("", "10.0.0.0/33", "example.org"):
        match(bridge.call(210, text(wrong) + NONE), ERROR, text("invalid IP address syntax"))
    match(bridge.call(210, text("192.168.1.77/24") + some(text("lab"))), SUCCESS, ip_range)
    match(bridge.call_sync(206, bridge.lend(ip_range)), SUCCESS, text("192.168.1.0/24"))
    match(bridge.call_sync(216, bridge.lend(ip_range)), SUCCESS, text("192.168.1.77/24"))
    match(bridge.call_sync(161, bridge.lend(ip_range)), SUCCESS, some(text("lab")))
    match(bridge.call_sync(163, bridge.lend(ip_range) + NONE), SUCCESS)
    match(bridge.call_sync(162, bridge.lend(ip_range)), SUCCESS, network)
    match(bridge.call_sync(164, bridge.lend(ip_range) + give(network)), SUCCESS)
    assert bridge.read(ip_range) == ["192.168.1.77/24", None]
    bridge.drop(ip_range)

    match(bridge.call_sync(228, text("  *.Example.ORG.. ")), SUCCESS, text("*.example.org"))
    match(bridge.call_sync(229, i32(2)), SUCCESS, some(text("MASQUE (HTTPS via TCP)")))
    match(bridge.call_sync(229, i32(3)), SUCCESS, NONE)
    assert re.fullmatch(r"\d+\.\d+\.\d+\.\d+", bridge.call_sync(207)[5:].decode())
    match(bridge.call(205), SUCCESS, NONE)
    match(bridge.call(208, i32(3)), SUCCESS)
    match(bridge.call(217), SUCCESS, i32(0))
    match(bridge.call(230), SUCCESS, i32(0))

    paused = i32(0) + i32(5)
    connected = i32(2) + i32(0) + NONE
    reason, words = New(STATUS_REASON), New(SHARED_TEXT)
    match(bridge.call(211, connected), SUCCESS, YES)
    match(bridge.call(212, connected), SUCCESS, NO)
    match(bridge.call(213, paused), SUCCESS, reason)
    match(bridge.call(214, paused), SUCCESS, words)
    match(bridge.call(215, paused), SUCCESS)
    assert bridge.read(words) == "Paused"
    bridge.drop(reason, words)


def check_platform(bridge, root):
    reports = root + "/Library/Application Support/Quorvane/crash_reports"
    match(bridge.call(221), SUCCESS, text(root + "/Library/Managed Preferences/com.quorvane.vayl.plist"),
          text(reports))
    assert bridge.call(209, text("[]"))[0] == ERROR
    os.makedirs(reports)
    match(bridge.call(209, text('{"logger":"sentry-message"}')), SUCCESS)
    (report,) = os.listdir(reports)
    with open(f"{reports}/{report}") as file:
        assert re.fullmatch(r"gui_\d+\.json", report) and json.load(file)["event_type"] == "message"

    # Whatever else runs here, there is a daemon now.
    shutil.copy("/bin/sleep", root + "/QuorvaneVayl")
    with subprocess.Popen([root + "/QuorvaneVayl", "60"]) as process:
        match(bridge.call(225), SUCCESS, YES)
        process.kill()

    for function, arguments in ((222, text("x")), (223, b""), (224, text("x"))):
        match(bridge.call(function, arguments), PANIC,
              text("not implemented: This method shouldn't be called on desktop platforms"))
    for function in (226, 227):
        match(bridge.call(function), PANIC, text("not implemented"))


def check_subscription(bridge, root):
    """300 updates in files, one that is none, and one that is too old."""
    folder = root + "/container/transient-updates"
    os.makedirs(folder)
    for number in range(300):
        with open(f"{folder}/{number:020}.json", "w") as file:
            file.write('{"virtual_network_changed":{"vnet_id":"%d"}}' % number)
    with open(f"{folder}/{300:020}.json", "w") as file:
        file.write("{")
    with open(f"{folder}/{301:020}.json", "w") as file:
        file.write('"settings_updated"')
    os.utime(file.name, (0, 0))
    statuses, updates = bridge.open_port(), bridge.open_port()
    reply = bridge.open_port()
    arguments = text(root + "/container") + i64(statuses) + i64(updates)
    bridge.called.add(166)
    bridge.c.app_bridge_dispatch_primary(166, ctypes.c_int64(reply), arguments, len(arguments))
    for number in range(300):
        expect_callback(bridge, bridge.ports[updates], i32(8) + text(str(number)))
    subscription = New(SUBSCRIPTION)
    match(bridge.ports[reply].get(timeout=60), SUCCESS, subscription)
    match(bridge.call(165, bridge.lend(subscription)), SUCCESS)
    assert not os.listdir(folder)
    bridge.drop(subscription)
    assert bridge.ports[updates].get(timeout=60) == u8(CLOSED)
    assert bridge.ports[statuses].get(timeout=60) == u8(CLOSED)


def live_with_a_daemon(bridge):
    def connect():
        """Tries until a daemon answers, and has it tell its status."""
        while True:
            client, ports = New(CLIENT), (bridge.open_port(), bridge.open_port())
            message = bridge.call(218, NONE + i64(ports[0]) + i64(ports[1]))
            if message[0] == SUCCESS:
                match(message, SUCCESS, client)
                if bridge.call(48, bridge.lend(client)) == u8(SUCCESS):
                    return client, *(bridge.ports[port] for port in ports)
                bridge.drop(client)
            time.sleep(0.1)

    def wait_for(kind, port):
        while True:
            message = port.get(timeout=300)
            assert message[0] == SUCCESS, message
            bridge.c.app_bridge_deliver_output(struct.unpack_from("<i", message, 1)[0], u8(SUCCESS), 1)
            if struct.unpack_from("<i", message, 5)[0] == kind:
                return

    client, statuses, updates = connect()
    match(bridge.call(34, bridge.lend(client)), SUCCESS)
    match(bridge.call(120, bridge.lend(client) + YES), SUCCESS)
    wait_for(2, statuses)
    print("connected", flush=True)
    wait_for(1, updates)
    assert bridge.call(88, bridge.lend(client))[:5] == u8(ERROR) + i32(0)
    print("lost the daemon", flush=True)
    bridge.drop(client)

    client, statuses, _ = connect()
    wait_for(2, statuses)
    print("connected again", flush=True)


def call_every_function(bridge):
    root = os.path.realpath(os.environ["PLATFORM_ROOT"])
    configuration, sources = (json.load(open(path)) for path in sys.argv[2:])
    os.makedirs(root + "/tmp", exist_ok=True)

    # No daemon: an error, and the callbacks are let go.
    ports = bridge.open_port(), bridge.open_port()
    message = bridge.call(218, NONE + i64(ports[0]) + i64(ports[1]))
    assert message[0] == ERROR and b"No such file" in message, message
    for port in ports:
        assert bridge.ports[port].get(timeout=60) == u8(CLOSED)

    daemon = Daemon(root + "/tmp/vayl_service")
    client, statuses, updates = connect(bridge, daemon, some(text(root + "/ipc.log")))
    records = check_requests(bridge, daemon, client, configuration, sources)
    for answered in (i32(0) + i32(0),), (i32(1) + i32(3), New(SOCKET_ADDRESS)):  # by 48 and 156
        expect_callback(bridge, statuses, *answered)
        bridge.drop(*(part for part in answered if isinstance(part, New)))
    check_errors(bridge, daemon, client)

    check_many_at_once(bridge, daemon, client)
    check_callbacks(bridge, daemon, statuses, updates, root + "/ipc.log")

    daemon.answers.put(DONE)
    match(bridge.call(220, bridge.lend(client) + i32(1) + YES), SUCCESS)
    assert daemon.requests.get() == {"set_suppress_broadcast": {"mode": {"OnDemand": {"suppress": True}}}}

    check_settings(bridge, records[APP_SETTINGS][0])
    check_network(bridge, records[NETWORK_INFO][0])
    check_registration(bridge, records[REGISTRATION_INFO][0])
    check_helpers(bridge)
    check_platform(bridge, root)
    check_subscription(bridge, root)

    # The daemon dies.
    daemon.connection.shutdown(socket.SHUT_RDWR)
    expect_callback(bridge, updates, i32(1))
    assert bridge.call(88, bridge.lend(client))[:5] == u8(ERROR) + i32(0)

    match(bridge.call(219, bridge.lend(client)), SUCCESS)
    bridge.drop(client, *(record for all_ in records.values() for record in all_))
    assert statuses.get(timeout=60) == updates.get(timeout=60) == u8(CLOSED)
    assert bridge.c.app_bridge_live_records() == 0
    bridge.c.app_bridge_drop_reference(CLIENT, ctypes.c_uint64(client.id))  # once too often

    every = set(range(1, 231)) - {136, 155, 202}
    assert bridge.called == every, bridge.called ^ every


library = Bridge(sys.argv[1])
try:
    if len(sys.argv) > 2:
        call_every_function(library)
    else:
        live_with_a_daemon(library)
finally:
    library.c.app_bridge_disconnect()  # or its threads would call what is being taken apart
