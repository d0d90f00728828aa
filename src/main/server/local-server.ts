// Owns the one agent server of this machine: starts it for the first request that needs it and never twice at once,
// tells the asking page how it goes, tells every page when it fails or dies, and stops it.
import type { Push } from "../../bridge/channels.ts"
import type { ServerRunEvent } from "../../bridge/records/run-event.ts"
import type { ShellPage } from "../shell/contract.ts"
import { formatApiError } from "../util/api-error.ts"
import { startCancelled } from "./child.ts"
import type { ServerHandle } from "./handle.ts"
import { type StartNeeds, startServer } from "./start-server.ts"

type Page = Pick<ShellPage, "push">

export interface LocalServer {
  ensureLocalServer(page?: Page): Promise<ServerHandle>
  /** Also stops every event subscription, those of SSH projects included. */
  stopServer(): Promise<void>
  /** For a sign-in whose token is about to be saved: a server keeps the token of its start. */
  stopServerWithOtherToken(token: string): Promise<void>
}

export interface LocalServerNeeds extends StartNeeds {
  readonly stopEventSubscriptions: () => void
  readonly broadcast: Push
}

type State =
  | { readonly status: "starting"; readonly pending: Promise<ServerHandle>; readonly cancel: AbortController }
  | { readonly status: "ready"; readonly handle: ServerHandle }

const tell = (page: Page | undefined, event: ServerRunEvent) => page?.push("agent:event", event)

export const createLocalServer = (needs: LocalServerNeeds): LocalServer => {
  let serverState: State | undefined

  /** Not only to the page that began the start: it may have been reloaded since. */
  const tellUnavailable = (error: unknown) =>
    needs.broadcast("agent:event", { type: "server", status: "unavailable", message: formatApiError(error) })

  const begin = (): State => {
    const onExit = (handle: ServerHandle, error: Error) => {
      // Compared by handle, not by address: the next server usually gets the same port.
      if (serverState?.status !== "ready" || serverState.handle !== handle) return
      serverState = undefined
      needs.stopEventSubscriptions()
      needs.writeDiagnostic({ event: "sidecar", code: "sidecar-server-exited", level: "error" })
      tellUnavailable(error)
    }
    const cancel = new AbortController()
    const pending = startServer(needs, cancel.signal, onExit).then(
      async (handle) => {
        if (cancel.signal.aborted) {
          await handle.stop()
          throw startCancelled()
        }
        serverState = { status: "ready", handle }
        return handle
      },
      (error: unknown) => {
        if (!cancel.signal.aborted) {
          serverState = undefined
          tellUnavailable(error)
        }
        throw error
      },
    )
    return { status: "starting", pending, cancel }
  }

  const ensureLocalServer = async (page?: Page) => {
    serverState ??= begin()
    const state = serverState
    if (state.status === "starting") tell(page, { type: "server", status: "starting" })
    const handle = state.status === "ready" ? state.handle : await state.pending
    tell(page, { type: "server", status: "ready", url: handle.url })
    return handle
  }

  const stopServer = async () => {
    needs.stopEventSubscriptions()
    const state = serverState
    serverState = undefined
    if (state?.status === "ready") await state.handle.stop()
    if (state?.status === "starting") {
      state.cancel.abort()
      // Its failure goes to those who asked for the server.
      await state.pending.catch(() => {})
    }
  }

  const stopServerWithOtherToken = async (token: string) => {
    if (!serverState || (serverState.status === "ready" && serverState.handle.token === token)) return
    await stopServer()
  }

  return { ensureLocalServer, stopServer, stopServerWithOtherToken }
}
