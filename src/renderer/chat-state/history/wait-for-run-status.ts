// Waits, for a short while, until the agent server calls a session idle.
import type { RunStatus } from "../../../bridge/records/chat.ts"
import { raceTimeout, sleep } from "../../state/timing.ts"
import { isBusy } from "../run-events.ts"

const runStatusWaitLimitMs = 2000
const runStatusPollIntervalMs = 100

/** A slow answer counts as "timeout"; any other failure of `getStatus` is passed on. */
export async function waitForRunStatus(
  getStatus: () => Promise<RunStatus | undefined>,
): Promise<"idle" | "timeout" | "unknown"> {
  const deadline = Date.now() + runStatusWaitLimitMs
  const remaining = () => deadline - Date.now()
  try {
    while (remaining() > 0) {
      const status = await raceTimeout(getStatus(), remaining(), "Сервер не ответил при проверке статуса выполнения")
      if (!isBusy(status)) return status === "idle" ? "idle" : "unknown"
      await sleep(Math.min(runStatusPollIntervalMs, remaining()))
    }
  } catch (error) {
    if (!(error instanceof Error && error.name === "TimeoutError")) throw error
  }
  return "timeout"
}
