import { createHash } from "node:crypto"

/** SHA-1 in hexadecimal: short names for keys and paths, nothing that must withstand an attacker. */
export const fast = (input: string) => createHash("sha1").update(input).digest("hex")

export const sha256 = (input: string | Uint8Array) => createHash("sha256").update(input).digest("hex")
