// Notes when this process ended, also where it was killed. By then its commands had changed files, and what came later may be
// the user's work: nothing else tells the two apart.
import { spawn } from "node:child_process"
import { randomUUID } from "node:crypto"
import { closeSync, openSync } from "node:fs"
import { stat } from "node:fs/promises"
import type { Socket } from "node:net"
import { join } from "node:path"
import { Path } from "../global.ts"
import { clockOf } from "./touched.ts"

/** In milliseconds: on a busy machine the shell comes a little late, and what was saved meanwhile must not be lost. */
const DELAY = 10

/** The system clears that folder now and then. */
const fileOf = (name: string) => join(Path.tmp, `ended-${name}`)

/** A shell in a session of its own reads from this process until the system closes the pipe, and then writes a line. */
const watch = (name: string) => {
  const note = openSync(fileOf(name), "w", 0o600)
  const shell = spawn("/bin/sh", ["-c", "read -r _; echo"], {
    cwd: "/",
    env: {},
    detached: true,
    stdio: ["pipe", note, "ignore"],
  })
  closeSync(note)
  const pipe = shell.stdin as Socket | null
  for (const each of [shell, pipe]) {
    each?.on("error", () => {})
    each?.unref()
  }
}

let own: string | undefined

/** The name of this process's note. */
export const ownName = () => {
  if (own) return own
  own = randomUUID()
  try {
    watch(own)
  } catch {
    // On a full disk, or without such a shell, there is no note, and whoever looks for it goes without.
  }
  return own
}

/** What the clock showed when the process of a note ended; undefined when nobody has seen it. */
export const timeOf = (name: string): Promise<number | undefined> =>
  stat(fileOf(name)).then(
    ({ size, ctimeMs }) => (size > 0 ? clockOf(ctimeMs) - DELAY : undefined),
    () => undefined,
  )
