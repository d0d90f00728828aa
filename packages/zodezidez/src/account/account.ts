// Signs the user in to the maker's account service, keeps the access tokens fresh, and asks for what an organisation
// gives its members.
import * as Protocol from "@zodezidez/core/account/protocol"
import * as Platform from "@zodezidez/core/effect/app-node-platform"
import * as LayerNode from "@zodezidez/core/effect/layer-node"
import { serviceUse } from "@zodezidez/core/effect/service-use"
import { withTransientReadRetry } from "@zodezidez/core/util/effect-http-client"
import { Cache, Clock, Context, Duration, Effect, Fiber, Layer, type Schema } from "effect"
import { HttpClient, HttpClientRequest } from "effect/http"
import * as AccountRepo from "./repo.ts"
import { decode, get, post, send, sendOk } from "./requests.ts"
import {
  AccessToken,
  type Account,
  type AccountError,
  type AccountID,
  type AccountRepoError,
  AccountServiceError,
  Login,
  type Org,
  type OrgID,
  PollDenied,
  PollError,
  PollExpired,
  PollPending,
  type PollResult,
  PollSlow,
  PollSuccess,
} from "./schema.ts"
import { normalizeServerUrl } from "./url.ts"

export * from "./schema.ts"

export interface AccountOrgs {
  readonly account: Account
  readonly orgs: ReadonlyArray<Org>
}

export interface Interface extends Pick<AccountRepo.Interface, "active" | "list" | "use"> {
  /** The access token of an account, refreshed when it is due; nothing for an unknown account. */
  readonly token: (accountID: AccountID) => Effect.Effect<AccessToken | undefined, AccountError>
  readonly orgs: (accountID: AccountID) => Effect.Effect<ReadonlyArray<Org>, AccountError>
  /** An account whose organisations can't be fetched has none here. */
  readonly orgsByAccount: () => Effect.Effect<ReadonlyArray<AccountOrgs>, AccountRepoError>
  readonly activeOrg: () => Effect.Effect<{ account: Account; org: Org } | undefined, AccountError>
  /** When the active account goes, the first organisation of another becomes active. */
  readonly remove: (accountID: AccountID) => Effect.Effect<void, AccountRepoError>
  /** The configuration that an organisation publishes for its members. */
  readonly config: (
    accountID: AccountID,
    orgID: OrgID,
  ) => Effect.Effect<Readonly<Record<string, Schema.Json>> | undefined, AccountError>
  readonly login: (server: string) => Effect.Effect<Login, AccountError>
  /** Asks once whether the user has approved. The caller keeps to the pause that the login names. */
  readonly poll: (login: Login) => Effect.Effect<PollResult, AccountError>
}

export class Service extends Context.Service<Service, Interface>()("@zodezidez/Account") {}

/** A token that expires this soon, in milliseconds, is refreshed before it is used. */
export const eagerRefreshThreshold = Duration.toMillis("5 minutes")

const isFresh = ({ token_expiry }: AccountRepo.AccountRow, now: number) =>
  token_expiry !== null && token_expiry > now + eagerRefreshThreshold

const unapproved = (code: string): PollResult => {
  switch (code) {
    case "authorization_pending":
      return new PollPending()
    case "slow_down":
      return new PollSlow()
    case "expired_token":
      return new PollExpired()
    case "access_denied":
      return new PollDenied()
    default:
      return new PollError({ cause: code })
  }
}

