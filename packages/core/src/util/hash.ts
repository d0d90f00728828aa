// Digests of texts and bytes, from the cheap to the safe.
import { createHash } from "node:crypto"

/** SHA-1 in hexadecimal: short names for keys and paths, nothing that must withstand an attacker. */
export const fast = (input: string) => createHash("sha1").update(input).digest("hex")

export const sha256 = (input: string | Uint8Array) => createHash("sha256").update(input).digest("hex")

/** 32-bit FNV-1a over the UTF-16 code units, in base 36; nothing for the empty text. */
export const checksum = (text: string) => {
  if (!text) return undefined
  let hash = 2166136261
  for (let index = 0; index < text.length; index++) hash = Math.imul(hash ^ text.charCodeAt(index), 16777619)
  return (hash >>> 0).toString(36)
}
