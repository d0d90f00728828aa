// What the MCP client library asks while it signs in to a server: who we are, where the browser returns to, and which
// credentials there are. The state and the code verifier of a sign-in live as long as its provider.
import { randomBytes } from "node:crypto"
import type { OAuthClientProvider } from "@modelcontextprotocol/sdk/client/auth.js"
import type {
  OAuthClientInformationFull,
  OAuthClientInformationMixed,
  OAuthClientMetadata,
  OAuthTokens,
} from "@modelcontextprotocol/sdk/shared/auth.js"
import type * as McpConfig from "@zodezidez/core/v1/config/mcp"
import type { Effect } from "effect"
import type * as McpAuth from "./auth.ts"
import { OAUTH_CALLBACK_PATH, OAUTH_CALLBACK_PORT } from "./oauth-callback.ts"

/** The credential store for code that runs outside the services' tasks. */
export interface Store {
  readonly auth: McpAuth.Interface
  readonly run: <A>(effect: Effect.Effect<A>) => Promise<A>
}

export interface Callbacks {
  readonly onRedirect: (url: URL) => void
}

export type InvalidateKind = Parameters<NonNullable<OAuthClientProvider["invalidateCredentials"]>>[0]

const now = () => Date.now() / 1000

export const toStoredTokens = (tokens: OAuthTokens): McpAuth.Tokens => ({
  accessToken: tokens.access_token,
  refreshToken: tokens.refresh_token,
  expiresAt: tokens.expires_in ? now() + tokens.expires_in : undefined,
  scope: tokens.scope,
  issuer: tokens.issuer,
})

const fromStoredTokens = (tokens: McpAuth.Tokens): OAuthTokens => ({
  access_token: tokens.accessToken,
  token_type: "Bearer",
  refresh_token: tokens.refreshToken,
  expires_in: tokens.expiresAt === undefined ? undefined : Math.max(0, Math.floor(tokens.expiresAt - now())),
  scope: tokens.scope,
  issuer: tokens.issuer,
})

type ClientInformation = OAuthClientInformationMixed & Partial<OAuthClientInformationFull>

const toStoredClient = (client: ClientInformation): McpAuth.ClientInfo => ({
  clientId: client.client_id,
  clientSecret: client.client_secret,
  clientIdIssuedAt: client.client_id_issued_at,
  clientSecretExpiresAt: client.client_secret_expires_at,
  tokenEndpointAuthMethod: client.token_endpoint_auth_method,
  issuer: client.issuer,
})

const fromStoredClient = (client: McpAuth.ClientInfo): OAuthClientInformationMixed => ({
  client_id: client.clientId,
  client_secret: client.clientSecret,
  token_endpoint_auth_method: client.tokenEndpointAuthMethod,
  issuer: client.issuer,
})

const isExpired = ({ clientSecretExpiresAt }: McpAuth.ClientInfo) =>
  Boolean(clientSecretExpiresAt) && clientSecretExpiresAt! < now()

/** For connections in the background: uses what is stored, and keeps the stored tokens fresh. */
export class McpOAuthProvider implements OAuthClientProvider {
  /** The client that this provider registered. It can't be stored before the tokens while another address is signed in. */
  protected registered: ClientInformation | undefined
  protected readonly name: string
  protected readonly url: string
  protected readonly store: Store
  readonly #settings: McpConfig.OAuth
  readonly #callbacks: Callbacks
  readonly #state = randomBytes(32).toString("hex")
  #codeVerifier: string | undefined
  #offered: McpAuth.Tokens | undefined

  constructor(name: string, url: string, settings: McpConfig.OAuth, callbacks: Callbacks, store: Store) {
    this.name = name
    this.url = url
    this.#settings = settings
    this.#callbacks = callbacks
    this.store = store
  }

  get redirectUrl() {
    const { redirectUri, callbackPort = OAUTH_CALLBACK_PORT } = this.#settings
    return redirectUri ?? `http://127.0.0.1:${callbackPort}${OAUTH_CALLBACK_PATH}`
  }

