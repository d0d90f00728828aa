// The personal account: one encrypted file with the endpoint, its key, its models and the digest of our token.
import { createHash, timingSafeEqual } from "node:crypto"
import { existsSync } from "node:fs"
import { createKeyedQueue } from "@zodezidez/core/util/keyed-queue"
import type { ShellSecrets } from "../shell/contract.ts"
import { HttpError } from "../util/http-error.ts"
import { unreadableSignIn } from "../util/unreadable-sign-in.ts"
import type { Endpoint } from "./endpoint.ts"
import { discoverModels, type Limits, type Model } from "./model-list.ts"

const REFRESH_TIMEOUT_MS = 3000

/** What the sign-in form yields. */
export interface Connection {
  readonly endpoint: Endpoint
  /** For models that name no limits of their own. */
  readonly limits: Limits
  /** The transcription model, or empty. */
  readonly speech: string
  readonly models: ReadonlyArray<Model>
}

export interface PersonalAccount extends Connection {
  readonly tokenDigest: string
}

export const sha256 = (text: string) => createHash("sha256").update(text).digest("base64url")

export const hasToken = (account: PersonalAccount | undefined, token: string): account is PersonalAccount =>
  account !== undefined && timingSafeEqual(Buffer.from(account.tokenDigest), Buffer.from(sha256(token)))

export const createAccountStore = (secrets: ShellSecrets, file: string) => {
  const queue = createKeyedQueue()
  /** Unset until the file has been read. */
  let known: { readonly account?: PersonalAccount; readonly models: Promise<ReadonlyArray<Model>> } | undefined

  const write = (account: PersonalAccount) => secrets.write(file, JSON.stringify(account))

  /** Once a run: a project that is open never learns of a new model, so the list must not change under it. */
  const refreshModels = async (account: PersonalAccount) => {
    const signal = AbortSignal.timeout(REFRESH_TIMEOUT_MS)
    const found = await discoverModels(account.endpoint, account.limits, signal).catch(() => undefined)
    // The endpoint may be started after the app.
    if (!found) return account.models
    await queue(file, async () => {
      // Unsaved, the new list still serves this run.
      if (known?.account === account) await write({ ...account, models: found.models }).catch(() => {})
    })
    return found.models
  }

  const load = async () => {
    const text = await secrets.read(file).catch(() => undefined)
    if (text) {
      const account: PersonalAccount = JSON.parse(text)
      return { account, models: refreshModels(account) }
    }
    // Never 401, which would delete the file: the key store may only be locked. Nor a 5xx, which is tried again.
    if (existsSync(file)) throw new HttpError(unreadableSignIn(file), 424)
    return { models: Promise.resolve([]) }
  }

  const current = async () =>
    known ??
    queue(file, async () => {
      known ??= await load()
      return known
    })

  return {
    account: async () => (await current()).account,
    models: async () => (await current()).models,
    save: (account: PersonalAccount) =>
      queue(file, async () => {
        await write(account)
        known = { account, models: Promise.resolve(account.models) }
      }),
    forget: () =>
      queue(file, async () => {
        known = { models: Promise.resolve([]) }
        await secrets.remove(file)
      }),
  }
}
