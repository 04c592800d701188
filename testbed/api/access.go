package api

import (
	"errors"
	"io"
	"net/http"
	"strings"
	"time"

	"testbed/authority"
	"testbed/journal"
	"testbed/plan"
	"testbed/registry"
)

// SignInToken gives what a person has after signing in to the organisation.
func (a *API) SignInToken(organization registry.Organization) string {
	return a.token(organization, authority.ForEnrolment, "someone@"+organization.Name+".example")
}

// CallbackURL gives the address with which a browser hands that token to the client.
func (a *API) CallbackURL(organization registry.Organization) string {
	return "com.quorvane.vayl://" + organization.Name + "." + plan.AccessDomain + "/auth?token=" + a.SignInToken(organization)
}

// VerifyToken gives the organisation of a token that is still good.
func (a *API) VerifyToken(token, audience string) (registry.Organization, error) {
	claims, err := a.Authority.Verify(token, audience)
	if err != nil {
		return registry.Organization{}, err
	}
	organization, found := a.Registry.Organization(strings.ReplaceAll(claims.AccountID, "-", ""))
	if !found || claims.Epoch != organization.TokenEpoch {
		return organization, errors.New("the token is revoked")
	}
	return organization, nil
}

func (a *API) token(organization registry.Organization, audience, subject string) string {
	return a.Authority.Token(authority.Claims{
		Issuer: "https://" + organization.Name + "." + plan.AccessDomain, AccountID: organization.AccountID,
		Subject: subject, Audience: audience, Epoch: organization.TokenEpoch,
		Expires: time.Now().Unix() + organization.TokenSeconds,
	})
}

// AccessHandler gives what answers the request to an organisation's host in the access layer.
func (a *API) AccessHandler(r *http.Request) journal.Handler {
	name, _, _ := strings.Cut(plan.Canonical(r.Host), ".")
	organization, exists := a.Registry.Organization(name)
	id, secret := r.Header.Get("Qz-Access-Client-Id"), r.Header.Get("Qz-Access-Client-Secret")
	known := exists && id == organization.ClientID && secret == organization.ClientSecret

	switch r.Method + " " + r.URL.Path {
	case "GET /vayl":
		return journal.Handler{Kind: "service_token_registration", Answer: func(w http.ResponseWriter, r *http.Request) {
			switch {
			case !exists:
				http.NotFound(w, r)
			case id == "":
				signIn(w, r, a.CallbackURL(organization))
			case known:
				http.Redirect(w, r, a.CallbackURL(organization), http.StatusFound)
			default:
				http.Redirect(w, r, "https://"+r.Host+"/edge-cgi/access/login", http.StatusFound)
			}
		}}
	case "GET /edge-cgi/access/refresh-identity":
		return journal.Handler{Kind: "execute_access_reauth", Answer: func(w http.ResponseWriter, r *http.Request) {
			switch {
			case known:
				w.WriteHeader(http.StatusOK)
			case exists && id == "":
				signIn(w, r, "com.quorvane.vayl://"+plan.Canonical(r.Host)+"/auth?reauth_result=success")
			default:
				w.WriteHeader(http.StatusForbidden)
			}
		}}
	}
	return journal.Handler{Kind: "unknown", Answer: http.NotFound}
}

const signInPage = `<html lang="en"><title>Sign in</title><h1>Sign in to your organisation</h1>
<form><input type="hidden" name="signed-in" value="yes"><button autofocus>Sign in</button></form></html>`

// A browser gets a page that waits for its person. Whatever shows no pages is taken to have signed in.
func signIn(w http.ResponseWriter, r *http.Request, callback string) {
	if strings.Contains(r.Header.Get("Accept"), "text/html") && !r.URL.Query().Has("signed-in") {
		io.WriteString(w, signInPage)
		return
	}
	http.Redirect(w, r, callback, http.StatusFound)
}

func (c *call) accessToken() (any, error) {
	return object{"token": c.token(c.organization, authority.ForResolver, c.device.ID)}, nil
}

func (c *call) signForPosture() (any, error) {
	var body struct {
		Request string `json:"csr"`
	}
	if err := c.read(&body); err != nil {
		return nil, err
	}
	certificate, err := c.sign(body.Request, c.device.UUID())
	return object{"certificate": certificate}, err
}

func (c *call) renewCertificate() (any, error) {
	var body struct {
		Request string `json:"mtls_csr"`
	}
	if err := c.read(&body); err != nil {
		return nil, err
	}
	device, err := c.Registry.ChangeDevice(c.device.ID, func(device *registry.Device) (err error) {
		device.Certificate, err = c.sign(body.Request, device.ID)
		return err
	})
	return object{"mtls": object{"certificate": device.Certificate}}, err
}

func (c *call) sign(request, name string) (string, error) {
	return c.Authority.SignRequest(request, name, time.Duration(c.organization.CertificateSeconds)*time.Second)
}
