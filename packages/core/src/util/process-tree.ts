// Signals for a child process together with everything that it started.
import { type ChildProcess, execFile } from "node:child_process"
import { setTimeout as sleep } from "node:timers/promises"

export const hasExited = (child: Pick<ChildProcess, "exitCode" | "signalCode">) =>
  child.exitCode !== null || child.signalCode !== null

/** Under Windows, ends a process and its descendants at once. Answers whether that worked. */
export const taskkill = (pid: number) =>
  new Promise<boolean>((resolve) => {
    execFile("taskkill", ["/pid", String(pid), "/t", "/f"], { windowsHide: true }, (error) => resolve(!error))
  })

/** Signals the process group that a child leads. False when there is no such group. */
export const signalGroup = (pid: number, signal: NodeJS.Signals | 0) => {
  try {
    return process.kill(-pid, signal)
  } catch {
    return false
  }
}

/** Also when it is another user's. */
export const processExists = (pid: number) => {
  try {
    return process.kill(pid, 0)
  } catch (error) {
    return (error as NodeJS.ErrnoException).code !== "ESRCH"
  }
}

/** Signals a child's whole tree, or the child alone when it leads no group. Answers whether the signal arrived. */
export const signalTree = async (child: Pick<ChildProcess, "pid" | "kill">, signal: NodeJS.Signals) => {
  if (child.pid === undefined) return false
  const arrived = process.platform === "win32" ? await taskkill(child.pid) : signalGroup(child.pid, signal)
  return arrived || child.kill(signal)
}

/** Ends a child's whole tree, and waits for that. What ignores the polite signal is killed after `graceMs`. */
export const endTree = async (child: ChildProcess, graceMs: number) => {
  const { pid } = child
  if (pid === undefined) return
  // The child itself may go at once, and what it started stay.
  const lives = () => !hasExited(child) || (process.platform !== "win32" && signalGroup(pid, 0))
  await signalTree(child, "SIGTERM")
  const deadline = performance.now() + graceMs
  while (lives() && performance.now() < deadline) await sleep(25)
  if (lives()) await signalTree(child, "SIGKILL")
}

// What an ended child wrote last is still on its way when its exit is reported.
const drainTime = 100

/**
 * Closes the pipes of an exited child soon, whoever holds their other ends. A process that left the child's tree may
 * keep them open for as long as it lives.
 */
export const closePipes = (child: Pick<ChildProcess, "stdio">) => {
  setTimeout(() => {
    for (const stream of child.stdio) stream?.destroy()
  }, drainTime)
}
