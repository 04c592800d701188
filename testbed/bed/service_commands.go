package bed

import (
	"cmp"
	"encoding/json"
	"fmt"
	"slices"
	"time"

	"testbed/api"
	"testbed/authority"
	"testbed/registry"
	"testbed/sites"
)

type object = registry.Object

var serviceCommands = []command{
	{"policy [--org NAME] [--network NAME] [JSON]", "merge this into the policy (null removes a key), or print it", (*Bed).policy},
	{"org [--org NAME] [JSON]", "the same for all that an organisation has: posture, targets, registration ...", forOrganization(0, 1, (*Bed).organization)},
	{"account-root [--org NAME] add|remove", "give the account a root certificate for its devices, or take all away", forOrganization(1, 1, (*Bed).accountRoot)},
	{"token [--org NAME]", "print the URL that a sign-in ends with, for vayl-cli registration token", forOrganization(0, 0,
		func(b *Bed, in *invocation, o registry.Organization) error { return in.print(b.api.CallbackURL(o)) })},
	{"revoke [--org NAME]", "revoke all tokens of the access layer that were issued so far", forOrganization(0, 0,
		func(b *Bed, _ *invocation, o registry.Organization) error {
			_, err := b.registry.ChangeOrganization(o.Name, object{"token_epoch": o.TokenEpoch + 1})
			return err
		})},
	{"managed-policy [--org NAME]", "print a managed policy that enrols with the organisation's service token", forOrganization(0, 0, printManagedPolicy)},
	{"notify [--org NAME] [--times N] JSON", "push a notification to the devices", (*Bed).notify},
	{"notifications", "list those that were pushed, and whether they were acknowledged", with(0, 0,
		func(b *Bed, in *invocation) error { return printEach(in, b.api.Notifications.Sent()) })},
	{"listeners serve|silence|ping|hang-up|turn-away", "how the service treats the sockets of its notifications",
		choice(func(b *Bed, word string) { b.api.Notifications.Treat(word) }, api.Manners...)},
	{"signal disconnect|normal|broken", "what the organisation's own emergency signal says",
		choice(func(b *Bed, word string) { b.signal.Set(word) }, "disconnect", "normal", "broken")},
	{"signal policy", "print the keys of a managed policy that names it, with the fingerprint of its certificate", with(0, 0,
		func(b *Bed, in *invocation) error { return in.print(b.signal.Policy()) })},
	{"speed-servers", "print the policy that names the servers of speed tests", with(0, 0,
		func(b *Bed, in *invocation) error { return in.print(sites.SpeedPolicy()) })},
	{"turn-credentials", "print USER:PASSWORD for the TURN servers beside them", with(0, 0, func(b *Bed, in *invocation) error {
		username, password := b.speed.Issue()
		return in.print(username + ":" + password)
	})},
	{"package VERSION FILE [--altered]", "sign the file and offer it as the client's package of that version", (*Bed).offerPackage},
	{"package key", "print the public key of these signatures", with(0, 0,
		func(b *Bed, in *invocation) error { return in.print(b.downloads.PublicKey()) })},
	{"devices", "list the enrolled devices", with(0, 0,
		func(b *Bed, in *invocation) error { return printEach(in, b.registry.Devices()) })},
	{"devices remove ID", "delete an enrolment, as an administrator does", with(1, 1,
		func(b *Bed, in *invocation) error { return b.registry.Remove(in.word(0)) })},
	{"override-code ID", "print the code that unlocks that device's switch in this hour", with(1, 1, (*Bed).overrideCode)},
	{"trust", "add the bed's authority to the Mac's roots again, after an installation", with(0, 0,
		func(b *Bed, _ *invocation) error { return b.trust() })},
	{"certificates trusted|untrusted|untrusted-resolvers", "who signs for the API, the resolvers and the sites",
		choice((*Bed).setSigner, "trusted", "untrusted", "untrusted-resolvers")},
	{"handshakes DURATION", "how late sites answer in TLS handshakes", with(1, 1, (*Bed).delayHandshakes)},
	{"clock DURATION", "put the time server ahead of the Mac: 90s, -2h", with(1, 1, (*Bed).setClock)},
}

