// The real app controller over the in-page host, started, and ended with the test.
import { onTestFinished } from "vitest"
import { toasts } from "../kit/toast/toasts.svelte.ts"
import { AppController } from "../state/app/app-controller.ts"
import type { AppControllerOptions } from "../state/app/app-parts.ts"
import { hiddenProjectKeys, pinnedChatKeys, pinnedProjectKeys } from "../state/stored-keys.ts"
import type { TestDesktop } from "./desktop.ts"

/** With `open`, that listed chat is opened. */
export async function startApp(
  desktop: TestDesktop,
  { open, ...options }: AppControllerOptions & { open?: string } = {},
) {
  for (const keys of [pinnedProjectKeys, pinnedChatKeys, hiddenProjectKeys]) keys.reset()
  for (const { id } of toasts.items) toasts.dismiss(id)
  const app = new AppController(options)
  onTestFinished(async () => {
    app.destroy()
    await answered()
  })
  await app.initialize()
  if (open) await app.openChat(desktop.agent(open).chat)
  await answered()
  return app
}

/** The in-page host answers in microtasks, so after one task every call that is not held has its answer. */
export function answered() {
  const { port1, port2 } = new MessageChannel()
  return new Promise<void>((resolve) => {
    port1.onmessage = () => resolve()
    port2.postMessage(undefined)
  })
}

export const shownToasts = () => toasts.items.map(({ message }) => message)
