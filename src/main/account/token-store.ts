// The account token and the last usage report, which belongs to it, under the shell's secret encryption. All work on
// them takes turns, so that "only if this is still the token" cannot be overtaken by a sign-in or a sign-out.
import { existsSync } from "node:fs"
import { join } from "node:path"
import { createKeyedQueue } from "@zodezidez/core/util/keyed-queue"
import type { ShellSecrets } from "../shell/contract.ts"
import { unreadableSignIn } from "../util/unreadable-sign-in.ts"

const SECURE_STORE_FILE = "velto-secure-store"
const USAGE_CACHE_FILE = "velto-usage-daily-cache"

/** What else lives and dies with the token. */
export interface Companion {
  readonly keep: () => Promise<void>
  readonly forget: () => Promise<void>
}

export type TokenStore = ReturnType<typeof createTokenStore>

export const createTokenStore = (secrets: ShellSecrets, userData: string, companion?: Companion) => {
  const secureStorePath = join(userData, SECURE_STORE_FILE)
  const usageCachePath = join(userData, USAGE_CACHE_FILE)
  const queue = createKeyedQueue()
  const inTurn = <T>(task: () => Promise<T>) => queue(secureStorePath, task)

  // A file that can't be read counts as none: the user is asked to sign in, and told why by `problem`.
  const read = async (path: string) => (await secrets.read(path).catch(() => undefined)) ?? ""

  const remove = async () => {
    const removals = [secrets.remove(secureStorePath), secrets.remove(usageCachePath), companion?.forget()]
    // One failure must not end the turn while the others still run.
    await Promise.allSettled(removals)
    await Promise.all(removals)
  }

  return {
    /** Empty when there is none. */
    get: () => inTurn(() => read(secureStorePath)),

    /** Why there is none although one is stored, or empty. */
    problem: () =>
      inTurn(async () => {
        const isUnreadable = !(await read(secureStorePath)) && existsSync(secureStorePath)
        return isUnreadable ? unreadableSignIn(secureStorePath) : ""
      }),

    /** Leaves no token behind when the sign-in has `ended` before the write is done. */
    save: (token: string, ended: AbortSignal) =>
      inTurn(async () => {
        ended.throwIfAborted()
        try {
          await secrets.remove(usageCachePath)
          await companion?.keep()
          await secrets.write(secureStorePath, token)
          // The key store may have asked for its password meanwhile.
          ended.throwIfAborted()
        } catch (error) {
          await remove()
          throw error
        }
      }),

    clear: () => inTurn(remove),

    /** Answers whether `token` was the stored one. */
    clearIfStored: (token: string) =>
      inTurn(async () => {
        if (!token || (await read(secureStorePath)) !== token) return false
        await remove()
        return true
      }),

    readUsageCache: () => inTurn(() => read(usageCachePath)),

    writeUsageCache: (token: string, text: string) =>
      inTurn(async () => {
        if ((await read(secureStorePath)) === token) await secrets.write(usageCachePath, text)
      }),
  }
}
