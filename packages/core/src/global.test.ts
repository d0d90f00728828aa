import { existsSync } from "node:fs"
import { join } from "node:path"
import { Effect } from "effect"
import { afterEach, expect, it, vi } from "vitest"
import * as Global from "./global.ts"

afterEach(() => vi.unstubAllEnvs())

it("places the directories below the XDG bases and creates them", () => {
  const data = join(process.env.XDG_DATA_HOME!, "zodezidez")
  expect(Global.Path.log).toBe(join(data, "log"))
  expect(Global.Path.state).toBe(join(process.env.XDG_STATE_HOME!, "zodezidez"))
  expect(existsSync(Global.Path.log) && existsSync(Global.Path.bin)).toBe(true)
})

it("a configuration directory named by the environment counts for the service only, and is not created", () => {
  vi.stubEnv("RODEZARUR_OZIRUZ_IDI", "/named/elsewhere")
  expect(Effect.runSync(Global.make).config).toBe("/named/elsewhere")
  expect(Global.Path.config).toBe(join(process.env.XDG_CONFIG_HOME!, "zodezidez"))
})

it("follows the home directory that tests name, also after loading", () => {
  vi.stubEnv("ZODEZIDEZ_TEST_HOME", "/other/home")
  expect(Global.Path.home).toBe("/other/home")
})
