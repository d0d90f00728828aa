// The model providers that there are, and how the user signs in to them.
import { optional } from "@zodezidez/schema/base"
import { Schema } from "effect"
import * as HttpApiEndpoint from "effect/http-api/HttpApiEndpoint"
import * as HttpApiGroup from "effect/http-api/HttpApiGroup"
import * as OpenApi from "effect/http-api/OpenApi"
import * as ProviderAuth from "../../provider/auth.ts"
import * as Provider from "../../provider/provider.ts"
import { describe, instanceApi, WorkspaceRoutingQuery } from "../declaration.ts"

/**
 * Declares the contract for listing model providers and signing in to one by OAuth. A client reads
 * the providers and their auth methods, posts to authorize for a URL and method, and then posts to
 * callback under the same provider ID. Both sign-in steps take their path, query and error from
 * `signIn`, so a client handles failures of either in one way.
 */
const query = WorkspaceRoutingQuery

/**
 * One class covers five failures, all sent with status 400, so a client tells them apart by
 * `name`. `data` must be there, but each of its fields is optional: { name: "BadRequest", data: {}
 * } passes, and a reader can't count on a message.
 */
export class ProviderAuthError extends Schema.Error<ProviderAuthError>("ProviderAuthError")(
  {
    name: Schema.Literals([
      "BadRequest",
      "ProviderAuthOauthMissing",
      "ProviderAuthOauthCodeMissing",
      "ProviderAuthOauthCallbackFailed",
      "ProviderAuthValidationFailed",
    ]),
    data: Schema.Struct({
      providerID: optional(Schema.String),
      field: optional(Schema.String),
      message: optional(Schema.String),
      kind: optional(Schema.String),
    }),
  },
  { httpApiStatus: 400 },
) {}

/**
 * The provider ID is a plain string, so decoding the path doesn't check that such a provider
 * exists.
 */
const signIn = { params: { providerID: Schema.String }, query, error: ProviderAuthError }

/**
 * authorize may succeed with null, so a client must check for it before it reads a URL. The two
 * reading routes take no provider ID and cover all providers at once, which is why they declare no
 * ProviderAuthError.
 */
export const ProviderApi = instanceApi(
  HttpApiGroup.make("provider")
    .annotateMerge(OpenApi.annotations({ title: "provider", description: "Experimental HttpApi provider routes." }))
    .add(
      HttpApiEndpoint.get("list", "/provider", {
        query,
        success: Provider.ListResult.annotate({ description: "List of providers" }),
      }).annotateMerge(
        describe(
          "provider.list",
          "List providers",
          "Get a list of all available AI providers, including both available and connected ones.",
        ),
      ),
      HttpApiEndpoint.get("auth", "/provider/auth", {
        query,
        success: ProviderAuth.Methods.annotate({ description: "Provider auth methods" }),
      }).annotateMerge(
        describe(
          "provider.auth",
          "Get provider auth methods",
          "Retrieve available authentication methods for all AI providers.",
        ),
      ),
      HttpApiEndpoint.post("authorize", "/provider/:providerID/oauth/authorize", {
        ...signIn,
        payload: ProviderAuth.AuthorizeInput,
        success: Schema.NullOr(ProviderAuth.ProviderAuthAuthorization).annotate({
          description: "Authorization URL and method",
        }),
      }).annotateMerge(
        describe(
          "provider.oauth.authorize",
          "Start OAuth authorization",
          "Start the OAuth authorization flow for a provider.",
        ),
      ),
      HttpApiEndpoint.post("callback", "/provider/:providerID/oauth/callback", {
        ...signIn,
        payload: ProviderAuth.CallbackInput,
        success: Schema.Boolean.annotate({ description: "OAuth callback processed successfully" }),
      }).annotateMerge(
        describe(
          "provider.oauth.callback",
          "Handle OAuth callback",
          "Handle the OAuth callback from a provider after user authorization.",
        ),
      ),
    ),
)
