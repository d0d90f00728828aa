/*
 * Checks the upgrade route from the request down to the command line of the installer, without
 * installing anything. The package managers are replaced by small shell scripts and the registry
 * by a local service. `useNpm` must be called before `upgrade`, since it sets up both and gives a
 * function that reads what `npm` was asked for. The registry's answers and the environment are
 * reset after each test.
 */
import { existsSync, readFileSync } from "node:fs"
import { join } from "node:path"
import { afterAll, afterEach, expect, it, vi } from "vitest"
import { folder, usePrograms } from "../../testing/folder.ts"
import { refuse, startService } from "../../testing/outside-service.ts"
import { serve } from "../../testing/server.ts"

const { client, follow } = await serve()
const registry = await startService()
afterAll(registry.close)
afterEach(() => {
  registry.reset()
  vi.unstubAllEnvs()
})

/**
 * Gives status and body as a pair, so that one comparison covers both. Without an argument no
 * target is sent, and the server has to find the version itself.
 */
const upgrade = async (sent?: unknown) => {
  const { status, body } = await client("/")("POST", "/global/upgrade", sent)
  return [status, body]
}

/** Every package manager is a fake. Gives what `npm` was asked to install. */
const useNpm = ({ lists = "@velto-code/cli@1.0.0", exit = 0 } = {}) => {
  // A new folder for each call, so installs recorded earlier don't show up here.
  const log = join(folder(), "installed")
  // The other managers fail whatever they are asked, so none of them can claim the program.
  const others = ["yarn", "pnpm", "bun", "brew", "scoop", "choco"].map((name) => [name, "exit 1"])
  // For `npm list` the script prints what is installed. For anything else it adds its arguments as
  // a line to the log and ends with `exit`, so a failing install is recorded as well.
  const npm = `if [ "$1" = list ]; then echo ${lists}; else echo "$*" >> ${log}; exit ${exit}; fi`
  usePrograms({ ...Object.fromEntries(others), npm })
  // npm sets this variable for the scripts it runs. It is cleared so that the way the tests were
  // started makes no difference.
  vi.stubEnv("npm_lifecycle_event", undefined)
  vi.stubEnv("npm_config_registry", registry.url)
  // No file means that no install was tried.
  return () => (existsSync(log) ? readFileSync(log, "utf8") : "")
}

it("installs the version that is asked for, and announces it", async () => {
  const installed = useNpm()
  const { frames } = await follow("/global/event")
  expect(await upgrade({ target: "1.2.3" })).toEqual([200, { success: true, version: "1.2.3" }])
  expect(installed()).toBe("install -g @velto-code/cli@1.2.3\n")
  await expect
    .poll(() => frames.find(({ payload }) => payload.type === "installation.updated"))
    .toMatchObject({ directory: "global", payload: { properties: { version: "1.2.3" } } })
})

it("takes the registry's latest version, unless that names something else", async () => {
  const installed = useNpm()
  // The path is the package name with "@" and "/" encoded. The version it gives is an alias for
  // another package, and must not reach the installer.
  registry.on("/%40velto-code%2Fcli/latest", () => ({ version: "npm:other" }))
  expect(await upgrade()).toMatchObject([500, { name: "UnknownError" }])
  // The body names a usable version, but with status 403 it must not count.
  registry.on("/%40velto-code%2Fcli/latest", () => refuse(403, { version: "3.0.0" }))
  expect(await upgrade()).toMatchObject([500, { name: "UnknownError" }])
  registry.on("/%40velto-code%2Fcli/latest", () => ({ version: "2.0.0-rc.1+b" }))
  expect(await upgrade()).toEqual([200, { success: true, version: "2.0.0-rc.1+b" }])
  // A single line: the two failed attempts before it installed nothing.
  expect(installed()).toBe("install -g @velto-code/cli@2.0.0-rc.1+b\n")
})

it.each([{ target: "npm:other" }, { target: "-g" }, { target: "../x" }, { target: "1\n" }, { target: 5 }, "no JSON"])(
  "installs nothing for %j",
  async (sent) => {
    // The installer would work here, so an empty log shows that the target was refused before it
    // was called.
    const installed = useNpm()
    expect(await upgrade(sent)).toEqual([400, { success: false, error: "Invalid request body" }])
    expect(installed()).toBe("")
  },
)

it("says when no installer knows the program, and when the installer fails", async () => {
  // The list names a program other than the package, so `npm` doesn't count as its installer
  // either.
  useNpm({ lists: "zodezidez" })
  expect(await upgrade()).toEqual([400, { success: false, error: "Unknown installation method" }])
  // The second call replaces the scripts. Now the program is found, but the install ends with code
  // 3.
  useNpm({ exit: 3 })
  const error = "Upgrade failed for npm (exit code 3)."
  expect(await upgrade({ target: "1.2.3" })).toEqual([500, { success: false, error }])
})
