package api

import (
	"cmp"
	"crypto/ecdsa"
	"crypto/elliptic"
	"crypto/x509"
	"encoding/base64"
	"errors"
	"net/http"
	"net/netip"
	"time"

	"testbed/authority"
	"testbed/plan"
	"testbed/registry"
)

// What enrolment and rotation both send.
type tunnelKey struct {
	Type       string `json:"type"`
	Key        string `json:"key"`
	KeyType    string `json:"key_type"`
	TunnelType string `json:"tunnel_type"`
}

func (k tunnelKey) giveTo(device *registry.Device) error {
	bytes, err := base64.StdEncoding.DecodeString(k.Key)
	parsed, _ := x509.ParsePKIXPublicKey(bytes)
	point, _ := parsed.(*ecdsa.PublicKey)
	switch {
	case k.Type != "macos":
		return errors.New("unknown type of device")
	case err == nil && k.TunnelType == "wireguard" && k.KeyType == "curve25519" && len(bytes) == 32:
	case err == nil && k.TunnelType == "masque" && k.KeyType == "secp256r1" && point != nil && point.Curve == elliptic.P256():
	default:
		return errors.New("key, key_type and tunnel_type do not fit each other")
	}
	device.Key, device.KeyType, device.TunnelType = k.Key, k.KeyType, k.TunnelType
	return nil
}

func (c *call) enrol() (any, error) {
	var body struct {
		tunnelKey
		Terms          time.Time `json:"tos"`
		Request        string    `json:"mtls_csr"`
		ConnectorToken string    `json:"vayl_connector_token"`
	}
	var facts object
	if err := errors.Join(c.read(&body), c.read(&facts)); err != nil {
		return nil, err
	}
	if body.Terms.IsZero() {
		return nil, errors.New("the terms of service were not accepted")
	}
	if err := c.findOrganization(body.ConnectorToken != ""); err != nil {
		return nil, err
	}
	device := registry.NewDevice(c.organization.Name)
	device.Connector = body.ConnectorToken != ""
	device.Facts = registry.Merged(facts, object{"key": nil, "key_type": nil, "tunnel_type": nil, "mtls_csr": nil})
	err := errors.Join(c.checkHost(device.IsConsumer()), body.giveTo(&device))
	if err == nil && body.Request != "" {
		device.Certificate, err = c.sign(body.Request, device.ID)
	}
	if err == nil {
		c.device, err = c.Registry.Enrol(device)
	}
	if err != nil {
		return nil, err
	}
	answer := object{"token": device.Token}
	if device.Certificate != "" {
		answer["mtls"] = object{"certificate": device.Certificate}
	}
	return c.registration(answer), nil
}

// A connector's token is taken on trust.
func (c *call) findOrganization(connector bool) error {
	name := registry.Consumers
	if token := c.request.Header.Get("Qz-Access-Jwt-Assertion"); token != "" {
		organization, err := c.VerifyToken(token, authority.ForEnrolment)
		if err != nil {
			return refuse(http.StatusUnauthorized, "%v", err)
		}
		name = organization.Name
	} else if connector {
		name = cmp.Or(c.values["account"], registry.DefaultOrganization)
	}
	var found bool
	if c.organization, found = c.Registry.Organization(name); !found {
		return refuse(http.StatusNotFound, "there is no such account")
	}
	return nil
}

func (c *call) rotateKeys() (_ any, err error) {
	var key tunnelKey
	if err := errors.Join(c.checkQuery(), c.read(&key)); err != nil {
		return nil, err
	}
	c.device, err = c.Registry.ChangeDevice(c.device.ID, func(device *registry.Device) error {
		device.Rotations++
		return key.giveTo(device)
	})
	if err != nil {
		return nil, err
	}
	return c.registration(object{"token": c.device.Token}), nil
}

func (c *call) patchRegistration() (_ any, err error) {
	var facts object
	if err := errors.Join(c.checkQuery(), c.read(&facts)); err != nil {
		return nil, err
	}
	c.device, err = c.Registry.ChangeDevice(c.device.ID, func(device *registry.Device) error {
		device.Facts = registry.Merged(device.Facts, facts)
		return nil
	})
	if err != nil {
		return nil, err
	}
	return c.registration(nil), nil
}

func (c *call) fetchRegistration() (any, error) { return c.registration(nil), c.checkQuery() }

func (c *call) deleteRegistration() (any, error) { return nil, c.Registry.Remove(c.device.ID) }

func (c *call) checkQuery() error {
	if c.request.URL.Query().Get("dex_tests_version") != "1" {
		return errors.New("the query lacks dex_tests_version=1")
	}
	return nil
}

// The answer of all requests about a registration, with what only this one has.
func (c *call) registration(own object) object {
	device, organization := c.device, c.organization
	edgeKey := authority.PublicPEM(c.Registry.MasqueKey)
	if device.TunnelType == "wireguard" {
		edgeKey = base64.StdEncoding.EncodeToString(c.Registry.WireGuardKey.PublicKey().Bytes())
	}
	answer := object{
		"id": device.ID, "key": device.Key, "key_type": device.KeyType, "tunnel_type": device.TunnelType,
		"config": object{
			"interface": object{"addresses": object{"v4": device.Addresses[0], "v6": device.Addresses[1]}},
			"peers": []object{{
				"public_key": edgeKey,
				"endpoint": object{
					"v4": netip.AddrPortFrom(plan.EdgeAddresses[0], 0),
					"v6": netip.AddrPortFrom(plan.EdgeAddresses[1], 0),
				},
			}},
		},
		"account": object{"account_type": "free", "id": organization.AccountID},
		"policy":  c.policy(),
	}
	if !device.IsConsumer() {
		answer = registry.Merged(answer, c.organizationsShare())
	}
	return registry.Merged(registry.Merged(answer, own), organization.Registration)
}

func (c *call) organizationsShare() object {
	share := object{
		"account":            object{"account_type": "team", "managed": "not_managed", "organization": c.organization.Name},
		"override_codes":     object{"disable_for_time": object{"seconds": 24 * 3600, "secret": c.device.OverrideSecret}},
		"is_connector":       c.device.Connector,
		"physical_device_id": c.device.UUID(),
	}
	if facts := c.device.Facts; facts["multi_user_enabled"] == true {
		// Without one of its own the device is told an id that is not its registration's.
		share["physical_device_id"] = cmp.Or(facts["physical_device_id"], any(c.organization.AccountID))
		share["hardware_id"] = facts["hardware_id"]
	}
	if len(c.organization.Certificates) > 0 {
		share["custom_cert_settings"] = object{}
	}
	return share
}

func (c *call) policy() object {
	policy := registry.Merged(c.organization.Policy, c.organization.Networks[c.request.URL.Query().Get("network")])
	if c.organization.AllowsVirtualNetwork(c.device.VirtualNetwork) {
		policy = registry.Merged(policy, object{"virtual_networks": object{"selected": c.device.VirtualNetwork}})
	}
	// A client refuses a key beside its other name. An organisation begins with the newer ones.
	for older, newer := range map[string]string{
		"service_mode_v2": "operation_mode", "gateway_unique_id": "gateway_id", "policy_id": "profile_id",
	} {
		if policy[older] != nil {
			delete(policy, newer)
		}
	}
	return policy
}
