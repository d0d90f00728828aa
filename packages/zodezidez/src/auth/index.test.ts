import { spawn } from "node:child_process"
import { once } from "node:events"
import { chmodSync, mkdirSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from "node:fs"
import { join } from "node:path"
import * as LayerNode from "@zodezidez/core/effect/layer-node"
import * as Global from "@zodezidez/core/global"
import { Effect, Layer } from "effect"
import { afterEach, beforeEach, expect, it, vi } from "vitest"
import * as Auth from "./index.ts"

const file = join(Global.Path.data, "auth.json")
const stored = () => JSON.parse(readFileSync(file, "utf8"))
const api = (key: string): Auth.Info => ({ type: "api", key })

/** Every call builds the service anew, as every graph of a process does. */
const run = <A, E>(effect: Effect.Effect<A, E, Auth.Service>) =>
  Effect.runPromise(Effect.provide(effect, Layer.fresh(LayerNode.compile(Auth.node))))
const { all, get, set, remove } = Auth.use

beforeEach(() => {
  rmSync(Global.Path.data, { recursive: true, force: true })
  mkdirSync(Global.Path.data)
})
afterEach(() => vi.unstubAllEnvs())

it("returns valid credentials only, and keeps the others in the file", async () => {
  const newer = { type: "passkey", id: 1 }
  const github = { type: "oauth", refresh: "r", access: "a", expires: 5, enterpriseUrl: "git.example" }
  writeFileSync(file, JSON.stringify({ newer, broken: { type: "oauth" }, github, openai: api("old") }))
  chmodSync(file, 0o644)
  expect(await run(all())).toEqual({ github, openai: api("old") })
  expect(await run(get("constructor"))).toBeUndefined()

  await run(set("openai", api("new")))
  await run(set("added", api("key")))
  await run(remove("github"))
  const expected = { newer, broken: { type: "oauth" }, openai: api("new"), added: api("key") }
  expect(readFileSync(file, "utf8")).toBe(JSON.stringify(expected, null, 2))
  expect(statSync(file).mode & 0o777).toBe(0o600)
})

it("stores an address without the slashes at its end", async () => {
  writeFileSync(file, JSON.stringify({ "https://a/": api("1"), "https://a//": api("2"), "https://b/": api("3") }))
  await run(set("https://a//", api("new")))
  expect(stored()).toEqual({ "https://b/": api("3"), "https://a": api("new") })
  await run(remove("https://b/"))
  await run(remove("https://a/"))
  expect(stored()).toEqual({})
})

it("loses no change when many write at once, in this process and others", async () => {
  const script = `
    import { Effect } from "effect"
    import * as LayerNode from "@zodezidez/core/effect/layer-node"
    import * as Auth from ${JSON.stringify(join(import.meta.dirname, "index.ts"))}
    for (const index of [1, 2, 3]) {
      const set = Auth.use.set(process.argv[1] + index, { type: "api", key: "k" })
      await Effect.runPromise(Effect.provide(set, LayerNode.compile(Auth.node)))
    }`
  const child = (name: string) =>
    once(
      spawn(process.execPath, ["--input-type=module", "-e", script, name], {
        cwd: import.meta.dirname,
        stdio: ["ignore", "inherit", "inherit"],
      }),
      "exit",
    )
  const children = Promise.all([child("a"), child("b")])
  await Promise.all(["c1", "c2", "c3"].map((name) => run(set(name, api("k")))))
  expect(await children).toEqual([
    [0, null],
    [0, null],
  ])
  const names = ["a", "b", "c"].flatMap((name) => [1, 2, 3].map((index) => name + index))
  expect(Object.keys(stored()).sort()).toEqual(names)
})

it("sets a damaged file aside, and writes nothing when it can't read", async () => {
  const damaged = Buffer.from('{"openai":\xFF', "latin1")
  writeFileSync(file, damaged)
  expect(await run(all())).toEqual({})
  await run(set("new", api("key")))
  expect(stored()).toEqual({ new: api("key") })
  const aside = readdirSync(Global.Path.data).find((name) => name.startsWith("auth.json."))!
  expect(readFileSync(join(Global.Path.data, aside))).toEqual(damaged)

  rmSync(file)
  mkdirSync(file)
  expect(await run(Effect.flip(set("new", api("key"))))).toMatchObject({
    _tag: "AuthError",
    message: "Failed to write auth data",
  })
})

it("lays this process's changes over the credentials that were handed over, and keeps those out of the file", async () => {
  writeFileSync(file, JSON.stringify({ own: api("own") }))
  vi.stubEnv("ZODEZIDEZ_AUTH_CONTENT", JSON.stringify({ zodezidez: api("token"), other: api("other") }))
  expect(await run(get("zodezidez"))).toEqual(api("token"))
  await run(set("zodezidez", api("renewed")))
  await run(remove("other"))
  expect(await run(all())).toEqual({ zodezidez: api("renewed") })
  expect(stored()).toEqual({ own: api("own"), zodezidez: api("renewed") })

  vi.stubEnv("ZODEZIDEZ_AUTH_CONTENT", "no JSON")
  expect(await run(get("own"))).toEqual(api("own"))
})
