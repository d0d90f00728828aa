// The one update status of the process. Releases are looked for at start and every five minutes, but downloaded and
// installed only when the page asks. A failure becomes a status, never a failed request.
import type { Push } from "../../bridge/channels.ts"
import type { UpdateStatus } from "../../bridge/records/app.ts"
import type { DiagnosticCode } from "../diagnostics/names.ts"
import type { DiagnosticLevel, WriteDiagnostic } from "../diagnostics/record.ts"
import type { UpdateClient, UpdateLog } from "./client.ts"

export const UPDATE_CHECK_INTERVAL_MS = 5 * 60_000

const CHECK_FAILED: UpdateStatus = { status: "error", message: "Не удалось проверить обновления" }
const DOWNLOAD_FAILED: UpdateStatus = { status: "error", message: "Не удалось скачать обновление" }
const NO_CHECK_WHILE: readonly UpdateStatus["status"][] = ["checking", "downloading", "downloaded", "installing"]

export interface Updates {
  /** Never fails; completes after the first check. */
  startUpdates(): Promise<void>
  stopUpdates(): void
  getUpdateStatus(): UpdateStatus
  downloadUpdate(): Promise<UpdateStatus>
  installUpdate(): Promise<UpdateStatus>
}

export interface UpdatesNeeds {
  /** Nothing where the app does not update itself. */
  createClient(log: UpdateLog): UpdateClient | undefined
  /** The local agent server runs from the files that an install replaces. */
  stopServer(): Promise<void>
  broadcast: Push
  writeDiagnostic: WriteDiagnostic
}

export const createUpdates = (needs: UpdatesNeeds): Updates => {
  let client: UpdateClient | undefined
  let current: UpdateStatus = { status: "unavailable" }
  let timer: NodeJS.Timeout | undefined

  const log = (code: DiagnosticCode, level?: DiagnosticLevel) =>
    needs.writeDiagnostic({ event: "updater", code, level })

  const setStatus = (next: UpdateStatus) => {
    current = next
    log("updater-status-changed")
    needs.broadcast("app:update", next)
  }

  const fail = (code: DiagnosticCode, next: UpdateStatus) => {
    log(code, "error")
    setStatus(next)
  }

  /** For what went wrong in the client itself. */
  const clientFailed = (code: DiagnosticCode, next: UpdateStatus) => {
    log("updater-error", "error")
    fail(code, next)
  }

  const checkForUpdates = async () => {
    if (!client || NO_CHECK_WHILE.includes(current.status)) return
    setStatus({ status: "checking" })
    try {
      const version = await client.check()
      setStatus(version ? { status: "available", version } : { status: "idle" })
    } catch {
      clientFailed("updater-check-failed", CHECK_FAILED)
    }
  }

  const stopUpdates = () => clearInterval(timer)

  const scheduleUpdateChecks = () => {
    stopUpdates()
    timer = setInterval(checkForUpdates, UPDATE_CHECK_INTERVAL_MS)
  }

  return {
    stopUpdates,
    getUpdateStatus: () => current,

    async startUpdates() {
      if (client) return
      try {
        client = needs.createClient((level) => log(`updater-log-${level}`, level))
      } catch {
        return fail("updater-initialization-failed", CHECK_FAILED)
      }
      if (!client) return
      log("updater-check-configured")
      // Before the first check, so that a quit during that check finds the timer to cancel.
      scheduleUpdateChecks()
      await checkForUpdates()
    },

    async downloadUpdate() {
      if (!client || current.status !== "available") return current
      const { version } = current
      setStatus({ status: "downloading", version, percent: 0 })
      try {
        await client.download((exact) => {
          const percent = Math.round(exact)
          if (current.status === "downloading" && current.percent !== percent) setStatus({ ...current, percent })
        })
        setStatus({ status: "downloaded", version })
      } catch {
        clientFailed("updater-download-failed", DOWNLOAD_FAILED)
      }
      return current
    },

    async installUpdate() {
      if (!client || current.status !== "downloaded") return current
      const downloaded = current
      setStatus({ status: "installing", version: downloaded.version })
      stopUpdates()
      try {
        await needs.stopServer()
        await client.quitAndInstall()
      } catch {
        fail("updater-install-failed", downloaded)
        scheduleUpdateChecks()
      }
      return current
    },
  }
}
