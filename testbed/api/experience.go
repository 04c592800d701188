package api

import (
	"encoding/base64"
	"encoding/json"
	"net/http"

	"testbed/hpke"
)

// The client opens with the same.
const secretHeadersInfo = "vayl dex http test secret headers v1"

// Seals the headers of an experience test for the key in the request.
func (c *call) secretHeaders() (any, error) {
	key, err := base64.StdEncoding.DecodeString(c.request.Header.Get("X-Vayl-Api-Public-Key"))
	if err != nil || c.request.Header.Get("X-Vayl-Api-Key-Type") != "2" {
		return nil, refuse(http.StatusBadRequest, "the key is missing, or of an unknown type")
	}
	test := c.values["test"]
	document := object{"errors": []string{"this test has no secret headers"}}
	if headers := c.organization.SecretHeaders[test]; headers != nil {
		document = object{"headers": headers}
	}
	plain, _ := json.Marshal(document)
	encapsulated, sealed, err := hpke.Seal(key, []byte(secretHeadersInfo), []byte(test), plain)
	if err != nil {
		return nil, refuse(http.StatusBadRequest, "%v", err)
	}
	return object{"encapsulated_key": encapsulated, "cipher_text": sealed, "aad": []byte(test)}, nil
}