export const make = Effect.gen(function* () {
  const repo = yield* AccountRepo.Service
  const http = yield* HttpClient.HttpClient
  const readHttp = withTransientReadRetry(http)

  const fetchUser = (server: string, token: AccessToken) =>
    Effect.flatMap(sendOk(get(`${server}/api/user`, token), readHttp), decode(Protocol.User))
  const fetchOrgs = (server: string, token: AccessToken) =>
    Effect.flatMap(sendOk(get(`${server}/api/orgs`, token), readHttp), decode(Protocol.Orgs))

  const refresh = Effect.fnUntraced(function* (accountID: AccountID) {
    const row = yield* repo.getRow(accountID)
    if (!row) return yield* new AccountServiceError({ message: "Account not found during token refresh" })
    const now = yield* Clock.currentTimeMillis
    if (isFresh(row, now)) return AccessToken.make(row.access_token)

    const request = post(`${row.url}/auth/device/token`, Protocol.tokenRefreshRequest(row.refresh_token))
    const answer = yield* Effect.flatMap(sendOk(request, http), decode(Protocol.TokenRefresh))
    yield* repo.persistToken({
      accountID,
      accessToken: answer.access_token,
      refreshToken: answer.refresh_token,
      expiry: now + Duration.toMillis(answer.expires_in),
    })
    return answer.access_token
  })

  // Keeps nothing: it lets those who ask at the same time share one refresh.
  const refreshes = yield* Cache.make({ capacity: Number.POSITIVE_INFINITY, timeToLive: 0, lookup: refresh })

  /**
   * The service may take back the old tokens as soon as it answers, so the new ones are stored even when the caller no
   * longer waits for them.
   */
  const refreshed = (accountID: AccountID) =>
    Cache.get(refreshes, accountID).pipe(Effect.forkDetach({ startImmediately: true }), Effect.flatMap(Fiber.join))

  /** An account's service and a token that it accepts now. */
  const access = Effect.fnUntraced(function* (accountID: AccountID) {
    const row = yield* repo.getRow(accountID)
    if (!row) return undefined
    const isUsable = isFresh(row, yield* Clock.currentTimeMillis)
    return { url: row.url, token: isUsable ? AccessToken.make(row.access_token) : yield* refreshed(accountID) }
  })

  const orgs: Interface["orgs"] = Effect.fn("Account.orgs")(function* (accountID) {
    const account = yield* access(accountID)
    return account ? yield* fetchOrgs(account.url, account.token) : []
  })

  const orgsByAccount: Interface["orgsByAccount"] = Effect.fn("Account.orgsByAccount")(function* () {
    return yield* Effect.forEach(
      yield* repo.list(),
      (account) =>
        orgs(account.id).pipe(
          Effect.orElseSucceed((): ReadonlyArray<Org> => []),
          Effect.map((orgs) => ({ account, orgs })),
        ),
      { concurrency: 3 },
    )
  })

  return Service.of({
    active: repo.active,
    list: repo.list,
    use: repo.use,
    orgs,
    orgsByAccount,
    token: Effect.fn("Account.token")(function* (accountID) {
      return (yield* access(accountID))?.token
    }),
    activeOrg: Effect.fn("Account.activeOrg")(function* () {
      const account = yield* repo.active()
      if (!account?.active_org_id) return undefined
      const org = (yield* orgs(account.id)).find(({ id }) => id === account.active_org_id)
      return org && { account, org }
    }),
    remove: Effect.fn("Account.remove")(function* (accountID) {
      const active = yield* repo.active()
      yield* repo.remove(accountID)
      if (active?.id !== accountID) return
      const next = (yield* orgsByAccount()).find(({ orgs }) => orgs.length > 0)
      if (next) yield* repo.use(next.account.id, next.orgs[0]!.id)
    }),
    config: Effect.fn("Account.config")(function* (accountID, orgID) {
      const account = yield* access(accountID)
      if (!account) return undefined
      const request = get(`${account.url}/api/config`, account.token).pipe(
        HttpClientRequest.setHeader("x-org-id", orgID),
      )
      const response = yield* send(request, readHttp)
      if (response.status === 404) return undefined
      if (response.status < 200 || response.status > 299) {
        const cause = new Error(`${request.method} ${request.url} answered ${response.status}`)
        return yield* new AccountServiceError({ message: "Account service operation failed", cause })
      }
      return (yield* decode(Protocol.RemoteConfig)(response)).config
    }),
    login: Effect.fn("Account.login")(function* (text) {
      const server = normalizeServerUrl(text)
      const request = post(`${server}/auth/device/code`, { client_id: Protocol.clientId })
      const answer = yield* Effect.flatMap(sendOk(request, http), decode(Protocol.DeviceAuth))
      return new Login({
        code: answer.device_code,
        user: answer.user_code,
        url: server + answer.verification_uri_complete,
        server,
        expiry: answer.expires_in,
        interval: answer.interval,
      })
    }),
    poll: Effect.fn("Account.poll")(function* ({ code, server }) {
      const request = post(`${server}/auth/device/token`, Protocol.deviceTokenRequest(code))
      const answer = yield* Effect.flatMap(send(request, http), decode(Protocol.DeviceToken))
      if ("error" in answer) return unapproved(answer.error)

      const token = answer.access_token
      const [user, [org]] = yield* Effect.all([fetchUser(server, token), fetchOrgs(server, token)], { concurrency: 2 })
      yield* repo.persistAccount({
        id: user.id,
        email: user.email,
        url: server,
        accessToken: token,
        refreshToken: answer.refresh_token,
        expiry: (yield* Clock.currentTimeMillis) + Duration.toMillis(answer.expires_in),
        orgID: org?.id,
      })
      return new PollSuccess({ email: user.email })
    }),
  })
})

export const layer = Layer.effect(Service, make)
export const node = LayerNode.make({ service: Service, layer, deps: [AccountRepo.node, Platform.httpClient] })
export const use = serviceUse(Service)
