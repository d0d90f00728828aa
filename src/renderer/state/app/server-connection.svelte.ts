// Whether the local agent server is there, and the retries while it is not.
import type { ServerRunEvent } from "../../../bridge/records/run-event.ts"
import { desktopApi } from "../desktop-api.ts"
import { errorMessage } from "../errors.ts"
import type { IsCurrent } from "../latest.ts"

/** The last delay repeats. */
const reconnectDelaysMs = [1000, 2000, 5000, 10_000]

interface ConnectionOptions {
  alive: IsCurrent
  /** Answers whether it succeeded. */
  loadOverview(): Promise<boolean>
  /** A server at an address not seen before is ready. */
  onNewServer(): void
}

export class ServerConnection {
  connected = $state(false)
  /** The last failure, while it lasts. */
  error = $state("")
  /** Only between the app's start and its end are reconnects scheduled. */
  active = false
  readonly #options: ConnectionOptions
  #url = ""
  #attempt = 0
  #timer: ReturnType<typeof setTimeout> | undefined

  constructor(options: ConnectionOptions) {
    this.#options = options
  }

  async connect() {
    await desktopApi.ensureServerReady()
    if (!this.#options.alive()) return
    this.connected = true
    this.error = ""
    if (await this.#options.loadOverview()) this.#resetDelay()
  }

  async reconnectNow() {
    this.#resetDelay()
    try {
      await this.connect()
    } catch (error) {
      this.error = errorMessage(error)
      this.scheduleReconnect()
    }
  }

  scheduleReconnect() {
    if (!this.active || this.#timer !== undefined) return
    const delay = reconnectDelaysMs[this.#attempt++] ?? reconnectDelaysMs.at(-1)
    this.#timer = setTimeout(() => {
      this.#timer = undefined
      // The host's "unavailable" event brings the reason.
      this.connect().catch(() => this.scheduleReconnect())
    }, delay)
  }

  applyEvent(event: ServerRunEvent) {
    const previousUrl = this.#url
    this.connected = event.status === "ready"
    this.#url = event.status === "ready" ? event.url : ""
    this.error = event.status === "unavailable" ? event.message || "Встроенный сервер недоступен" : ""
    if (event.status === "unavailable") this.scheduleReconnect()
    if (event.status !== "ready") return
    this.#resetDelay()
    if (event.url && event.url !== previousUrl) this.#options.onNewServer()
  }

  destroy() {
    this.active = false
    this.#resetDelay()
  }

  #resetDelay() {
    clearTimeout(this.#timer)
    this.#timer = undefined
    this.#attempt = 0
  }
}
