/*
 * Checks which variables of the server's environment a command is given. Secrets and stored
 * credentials are dropped by name or by value, and what npm added at the start is taken out again.
 */
import { delimiter, join } from "node:path"
import { afterEach, expect, it } from "vitest"
import { childEnvironment, markCredential } from "./child-environment.ts"

const checkout = "/home/a/checkout"

// The mark outlives a test, so it is taken back after each one.
afterEach(() => markCredential("ANTHROPIC_API_KEY", undefined))

it("leaves out the server's secrets and the credentials it put into its own environment", () => {
  markCredential("ANTHROPIC_API_KEY", "stored")
  const environment = {
    HOME: "/home/a",
    ZODEZIDEZ_SERVER_PASSWORD: "s",
    ZODEZIDEZ_API_KEY: "s",
    ZODEZIDEZ_CLIENT: "cli",
  }
  expect(childEnvironment({ ...environment, ANTHROPIC_API_KEY: "stored" })).toEqual({
    HOME: "/home/a",
    ZODEZIDEZ_CLIENT: "cli",
  })
  // The user's own key has another value: it is theirs.
  expect(childEnvironment({ ANTHROPIC_API_KEY: "own" })).toEqual({ ANTHROPIC_API_KEY: "own" })
})

it("gives back the search path and settings from before npm started the server", () => {
  // The second folder looks like one of npm's, but lies neither in the checkout nor in a folder
  // above it, so it must stay.
  const own = ["/usr/bin", "/project/node_modules/.bin"]
  const npm = [
    join(checkout, "node_modules/.bin"),
    "/node_modules/.bin",
    "/usr/lib/npm/@npmcli/run-script/lib/node-gyp-bin",
  ]
  const path = (...folders: Array<string>) => folders.join(delimiter)
  const started = {
    npm_lifecycle_event: "start",
    npm_package_json: join(checkout, "package.json"),
    npm_config_save_exact: "true",
    NODE: "/our/node",
    PATH: path(...npm, ...own),
  }
  // All `npm_` variables and `NODE` go too.
  expect(childEnvironment(started)).toEqual({ PATH: path(...own) })
  // Without npm nothing was added, so nothing is taken away.
  expect(childEnvironment({ PATH: path(...npm) })).toEqual({ PATH: path(...npm) })
})
