// Amazon Bedrock enters the registry as soon as there is any sign of AWS credentials.
import {
  credentialChain,
  DEFAULT_REGION,
  MANTLE,
  resolveModelID,
  selectMantleModel,
} from "@zodezidez/core/provider/bedrock"
import { shareKey } from "@zodezidez/core/provider/shared-key"
import { apiCredential, configured, first, type Loader } from "./loader.ts"

export const amazonBedrock: Loader = (_, setup) => {
  const { env } = setup
  const options = configured(setup, "amazon-bedrock")
  // The configuration outranks the environment here and for the profile, and the region is settled
  // even if neither names one.
  const region = first(options.region, env.AWS_REGION) ?? DEFAULT_REGION
  const profile = first(options.profile, env.AWS_PROFILE)
  // Called without a stored key too, because that call withdraws a key which an earlier load had
  // put into the process environment.
  const key = shareKey("AWS_BEARER_TOKEN_BEDROCK", apiCredential(setup)?.key) || options.apiKey
  const { AWS_CONTAINER_CREDENTIALS_RELATIVE_URI: relative, AWS_CONTAINER_CREDENTIALS_FULL_URI: full } = process.env
  if (!first(profile, env.AWS_ACCESS_KEY_ID, key, env.AWS_WEB_IDENTITY_TOKEN_FILE, relative, full)) {
    return { autoload: false }
  }
  const baseURL = options.endpoint ?? options.baseURL
  // With a key, no credential chain is passed on, so the two ways to sign in don't compete.
  return {
    autoload: true,
    options: { region, ...(!key && { credentialProvider: credentialChain(profile) }), ...(baseURL && { baseURL }) },
    vars: (current) => ({ AWS_REGION: first(current.region) ?? region }),
    // A region in the options given at the call outranks the one found at load.
    getModel: (sdk, id, current, model) =>
      model.api.npm === MANTLE
        ? selectMantleModel(sdk, id)
        : sdk.languageModel(resolveModelID(id, first(current.region) ?? region)),
  }
}
