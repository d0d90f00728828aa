// The one road from a page to the host: every request passes the guard and then reaches its channel's handler.
import type { Push, RequestChannel } from "../../bridge/channels.ts"
import type { Shell } from "../shell/contract.ts"
import { assertTrustedPage } from "./guard.ts"
import type { Handler, Handlers } from "./handler.ts"

/** Call it before the window opens: it serves the pages that appear from now on. */
export const registerIpc = (shell: Pick<Shell, "app" | "pages">, areas: readonly Handlers[]) => {
  const handlers = new Map<string, Handler<RequestChannel>>()
  for (const [channel, handler] of areas.flatMap((area) => Object.entries(area))) {
    if (handlers.has(channel)) throw new Error(`The channel "${channel}" has two handlers`)
    handlers.set(channel, handler)
  }

  shell.pages.onPage((page) =>
    page.onRequest((channel, args) => {
      assertTrustedPage(shell, page)
      const handler = handlers.get(channel)
      if (!handler) throw new Error("IPC-запрос отклонён: неизвестный канал")
      return handler({ page }, ...args)
    }),
  )
}

/** Pushes to every page, whichever of them caused the news. */
export const broadcaster =
  (shell: Pick<Shell, "pages">): Push =>
  (channel, ...payload) => {
    for (const page of shell.pages.all()) page.push(channel, ...payload)
  }
