/*
 * Checks how text in environment variables turns into switches, by stubbing variables that
 * `truthy`, `platform` and the live parts of `Flag` read anew at each use.
 */
import { Effect } from "effect"
import { afterEach, expect, it, vi } from "vitest"
import { Flag, platform, truthy } from "./flag.ts"

afterEach(() => vi.unstubAllEnvs())

it.each([
  ["true", true],
  ["TRUE", true],
  ["1", true],
  ["yes", false],
  ["0", false],
  ["", false],
  [undefined, false],
])("%j switches on: %s", (value, on) => {
  vi.stubEnv("SOME_SWITCH", value)
  expect(truthy("SOME_SWITCH")).toBe(on)
})

it.each([
  [undefined, "win32", true],
  [undefined, "linux", false],
  ["0", "win32", false],
  ["1", "linux", true],
] as const)("%j under %s switches on: %s", (value, system, on) => {
  vi.stubEnv("SOME_SWITCH", value)
  expect(platform("SOME_SWITCH", system)).toBe(on)
})

it("live members and switches of services follow the environment", async () => {
  expect(Flag.ZODEZIDEZ_CLIENT).toBe("cli")
  vi.stubEnv("ZODEZIDEZ_CLIENT", "desktop")
  expect(Flag.ZODEZIDEZ_CLIENT).toBe("desktop")

  const watcher = () => Effect.runPromise(Flag.ZODEZIDEZ_EXPERIMENTAL_FILEWATCHER)
  expect(await watcher()).toBe(false)
  // `truthy` refuses "yes", but this switch is parsed by `Config.Boolean`, which accepts it. The
  // default of false covers a missing variable, not unreadable text, so "maybe" fails.
  vi.stubEnv("ZODEZIDEZ_EXPERIMENTAL_FILEWATCHER", "yes")
  expect(await watcher()).toBe(true)
  vi.stubEnv("ZODEZIDEZ_EXPERIMENTAL_FILEWATCHER", "maybe")
  await expect(watcher()).rejects.toThrow()
})
