// Drives a tab's embedded page and follows its events: loading, history, zoom and captures. The address itself is the
// navigation's, and the picking of elements the annotation's.
import type { BrowserRect } from "../../../bridge/records/browser.ts"
import type { EmbeddedView } from "../../../bridge/shell-messages.ts"
import { Frame } from "../../chat-state/frame.ts"
import { toasts } from "../../kit/toast/toasts.svelte.ts"
import { desktopApi } from "../../state/desktop-api.ts"
import { errorMessage } from "../../state/errors.ts"
import { Latest } from "../../state/latest.ts"
import { PageAnnotation } from "./annotation/page-annotation.svelte.ts"
import { collectFavicons } from "./favicons.ts"
import { createBrowserNavigation } from "./navigation.svelte.ts"

export type EmbeddedPage = EmbeddedView

const ABORTED = -3
const LATE_FAVICON_MS = 300
const LOAD_FAILURE = "Не удалось открыть страницу"
const NO_HISTORY = { canGoBack: false, canGoForward: false, zoomFactor: 1 }

export class BrowserPage {
  documentReady = $state(false)
  history = $state.raw(NO_HISTORY)
  /** A move back or forward is under way. */
  moving = $state(false)
  editingAddress = $state(false)
  #view = $state.raw<EmbeddedPage>()
  #loading = $state(false)
  /** The view goes on naming the last page that did load. */
  #failedUrl = ""
  #lateFavicons: ReturnType<typeof setTimeout> | undefined
  readonly #hasViews: () => boolean
  readonly #historyReads = new Latest()
  readonly #refreshing = new Frame(() => void this.#refreshHistory())

  readonly navigation = createBrowserNavigation({ onNavigate: () => this.#load() })
  readonly annotation = new PageAnnotation({
    send: async (name, ...args) => this.#view?.send(name, ...args),
    capture: (crop) => this.capture(crop),
  })

  /** Where the shell has no views, addresses go to the system's browser. */
  constructor(hasViews: () => boolean) {
    this.#hasViews = hasViews
  }

  get loading() {
    return this.#loading && this.navigation.currentUrl !== ""
  }

  /** Takes a view that was made for `navigation.loadUrl`, and answers the way to end it. */
  connect(view: EmbeddedPage) {
    this.#view = view
    const subscriptions = [
      view.on("loading-started", () => this.#setLoading(true)),
      view.on("navigation-started", ({ url, isMainFrame, isInPlace }) => {
        if (!isMainFrame) return
        if (isInPlace) return this.#arrive(url)
        this.#leaveDocument()
        this.#setLoading(true)
      }),
      view.on("navigated", ({ url, isMainFrame }) => isMainFrame && this.#arrive(url)),
      view.on("document-ready", () => {
        this.documentReady = true
        this.annotation.ping()
        this.#observe(view.url())
      }),
      view.on("loading-stopped", () => {
        this.moving = false
        this.#setLoading(false)
        if (this.#failedUrl) return
        this.#observe(view.url())
        this.#collectFavicons(view)
      }),
      view.on("load-failed", ({ url, isMainFrame, code, description }) => {
        if (!isMainFrame) return
        this.moving = false
        if (code !== ABORTED) this.fail(description, url || view.url())
      }),
      view.on("title-updated", (title) => this.navigation.observePageTitle(title)),
      view.on("favicon-updated", (urls) => this.navigation.observePageFavicons(urls)),
      view.on("message", (name, ...args) => this.annotation.receive(name, args)),
    ]
    return () => {
      for (const unsubscribe of subscriptions) unsubscribe()
      this.#view = undefined
      this.#failedUrl = ""
      this.history = NO_HISTORY
      this.#leaveDocument()
      this.#historyReads.invalidate()
      this.#refreshing.cancel()
      clearTimeout(this.#lateFavicons)
      view.dispose()
    }
  }

  move(direction: "back" | "forward") {
    this.moving = true
    this.#request((view) => view[direction]())
  }

  reload(options?: { ignoreCache: boolean }) {
    if (this.navigation.pageError && !options) this.navigation.retryPageLoad()
    else this.#request((view) => view.reload(options))
  }

  fail(description: string, url: string) {
    this.moving = false
    this.#failedUrl = url
    this.#setLoading(false)
    this.navigation.failPageLoad(description || LOAD_FAILURE, url)
  }

  setZoom(zoomFactor: number) {
    this.#historyReads.invalidate()
    this.history = { ...this.history, zoomFactor }
    this.#view?.setZoom(zoomFactor).catch(report)
  }

  /** An empty text ends the search. */
  find(text: string) {
    // A page that is between two documents has nothing to find.
    void (text ? this.#view?.find(text) : this.#view?.stopFinding())?.catch(() => {})
  }

  openDevTools() {
    this.#view?.openDevTools().catch(report)
  }

  /** As a PNG. */
  async capture(crop?: BrowserRect) {
    if (!this.#view || !this.documentReady) throw new Error("Браузер ещё загружается")
    const screenshot = await desktopApi.captureBrowserScreenshot(await this.#view.contentsID(), crop)
    if (!screenshot) throw new Error("Не удалось снять скриншот страницы")
    const base64 = screenshot.dataUrl.slice(screenshot.dataUrl.indexOf(",") + 1)
    return Uint8Array.from(atob(base64), (character) => character.charCodeAt(0))
  }

  #load() {
    if (!this.#hasViews()) return void this.navigation.openExternal()
    const url = this.navigation.loadUrl
    this.#loading = true
    this.#request((view) => ((this.#failedUrl || view.url()) === url ? view.reload() : view.load(url)))
  }

  #request(load: (view: EmbeddedPage) => Promise<void>) {
    const view = this.#view
    if (!view) return
    this.navigation.clearPageError()
    this.#setLoading(true)
    load(view).catch((error) => view === this.#view && this.fail(errorMessage(error), this.navigation.currentUrl))
  }

  #arrive(url: string) {
    this.moving = false
    this.#failedUrl = ""
    // The page is there, also when it was this very address that failed before.
    this.navigation.clearPageError()
    this.#observe(url)
  }

  #leaveDocument() {
    this.documentReady = false
    this.annotation.leaveDocument()
  }

  #observe(url: string) {
    this.#refreshing.request()
    this.navigation.observePageUrl(url, { replaceAddress: !this.editingAddress })
  }

  #setLoading(loading: boolean) {
    this.#loading = loading
    this.#refreshing.request()
  }

  async #refreshHistory() {
    const isLatest = this.#historyReads.begin()
    // A view that the host refused has no history, and has reported its failure already.
    const history = (await this.#view?.navigationState().catch(() => undefined)) ?? NO_HISTORY
    if (isLatest()) this.history = { ...history, zoomFactor: Math.round(history.zoomFactor * 100) / 100 }
  }

  #collectFavicons(view: EmbeddedPage) {
    const collect = () => collectFavicons(view).then((urls) => this.navigation.observePageFavicons(urls))
    void collect()
    clearTimeout(this.#lateFavicons)
    this.#lateFavicons = setTimeout(collect, LATE_FAVICON_MS)
  }
}

const report = (error: unknown) => toasts.error(errorMessage(error))
