import { isDeepStrictEqual } from "node:util"
import "@zodezidez/core/global"
import { expect, it, vi } from "vitest"
import type * as Auth from "../../auth/index.ts"
import type { Host } from "./host.ts"
import { type OAuth, tokenRefresh } from "./token-refresh.ts"

const isStale = ({ expires }: OAuth) => expires === 0

/** An expired credential, and an issuer whose refresh tokens are good for one use. */
const setUp = (providerID: string, gate?: Promise<void>) => {
  const store = {
    credential: { type: "oauth", refresh: "r", access: "a", expires: 0 } as Auth.Info | undefined,
    isWritable: true,
  }
  const host: Host = {
    get: async () => store.credential,
    replace: async (_, expected, next) => {
      if (!store.isWritable) throw new Error("The disk is full")
      if (!isDeepStrictEqual(store.credential, expected)) return false
      store.credential = next
      return true
    },
    warn: vi.fn(),
    experimentalWebSockets: false,
  }
  const spent: Array<string> = []
  const renew = async ({ refresh }: OAuth): Promise<OAuth> => {
    spent.push(refresh)
    await gate
    return { type: "oauth", refresh: `${refresh}+`, access: `for ${refresh}`, expires: 1 }
  }
  return { store, host, spent, project: () => tokenRefresh(host, providerID, renew) }
}

it("refreshes once for all projects, also when the one that began it stops waiting", async () => {
  const gate = Promise.withResolvers<void>()
  const { store, spent, project } = setUp("shared", gate.promise)
  const abort = new AbortController()
  const first = project()(isStale, abort.signal)
  const others = Promise.all([project()(isStale), project()(isStale)])
  await expect.poll(() => spent).toEqual(["r"])
  abort.abort()
  await expect(first).rejects.toMatchObject({ name: "AbortError" })
  gate.resolve()
  expect(await others).toEqual([store.credential, store.credential])
  expect([spent, store.credential]).toMatchObject([["r"], { refresh: "r+" }])
})

it("keeps a credential that could not be written, and writes it at a later request", async () => {
  const { store, host, spent, project } = setUp("unwritable")
  store.isWritable = false
  expect(await project()(isStale)).toMatchObject({ access: "for r" })
  expect(host.warn).toHaveBeenCalledOnce()
  expect(await project()(({ access }) => access === "for r")).toMatchObject({ access: "for r+" })
  store.isWritable = true
  await project()(isStale)
  expect([spent, store.credential]).toMatchObject([["r", "r+"], { refresh: "r++" }])
})

it("forgets an unwritten credential when the user has signed in anew", async () => {
  const { store, project } = setUp("replaced")
  store.isWritable = false
  await project()(isStale)
  const anew = { type: "oauth", refresh: "other", access: "other", expires: 1 } as const
  Object.assign(store, { isWritable: true, credential: anew })
  expect([await project()(isStale), store.credential]).toEqual([anew, anew])
})
