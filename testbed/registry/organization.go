package registry

import (
	"bytes"
	"encoding/hex"
	"encoding/json"
	"maps"
	"slices"
	"strings"
)

const (
	DefaultOrganization = "acme"
	// Those who enrol without an organisation are kept as if they had this one.
	Consumers = "consumer"
)

// An Object is one of JSON.
type Object = map[string]any

// An Organization holds what its administrators can set. Most of it goes to the devices unread, so
// that tests can send whatever they like.
type Organization struct {
	Name      string `json:"name"`
	AccountID string `json:"account_id"`
	// Its service token.
	ClientID     string `json:"client_id"`
	ClientSecret string `json:"client_secret"`

	Policy Object `json:"policy"`
	// By the name of a managed network, what is otherwise in the policy there.
	Networks map[string]Object `json:"networks"`
	// What is otherwise in the answers about a registration: "dex_tests", "alternate_networks" ...
	Registration Object   `json:"registration"`
	Posture      Object   `json:"posture"` // rules by their ids
	Certificates []Object `json:"certificates"`
	Targets      []Object `json:"targets"`
	Emergency    Object   `json:"emergency"`
	// The headers of experience tests, by the tests' ids.
	SecretHeaders Object `json:"secret_headers"`

	TokenSeconds       int64 `json:"token_seconds"`
	CertificateSeconds int64 `json:"certificate_seconds"`
	TokenEpoch         int   `json:"token_epoch"`
}

// AccountTag is the account's id as paths have it.
func (o Organization) AccountTag() string { return strings.ReplaceAll(o.AccountID, "-", "") }

// AllowsVirtualNetwork says whether the policy offers the one of that id.
func (o Organization) AllowsVirtualNetwork(id string) bool {
	networks, _ := o.Policy["virtual_networks"].(Object)
	allowed, _ := networks["allowed"].([]any)
	return slices.Contains(allowed, any(id))
}

func newOrganization(name string) Organization {
	o := Organization{
		Name: name, AccountID: NewUUID(),
		ClientID: hex.EncodeToString(random(16)) + ".access", ClientSecret: hex.EncodeToString(random(32)),
		Policy:       Object{"tunnel_protocol": "masque"},
		Emergency:    Object{"disconnect": false, "timestamp": "2020-01-01T00:00:00Z"},
		TokenSeconds: 24 * 3600, CertificateSeconds: 90 * 24 * 3600,
	}
	if name != Consumers {
		o.Policy = Merged(o.Policy, Object{
			"organization": name, "profile_id": NewUUID(), "gateway_id": hex.EncodeToString(random(16)),
			"operation_mode": "VaylWithDnsOverHttps", "allow_mode_switch": true,
			"switch_locked": false, "allowed_to_leave": true,
		})
	}
	return o
}

// Found gives the organisation of that name, which is made if there is none.
func (r *Registry) Found(name string) Organization {
	o, _ := r.ChangeOrganization(name, nil)
	return o
}

// Organization gives the one of that name or account tag.
func (r *Registry) Organization(nameOrTag string) (Organization, bool) {
	r.mutex.Lock()
	defer r.mutex.Unlock()
	for _, o := range r.kept.Organizations {
		if o.Name == nameOrTag || o.AccountTag() == nameOrTag {
			return o, true
		}
	}
	return Organization{}, false
}

// ChangeOrganization merges the patch into the organisation, which is made if there is none.
func (r *Registry) ChangeOrganization(name string, patch Object) (changed Organization, err error) {
	err = r.change(func() error {
		before, found := r.kept.Organizations[name]
		if !found {
			before = newOrganization(name)
		}
		var whole Object
		if err := convert(before, &whole); err != nil {
			return err
		}
		if err := convert(Merged(whole, patch), &changed); err != nil {
			return err
		}
		changed.Name = name
		r.kept.Organizations[name] = changed
		return nil
	})
	return changed, err
}

// Merged applies a merge patch (RFC 7386): null takes a member away. Neither argument is changed.
func Merged(base, patch Object) Object {
	merged := Object{}
	maps.Copy(merged, base)
	for key, value := range patch {
		switch value := value.(type) {
		case nil:
			delete(merged, key)
		case Object:
			inner, _ := merged[key].(Object)
			merged[key] = Merged(inner, value)
		default:
			merged[key] = value
		}
	}
	return merged
}

func convert(from, to any) error {
	text, err := json.Marshal(from)
	if err != nil {
		return err
	}
	decoder := json.NewDecoder(bytes.NewReader(text))
	decoder.DisallowUnknownFields()
	return decoder.Decode(to)
}
