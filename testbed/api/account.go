package api

import (
	"cmp"
	_ "embed"
	"encoding/json"
	"errors"
	"net/http"
	"slices"
	"strconv"
	"strings"

	"testbed/registry"
)

//go:embed network_defaults.json
var networkDefaults json.RawMessage

func (c *call) networkDefaults() (any, error) { return networkDefaults, nil }

func (c *call) devices() (any, error) {
	facts := c.device.Facts
	return []object{{"id": c.device.ID, "type": facts["type"], "name": facts["name"], "model": facts["model"], "active": true}}, nil
}

func (c *call) certificates() (any, error) { return orEmpty(c.organization.Certificates), nil }

func (c *call) emergency() (any, error) { return c.organization.Emergency, nil }

func (c *call) postureRules() (any, error) { return registry.Merged(c.organization.Posture, nil), nil }

func (c *call) selectVirtualNetwork() (any, error) {
	id := c.values["network"]
	if !c.organization.AllowsVirtualNetwork(id) {
		return nil, refuse(http.StatusForbidden, "this virtual network is not allowed")
	}
	_, err := c.Registry.ChangeDevice(c.device.ID, func(device *registry.Device) error {
		device.VirtualNetwork = id
		return nil
	})
	return object{"id": id}, err
}

// Of the filters it knows those that name members of a target. A cursor is an index.
func (c *call) targets() (any, error) {
	if !c.has("vnets") || !c.has("attributes") {
		return nil, errors.New("the body lacks vnets or attributes")
	}
	query := c.request.URL.Query()
	found := slices.DeleteFunc(slices.Clone(c.organization.Targets), func(target object) bool {
		for filter, member := range map[string]string{"target": "id", "hostname": "hostname", "protocol": "protocol"} {
			value, _ := target[member].(string)
			if query.Has(filter) && !slices.Contains(strings.Split(query.Get(filter), ","), value) {
				return true
			}
		}
		return false
	})
	if query.Get("asc") == "false" {
		slices.Reverse(found)
	}
	size, badSize := strconv.ParseUint(cmp.Or(query.Get("per_page"), "50"), 10, 31)
	first, badCursor := strconv.ParseUint(cmp.Or(query.Get("cursor"), "0"), 10, 31)
	if err := errors.Join(badSize, badCursor); err != nil {
		return nil, err
	}
	end := min(int(first+size), len(found))
	c.resultInfo = object{"per_page": size}
	if end < len(found) {
		c.resultInfo["cursor"] = strconv.Itoa(end)
	}
	return orEmpty(found[min(int(first), end):end]), nil
}

func (c *call) hostnames() (any, error) { return orEmpty(c.device.Hostnames), nil }

// Creates a name or changes the one in the path. A device has one canonical name at most.
func (c *call) setHostname() (any, error) {
	var name registry.Hostname
	_, err := c.Registry.ChangeDevice(c.device.ID, func(device *registry.Device) error {
		id, changes := c.values["name"]
		if !changes {
			id = registry.NewUUID()
			device.Hostnames = append(device.Hostnames, registry.Hostname{ID: id})
		}
		i, err := indexOfHostname(device, id)
		if err != nil {
			return err
		}
		name = device.Hostnames[i]
		if err := c.read(&name); err != nil || name.Hostname == "" {
			return cmp.Or(err, errors.New("the body lacks hostname"))
		}
		for j, other := range device.Hostnames {
			if j != i && other.Hostname == name.Hostname {
				return refuse(http.StatusConflict, "the hostname is taken")
			}
			device.Hostnames[j].Canonical = other.Canonical && !name.Canonical
		}
		device.Hostnames[i] = name
		return nil
	})
	return name, err
}

func (c *call) deleteHostname() (any, error) {
	var name registry.Hostname
	_, err := c.Registry.ChangeDevice(c.device.ID, func(device *registry.Device) error {
		i, err := indexOfHostname(device, c.values["name"])
		if err == nil {
			name = device.Hostnames[i]
			device.Hostnames = slices.Delete(device.Hostnames, i, i+1)
		}
		return err
	})
	return name, err
}

func indexOfHostname(device *registry.Device, id string) (int, error) {
	if i := slices.IndexFunc(device.Hostnames, func(h registry.Hostname) bool { return h.ID == id }); i >= 0 {
		return i, nil
	}
	return 0, refuse(http.StatusNotFound, "there is no such hostname")
}

// A nil slice would be written as null.
func orEmpty[T any](list []T) []T { return append([]T{}, list...) }
