/*
 * Runs detection, version lookup and upgrades against fake package managers, which are shell
 * scripts, and a local HTTP service in place of the public hosts. `fake` installs the scripts and
 * returns a reader of the calls they noted, so a test can check which commands ran and in what
 * order. Stubbed environment variables lead the code to the local service. The tests share that
 * service, so its routes are reset after each of them.
 */
import { readFileSync } from "node:fs"
import { join } from "node:path"
import { Effect } from "effect"
import { afterAll, afterEach, describe, expect, it, vi } from "vitest"
import { type Files, folder, usePrograms } from "../testing/folder.ts"
import { type Route, startService } from "../testing/outside-service.ts"
import * as Installation from "./index.ts"
import { detect } from "./method.ts"
import type { Command, Runner } from "./runner.ts"

/**
 * Started at the top level rather than in a hook, because the `describe` body below reads
 * `service.url` while the tests are being collected.
 */
const service = await startService()
afterAll(service.close)
afterEach(() => {
  service.reset()
  vi.unstubAllEnvs()
})

/** Fake programs, which note how they are called. */
const fake = (programs: Files) => {
  // Each script notes its name and arguments before its own commands run, so a call that then
  // fails is noted too. The log is read when the returned function is called, which has to be
  // after the upgrade.
  const log = join(folder({ calls: "" }), "calls")
  const noted = Object.entries(programs).map(([name, rest]) => [name, `echo "${name} $*" >> ${log}\n${rest}`])
  usePrograms(Object.fromEntries(noted))
  return () => readFileSync(log, "utf8").split("\n").filter(Boolean)
}

// The first path settles the method without asking a program. In the others a name within the path
// moves that installer to the front, in capitals as well, and the rest keep their order.
it.each([
  ["/home/a/.zodezidez/bin/zodezidez", "curl", ""],
  ["/home/a/PNPM/node", "unknown", "npm pnpm yarn bun brew scoop choco"],
  ["/opt/homebrew/bin/node", "unknown", "brew npm yarn pnpm bun scoop choco"],
])("asks the likeliest installer first: %s", (executable, method, order) => {
  const asked: Array<string> = []
  // `push` returns the new length, so the answers are "1", "2" and so on. None of them names the
  // package, so detection goes through the whole list.
  const text = ([program]: Command) => Effect.sync(() => `${asked.push(program)}`)
  expect(Effect.runSync(detect({ text } as Runner, executable))).toBe(method)
  expect(asked.join(" ")).toBe(order)
})

it.each([
  ["brew", "/api/formula/zodezidez.json", { versions: { stable: "4.5.6" } }],
  ["choco", "/api/v2/Packages", { d: { results: [{ Version: "4.5.6" }] } }],
  ["scoop", "/ScoopInstaller/Main/master/bucket/zodezidez.json", { version: "4.5.6" }],
] as const)("reads the latest version of %s", async (method, path, answer) => {
  fake({ brew: "" })
  // Stubbing works after the import because `hosts` reads the variables each time it is called.
  vi.stubEnv(`ZODEZIDEZ_${method.toUpperCase()}_URL`, service.url)
  service.on(path, () => answer)
  expect(await Installation.latest(method)).toBe("4.5.6")
})

it("brings our own tap up to date before Homebrew upgrades from it", async () => {
  const info = JSON.stringify({ formulae: [{ versions: { stable: "7.0.0" } }] })
  const brew = `case $1 in list) echo zodezidez;; info) echo '${info}';; --repo) echo ${folder()};; esac`
  // This `git` exits with an error unless the variable is set, which checks that the upgrade
  // passes it on to `git` as well.
  const calls = fake({ brew, git: '[ "$HOMEBREW_NO_AUTO_UPDATE" = 1 ]' })
  await Installation.upgrade("brew", await Installation.latest("brew"))
  // Earlier calls only look things up; the order of these last four is what counts.
  expect(calls().slice(-4)).toEqual([
    "brew tap velto/tap",
    "brew --repo velto/tap",
    "git pull --ff-only",
    "brew upgrade velto/tap/zodezidez",
  ])
})

it.each([
  ["yarn", "Unknown installation method: yarn", undefined],
  ["choco", "not running from an elevated command shell", "choco upgrade zodezidez --version=1.0.0 -y"],
  ["scoop", "Upgrade failed for scoop (exit code 2).", "scoop install zodezidez@1.0.0"],
  ["brew", "Upgrade failed for brew (exit code 2).", "brew tap velto/tap"],
] as const)("an upgrade with %s fails", async (method, message, lastCall) => {
  // The last call tells how far an upgrade got: `yarn` is refused before anything runs, and `brew`
  // stops at its first step.
  const calls = fake({ [method]: "echo zodezidez; exit 2" })
  await expect(Installation.upgrade(method, "1.0.0")).rejects.toThrow(message)
  expect(calls().at(-1)).toBe(lastCall)
})

describe("the install script", () => {
  const prepare = (url = service.url) => {
    fake({})
    vi.stubEnv("ZODEZIDEZ_INSTALL_URL", url)
    const mark = join(folder({ mark: "" }), "mark")
    // A password that reached the script would show up as `1.2.3secret`. The mark stays empty as
    // long as the script hasn't run.
    const script = `echo "$VERSION$ZODEZIDEZ_SERVER_PASSWORD" > ${mark}\n`
    service.on("/script", () => new Response(script))
    return { script, written: () => readFileSync(mark, "utf8") }
  }
  // It reaches the same server, and is no loopback address by name.
  const unsafe = service.url.replace("127.0.0.1", "0.0.0.0")

  it("gets the version, and not the server's password", async () => {
    const { written } = prepare()
    vi.stubEnv("ZODEZIDEZ_SERVER_PASSWORD", "secret")
    service.on("/install", () => Response.redirect(`${service.url}/script`))
    await Installation.upgrade("curl", "1.2.3")
    expect(written()).toBe("1.2.3\n")
  })

  // Writes the response to the socket by hand, since a regular one would get a correct length or
  // end marker.
  const raw =
    (text: string): Route =>
    (_, response) =>
      void response.socket?.end(`HTTP/1.1 200 OK\r\n${text}`)

  // The last two differ in what can be noticed: one promises 9999 bytes and sends fewer, the other
  // gives no length, so a lost connection would look like its end.
  it.each<[string, string, (script: string) => Route]>([
    ["without an address", "", (script) => () => new Response(script)],
    ["over plain HTTP", unsafe, (script) => () => new Response(script)],
    ["redirected to plain HTTP", service.url, () => () => Response.redirect(`${unsafe}/script`)],
    ["cut short", service.url, (script) => raw(`content-length: 9999\r\n\r\n${script}`)],
    ["without a visible end", service.url, (script) => raw(`connection: close\r\n\r\n${script}`)],
  ])("does not run %s", async (_, url, route) => {
    const { script, written } = prepare(url)
    service.on("/install", route(script))
    await expect(Installation.upgrade("curl", "1.2.3")).rejects.toThrow("Upgrade failed for curl.")
    // The error alone wouldn't show that the script was left alone; the empty mark does.
    expect(written()).toBe("")
  })
})

it("tells how far two versions are apart", () => {
  // The first part that differs decides: 1.2.3 and 1.3.0 differ first in the second part, which
  // makes it "minor".
  const types = ["2.0.0", "1.3.0", "1.2.9"].map((latest) => Installation.getReleaseType("1.2.3", latest))
  expect(types).toEqual(["major", "minor", "patch"])
})
