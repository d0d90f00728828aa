// Tells a 401 of the account's own gateway, which ends the sign-in, from that of a provider which refused its own key.
import type { RunEventOf } from "../../../bridge/records/run-event.ts"
import type { ServerAddress } from "../../server/request.ts"
import { listSessionMessages } from "../client/messages.ts"
import { type Loose, textOf } from "../model/loose.ts"

const GATEWAY_PROVIDER = "zodezidez"
const LOOKUP_TIMEOUT_MS = 5000

export class Providers {
  /** Of each session's latest assistant message. */
  readonly #latest = new Map<string, string>()
  readonly #signal: AbortSignal

  constructor(signal: AbortSignal) {
    this.#signal = signal
  }

  note(sessionID: string, info: Loose) {
    const providerID = textOf(info.providerID)
    if (info.role === "assistant" && providerID) this.#latest.set(sessionID, providerID)
  }

  /** The page hides an error with status 401, so that of another provider goes out without it. */
  async withoutForeignStatus(server: ServerAddress, error: RunEventOf<"error">): Promise<RunEventOf<"error">> {
    const { status: _, ...plain } = error
    const providerID =
      error.sessionID && (this.#latest.get(error.sessionID) ?? (await this.#ask(server, error.sessionID)))
    return providerID && providerID !== GATEWAY_PROVIDER ? plain : error
  }

  /** For a message that began before this stream did. */
  async #ask(server: ServerAddress, sessionID: string) {
    try {
      const signal = AbortSignal.any([this.#signal, AbortSignal.timeout(LOOKUP_TIMEOUT_MS)])
      const { items } = await listSessionMessages(server, sessionID, { signal })
      return textOf(items.findLast(({ info }) => info.role === "assistant")?.info.providerID)
    } catch {
      // Nothing speaks against the 401 then.
      return undefined
    }
  }
}
