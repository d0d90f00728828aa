/**
 * Secrets in files, encrypted with AES-256-GCM under one random key that the system's key store holds. Without a key
 * store they live in memory, and the files of earlier runs are left as they are.
 */

import { createCipheriv, createDecipheriv, randomBytes } from "node:crypto"
import { mkdir, readFile, rename, rm } from "node:fs/promises"
import { dirname } from "node:path"
import { setTimeout as sleep } from "node:timers/promises"
import { createKeyedQueue } from "@zodezidez/core/util/keyed-queue"
import { unlessMissing } from "@zodezidez/core/util/missing"
import { writeAtomic } from "@zodezidez/core/util/write-atomic"
import type { ShellSecrets } from "./contract.ts"

const CIPHER = "aes-256-gcm"
const KEY_BYTES = 32
const NONCE_BYTES = 12
const TAG_BYTES = 16

/**
 * Between the tries at a silent store, which may only be starting with the session. Each try gives up after two seconds
 * and blocks the host meanwhile, so they become rare.
 */
const PAUSES_MS = [1_000, 2_000, 4_000, 8_000]

/** Both fail when there is no store, or the user does not unlock it. */
export interface KeyStoreEntry {
  getPassword(): Promise<string | null | undefined>
  setPassword(text: string): Promise<void>
}

export async function systemKeyStore(service: string): Promise<KeyStoreEntry> {
  const { AsyncEntry } = await import("@napi-rs/keyring")
  // Left to choose, the library falls back on a store that a reboot empties.
  return new AsyncEntry(service, "secrets", { linux: { store: "secret-service" } })
}

/** As D-Bus says it. Any other failure is final: the user may have refused to unlock the store. */
const isSilence = (error: unknown) => String(error).includes("Did not receive a reply")

/** A key is made only when the store says that it has none: after a failure, the old one may still be there. */
async function loadKey(openEntry: () => Promise<KeyStoreEntry>, pauses = PAUSES_MS): Promise<Buffer | undefined> {
  try {
    const entry = await openEntry()
    if ((await entry.getPassword()) == null) await entry.setPassword(randomBytes(KEY_BYTES).toString("base64"))
    const key = Buffer.from((await entry.getPassword()) ?? "", "base64")
    return key.length === KEY_BYTES ? key : undefined
  } catch (error) {
    const [pause, ...later] = pauses
    // Callers learn of it through `durable`, and tell the user.
    if (!pause || !isSilence(error)) return undefined
    await sleep(pause)
    return loadKey(openEntry, later)
  }
}

function encrypt(key: Buffer, text: string): Buffer {
  const nonce = randomBytes(NONCE_BYTES)
  const cipher = createCipheriv(CIPHER, key, nonce)
  return Buffer.concat([nonce, cipher.update(text, "utf8"), cipher.final(), cipher.getAuthTag()])
}

function decrypt(key: Buffer, bytes: Buffer): string | undefined {
  try {
    const decipher = createDecipheriv(CIPHER, key, bytes.subarray(0, NONCE_BYTES), { authTagLength: TAG_BYTES })
    decipher.setAuthTag(bytes.subarray(-TAG_BYTES))
    return Buffer.concat([decipher.update(bytes.subarray(NONCE_BYTES, -TAG_BYTES)), decipher.final()]).toString()
  } catch {
    return undefined
  }
}

export function createSecrets(openEntry: () => Promise<KeyStoreEntry>): ShellSecrets {
  const inMemory = new Map<string, string>()
  const inTurn = createKeyedQueue()
  // Not before it is needed: the store may ask the user to unlock it.
  let loading: Promise<Buffer | undefined> | undefined
  const theKey = () => (loading ??= loadKey(openEntry))

  return {
    durable: async () => (await theKey()) !== undefined,
    read: (file) =>
      inTurn(file, async () => {
        if (inMemory.has(file)) return inMemory.get(file)
        const bytes = await unlessMissing(readFile(file))
        const key = bytes && (await theKey())
        return key && decrypt(key, bytes)
      }),
    write: (file, text) =>
      inTurn(file, async () => {
        const key = await theKey()
        if (!key) return void inMemory.set(file, text)
        const old = await unlessMissing(readFile(file))
        // A file that can't be decrypted is kept aside: its key may come back with a restored key store.
        if (old && decrypt(key, old) === undefined) await rename(file, `${file}.unreadable-${Date.now()}`)
        await mkdir(dirname(file), { recursive: true, mode: 0o700 })
        await writeAtomic(file, encrypt(key, text), { mode: 0o600 })
      }),
    remove: (file) =>
      inTurn(file, async () => {
        inMemory.delete(file)
        await rm(file, { force: true })
      }),
  }
}
