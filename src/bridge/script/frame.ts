/** The browser's element for a site inside an installed app, as far as the shell uses it. */

export interface FrameEvent extends Event {
  url: string
  isTopLevel: boolean
  code: number
  reason: string
  request: { deny(): void }
  window: { discard(): void }
}

export interface Frame extends HTMLElement {
  src: string
  back(): Promise<unknown>
  forward(): Promise<unknown>
  reload(): void
  canGoBack(): Promise<boolean>
  canGoForward(): Promise<boolean>
  getZoom(): Promise<number>
  setZoom(factor: number): Promise<void>
  clearData(options: { since: number }, types: Record<string, boolean>): Promise<void>
}

export const onFrame = (frame: Frame, name: string, listener: (event: FrameEvent) => void) =>
  frame.addEventListener(name, listener as EventListener)

/** A frame that refuses every permission and new window, and a promise of its blank page. */
export function mountFrame(parent: Element, partition: string, name: string) {
  const frame = document.createElement("controlledframe") as Frame
  frame.setAttribute("partition", partition)
  frame.style.cssText = "display: flex; width: 100%; height: 100%"
  onFrame(frame, "permissionrequest", (event) => event.request.deny())
  onFrame(frame, "newwindow", (event) => event.window.discard())
  frame.src = `about:blank#${name}`
  const blank = new Promise<unknown>((resolve) => frame.addEventListener("loadstop", resolve, { once: true }))
  parent.append(frame)
  return { frame, blank }
}

const STORED_DATA = [
  "cache",
  "cookies",
  "sessionCookies",
  "persistentCookies",
  "fileSystems",
  "indexedDB",
  "localStorage",
]

/** Only an element of a partition can clear it. */
export async function clearPartition(partition: string) {
  const { frame, blank } = mountFrame(document.body, partition, "clearing")
  frame.style.cssText = "position: fixed; width: 1px; height: 1px; visibility: hidden"
  try {
    await blank
    await frame.clearData({ since: 0 }, Object.fromEntries(STORED_DATA.map((type) => [type, true])))
  } finally {
    frame.remove()
  }
}
