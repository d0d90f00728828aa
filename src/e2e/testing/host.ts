/** The built host as a process of its own, in a home of its own. */

import { type SpawnOptions, spawn } from "node:child_process"
import { mkdirSync, mkdtempSync, realpathSync, rmSync } from "node:fs"
import { tmpdir } from "node:os"
import { join } from "node:path"
import { builtEnvironment, ensureBuilt } from "../../../scripts/build/index.ts"
import { testBrowser } from "../../../scripts/test-browser.ts"
import { createDesktop } from "./desktop.ts"

export type Environment = Record<string, string | undefined>
export type Machine = Awaited<ReturnType<typeof createMachine>>
export type Host = ReturnType<Machine["startHost"]>

/**
 * Awaited while the module loads, so that tests can decide whether to skip as they are being
 * declared.
 */
export const browserForTests = await testBrowser()

/** A home and a desktop, on which hosts can be started one after another or side by side. */
export async function createMachine({ blankPage = false } = {}) {
  const built = blankPage
    ? { ...(await ensureBuilt(["host", "server"])), page: join(import.meta.dirname, "blank-page") }
    : await ensureBuilt()
  // The temporary folder may lie behind a symlink; the resolved path equals what processes report
  // as their own.
  const folder = realpathSync(mkdtempSync(join(tmpdir(), "app-")))
  const home = join(folder, "home")
  const userData = join(folder, "data")
  // It has to exist before a host starts, because it is the working directory given to `spawn`.
  mkdirSync(home)
  const desktop = createDesktop(join(folder, "bin"), browserForTests.path)
  // Settings of whoever runs the tests must not leak in; an inherited `XDG_` variable could lead
  // the app out of its own home.
  const inherited = Object.entries(process.env).filter(([name]) => !/^(ZODEZIDEZ_|RODEZARUR_|RADAD_|XDG_)/.test(name))
  // Later entries win: without an installed browser "none" replaces the desktop's script, and what
  // `startHost` is given overrides everything here.
  const env: Environment = {
    ...Object.fromEntries(inherited),
    ...builtEnvironment(built),
    ...desktop.env,
    ...(!browserForTests.installed && { RADAD_BROWSER: "none" }),
    HOME: home,
    RADAD_TEST_PROFILE_DIR: userData,
  }
  // Functions rather than texts, so that `output` also includes what is printed after the start.
  const outputs: (() => string)[] = []
  return {
    home,
    userData,
    desktop,
    startHost(extra: Environment = {}) {
      const host = startHost([process.execPath, join(built.host, "main.js")], { cwd: home, env: { ...env, ...extra } })
      outputs.push(host.output)
      return host
    },
    /** What all its hosts have printed. */
    output: () => outputs.map((output) => output()).join(""),
    // It stops no host, so stop them first.
    remove: () => rmSync(folder, { recursive: true, force: true, maxRetries: 10 }),
  }
}

export function startHost([program = "", ...args]: string[], options: SpawnOptions) {
  const child = spawn(program, args, { ...options, stdio: ["ignore", "pipe", "pipe"] })
  const killWithTest = () => child.kill("SIGKILL")
  // A host must not outlive a test process that ends early. The listener goes once the host has
  // exited, so restarts don't pile them up.
  process.once("exit", killWithTest)
  const exited = new Promise<number | string | null>((resolve) =>
    child.once("exit", (code, signal) => resolve(code ?? signal)),
  )
  void exited.then(() => process.off("exit", killWithTest))

  let output = ""
  for (const stream of [child.stdout, child.stderr]) {
    // Decoding by stream keeps a character whole when its bytes arrive in two chunks.
    stream.setEncoding("utf8").on("data", (text) => {
      output += text
      child.emit("output")
    })
  }

  return {
    process: child,
    /** The exit code, or the signal that ended it. */
    exited,
    output: () => output,
    /** Fails when the host ends without having printed it. */
    printed: (pattern: RegExp) =>
      new Promise<RegExpExecArray>((resolve, reject) => {
        // It searches everything printed so far, so a match may span several chunks or precede the
        // call.
        const look = () => {
          const match = pattern.exec(output)
          if (!match) return
          child.off("output", look)
          resolve(match)
        }
        child.on("output", look)
        // "close" comes after both streams have ended, so the last output has been searched by
        // then. After a match this rejection does nothing.
        child.once("close", () => reject(new Error(`The host ended without printing ${pattern}:\n${output}`)))
        look()
      }),
    // Waiting for the exit lets a caller start the next host in the same home without the two
    // overlapping.
    async stop(signal: NodeJS.Signals = "SIGTERM") {
      child.kill(signal)
      await exited
    },
  }
}
