/** Child processes of the host that run a Node script and exchange messages with it. */

import { fork } from "node:child_process"
import { createEmitter } from "../../bridge/emitter.ts"
import type { ChildEvents, ShellChildren } from "./contract.ts"

export const nodeChildren: ShellChildren = {
  fork(script, { cwd, env }) {
    const events = createEmitter<ChildEvents>()
    const child = fork(script, {
      cwd,
      env,
      // Left alone, the young generation grows by some 60 MiB during a chat, and may stay so while the child is idle.
      execArgv: ["--max-semi-space-size=8"],
      serialization: "advanced",
      stdio: ["ignore", "pipe", "pipe", "ipc"],
    })
    for (const stream of ["stdout", "stderr"] as const) {
      child[stream]?.setEncoding("utf8").on("data", (text: string) => events.emit("output", stream, text))
    }
    child.on("message", (message) => events.emit("message", message))
    child.on("exit", (code) => events.emit("exit", code))
    child.on("error", (error) => {
      events.emit("error", error)
      // Node reports no exit for a process that never started.
      if (child.pid === undefined) events.emit("exit", null)
    })
    return {
      pid: child.pid,
      post(message) {
        // A channel that breaks under the write belongs to a child that is ending: its exit tells the caller.
        if (child.connected) child.send(message, () => {})
      },
      kill: (signal) => void child.kill(signal),
      on: events.on,
    }
  },
}
