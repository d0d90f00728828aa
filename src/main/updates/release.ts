// A release as the feed's `latest.json` announces it. Nothing in it counts before its signature is checked.
import { createPublicKey, type KeyObject, verify } from "node:crypto"
import isHigher from "semver/functions/gt.js"

export interface Release {
  version: string
  /** The address of the `.tar.gz`, relative to the feed. It is not signed: the digest vouches for what it holds. */
  file: string
  sha256: string
}

/** An Ed25519 public key in PEM, or the base64 line between PEM's two marks. */
export const parseUpdateKey = (text: string): KeyObject => {
  const key = Buffer.from(text.replace(/-----[^-]+-----/g, ""), "base64")
  const parsed = createPublicKey({ key, format: "der", type: "spki" })
  if (parsed.asymmetricKeyType !== "ed25519") throw new Error("The update key is not an Ed25519 key")
  return parsed
}

/** The signature is base64, over the version, a line feed and the digest. An old release is no update, signed or not. */
export const newerRelease = (announced: unknown, key: KeyObject, ownVersion: string): Release | undefined => {
  const { version, file, sha256, signature }: Record<string, unknown> = Object(announced)
  if (typeof version !== "string" || typeof file !== "string") throw new Error("The feed names no release")
  if (typeof sha256 !== "string" || typeof signature !== "string") throw new Error("The release is not signed")
  if (!verify(null, Buffer.from(`${version}\n${sha256}`), key, Buffer.from(signature, "base64"))) {
    throw new Error("The release's signature is wrong")
  }
  return isHigher(version, ownVersion) ? { version, file, sha256: sha256.toLowerCase() } : undefined
}
