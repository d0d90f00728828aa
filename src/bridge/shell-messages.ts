/**
 * The shell's own messages as the page sees them, published as `window.veltoShell`. They share the bridge's socket
 * but are no bridge channels. Only the page and the bridge script import this file.
 */

import type { EmbeddedViewOptions, ShellInfo } from "./shell-wire.ts"

export type { EmbeddedViewOptions, ShellInfo, ShellMode } from "./shell-wire.ts"

export interface VeltoShell {
  /** The shell's first message. */
  info(): Promise<ShellInfo>
  /** An http or https picture as a `data:` address; nothing when it cannot be had. Never fails. */
  fetchPicture(url: string): Promise<string | undefined>
  /** Tells the host that the terminal widget has taken that many more characters. */
  acknowledgeTerminalOutput(id: string, characters: number): void
  /** Puts a view into `container`, which it fills. Only in `app` mode; elsewhere it throws. */
  createView(container: HTMLElement, options: EmbeddedViewOptions): EmbeddedView
}

export interface EmbeddedViewEvents {
  "loading-started": []
  "navigation-started": [event: { url: string; isMainFrame: boolean; isInPlace: boolean }]
  /** A load was committed, or the address changed within the document. */
  navigated: [event: { url: string; isMainFrame: boolean }]
  "document-ready": []
  "loading-stopped": []
  /** Code -3 is an aborted load. A view that the host refuses fails here too. */
  "load-failed": [event: { url: string; isMainFrame: boolean; code: number; description: string }]
  "title-updated": [title: string]
  /** Addresses as the site names them: pass one to `fetchPicture`. */
  "favicon-updated": [urls: string[]]
  /** From the page script. */
  message: [name: string, ...args: unknown[]]
}

/**
 * One site inside the page, with pop-ups and every permission refused. It is an ordinary element: menus may be drawn
 * over it and it may be hidden (but not captured under `display: none`). Moving it in the document ends it.
 */
export interface EmbeddedView {
  /** The id for `captureBrowserScreenshot`, once the host has admitted the view. */
  contentsID(): Promise<number>
  url(): string
  title(): string
  load(url: string): Promise<void>
  back(): Promise<void>
  forward(): Promise<void>
  navigationState(): Promise<{ canGoBack: boolean; canGoForward: boolean; zoomFactor: number }>
  reload(options?: { ignoreCache?: boolean }): Promise<void>
  setZoom(factor: number): Promise<void>
  /** Marks the next match; a changed text starts from the top. Answers whether there is one. */
  find(text: string): Promise<boolean>
  stopFinding(): Promise<void>
  /** Runs an expression in the site's top frame and answers its (awaited) JSON value. */
  evaluate(expression: string): Promise<unknown>
  /** To the page script; the arguments are JSON values. */
  send(name: string, ...args: unknown[]): Promise<void>
  openDevTools(): Promise<void>
  on<Name extends keyof EmbeddedViewEvents>(
    name: Name,
    listener: (...args: EmbeddedViewEvents[Name]) => void,
  ): () => void
  dispose(): void
}

declare global {
  interface Window {
    /** Absent where the page is shown without the bridge script, as in component tests. */
    readonly veltoShell?: VeltoShell
  }
}
