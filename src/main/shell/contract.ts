/**
 * What the host may ask of the desktop: its window, the page in it, embedded views, dialogs, secrets and child
 * processes. Host logic knows only this file; start-up alone names the layer that implements it.
 */

import type { ShellMode } from "../../bridge/shell-wire.ts"

export type { ShellMode }

/** Removes the listener that was just added. */
export type Unsubscribe = () => void

export interface Shell {
  readonly app: ShellApp
  readonly window: ShellWindow
  readonly pages: ShellPages
  readonly views: ShellViews
  readonly system: ShellSystem
  readonly secrets: ShellSecrets
  readonly child: ShellChildren
}

export interface ShellPaths {
  /** The checkout, or the installed app's folder. */
  readonly root: string
  readonly userData: string
  readonly logs: string
  readonly home: string
}

export interface ShellApp {
  readonly name: string
  readonly version: string
  /** False in a checkout. */
  readonly isPackaged: boolean
  readonly platform: NodeJS.Platform
  readonly paths: ShellPaths
  /** Settled once the window has opened. */
  readonly mode: ShellMode
  /** The origin under which this mode shows the page. */
  readonly origin: string
  /** The address by which a view names the page-annotation script. */
  readonly annotationScriptUrl: string
  /** False when another instance runs; that one's `onSecondStart` is then called. */
  takeLock(onSecondStart: () => void): Promise<boolean>
  /** The first `quit` waits for these; a second one does not. */
  onBeforeQuit(stop: () => void | Promise<void>): void
  quit(): void
  /** Quits, then starts the app again. */
  relaunch(): void
}

export interface WindowEvents {
  closed: []
  "load-failed": [failure: { code: number; description: string; isMainFrame: boolean }]
  gone: [details: { reason: string; exitCode?: number }]
  unresponsive: []
  responsive: []
  "bridge-script-failed": []
  /** The command palette's keys were pressed in this page or in one of its views. */
  "palette-shortcut": [page: ShellPage]
}

/** The one main window. In `tab` mode the operations that steer it do nothing. */
export interface ShellWindow {
  readonly isOpen: boolean
  /** The browser starts at once; its page is let in when `ready` has resolved. */
  open(ready: Promise<unknown>): Promise<void>
  minimize(): Promise<void>
  toggleMaximize(): Promise<void>
  /** Restores a minimised window and brings it forward. */
  focus(): Promise<void>
  /** Never fails: a window that cannot tell is not focused. */
  isFocused(): Promise<boolean>
  close(): Promise<void>
  on<Name extends keyof WindowEvents>(name: Name, listener: (...args: WindowEvents[Name]) => void): Unsubscribe
}

export type RequestHandler = (channel: string, args: unknown[]) => unknown

/** One loaded document of the UI page. A reload destroys it and makes a new one, with a new id. */
export interface ShellPage {
  readonly id: number
  readonly url: string
  readonly isMainFrame: boolean
  readonly isDestroyed: boolean
  /** Sets the one handler of bridge requests. What it returns is the answer, what it throws the failure. */
  onRequest(handler: RequestHandler): void
  /** Skipped for a destroyed page. Pushes and answers keep their order. */
  push(channel: string, payload?: unknown): void
  /** Never called for a page that is destroyed already: look at `isDestroyed` after a wait. */
  onDestroyed(listener: () => void): Unsubscribe
  /** The page's terminal widget has taken that many more characters of the terminal's output. */
  onTerminalAcknowledged(listener: (id: string, characters: number) => void): Unsubscribe
}

export interface ShellPages {
  /** The pages that are not destroyed. */
  all(): ShellPage[]
  /** Called for each new page, before its first request. */
  onPage(listener: (page: ShellPage) => void): Unsubscribe
}

export interface Rectangle {
  x: number
  y: number
  width: number
  height: number
}

/** The in-app browser's views. The page creates and steers them itself, by the shell's own messages. */
export interface ShellViews {
  /** A PNG of the visible part, or of `crop` in the site's own pixels. Nothing for a view that is not this page's. */
  capture(page: ShellPage, viewID: number, crop?: Rectangle): Promise<Uint8Array | undefined>
  clearPartition(page: ShellPage, partition: string): Promise<void>
}

export interface PickOptions {
  title?: string
  defaultPath?: string
}

export interface SaveOptions {
  fileName: string
  filter: { name: string; extensions: string[] }
}

export interface MessageBoxOptions {
  message: string
  detail: string
  /** The first is the default, the second cancels. */
  buttons: [string, string]
}

export interface NotificationOptions {
  title: string
  body: string
  silent?: boolean
}

export interface ShellSystem {
  /** An existing directory, or nothing when the user cancels. */
  pickDirectory(page: ShellPage, options?: PickOptions): Promise<string | undefined>
  pickFile(page: ShellPage, options?: PickOptions): Promise<string | undefined>
  /** Asks where, then writes; a download where the system has no dialog. False when the user cancels. */
  saveFile(page: ShellPage, options: SaveOptions, bytes: Uint8Array): Promise<boolean>
  /** A warning. Answers the index of the chosen button. */
  messageBox(options: MessageBoxOptions): Promise<number>
  /** Opens the system browser. The caller has checked the address with `safeExternalUrl`. */
  openUrl(url: string): Promise<void>
  /** Shows the entry in the system's file manager. */
  reveal(path: string): Promise<void>
  notificationsSupported(): boolean
  notify(page: ShellPage, options: NotificationOptions, onClick: () => void): void
}

/** Small texts in encrypted files (mode 0600); `file` is an absolute path. */
export interface ShellSecrets {
  /** False without a key store: values then live in memory until the app quits. */
  durable(): Promise<boolean>
  /** Nothing for a file that is missing or cannot be decrypted. */
  read(file: string): Promise<string | undefined>
  write(file: string, text: string): Promise<void>
  remove(file: string): Promise<void>
}

export interface ChildEvents {
  message: [message: unknown]
  output: [stream: "stdout" | "stderr", text: string]
  /** The process could not be started or reached. */
  error: [error: Error]
  /** Comes once, also after a failed start. The code is null when there is none. */
  exit: [code: number | null]
}

export interface ShellChild {
  readonly pid: number | undefined
  /** Skipped when the child is gone. */
  post(message: object): void
  kill(signal?: NodeJS.Signals): void
  on<Name extends keyof ChildEvents>(name: Name, listener: (...args: ChildEvents[Name]) => void): Unsubscribe
}

export interface ShellChildren {
  /** The script talks by `process.send` and `process.on("message")`, and must exit on `disconnect`. */
  fork(script: string, options: { cwd: string; env: NodeJS.ProcessEnv }): ShellChild
}
