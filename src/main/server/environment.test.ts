/*
 * Checks what a server child is given at its start: its environment variables, the proxy exemption
 * for loopback, the inline configuration and the start command. The functions get literal objects
 * and no child is started. `common` holds the sources that both environment tests share, and
 * `limit` is the valid model limit that the later tests merge or spoil.
 */
import { expect, it } from "vitest"
import { ensureLoopbackNoProxy } from "../util/network.ts"
import { sidecarEnvironment } from "./environment.ts"
import { parseCommand } from "./protocol.ts"
import { configWithVeltoPlugin } from "./sidecar-env.ts"

const common = {
  version: "1.2.3",
  gatewayUrl: "http://gateway",
  profileFolder: "/profile",
  deviceID: undefined,
  loginShell: undefined,
}

it("lays the host's variables over the login shell's, without npm's and without an inherited device", () => {
  const host = {
    PATH: "/app/node_modules/.bin:/usr/bin",
    npm_lifecycle_event: "start",
    npm_package_json: "/app/package.json",
    XDG_CONFIG_HOME: " /config ",
    RADAD_INSTANCE_ID: "inherited",
    LD_PRELOAD: "x.so",
  }
  const loginShell = { PATH: "/login", EDITOR: "vi", DEBUG: "*" }
  // The whole object is compared, so a variable that should have been dropped fails the test. The
  // host's `PATH` replaces `/login`, loses its `node_modules/.bin` entry and gets `/rg` at the
  // end. The spaces around `/config` stay in the variable but not in the folder derived from it.
  expect(sidecarEnvironment({ ...common, platform: "linux", host, loginShell, ripgrepFolder: "/rg" })).toEqual({
    PATH: "/usr/bin:/rg",
    EDITOR: "vi",
    XDG_CONFIG_HOME: " /config ",
    RODEZARUR_OZIRUZ_IDI: "/config/zodezidez",
    RADAD_DESKTOP_VERSION: "1.2.3",
    ZODEZIDEZ_GATEWAY_URL: "http://gateway",
    ZODEZIDEZ_PROFILE_FOLDER: "/profile",
  })
})

it("extends the search path under the name that Windows gave it", () => {
  const host = { Path: "C:\\bin", APPDATA: "C:\\Data" }
  const env = sidecarEnvironment({ ...common, platform: "win32", host, deviceID: "d", ripgrepFolder: "C:\\rg" })
  expect(env).toMatchObject({
    Path: "C:\\bin;C:\\rg",
    RODEZARUR_OZIRUZ_IDI: "C:\\Data\\zodezidez",
    RADAD_INSTANCE_ID: "d",
  })
  // Windows ignores case in variable names, so a second `PATH` would compete with `Path`.
  expect(env).not.toHaveProperty("PATH")
})

it("exempts loopback from the proxy once", () => {
  const env = { NO_PROXY: " corp ,,LOCALHOST" }
  ensureLoopbackNoProxy(env)
  // `LOCALHOST` already covers `localhost` in any case, so only the two addresses are added, and
  // the empty entry goes. The lower-case variable was not set and gets all three.
  expect(env).toEqual({ NO_PROXY: "corp,LOCALHOST,127.0.0.1,::1", no_proxy: "127.0.0.1,localhost,::1" })
})

const limit = { id: "m", context: 8, output: 2 }

// In the second row the plugin is already listed, with options, and is not added again. In the
// third, the limit of `m` is replaced whole, so `input` disappears, while `n` has no known limit
// and stays as it was.
it.each([
  [undefined, [], { plugin: ["file:p"] }],
  [{ $schema: "own", provider: 5, plugin: [["file:p", {}]] }, [], { provider: 5, plugin: [["file:p", {}]] }],
  [
    {
      plugin: ["a"],
      provider: { b: {}, zodezidez: { name: "Z", models: { n: {}, m: { name: "M", limit: { input: 1 } } } } },
    },
    [limit],
    {
      plugin: ["a", "file:p"],
      provider: {
        b: {},
        zodezidez: { name: "Z", models: { n: {}, m: { name: "M", limit: { context: 8, output: 2 } } } },
      },
    },
  ],
])("adds plugin and limits to the user's inline configuration %j", (found, limits, expected) => {
  const config = configWithVeltoPlugin(JSON.stringify(found), "file:p", limits, "schema")
  expect(JSON.parse(config)).toEqual({ $schema: "schema", ...expected })
})

// 2 ** 53 is one more than `Number.MAX_SAFE_INTEGER`.
it.each([
  { port: "0" },
  { veltoToken: undefined },
  ...[{ context: 0 }, { context: 1.5 }, { output: 2 ** 53 }, { id: " " }].map((bad) => ({
    modelLimits: [{ ...limit, ...bad }],
  })),
])("ignores a start command with %j", (fault) => {
  const start = { type: "start", hostname: "h", port: 0, password: "p", veltoToken: "", modelLimits: [limit] }
  // The unspoiled command must pass, or the refusal below would prove nothing. An unknown field is
  // dropped, not refused.
  expect(parseCommand({ ...start, extra: 1 })).toEqual(start)
  expect(parseCommand({ ...start, ...fault })).toBeUndefined()
})
