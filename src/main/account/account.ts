// The host's client of the account service and the only holder of the account token. Reads take the token from their
// caller, who thereby knows which one to reject when the answer is 401.
import type {
  AccountModel,
  AuthEvent,
  AuthStatus,
  UsageDailyRequest,
  UsageReport,
} from "../../bridge/records/account.ts"
import type { ShellSecrets } from "../shell/contract.ts"
import { isUnauthorized } from "../util/http-error.ts"
import { createHostFingerprint, getInstallationIdentifier, readMachineIdentifier } from "./device-identifier.ts"
import { type InboxNeeds, InboxPollingService } from "./inbox.ts"
import type { Authorization } from "./loopback-authorization.ts"
import { getVeltoModels, type ModelLimit, modelLimitsOf } from "./models.ts"
import { getVeltoProfileForToken } from "./profile.ts"
import { type AccountService, isExplained } from "./request.ts"
import { createSignIn } from "./sign-in.ts"
import { createTranscriber } from "./speech.ts"
import { type Companion, createTokenStore } from "./token-store.ts"
import { darIduzeZezavEdudo } from "./usage.ts"

type SignInListener = (token: string) => Promise<void> | void

export interface Account {
  /** The agent servers' `ZODEZIDEZ_GATEWAY_URL`. */
  readonly gatewayUrl: string
  readonly inbox: InboxPollingService

  /** Empty when signed out. */
  getVeltoToken(): Promise<string>
  hasVeltoSession(): Promise<boolean>
  authStatus(): Promise<AuthStatus>

  /** Returns once the browser was asked to open; the outcome is an auth event. */
  startVeltoSignIn(): Promise<void>
  stopVeltoSignIn(): void
  /** The listener is awaited before a new token is saved: the time to stop servers that hold another one. */
  onSignIn(listener: SignInListener): void
  /** Signs out. */
  clearVeltoToken(): Promise<void>
  /** After a 401: signs out if `token` is still the stored one, and answers whether it was. */
  rejectToken(token: string): Promise<boolean>

  getVeltoModels(token: string, signal?: AbortSignal): Promise<AccountModel[]>
  /** For the start of an agent server, which does without them after any failure. */
  getModelLimits(signal?: AbortSignal): Promise<ModelLimit[]>
  darIduzeZezavEdudo(token: string, request: UsageDailyRequest): Promise<UsageReport>
  transcribeSpeech(token: string, audio: Uint8Array): Promise<string>
  getHostFingerprint(): Promise<string | undefined>
}

export interface AccountNeeds {
  readonly service: AccountService
  readonly secrets: ShellSecrets
  readonly userData: string
  /** Takes the user to the page of a sign-in. A failure cancels it. */
  readonly openSignIn: (authorization: Authorization) => Promise<void>
  readonly sendAuthEvent: (event: AuthEvent) => void
  readonly inbox: Pick<InboxNeeds, "publish" | "openExternal" | "safeExternalUrl">
  readonly companion?: Companion | undefined
}

export const createAccount = (needs: AccountNeeds): Account => {
  const { service, userData, sendAuthEvent } = needs
  const store = createTokenStore(needs.secrets, userData, needs.companion)
  const signInListeners: SignInListener[] = []

  const signIn = createSignIn({
    service,
    sendAuthEvent,
    open: needs.openSignIn,
    adopt: async (token, ended) => {
      ended.throwIfAborted()
      await Promise.all(signInListeners.map((listener) => listener(token)))
      await store.save(token, ended)
    },
  })

  const announceSignOut = () => {
    inbox.clear()
    sendAuthEvent({ type: "auth:changed", authenticated: false })
  }

  const clearVeltoToken = async () => {
    signIn.reset()
    await store.clear()
    announceSignOut()
  }

  const rejectToken = async (token: string) => {
    if (!(await store.clearIfStored(token))) return false
    signIn.reset()
    announceSignOut()
    return true
  }

  const inbox = new InboxPollingService({
    ...needs.inbox,
    url: `${service.api}/inbox`,
    getToken: store.get,
    clearToken: rejectToken,
  })

  const readAuthStatus = async (): Promise<AuthStatus> => {
    const token = await store.get()
    if (!token) {
      const error = signIn.latestError() || (await store.problem())
      return { authenticated: false, ...(error && { error }) }
    }
    let status: AuthStatus
    try {
      status = { authenticated: true, profile: await getVeltoProfileForToken(service, token) }
    } catch (error) {
      if (isUnauthorized(error) && (await rejectToken(token))) return { authenticated: false, error: error.message }
      // An account service that can't be reached does not sign the user out.
      status = { authenticated: true, ...(isExplained(error) && { error: error.message }) }
    }
    // After a sign-in or sign-out meanwhile, this is the status of an account that has gone.
    return token === (await store.get()) ? status : readAuthStatus()
  }

  let authStatusLoad: Promise<AuthStatus> | undefined
  const authStatus = () => {
    authStatusLoad ??= readAuthStatus().finally(() => {
      authStatusLoad = undefined
    })
    return authStatusLoad
  }

  return {
    gatewayUrl: service.api,
    inbox,
    getVeltoToken: store.get,
    hasVeltoSession: async () => (await store.get()) !== "",
    authStatus,
    startVeltoSignIn: signIn.startVeltoSignIn,
    stopVeltoSignIn: signIn.stopVeltoSignIn,
    onSignIn: (listener) => void signInListeners.push(listener),
    clearVeltoToken,
    rejectToken,
    getVeltoModels: (token, signal) => getVeltoModels(service, token, signal),
    getModelLimits: async (signal) => modelLimitsOf(await getVeltoModels(service, await store.get(), signal)),
    darIduzeZezavEdudo: (token, request) => darIduzeZezavEdudo(service, store, token, request),
    transcribeSpeech: createTranscriber(service),
    getHostFingerprint: createHostFingerprint(readMachineIdentifier, () => getInstallationIdentifier(userData)),
  }
}
