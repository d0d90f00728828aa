// Where a browser tab is and where it is going: its address, a project launch under way, the last failed load. It
// knows nothing of the embedded page, and reports every change to the tab's record.
import { tick } from "svelte"
import type { BrowserTarget } from "../../../bridge/records/chat.ts"
import { sameWorkspace, type WorkspaceTarget } from "../../../bridge/records/workspace.ts"
import { toBridgeBrowserTarget } from "../../chat-state/browser/browser-open-tracker.svelte.ts"
import { toasts } from "../../kit/toast/toasts.svelte.ts"
import { projectNameFromDirectory } from "../../state/app/projects.ts"
import { desktopApi } from "../../state/desktop-api.ts"
import { errorMessage } from "../../state/errors.ts"
import { Latest } from "../../state/latest.ts"
import type { BrowserTab } from "../tabs/tab.ts"
import { acceptPageUrl, normalizeAddress, typedAddressUrl } from "./address.ts"

export interface BrowserSettings extends Pick<BrowserTab, "url" | "target" | "autoLaunch"> {
  /** The tab is on screen. */
  open?: boolean
  projectWorkspace?: WorkspaceTarget
  projectDirectory?: string
  update: (patch: Partial<Omit<BrowserTab, "id" | "kind">>) => void
}

interface NavigationOptions {
  /** The page is to load `loadUrl`, also when that has not changed. */
  onNavigate: () => void
}

/** How the tab came to its address. "custom" is the user's own choice, which no automatic launch replaces. */
type Origin = "" | "custom" | "external" | "project"

export const createBrowserNavigation = (options: NavigationOptions) => new BrowserNavigation(options)

class BrowserNavigation {
  /** The page on show, as last observed or asked for. */
  currentUrl = $state("")
  /** The last address asked for; the page's own navigations leave it alone. */
  loadUrl = $state("")
  /** The text of the address field. */
  address = $state("")
  launchState = $state<"idle" | "starting" | "unavailable">("idle")
  launchMessage = $state("")
  pageError = $state.raw<{ message: string; url: string }>()
  readonly #options: NavigationOptions
  readonly #launches = new Latest()
  #settings: BrowserSettings | undefined
  #origin: Origin = ""
  #launchWorkspace: WorkspaceTarget | undefined

  constructor(options: NavigationOptions) {
    this.#options = options
  }

  configure(settings: BrowserSettings) {
    const before = this.#settings
    this.#settings = settings
    const { url = "", target, autoLaunch, open, projectWorkspace, projectDirectory } = settings
    const tabUrl = acceptPageUrl(url) || normalizeAddress(url)

    // During a launch the record still names the page from before it.
    const isOutdated = (target && autoLaunch) || (this.launchState === "starting" && settings.url === before?.url)
    if (tabUrl && tabUrl !== this.currentUrl && !isOutdated) this.#navigate(tabUrl, "external")

    if (before && before.projectDirectory !== projectDirectory) {
      this.#launchWorkspace = undefined
      if (!url) this.#clear()
    }

    if (!autoLaunch || !open || !projectDirectory || this.#origin === "custom") return
    this.#update({ autoLaunch: false })
    if (target || !url) {
      this.#clear()
      if (projectWorkspace) void this.#launch(projectWorkspace, target)
    } else if (tabUrl) {
      this.#update({ url: tabUrl, target: undefined })
    }
  }

  submitAddress() {
    const url = typedAddressUrl(this.address)
    if (url) this.#choose(url)
    return url
  }

  finishAddressEdit() {
    if (this.currentUrl) this.address = this.currentUrl
  }

  async openExternal() {
    try {
      if (this.currentUrl) await desktopApi.openExternal(this.currentUrl)
    } catch (error) {
      toasts.error(errorMessage(error, "Не удалось открыть внешний браузер"))
    }
  }

  failPageLoad(message: string, failedUrl = "") {
    const url = acceptPageUrl(failedUrl) || this.currentUrl || this.address
    this.currentUrl = url
    this.address = url
    this.#origin = ""
    this.#setLaunch("idle")
    this.pageError = { message, url }
    this.#update({ url })
  }

  retryPageLoad() {
    if (!this.pageError) return ""
    const { url } = this.pageError
    this.#choose(url)
    return url
  }

  observePageUrl(observed: string, { replaceAddress }: { replaceAddress: boolean }) {
    const url = acceptPageUrl(observed)
    if (!url) return
    this.currentUrl = url
    if (replaceAddress) this.address = url
    this.#origin ||= "external"
    if (this.pageError?.url !== url) this.clearPageError()
    this.#setLaunch("idle")
    this.#update({ url })
  }

  observePageTitle(title: string) {
    if (title.trim()) this.#update({ title: title.trim() })
  }

  observePageFavicons(urls: readonly string[]) {
    const faviconUrl = urls.find(Boolean)
    if (faviconUrl) this.#update({ faviconUrl })
  }

  clearPageError() {
    this.pageError = undefined
  }

  resetLaunch() {
    this.#setLaunch("idle")
    this.clearPageError()
  }

  destroy() {
    this.#launches.invalidate()
  }

  async #launch(workspace: WorkspaceTarget, target: BrowserTarget | undefined) {
    const isLatest = this.#launches.begin()
    this.#launchWorkspace = workspace
    this.#setLaunch("starting", "Открываю проект…")
    const fallback = normalizeAddress(target?.kind === "url" ? target.url : (this.#settings?.url ?? ""))
    await tick()
    if (!isLatest()) return
    try {
      const answer = await desktopApi.openProjectBrowser({ workspace, target: target && toBridgeBrowserTarget(target) })
      const { projectWorkspace, projectDirectory: directory = "" } = this.#settings ?? {}
      const isOurs = [projectWorkspace, this.#launchWorkspace].some((ours) => ours && sameWorkspace(ours, workspace))
      if (!isLatest() || !isOurs) return
      if (answer.status !== "ready") return this.#failLaunch(answer.message)
      const url = acceptPageUrl(answer.url) || fallback
      if (!url) return this.#failLaunch("Не удалось определить URL проекта")
      this.#navigate(url, "project")
      this.#update({ directory, url, target: answer.target, title: projectNameFromDirectory(directory) })
    } catch (error) {
      if (isLatest()) this.#failLaunch(errorMessage(error, "Не удалось запустить проект"))
    }
  }

  #failLaunch(message: string) {
    this.#clear()
    this.#setLaunch("unavailable", message)
  }

  /** The user's own choice. Only a site becomes the tab's target: the host launches no `file:` address. */
  #choose(url: string) {
    this.#navigate(url, "custom")
    this.#update(normalizeAddress(url) ? { url, target: { kind: "url", url, source: "manual" } } : { url })
  }

  #navigate(url: string, origin: Origin) {
    // A launch that answers late must not take the user away from a newer address.
    this.#launches.invalidate()
    this.#show(url, origin)
    this.#options.onNavigate()
  }

  #clear() {
    this.#show("", "")
  }

  #show(url: string, origin: Origin) {
    this.currentUrl = url
    this.loadUrl = url
    this.address = url
    this.#origin = origin
    this.resetLaunch()
  }

  #setLaunch(state: this["launchState"], message = "") {
    this.launchState = state
    this.launchMessage = message
  }

  #update: BrowserSettings["update"] = (patch) => this.#settings?.update(patch)
}
