// The few shells that a host keeps for each connection. A command takes a free one, or waits for one. Another is started
// only when commands have waited for as long as that takes: where start-up files are slow the first commands share one
// shell, and where a start costs next to nothing they soon run side by side.
import { setTimeout as sleep } from "node:timers/promises"
import { ask, type Callback, type Connection } from "./connection.ts"
import type { RunningCommand } from "./running-command.ts"
import { type Shell, startShell } from "./shell.ts"

/** OpenSSH grants a connection ten channels, and SFTP and the ends of commands need some. */
const MAX_SHELLS = 4
/** How long commands wait, all together, before a host that has refused a shell is asked again. */
const RETRY_MS = 10_000
/** For the last processes of a command to end after it. Then the next command no longer waits for its shell. */
const LEAVING_MS = 250
/** On a busy host they may take that long, and a new shell would make it busier. */
const LATE_MS = 5000

export type Shells = ReturnType<typeof createShells>

function createShells(connection: Connection) {
  const open = new Set<Shell>()
  const free = new Set<Shell>()
  const closed = new WeakSet<Shell>()
  /** With the time of their coming. */
  const waiting = new Map<Callback<Shell>, number>()
  /** How many shells wait for the last processes of their command. */
  let leaving = 0
  let isStarting = false
  let startMs = 0
  /** All commands together, since the last start. */
  let waitedMs = 0
  let timer: NodeJS.Timeout | undefined

  async function startOne() {
    const begin = performance.now()
    const shell = await startShell(connection)
    startMs = performance.now() - begin
    open.add(shell)
    void shell.closed.then(() => forget(shell))
    return shell
  }

  async function start() {
    isStarting = true
    try {
      serve(await startOne())
    } catch (error) {
      // The host may give no more than it has given. Those serve the rest, unless that takes long.
      if (open.size > 0) startMs = RETRY_MS
      else failAll(error as Error)
    }
    waitedMs = 0
    isStarting = false
    startIfWorthwhile()
  }

  function failAll(error: Error) {
    for (const fail of waiting.keys()) fail(error)
    waiting.clear()
  }

  function startIfWorthwhile() {
    clearTimeout(timer)
    const [since = 0] = waiting.values()
    if (waiting.size <= leaving || isStarting || open.size >= MAX_SHELLS) return
    const patience = startMs - waitedMs - (performance.now() - since)
    if (open.size === 0) void start()
    else timer = setTimeout(start, Math.max(0, patience))
  }

  function serve(shell: Shell) {
    if (!open.has(shell)) return
    const [next] = waiting
    if (!next) return void free.add(shell)
    const [command, since] = next
    if (waiting.size > leaving) waitedMs += performance.now() - since
    waiting.delete(command)
    command(null, shell)
  }

  function forget(shell: Shell) {
    closed.add(shell)
    free.delete(shell)
    open.delete(shell)
    startIfWorthwhile()
  }

  function takeFree() {
    const [shell] = free
    if (shell) free.delete(shell)
    return shell
  }

  return {
    /** The signal ends the waiting only. */
    take: (until: AbortSignal) =>
      ask<Shell>(until, (command) => {
        const shell = takeFree()
        if (shell) return command(null, shell)
        waiting.set(command, performance.now())
        until.addEventListener("abort", () => waiting.delete(command))
        startIfWorthwhile()
      }),
    /** For a command that ends others, so it can't wait for them. */
    takeAtOnce: async () => takeFree() ?? startOne(),
    /** Answers whether the shell will run another command; nothing when this one has left something running. */
    async giveBack(shell: Shell, { takesNext }: RunningCommand) {
      const within = (ms: number) => Promise.race([takesNext, sleep(ms, undefined, { ref: false })])
      leaving++
      const isFree = await within(LEAVING_MS)
      if (isFree) serve(shell)
      else open.delete(shell)
      leaving--
      startIfWorthwhile()
      if (isFree !== undefined) return isFree
      const isFreeLate = await within(LATE_MS)
      if (!isFreeLate || closed.has(shell)) return isFreeLate
      open.add(shell)
      serve(shell)
      return true
    },
  }
}

const ofConnections = new WeakMap<Connection, Shells>()

export function shellsOf(connection: Connection) {
  const shells = ofConnections.get(connection) ?? createShells(connection)
  ofConnections.set(connection, shells)
  return shells
}