  get clientMetadata(): OAuthClientMetadata {
    const { clientSecret, scope } = this.#settings
    return {
      redirect_uris: [this.redirectUrl],
      client_name: "ZodezIdez",
      grant_types: ["authorization_code", "refresh_token"],
      response_types: ["code"],
      token_endpoint_auth_method: clientSecret ? "client_secret_post" : "none",
      ...(scope && { scope }),
    }
  }

  state() {
    return this.#state
  }

  protected get configured(): OAuthClientInformationMixed | undefined {
    const { clientId, clientSecret } = this.#settings
    return clientId ? { client_id: clientId, client_secret: clientSecret } : undefined
  }

  async clientInformation(): Promise<OAuthClientInformationMixed | undefined> {
    if (this.configured) return this.configured
    const client = (await this.entry())?.clientInfo
    return client && !isExpired(client) ? fromStoredClient(client) : this.registered
  }

  async saveClientInformation(client: OAuthClientInformationMixed) {
    // The library hands a configured client back once a server has accepted it. It has its place in the configuration.
    if (this.configured) return
    this.registered = client
    await this.store.run(this.store.auth.updateClientInfo(this.name, toStoredClient(client), this.url))
  }

  async tokens(): Promise<OAuthTokens | undefined> {
    this.#offered = (await this.entry())?.tokens
    return this.#offered && fromStoredTokens(this.#offered)
  }

  async saveTokens(tokens: OAuthTokens) {
    const { auth, run } = this.store
    await run(auth.updateTokens(this.name, toStoredTokens(tokens), this.url))
    if (!this.registered || (await this.entry())?.clientInfo) return
    await run(auth.updateClientInfo(this.name, toStoredClient(this.registered), this.url))
  }

  redirectToAuthorization(url: URL) {
    this.#callbacks.onRedirect(url)
  }

  saveCodeVerifier(codeVerifier: string) {
    this.#codeVerifier = codeVerifier
  }

  codeVerifier() {
    if (!this.#codeVerifier) throw new Error(`No code verifier saved for MCP server: ${this.name}`)
    return this.#codeVerifier
  }

  async invalidateCredentials(kind: InvalidateKind) {
    if (kind === "all" || kind === "client") this.registered = undefined
    const { auth, run } = this.store
    const entry = await this.entry()
    // Another process may have refreshed the tokens since the library got those that were refused.
    if (!entry || entry.tokens?.accessToken !== this.#offered?.accessToken) return
    if (kind === "all") await run(auth.remove(this.name))
    if (kind === "client") await run(auth.set(this.name, { ...entry, clientInfo: undefined }))
    if (kind === "tokens") await run(auth.set(this.name, { ...entry, tokens: undefined }))
  }

  /** What is stored for this very address. */
  protected entry() {
    return this.store.run(this.store.auth.getForUrl(this.name, this.url))
  }
}

/** For a sign-in that a user has started: the stored credentials stay as they are until it has succeeded. */
export class McpOAuthPendingProvider extends McpOAuthProvider {
  #tokens: OAuthTokens | undefined

  override async clientInformation() {
    return this.configured ?? this.registered
  }

  override async saveClientInformation(client: OAuthClientInformationMixed) {
    this.registered = client
  }

  override async tokens() {
    return this.#tokens
  }

  override async saveTokens(tokens: OAuthTokens) {
    this.#tokens = tokens
  }

  override async invalidateCredentials(kind: InvalidateKind) {
    if (kind === "all" || kind === "client") this.registered = undefined
    if (kind === "all" || kind === "tokens") this.#tokens = undefined
  }

  /** Stores the sign-in in place of whatever there was under the server's name. */
  async commit() {
    if (!this.#tokens) return
    const clientInfo = !this.configured && this.registered ? toStoredClient(this.registered) : undefined
    const entry = { tokens: toStoredTokens(this.#tokens), clientInfo }
    await this.store.run(this.store.auth.set(this.name, entry, this.url))
  }
}
