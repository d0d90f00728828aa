/** The page's one list of short notices. Any screen adds to it; `ToastViewport` draws it. */

export type ToastKind = "success" | "warning" | "error" | "info"

export interface Toast {
  readonly id: string
  readonly kind: ToastKind
  readonly message: string
}

const MAX_TOASTS = 4
const LIFETIME_MS = 5000
const ERROR_LIFETIME_MS = 8000

export class ToastStore {
  /** So many pixels at the window's right are kept free, as long as the rest is wide enough. */
  keptFree = $state(0)
  #items = $state.raw<readonly Toast[]>([])
  // Changes start from this plain twin, so that an effect which raises a toast does not come to depend on the list.
  #latest: readonly Toast[] = []
  #leftOut = ""

  get items(): readonly Toast[] {
    return this.#items
  }

  success = (message: string): void => this.#add("success", message)
  warning = (message: string): void => this.#add("warning", message)
  error = (message: string): void => this.#add("error", message)
  info = (message: string): void => this.#add("info", message)

  dismiss = (id: string): void => {
    this.#replace(this.#latest.filter((toast) => toast.id !== id))
  }

  /** For a screen that says this itself, in full view: until the returned function is called, no toast repeats it. */
  leaveOut = (message: string) => {
    this.#leftOut = message.trim()
    this.#replace(this.#latest.filter((toast) => toast.message !== this.#leftOut))
    return () => {
      this.#leftOut = ""
    }
  }

  /**
   * Several requests may fail for one reason, which is then said once. The new notice takes the place of the old one, so
   * that the user sees it come: it may be about another attempt.
   */
  #add(kind: ToastKind, text: string): void {
    const message = text.trim()
    if (!message || message === this.#leftOut) return
    const id = crypto.randomUUID()
    const others = this.#latest.filter((toast) => toast.kind !== kind || toast.message !== message)
    this.#replace([...others, { id, kind, message }].slice(-MAX_TOASTS))
    setTimeout(() => this.dismiss(id), kind === "error" ? ERROR_LIFETIME_MS : LIFETIME_MS)
  }

  #replace(items: readonly Toast[]): void {
    this.#latest = items
    this.#items = items
  }
}

export const toasts = new ToastStore()
