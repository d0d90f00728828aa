// What a custom loader is: it looks at a provider before the registry takes it in, and says whether the provider works
// without further set-up, which options it needs, and how its models are taken from the SDK object.

import { own } from "@zodezidez/core/util/merge"
import type * as Credential from "../../auth/credential.ts"
import type * as Config from "../../config/config.ts"
import type { Variables } from "../../env/index.ts"
import type { Info, Model } from "../record.ts"
import type { LanguageModel, Options, SDK } from "../sdk/object.ts"

export interface Setup {
  readonly config: Config.Info
  /** The instance's environment. */
  readonly env: Variables
  /** What the user stored for the provider. */
  readonly credential: Credential.Info | undefined
}

export type GetModel = (sdk: SDK, modelID: string, options: Options, model: Model) => LanguageModel

export interface Result {
  /** The provider enters the registry without a key, a stored credential or a configuration. */
  readonly autoload: boolean
  readonly options?: Options
  /** Without it, the SDK object's default constructor makes the model. */
  readonly getModel?: GetModel
  /** Values for the placeholders of the base address. */
  readonly vars?: (options: Options) => Readonly<Record<string, string>>
}

/** May change the provider in place. */
export type Loader = (provider: Info, setup: Setup) => Result

/** The first value that is there and not empty. */
export const first = (...values: ReadonlyArray<unknown>): string | undefined =>
  values.find((value): value is string => typeof value === "string" && value !== "")

export const apiCredential = ({ credential }: Setup) => (credential?.type === "api" ? credential : undefined)

export const configured = ({ config }: Setup, id: string): Options => own(config.provider, id)?.options ?? {}
