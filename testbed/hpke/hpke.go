// Package hpke seals messages by RFC 9180, with X-Wing, HKDF-SHA256 and AES-256-GCM.
package hpke

import (
	"crypto/aes"
	"crypto/cipher"
	"crypto/ecdh"
	"crypto/rand"
	"crypto/sha256"
	_ "crypto/tls" // links ML-KEM in
	"encoding/binary"
	"errors"
	"io"
	"slices"
	_ "unsafe" // for go:linkname

	"golang.org/x/crypto/hkdf"
	"golang.org/x/crypto/sha3"
)

// Go has it, but keeps it to itself.
//
//go:linkname encapsulateMLKEM crypto/internal/mlkem768.Encapsulate
func encapsulateMLKEM(key []byte) (ciphertext, sharedKey []byte, err error)

const (
	keySizeMLKEM  = 1184
	keySizeX25519 = 32
	labelOfXWing  = `\.//^\`
)

// HPKE with the identifiers of the three algorithms.
var suite = []byte{'H', 'P', 'K', 'E', 0x64, 0x7a, 0, 1, 0, 2}

// Seal encrypts a single message for the owner of the key.
func Seal(publicKey, info, aad, plain []byte) (encapsulated, sealed []byte, err error) {
	encapsulated, secret, err := encapsulate(publicKey)
	if err != nil {
		return nil, nil, err
	}
	context := slices.Concat([]byte{0}, extract(nil, "psk_id_hash", nil), extract(nil, "info_hash", info))
	secret = extract(secret, "secret", nil)
	block, err := aes.NewCipher(expand(secret, "key", context, 32))
	if err != nil {
		return nil, nil, err
	}
	aead, err := cipher.NewGCM(block)
	if err != nil {
		return nil, nil, err
	}
	return encapsulated, aead.Seal(nil, expand(secret, "base_nonce", context, 12), plain, aad), nil
}

func encapsulate(key []byte) (encapsulated, secret []byte, err error) {
	if len(key) != keySizeMLKEM+keySizeX25519 {
		return nil, nil, errors.New("this is no key of X-Wing")
	}
	ciphertext, first, err := encapsulateMLKEM(key[:keySizeMLKEM])
	if err != nil {
		return nil, nil, err
	}
	theirs, err := ecdh.X25519().NewPublicKey(key[keySizeMLKEM:])
	if err != nil {
		return nil, nil, err
	}
	own, err := ecdh.X25519().GenerateKey(rand.Reader)
	if err != nil {
		return nil, nil, err
	}
	second, err := own.ECDH(theirs)
	if err != nil {
		return nil, nil, err
	}
	ownPublic := own.PublicKey().Bytes()
	sum := sha3.Sum256(slices.Concat(first, second, ownPublic, theirs.Bytes(), []byte(labelOfXWing)))
	return append(ciphertext, ownPublic...), sum[:], nil
}

func extract(salt []byte, label string, key []byte) []byte {
	return hkdf.Extract(sha256.New, slices.Concat([]byte("HPKE-v1"), suite, []byte(label), key), salt)
}

func expand(key []byte, label string, context []byte, size int) []byte {
	info := slices.Concat(binary.BigEndian.AppendUint16(nil, uint16(size)), []byte("HPKE-v1"), suite, []byte(label), context)
	expanded := make([]byte, size)
	io.ReadFull(hkdf.Expand(sha256.New, key, info), expanded)
	return expanded
}
