/*
 * Runs createSecrets on real files in temporary folders with a fake key store. Several runs can
 * share one store, as successive starts of the app do, and each run keeps its own memory and its
 * own loaded key.
 */
import { mkdtempSync, readdirSync, readFileSync, statSync } from "node:fs"
import { tmpdir } from "node:os"
import { dirname, join } from "node:path"
import { expect, test } from "vitest"
import { createSecrets } from "./secrets.ts"

const newFile = () => join(mkdtempSync(join(tmpdir(), "secrets-")), "store")

function keyStore() {
  // While locked is true, getPassword rejects with an error that is not the store's silence, so
  // loadKey gives up without its pauses.
  const state = { key: null as string | null, locked: false }
  const entry = {
    getPassword: () => (state.locked ? Promise.reject(new Error("dismissed")) : Promise.resolve(state.key)),
    async setPassword(key: string) {
      state.key = key
    },
  }
  return { state, newRun: () => createSecrets(async () => entry) }
}

test("a secret is encrypted, private, and there in the next run", async () => {
  const [file, { newRun }] = [newFile(), keyStore()]
  await newRun().write(file, "токен-123")
  // Only the ASCII end is looked for: it would show up unchanged in a file that held plain text.
  expect(readFileSync(file, "utf8")).not.toContain("-123")
  expect(statSync(file).mode & 0o777).toBe(0o600)
  expect(await newRun().read(file)).toBe("токен-123")
})

test("the same secret never looks the same, or one nonce would give all of them away", async () => {
  const [file, { newRun }] = [newFile(), keyStore()]
  const [first, later] = [newRun(), newRun()]
  const seen = new Set<string>()
  // Two writes in one run and one in another: the nonce must be new for each write, not for each
  // run.
  for (const run of [first, first, later]) {
    await run.write(file, "токен-123")
    seen.add(readFileSync(file, "base64"))
  }
  expect(seen.size).toBe(3)
})

test("with a locked store, a value lasts for the run, and neither the key nor the stored file is touched", async () => {
  const [file, { state, newRun }] = [newFile(), keyStore()]
  await newRun().write(file, "old")
  state.locked = true
  const locked = newRun()
  // Asking for durable also fixes the failed key load for this run, so it stays in memory even
  // after the store is unlocked below.
  expect([await locked.durable(), await locked.read(file)]).toEqual([false, undefined])
  await locked.write(file, "new")
  expect(await locked.read(file)).toBe("new")

  state.locked = false
  expect(await newRun().read(file)).toBe("old")
  await locked.remove(file)
  expect([await locked.read(file), await newRun().read(file)]).toEqual([undefined, undefined])
})

test("a file of another key reads as nothing, and is set aside rather than overwritten", async () => {
  const [file, lost, current] = [newFile(), keyStore().newRun(), keyStore().newRun()]
  await lost.write(file, "old")
  expect(await current.read(file)).toBeUndefined()
  await current.write(file, "new")
  const aside = readdirSync(dirname(file)).find((name) => name !== "store")!
  // The renamed file still opens with the first key, so nothing was lost.
  expect([await current.read(file), await lost.read(join(dirname(file), aside))]).toEqual(["new", "old"])
})
