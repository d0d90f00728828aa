// Whether the user is signed in, and what lives only while they are: the profile, the app controller, the inbox
// message and the release note.
import type { AccountProfile, AuthEvent, AuthStatus } from "../../../bridge/records/account.ts"
import { toasts } from "../../kit/toast/toasts.svelte.ts"
import { accountProfile } from "../../state/account-profile.svelte.ts"
import { AppController } from "../../state/app/app-controller.ts"
import { desktopApi } from "../../state/desktop-api.ts"
import { errorMessage } from "../../state/errors.ts"
import { Latest } from "../../state/latest.ts"
import { unsavedEdits } from "../../state/unsaved-edits.svelte.ts"
import { Inbox } from "../inbox/inbox.svelte.ts"
import { ReleaseNotice } from "../release-notes/release-notice.svelte.ts"

const refreshIntervalMs = 120_000

export class AccountSession {
  state = $state<"undecided" | "signed-in" | "signed-out">("undecided")
  /** The user was sent to the browser, and the host has not told the outcome yet. */
  signingIn = $state(false)
  /** A sign-in was completed in this window. */
  justSignedIn = $state(false)
  /** Why the user is not signed in, or can't use the stored sign-in. */
  error = $state("")
  controller = $state.raw(this.#newController())
  /** A sign-out that would stop chats at work, and waits for the user's word. */
  pendingSignOut = $state.raw<() => void>()
  readonly inbox = new Inbox()
  readonly releaseNotice = new ReleaseNotice()
  readonly #checks = new Latest()
  readonly #attempts = new Latest()
  #profileRefresh: Promise<void> | undefined

  /** Returns the function that ends it. */
  start() {
    const stopAuthEvents = desktopApi.onAuthEvent((event) => this.#applyEvent(event))
    const stopInboxEvents = desktopApi.onInboxEvent((state) => this.inbox.apply(state))
    const timer = setInterval(this.refresh, refreshIntervalMs)
    void this.inbox.load()
    void this.#check()
    return () => {
      clearInterval(timer)
      stopAuthEvents()
      stopInboxEvents()
      this.#checks.invalidate()
      // The page is going: nobody is left to tell.
      desktopApi.cancelSignIn().catch(() => {})
      this.controller.destroy()
    }
  }

  signIn = async () => {
    const isNewest = this.#attempts.begin()
    this.error = ""
    this.signingIn = true
    try {
      await desktopApi.signIn()
    } catch (error) {
      if (isNewest()) this.#endAttempt(errorMessage(error))
    }
  }

  signOut = () => {
    if (this.controller.runningChats.length === 0) return this.#signOut()
    this.pendingSignOut = () => {
      this.stay()
      this.#signOut()
    }
  }

  stay = () => {
    this.pendingSignOut = undefined
  }

  /** Brings balance and models up to date while somebody can see them. */
  refresh = () => {
    if (this.state !== "signed-in" || document.visibilityState !== "visible") return
    this.#refreshProfile()
    void this.controller.refreshModels({ silent: true })
  }

  /** The host's "auth:changed" does the rest. */
  #signOut() {
    unsavedEdits.guard(() => {
      desktopApi.signOut().catch((error) => toasts.error(errorMessage(error, "Не удалось выйти")))
    })
  }

  #newController(): AppController {
    return new AppController({ onProfileRefreshRequested: () => this.#refreshProfile() })
  }

  #applyEvent(event: AuthEvent) {
    if (event.type === "auth:error") return this.#endAttempt(event.message)
    if (!event.authenticated) return this.#leave()
    this.#endAttempt("")
    this.justSignedIn = true
    void this.#check()
  }

  #endAttempt(error: string) {
    this.signingIn = false
    this.error = error
  }

  async #check() {
    const isNewest = this.#checks.begin()
    const status = await desktopApi
      .getAuthStatus()
      .catch((error): AuthStatus => ({ authenticated: false, error: errorMessage(error) }))
    if (!isNewest()) return
    if (status.authenticated) this.#enter(status.profile)
    else this.#leave()
    this.error = status.error ?? ""
    if (status.authenticated) toasts.error(this.error)
  }

  #enter(profile: AccountProfile | undefined) {
    if (this.state === "signed-out") this.controller = this.#newController()
    accountProfile.current = profile
    this.state = "signed-in"
    void this.controller.initialize()
    void this.inbox.load()
    void this.releaseNotice.load()
  }

  #leave() {
    this.#checks.invalidate()
    this.state = "signed-out"
    this.error = ""
    this.signingIn = false
    accountProfile.current = undefined
    this.stay()
    this.controller.destroy()
    // The edits have gone with the session, and a question about them too.
    unsavedEdits.keep()
    this.inbox.clear()
    this.releaseNotice.clear()
  }

  #refreshProfile() {
    if (this.state !== "signed-in") return
    const sameSession = this.#checks.watch()
    this.#profileRefresh ??= desktopApi
      .getAuthStatus()
      .then(({ authenticated, profile }) => {
        if (sameSession() && authenticated && profile) accountProfile.current = profile
      })
      // The last profile stays until the next refresh.
      .catch(() => {})
      .finally(() => {
        this.#profileRefresh = undefined
      })
  }
}
