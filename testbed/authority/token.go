package authority

import (
	"crypto/ecdsa"
	"crypto/rand"
	"crypto/sha256"
	"encoding/base64"
	"encoding/json"
	"errors"
	"math/big"
	"strings"
	"time"
)

// Claims are what a token of the access layer says.
type Claims struct {
	Issuer    string `json:"iss"`
	AccountID string `json:"account_id"`
	Subject   string `json:"sub"` // a person, a service token's id, or a registration
	Audience  string `json:"aud"`
	Expires   int64  `json:"exp"`
	// Tokens of an earlier epoch than their organisation's are revoked.
	Epoch int `json:"epoch"`
}

// The audiences.
const (
	ForEnrolment = "enrolment"
	ForResolver  = "resolver"
)

var base64URL = base64.RawURLEncoding

// Token gives the claims as a JSON Web Token, signed by ES256.
func (a *Authority) Token(claims Claims) string {
	signed := base64URL.EncodeToString([]byte(`{"alg":"ES256","typ":"JWT"}`)) + "." +
		base64URL.EncodeToString(must(json.Marshal(claims)))
	digest := sha256.Sum256([]byte(signed))
	r, s, err := ecdsa.Sign(rand.Reader, a.key, digest[:])
	signature := append(must(r, err).FillBytes(make([]byte, 32)), s.FillBytes(make([]byte, 32))...)
	return signed + "." + base64URL.EncodeToString(signature)
}

// Verify gives the claims of a token that Token has made for the audience and that has not expired.
func (a *Authority) Verify(token, audience string) (Claims, error) {
	var claims Claims
	parts := strings.Split(token, ".")
	if len(parts) != 3 {
		return claims, errors.New("not a token")
	}
	digest := sha256.Sum256([]byte(parts[0] + "." + parts[1]))
	signature, _ := base64URL.DecodeString(parts[2])
	if len(signature) != 64 ||
		!ecdsa.Verify(&a.key.PublicKey, digest[:], new(big.Int).SetBytes(signature[:32]), new(big.Int).SetBytes(signature[32:])) {
		return claims, errors.New("the token's signature is wrong")
	}
	if err := json.Unmarshal(must(base64URL.DecodeString(parts[1])), &claims); err != nil {
		return claims, err
	}
	if claims.Audience != audience || claims.Expires <= time.Now().Unix() {
		return claims, errors.New("the token has expired or is meant for another use")
	}
	return claims, nil
}
