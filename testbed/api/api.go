// Package api plays the device API and the access layer.
//
// It is strict: a request with another path, method, header or form of bearer than its kind has is
// refused. Only wrong credentials get 401, since that makes a client delete its enrolment.
package api

import (
	"bytes"
	"encoding/json"
	"errors"
	"fmt"
	"io"
	"net/http"
	"strings"

	"testbed/authority"
	"testbed/journal"
	"testbed/plan"
	"testbed/registry"
)

type object = registry.Object

// An API is safe for concurrent use.
type API struct {
	Registry      *registry.Registry
	Authority     *authority.Authority
	Notifications Notifications
	// For the TURN servers of speed tests.
	IssueTurnCredentials func() (username, password string)
	// Where the archives of commands are kept.
	Uploads string
}

// A call is one request with what has been found out about it.
type call struct {
	*API
	request      *http.Request
	body         []byte
	values       map[string]string // of the path's placeholders
	role         plan.Role         // of the host that was asked
	device       registry.Device   // on whose behalf, unless the route is open to all
	organization registry.Organization
	resultInfo   object // a handler's, beside its result
}

// A refusal is an answer with an error entry.
type refusal struct {
	status, code int
	message      string
}

func (r refusal) Error() string { return r.message }

func refuse(status int, format string, values ...any) error {
	return refusal{status, 1000 + status, fmt.Sprintf(format, values...)}
}

// Handler gives what answers the request to one of the API's hosts.
func (a *API) Handler(r *http.Request, role plan.Role) journal.Handler {
	c := &call{API: a, request: r, role: role}
	route, found := findRoute(r, &c.values)
	if !found {
		return journal.Handler{Kind: "unknown", Answer: func(w http.ResponseWriter, r *http.Request) {
			c.answer(w, nil, refuse(http.StatusNotFound, "there is no %s %s", r.Method, r.URL.Path))
		}}
	}
	if route.kind != "notifications" {
		c.body, _ = io.ReadAll(r.Body)
		r.Body = io.NopCloser(bytes.NewReader(c.body))
	}
	if route.kind == "patch_registration" && c.has("key") {
		route.kind, route.handle = "rotate_keys", (*call).rotateKeys
	}
	return journal.Handler{Kind: route.kind, Answer: func(w http.ResponseWriter, _ *http.Request) { c.serve(w, route) }}
}

func (c *call) serve(w http.ResponseWriter, route route) {
	if route.kind == "notifications" {
		if err := c.authenticate(route.bearer); err != nil {
			c.answer(w, nil, err)
		} else {
			c.Notifications.serve(w, c.request, c.device)
		}
		return
	}
	var result any
	err := c.checkForm(route)
	if err == nil {
		err = c.authenticate(route.bearer)
	}
	if err == nil {
		result, err = route.handle(c)
	}
	if err == nil && route.kind == "delete_registration" {
		w.WriteHeader(http.StatusNoContent)
		return
	}
	c.answer(w, result, err)
}

func (c *call) checkForm(route route) error {
	header := c.request.Header
	switch {
	case header.Get("User-Agent") != "Vayl for macOS":
		return refuse(http.StatusBadRequest, "unknown user agent")
	case header.Get("Api-Version") != "2026-11-05":
		return refuse(http.StatusBadRequest, "unknown api-version")
	case !strings.HasPrefix(header.Get("Qz-Client-Version"), "m-"):
		return refuse(http.StatusBadRequest, "unknown qz-client-version")
	case header.Get("Content-Type") != route.body:
		return refuse(http.StatusUnsupportedMediaType, "the content type must be %q", route.body)
	case route.body == noBody && len(c.body) > 0, route.body == jsonBody && !json.Valid(c.body):
		return refuse(http.StatusBadRequest, "the body is not what this request has")
	}
	return nil
}

func (c *call) authenticate(form bearer) error {
	given := c.request.Header.Get("Authorization")
	if form == open {
		if given != "" {
			return refuse(http.StatusBadRequest, "this request has no authorization")
		}
		return nil
	}
	var found bool
	c.device, found = c.Registry.Device(func(d registry.Device) bool { return strings.HasSuffix(given, d.Token) })
	c.organization, _ = c.Registry.Organization(c.device.Organization)
	wanted := "Bearer " + c.device.Token
	if form == expanded {
		wanted = fmt.Sprintf("Bearer vayl_tok:%s:%s:%s", c.organization.AccountTag(), c.device.UUID(), c.device.Token)
	}
	if !found || given != wanted {
		return refuse(http.StatusUnauthorized, "authentication error")
	}
	if c.device.Certificate != "" && c.Authority.ClientName(c.request.TLS) != c.device.ID {
		return refuse(http.StatusForbidden, "this registration must present its certificate")
	}
	own := map[string]string{"account": c.organization.AccountTag(), "id": c.device.ID, "uuid": c.device.UUID()}
	for name, value := range c.values {
		if wanted, checked := own[name]; checked && value != wanted {
			return refuse(http.StatusNotFound, "the %s in the path is not that of the token", name)
		}
	}
	if _, named := c.values["account"]; named && c.device.IsConsumer() {
		return refuse(http.StatusNotFound, "this is for organisations")
	}
	return c.checkHost(c.device.IsConsumer())
}

func (c *call) checkHost(consumer bool) error {
	if c.role != plan.EitherAPI && consumer != (c.role == plan.ConsumerAPI) {
		return refuse(http.StatusNotFound, "this host is for the other product")
	}
	return nil
}

func (c *call) has(member string) bool {
	var members object
	json.Unmarshal(c.body, &members)
	return members[member] != nil
}

func (c *call) read(into any) error {
	if err := json.Unmarshal(c.body, into); err != nil {
		return refuse(http.StatusBadRequest, "%v", err)
	}
	return nil
}

func (c *call) answer(w http.ResponseWriter, result any, err error) {
	status, body := http.StatusOK, object{"result": result, "success": true, "errors": []any{}, "messages": []any{}}
	if c.resultInfo != nil {
		body["result_info"] = c.resultInfo
	}
	if err != nil {
		why := refusal{http.StatusBadRequest, 1400, err.Error()}
		if errors.Is(err, registry.ErrKeyTaken) {
			why.status, why.code = http.StatusConflict, 2081
		}
		errors.As(err, &why)
		status, body = why.status, ErrorBody(why.code, why.message)
	}
	w.Header().Set("Content-Type", jsonBody)
	w.WriteHeader(status)
	json.NewEncoder(w).Encode(body)
}

// ErrorBody gives the envelope of an answer with one error entry.
func ErrorBody(code int, message string) object {
	return object{"result": nil, "success": false, "errors": []object{{"code": code, "message": message}}, "messages": []any{}}
}
