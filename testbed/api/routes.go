package api

import (
	"errors"
	"net/http"
	"os"
	"path/filepath"
	"strings"
)

// How a request says on whose behalf it comes.
type bearer int

const (
	open bearer = iota
	plain
	expanded // names account and registration too
)

// The content types of bodies.
const (
	noBody   = ""
	jsonBody = "application/json"
	zipBody  = "application/zip"
)

// In a pattern {id} is a registration's id, {uuid} the same without "t.", {account} an account's tag.
type route struct {
	kind    string
	pattern string
	bearer  bearer
	body    string
	handle  func(*call) (any, error)
}

var routes = []route{
	{"default_network_settings", "GET /v0/client_config", open, noBody, (*call).networkDefaults},
	{"new_registration", "POST /v0/reg", open, jsonBody, (*call).enrol},
	{"new_registration", "POST /v1/accounts/{account}/vayl_connector", open, jsonBody, (*call).enrol},
	{"get_registration_config", "GET /v0/reg/{id}", plain, noBody, (*call).fetchRegistration},
	{"get_registration_config", "GET /v1/accounts/{account}/reg/{id}", plain, noBody, (*call).fetchRegistration},
	// With a key in its body this is "rotate_keys".
	{"patch_registration", "PATCH /v0/reg/{id}", plain, jsonBody, (*call).patchRegistration},
	{"patch_registration", "PATCH /v1/accounts/{account}/reg/{id}", plain, jsonBody, (*call).patchRegistration},
	{"delete_registration", "DELETE /v0/reg/{id}", plain, noBody, (*call).deleteRegistration},
	{"delete_registration", "DELETE /v1/accounts/{account}/reg/{id}", plain, noBody, (*call).deleteRegistration},
	{"get_devices", "GET /v0/reg/{id}/account/devices", plain, noBody, (*call).devices},

	{"get_access_token", "GET /v0/accounts/{account}/reg/{id}/auth", plain, noBody, (*call).accessToken},
	{"dp_signature", "POST /v0/accounts/{account}/reg/{id}/client_certificates", plain, jsonBody, (*call).signForPosture},
	{"renew_api_certificate", "POST /v1/accounts/{account}/reg/{id}/api-certificate/renew", plain, jsonBody, (*call).renewCertificate},
	{"submit_idp_token", "POST /v1/accounts/{account}/reg/{id}/access/silent-reauth", plain, jsonBody, takes("id_token", "access_token")},

	{"get_certificates", "GET /v0/accounts/{account}/certificates", expanded, noBody, (*call).certificates},
	{"get_emergency_disconnect", "GET /v0/accounts/{account}/devices/resilience/disconnect", expanded, noBody, (*call).emergency},
	{"get_posture_rules", "GET /v0/accounts/{account}/reg/{id}/posture", plain, noBody, (*call).postureRules},
	{"patch_posture_rules", "PATCH /v0/accounts/{account}/reg/{id}/check", plain, jsonBody, takes()},
	{"set_vnet", "PATCH /v0/accounts/{account}/reg/{uuid}/virtualnetworks/{network}", plain, noBody, (*call).selectVirtualNetwork},
	{"list_targets", "POST /infrastructure/v1/accounts/{account}/devices/{uuid}/targets", plain, jsonBody, (*call).targets},
	{"notifications", "GET /notifications/v1/accounts/{account}/reg/{id}", plain, noBody, nil},

	{"list_device_hostnames", "GET /v1/accounts/{account}/registrations/{uuid}/hostnames", plain, noBody, (*call).hostnames},
	{"create_device_hostname", "POST /v1/accounts/{account}/registrations/{uuid}/hostnames", plain, jsonBody, (*call).setHostname},
	{"update_device_hostname", "PATCH /v1/accounts/{account}/registrations/{uuid}/hostnames/{name}", plain, jsonBody, (*call).setHostname},
	{"delete_device_hostname", "DELETE /v1/accounts/{account}/registrations/{uuid}/hostnames/{name}", plain, noBody, (*call).deleteHostname},

	{"crash_report", "POST /v1/crashreport_unauthenticated", open, jsonBody, reports(crashReport)},
	{"crash_report", "POST /v1/crashreport", expanded, jsonBody, reports(crashReport)},
	{"crash_report", "POST /v1/accounts/{account}/crashreport", expanded, jsonBody, reports(crashReport)},
	{"report_aggregate_stats", "POST /v1/accounts/{account}/reg/{id}/metrics", plain, jsonBody, reports(aggregateStats)},
	{"device_state", "POST /v0/accounts/{account}/reg/{uuid}/devicestate", plain, jsonBody, reports(deviceState)},
	{"structured_logs", "POST /v0/{id}/observe_events", plain, jsonBody, reports(structuredLogs)},
	{"dex_test_results", "POST /v0/accounts/{account}/reg/{uuid}/dex_results", plain, jsonBody, takes()},
	{"remote_dex_cmd_upload", "POST /dex/v1/accounts/{account}/devices/{uuid}/commands/{command}/uploads", plain, zipBody, (*call).keepArchive},
	{"remote_dex_cmd_status", "PATCH /dex/v1/accounts/{account}/devices/{uuid}/commands/{command}/status", plain, jsonBody, takes("status")},
	{"remote_dex_cmd_speedtest", "POST /dex/v1/accounts/{account}/devices/{uuid}/diagnostics", plain, jsonBody, takes()},
	{"remote_dex_turn_credentials", "POST /dex/v1/accounts/{account}/devices/{uuid}/turn-credentials", plain, noBody, (*call).turnCredentials},
	{"dex_http_test_secret_headers", "GET /dex/v1/accounts/{account}/devices/{uuid}/tests/{test}/headers", plain, noBody, (*call).secretHeaders},
}

// An upload, which stays in the journal and is answered with null.
func takes(members ...string) func(*call) (any, error) {
	return func(c *call) (any, error) {
		for _, member := range members {
			if !c.has(member) {
				return nil, refuse(http.StatusBadRequest, "the body lacks %q", member)
			}
		}
		return nil, nil
	}
}

// The archive becomes a file that has the command's id for its name.
func (c *call) keepArchive() (any, error) {
	err := os.MkdirAll(c.Uploads, 0o700)
	return nil, errors.Join(err, os.WriteFile(filepath.Join(c.Uploads, c.values["command"]+".zip"), c.body, 0o600))
}

func (c *call) turnCredentials() (any, error) {
	username, password := c.IssueTurnCredentials()
	return object{"username": username, "credential": password}, nil
}

func onlyByScript(*call) (any, error) {
	return nil, refuse(http.StatusNotFound, "the test bed has none; script an answer")
}

// Unlike http.ServeMux this forgives nothing: no slash too many, no HEAD for GET.
func findRoute(r *http.Request, values *map[string]string) (route, bool) {
	asked := strings.Split(r.Method+" "+r.URL.EscapedPath(), "/")
next:
	for _, route := range routes {
		pattern := strings.Split(route.pattern, "/")
		if len(pattern) != len(asked) {
			continue
		}
		*values = map[string]string{}
		for i, part := range pattern {
			if strings.HasPrefix(part, "{") {
				(*values)[strings.Trim(part, "{}")] = asked[i]
			} else if part != asked[i] {
				continue next
			}
		}
		return route, true
	}
	return route{}, false
}
