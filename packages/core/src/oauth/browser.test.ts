/*
 * Checks which program and arguments are chosen for each platform, then, on Linux only, really
 * opens an address with a small shell script named `xdg-open`, in a temporary folder that is the
 * whole PATH.
 */
import { chmodSync, mkdtempSync, writeFileSync } from "node:fs"
import { tmpdir } from "node:os"
import { join } from "node:path"
import { Effect } from "effect"
import { afterEach, expect, it, vi } from "vitest"
import * as Browser from "./browser.ts"

afterEach(() => vi.unstubAllEnvs())

/**
 * A shell would split this at `&` and run `$(date)`, so it has to arrive unchanged as one
 * argument.
 */
const url = "https://a.test/?x=1&y=$(date)"
it.each([
  ["darwin", "open", [url]],
  ["linux", "xdg-open", [url]],
  ["win32", "rundll32.exe", ["url.dll,FileProtocolHandler", url]],
] as const)("opens an address under %s without a shell", (platform, program, args) => {
  expect(Browser.opener(platform, url)).toEqual([program, args])
})

// `sleep 1` outlasts the 500 ms that `open` waits, so it counts as opened.
it.skipIf(process.platform !== "linux").each([
  ["exit 3", "Browser open failed with exit code 3"],
  ["exit 0", undefined],
  ["sleep 1", undefined],
  [undefined, "spawn xdg-open ENOENT"],
])("tells a failure of the opener: %s", async (script, message) => {
  const folder = mkdtempSync(join(tmpdir(), "bin-"))
  const program = join(folder, "xdg-open")
  if (script) {
    // The script sets a PATH of its own, or `sleep` might not be found.
    writeFileSync(program, `#!/bin/sh\nPATH=/usr/bin:/bin\n${script}\n`)
    chmodSync(program, 0o755)
  }
  vi.stubEnv("PATH", folder)
  const result = Effect.match(Browser.make.open(url), {
    onFailure: (error) => error.message,
    onSuccess: () => undefined,
  })
  expect(await Effect.runPromise(result)).toBe(message)
})
