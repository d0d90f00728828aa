// Keeps a provider's access token fresh. A refresh token may be good for one use only, so all projects and processes of
// the user take turns, and each looks again at the stored credential when its turn has come.
import { isDeepStrictEqual } from "node:util"
import * as Flock from "@zodezidez/core/util/flock"
import type * as Auth from "../../auth/index.ts"
import { untilAborted } from "../../util/until-aborted.ts"
import type { Host } from "./host.ts"

export type OAuth = typeof Auth.OAuth.Type

const REFRESH_TIMEOUT_MS = 30_000
const LOCK = { staleMs: 10_000, maxDelayMs: 250 }

// Both by provider, and shared by all projects of the process.
const running = new Map<string, Promise<OAuth | undefined>>()
/** Credentials whose write has failed, each with the spent one that is still stored. */
const unsaved = new Map<string, { readonly stored: Auth.Info; readonly fresh: OAuth }>()

export const tokenRefresh = (
  host: Host,
  providerID: string,
  renew: (credential: OAuth, signal: AbortSignal) => Promise<OAuth>,
) => {
  const save = async (stored: Auth.Info, fresh: OAuth) => {
    const entry = { stored, fresh }
    unsaved.set(providerID, entry)
    try {
      const isWritten = await host.replace(providerID, stored, fresh)
      if (unsaved.get(providerID) === entry) unsaved.delete(providerID)
      return isWritten ? fresh : oauth(await host.get(providerID))
    } catch (error) {
      host.warn(`failed to store the refreshed credential of ${providerID}`, error)
      return fresh
    }
  }

  const read = async () => {
    const stored = await host.get(providerID)
    const kept = unsaved.get(providerID)
    return { stored, fresh: kept && isDeepStrictEqual(kept.stored, stored) ? kept.fresh : undefined }
  }

  const inTurn = (work: () => Promise<OAuth | undefined>) => Flock.withLock(`token-refresh:${providerID}`, work, LOCK)

  const refresh = async (isStale: (credential: OAuth) => boolean) => {
    const { stored, fresh } = await read()
    const credential = fresh ?? oauth(stored)
    if (!stored || !credential) return undefined
    if (isStale(credential)) return save(stored, await renew(credential, AbortSignal.timeout(REFRESH_TIMEOUT_MS)))
    return fresh ? save(stored, fresh) : credential
  }

  /**
   * The credential to send with, refreshed if it is stale; nothing when the user is not signed in any more. The signal
   * ends the caller's wait, never the refresh: its answer holds the only refresh token that is still good.
   */
  return async (isStale: (credential: OAuth) => boolean, signal?: AbortSignal | null) => {
    const { stored, fresh } = await read()
    const credential = oauth(stored)
    if (!credential || !(fresh || isStale(credential))) return credential
    const shared = running.get(providerID) ?? inTurn(() => refresh(isStale)).finally(() => running.delete(providerID))
    running.set(providerID, shared)
    return untilAborted(shared, signal)
  }
}

const oauth = (credential: Auth.Info | undefined) => (credential?.type === "oauth" ? credential : undefined)

/** For issuers whose tokens are refreshed two minutes early. */
export const expiresSoon = (expires: number) => expires - Date.now() <= 120_000
