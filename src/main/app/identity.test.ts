/*
 * Checks which profile folder `resolveProfilePaths` picks for packaged and development builds.
 */
import { expect, test } from "vitest"
import { resolveProfilePaths } from "./identity.ts"

const resolve = (isPackaged: boolean, testProfileDir?: string) =>
  resolveProfilePaths({ appData: "/config", appName: "App", isPackaged, testProfileDir })

test("only a development build takes the test profile, which must be absolute", () => {
  expect(resolve(false).userData).toBe("/config/App")
  expect(resolve(false, "/t")).toEqual({ userData: "/t", sessionData: "/t/session" })
  // The same relative path throws in a development build, but a packaged one drops it before the
  // check for absolute paths.
  expect(resolve(true, "relative").userData).toBe("/config/App")
  expect(() => resolve(false, "relative")).toThrow("RADAD_TEST_PROFILE_DIR must be an absolute path")
})
