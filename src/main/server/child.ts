// The host's side of one server child: noticing its exit, waiting until it serves, and ending it.
import { setTimeout as sleep } from "node:timers/promises"
import type { WriteDiagnostic } from "../diagnostics/record.ts"
import type { ShellChild } from "../shell/contract.ts"
import { formatApiError } from "../util/api-error.ts"
import { SIDECAR_STOP_TIMEOUT_MS, type SidecarReply, type StartCommand } from "./protocol.ts"
import { healthCheck, type ServerAddress } from "./request.ts"

const SIDECAR_READY_TIMEOUT_MS = 60_000
const SIDECAR_HEALTH_POLL_INTERVAL_MS = 100

export const startCancelled = () => new Error("Запуск встроенного сервера отменён")

export interface WatchedChild {
  /** Aborted when the child has exited; the reason is the error that says so. */
  readonly exited: AbortSignal
  readonly stop: () => Promise<void>
}

export const watchChild = (child: ShellChild, writeDiagnostic: WriteDiagnostic): WatchedChild => {
  const exit = new AbortController()
  let stopping: Promise<void> | undefined

  // The output may quote the user's files, so only its coming is logged.
  child.on("output", (category) =>
    writeDiagnostic({
      event: "sidecar",
      code: "sidecar-stream-data",
      category,
      level: category === "stderr" ? "warn" : "info",
    }),
  )
  child.on("error", () => writeDiagnostic({ event: "sidecar", code: "sidecar-utility-process-error", level: "error" }))
  child.on("exit", (exitCode) => {
    if (exitCode !== 0)
      writeDiagnostic({ event: "sidecar", code: "sidecar-utility-process-gone", exitCode, level: "error" })
    exit.abort(new Error(`Встроенный служебный процесс zodezidez завершился с кодом ${exitCode ?? -1}`))
  })

  const stop = () => {
    stopping ??= new Promise<void>((resolve) => {
      if (exit.signal.aborted) return resolve()
      const timer = setTimeout(() => {
        child.kill("SIGKILL")
        resolve()
      }, SIDECAR_STOP_TIMEOUT_MS)
      exit.signal.addEventListener("abort", () => {
        clearTimeout(timer)
        resolve()
      })
      child.post({ type: "stop" })
    })
    return stopping
  }

  return { exited: exit.signal, stop }
}

/** Waits for `work`, which is given a signal that fires when the wait is over, however it ended. */
const unlessInterrupted = async <A>(interrupt: AbortSignal, work: (over: AbortSignal) => Promise<A>) => {
  interrupt.throwIfAborted()
  const over = new AbortController()
  const interrupted = new Promise<never>((_, reject) => {
    interrupt.addEventListener("abort", () => reject(interrupt.reason), { signal: over.signal })
  })
  try {
    return await Promise.race([interrupted, work(over.signal)])
  } finally {
    over.abort()
  }
}

/** Sends the start command and answers the port. `interrupt` ends the wait with its reason. */
export const waitForSidecarReady = (child: ShellChild, command: StartCommand, interrupt: AbortSignal) =>
  unlessInterrupted(
    interrupt,
    (over) =>
      new Promise<number>((resolve, reject) => {
        const late = `Встроенный служебный процесс zodezidez не запустился за ${SIDECAR_READY_TIMEOUT_MS} мс`
        const timer = setTimeout(() => reject(new Error(late)), SIDECAR_READY_TIMEOUT_MS)
        const unsubscribe = child.on("message", (message) => {
          const reply = message as SidecarReply | null
          if (reply?.type === "ready") resolve(reply.port)
          if (reply?.type === "error") reject(new Error(formatApiError(reply.error)))
        })
        over.addEventListener("abort", () => {
          clearTimeout(timer)
          unsubscribe()
        })
        child.post(command)
      }),
  )

export const waitForSidecarHealth = (server: ServerAddress, interrupt: AbortSignal) =>
  unlessInterrupted(interrupt, async (signal) => {
    const deadline = performance.now() + SIDECAR_READY_TIMEOUT_MS
    while (performance.now() < deadline) {
      if (await healthCheck(server)) return
      await sleep(SIDECAR_HEALTH_POLL_INTERVAL_MS, undefined, { signal })
    }
    throw new Error(`Встроенный сервер не прошёл проверку готовности за ${SIDECAR_READY_TIMEOUT_MS} мс`)
  })
