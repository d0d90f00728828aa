import { userInfo } from "node:os"
import { expect, it, onTestFinished } from "vitest"
import * as Managed from "./managed.ts"

it("removes what a profile says about itself, at the top only", () => {
  // The nested `PayloadType` survives because only top-level keys are filtered. The indentation
  // goes, since the text is parsed and written anew.
  const written = { PayloadUUID: "1", _manualProfile: true, model: "a/b", agent: { PayloadType: "x" } }
  expect(Managed.parseManagedPlist(JSON.stringify(written, null, 2))).toBe(
    '{"model":"a/b","agent":{"PayloadType":"x"}}',
  )
})

it("names the system's directory unless a test names another", () => {
  // Registered before the variable is set, so a failing expectation cannot leak it into other
  // tests.
  onTestFinished(() => void delete process.env.ZODEZIDEZ_TEST_MANAGED_CONFIG_DIR)
  // An empty value counts as unset.
  process.env.ZODEZIDEZ_TEST_MANAGED_CONFIG_DIR = ""
  expect(Managed.managedConfigDir()).toBe(Managed.systemManagedConfigDir())
  process.env.ZODEZIDEZ_TEST_MANAGED_CONFIG_DIR = "/managed"
  expect(Managed.managedConfigDir()).toBe("/managed")
  expect(Managed.systemManagedConfigDir("darwin")).toBe("/Library/Application Support/zodezidez")
  expect(Managed.systemManagedConfigDir("win32")).toBe("C:\\ProgramData\\zodezidez")
})

it("reads the user's preferences before the machine's", async () => {
  const machine = "/Library/Managed Preferences/ai.zodezidez.managed.plist"
  const own = `/Library/Managed Preferences/${userInfo().username}/ai.zodezidez.managed.plist`
  // `files` maps each existing path to the exit code of its conversion. With code 1 the user's
  // file is passed over and the machine's is taken.
  const read = (files: Readonly<Record<string, number>>, platform: NodeJS.Platform = "darwin") =>
    Managed.readManagedPreferences({
      platform,
      exists: async (path) => path in files,
      convert: async (path) => ({ code: files[path]!, text: '{"model":"a/b"}' }),
    })
  const text = '{"model":"a/b"}'
  expect(await read({ [own]: 0, [machine]: 0 })).toEqual({ source: `mobileconfig:${own}`, text })
  expect(await read({ [own]: 1, [machine]: 0 })).toEqual({ source: `mobileconfig:${machine}`, text })
  expect(await read({})).toBeUndefined()
  expect(await read({ [own]: 0 }, "linux")).toBeUndefined()
})
