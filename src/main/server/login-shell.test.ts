import { mkdtempSync, readFileSync, writeFileSync } from "node:fs"
import { tmpdir } from "node:os"
import { join } from "node:path"
import { isRunning } from "@zodezidez/core/testing/is-running"
import { expect, it } from "vitest"
import { loadShellEnv, probeShellEnv } from "./login-shell.ts"

/** A shell that runs these lines as its login files. */
const shellWith = (loginFiles: string, name = "shell") => {
  const file = join(mkdtempSync(join(tmpdir(), "shell-")), name)
  writeFileSync(file, `#!/bin/sh\n${loginFiles}\neval "$3"\n`, { mode: 0o755 })
  return file
}

it("reads the variables behind a greeting, although the login files leave a process on the pipe", async () => {
  const shell = shellWith(
    `printf 'Hello, a=b'; sleep 40 & echo $! > "$0.pid"; env() { printf 'FIRST=1=2\\n3\\0=x\\0y\\0'; }`,
  )
  expect(await loadShellEnv(shell)).toEqual({ FIRST: "1=2\n3" })
  process.kill(Number(readFileSync(`${shell}.pid`)))
})

it("tries a plain login shell when the interactive one fails", async () => {
  expect(await loadShellEnv(shellWith(`[ "$1" = -il ] && exit 1; export MODE=$1`))).toMatchObject({ MODE: "-l" })
})

it("gives nothing for nushell or a shell that is not there", async () => {
  expect(await loadShellEnv(shellWith("", "nu"))).toBeUndefined()
  expect(await loadShellEnv("/no/such/shell")).toBeUndefined()
})

it("ends a shell that ignores SIGTERM, with what it started", async () => {
  const shell = shellWith(`trap '' TERM; sleep 100 & echo $! > "$0.pid"; wait`)
  expect(await probeShellEnv(shell, "-il", { timeoutMs: 2000 })).toBeUndefined()
  await expect.poll(() => isRunning(Number(readFileSync(`${shell}.pid`)))).toBe(false)
})
