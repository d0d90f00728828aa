// Writes an Ed25519 key in OpenSSH's own form, without a passphrase.
import type { KeyObject } from "node:crypto"

const TYPE = "ssh-ed25519"
const BLOCK_SIZE = 8

const number = (value: number) => {
  const bytes = Buffer.alloc(4)
  bytes.writeUInt32BE(value)
  return bytes
}

const field = (...parts: (string | Buffer)[]) => {
  const content = Buffer.concat(parts.map((part) => Buffer.from(part)))
  return Buffer.concat([number(content.length), content])
}

/** Fails for a key of another kind. */
export function openSshKey(key: KeyObject) {
  const { crv, d = "", x = "" } = key.export({ format: "jwk" })
  if (crv !== "Ed25519") throw new Error("Not an Ed25519 key")
  const [secret, point] = [Buffer.from(d, "base64url"), Buffer.from(x, "base64url")]
  // A number that is there twice shows OpenSSH that a passphrase was right.
  const body = [number(0), number(0), field(TYPE), field(point), field(secret, point), field("")]
  const length = Buffer.concat(body).length
  const padding = Array.from({ length: (BLOCK_SIZE - (length % BLOCK_SIZE)) % BLOCK_SIZE }, (_, index) => index + 1)
  const file = Buffer.concat([
    Buffer.from("openssh-key-v1\0"),
    field("none"),
    field("none"),
    field(""),
    number(1),
    field(field(TYPE), field(point)),
    field(...body, Buffer.from(padding)),
  ])
  const lines = file.toString("base64").replace(/.{70}/g, "$&\n")
  return `-----BEGIN OPENSSH PRIVATE KEY-----\n${lines}\n-----END OPENSSH PRIVATE KEY-----\n`
}
