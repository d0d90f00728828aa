/**
 * What travels on the socket between the bridge script and the shell. Either side may call the other or send it a
 * notice; the bridge's requests and pushes are one call and one notice among the shell's own.
 */

/** `app`: an installed app window. `plain`: a browser's bare window, without views. `tab`: any browser's tab. */
export type ShellMode = "app" | "plain" | "tab"

export interface ShellInfo {
  mode: ShellMode
  /** As Node names it: "linux", "darwin", "win32". */
  platform: string
  websiteUrl?: string
  supportUrl?: string
  /** Set on the development address, where F12 toggles them. */
  developerTools?: true
}

export interface EmbeddedViewOptions {
  /** An http, https or file address. */
  url: string
  partition: string
  /** What `getBrowserAnnotationPreload` answered. */
  pageScript: string
  /** The local project's folder. A file inside it may use all its files; any other only those of its own folder. */
  projectDirectory?: string | undefined
}

/** The name under which a window of our own reaches the page server, whatever its port. */
export const PAGE_HOST = "zodezidez.localhost"
export const SOCKET_PATH = "/bridge"
/** Set before the bridge script on a page that another server delivers. */
export const SOCKET_HOST_GLOBAL = "veltoSocketHost"

/** In a view's isolated world: the function that reports to the shell, and the one by which the shell delivers. */
export const VIEW_REPORT_GLOBAL = "veltoViewReport"
export const VIEW_DELIVER_GLOBAL = "veltoViewDeliver"

export type ViewReport =
  | { type: "message"; name: string; args: unknown[] }
  | { type: "title"; title: string }
  | { type: "favicons"; urls: string[] }
  | { type: "palette-shortcut" }

/** What the page may ask of the host. */
export interface HostCalls {
  request(channel: string, args: unknown[]): unknown
  fetchPicture(url: string): string | undefined
  acknowledgeTerminalOutput(id: string, characters: number): void
  openUrl(url: string): void
  paletteShortcut(): void
  devToolsShortcut(): void
  scriptFailed(): void
  notificationEnded(id: number, clicked: boolean): void
  /** The view waits on `about:blank#<name>`. Answers its id. */
  attachView(name: string, options: EmbeddedViewOptions): number
  loadInView(id: number, url: string): void
  evaluateInView(id: number, expression: string): unknown
  sendToView(id: number, name: string, args: unknown[]): void
  openViewDevTools(id: number): void
}

/** What the host may ask of the page. */
export interface PageCalls {
  /** The first message. The ticket admits this page's next load. */
  welcome(info: ShellInfo, ticket: string): void
  push(channel: string, ...payload: unknown[]): void
  hasFocus(): boolean
  notify(id: number, options: { title: string; body: string; silent?: boolean }): void
  openTab(url: string): void
  askPath(question: { title: string; value: string; problem?: string }): string | undefined
  download(fileName: string, bytes: Uint8Array): void
  clearPartition(partition: string): void
  viewReported(name: string, report: ViewReport): void
  /** Addresses that begin with `siteUrl` stand for the files under `folderUrl`. */
  fileSiteAdded(siteUrl: string, folderUrl: string): void
}