// For commands about an organisation. To name one founds it; "consumer" stands for those without.
func forOrganization(least, most int, run func(*Bed, *invocation, registry.Organization) error) func(*Bed, *invocation) error {
	return func(b *Bed, in *invocation) error {
		name := in.flags.String("org", registry.DefaultOrganization, "")
		if err := in.parse(least, most); err != nil {
			return err
		}
		return run(b, in, b.registry.Found(*name))
	}
}

func (b *Bed) policy(in *invocation) error {
	network := in.flags.String("network", "", "")
	return forOrganization(0, 1, func(b *Bed, in *invocation, o registry.Organization) error {
		if len(in.words) == 0 {
			return in.print(registry.Merged(o.Policy, o.Networks[*network]))
		}
		patch, err := readObject(in.word(0))
		if err != nil {
			return err
		}
		if *network != "" {
			return b.change(o, object{"networks": object{*network: patch}})
		}
		return b.change(o, object{"policy": patch})
	})(b, in)
}

func (b *Bed) organization(in *invocation, o registry.Organization) error {
	if len(in.words) == 0 {
		return in.print(o)
	}
	patch, err := readObject(in.word(0))
	if err != nil {
		return err
	}
	return b.change(o, patch)
}

func (b *Bed) accountRoot(in *invocation, o registry.Organization) error {
	switch in.word(0) {
	case "add":
		root := object{"id": registry.NewUUID(), "certificate": authority.New(o.Name + " gateway").PEM()}
		return cmp.Or(b.change(o, object{"certificates": append(slices.Clip(o.Certificates), root)}), in.print(root))
	case "remove":
		return b.change(o, object{"certificates": nil})
	}
	return errUsage
}

// Devices that listen are told to fetch their configuration.
func (b *Bed) change(o registry.Organization, patch object) error {
	_, err := b.registry.ChangeOrganization(o.Name, patch)
	if err == nil {
		b.api.Notifications.Push(o.Name, object{"type": "notification", "data": object{"action": "update-config"}})
	}
	return err
}

func (b *Bed) notify(in *invocation) error {
	times := in.flags.Int("times", 1, "")
	return forOrganization(1, 1, func(b *Bed, in *invocation, o registry.Organization) error {
		message, err := readObject(in.word(0))
		for i := 0; i < *times && err == nil; i++ {
			err = in.print(b.api.Notifications.Push(o.Name, message))
		}
		return err
	})(b, in)
}

func printManagedPolicy(_ *Bed, in *invocation, o registry.Organization) error {
	return in.print(fmt.Sprintf(`<dict>
  <key>organization</key><string>%s</string>
  <key>auth_client_id</key><string>%s</string>
  <key>auth_client_secret</key><string>%s</string>
</dict>`, o.Name, o.ClientID, o.ClientSecret))
}

func (b *Bed) overrideCode(in *invocation) error {
	device, found := b.registry.Device(func(d registry.Device) bool { return d.ID == in.word(0) })
	if !found {
		return registry.ErrNoDevice
	}
	return in.print(device.OverrideCode(time.Now()))
}

func (b *Bed) offerPackage(in *invocation) error {
	altered := in.flags.Bool("altered", false, "")
	if err := in.parse(2, 2); err != nil {
		return err
	}
	return b.downloads.Offer(in.word(0), in.word(1), *altered)
}

func (b *Bed) setSigner(word string) {
	b.mutex.Lock()
	defer b.mutex.Unlock()
	b.onlyResolvers = word == "untrusted-resolvers"
	if b.impostor = nil; word != "trusted" {
		b.impostor = authority.New("Impostor")
	}
}

func (b *Bed) delayHandshakes(in *invocation) error {
	delay, err := time.ParseDuration(in.word(0))
	if err == nil {
		b.mutex.Lock()
		defer b.mutex.Unlock()
		b.handshakeDelay = delay
	}
	return err
}

func (b *Bed) setClock(in *invocation) error {
	offset, err := time.ParseDuration(in.word(0))
	if err == nil {
		b.clock.SetOffset(offset)
	}
	return err
}

func readObject(text string) (read object, err error) {
	err = json.Unmarshal([]byte(text), &read)
	return read, err
}
