// What a custom loader is: it looks at a provider before the registry takes it in, and says whether the provider works
// without further set-up, which options it needs, and how its models are taken from the SDK object.

import type { LanguageModel, Options, SDK } from "@zodezidez/core/provider/sdk/object"
import { own } from "@zodezidez/core/util/merge"
import type * as Credential from "../../auth/credential.ts"
import type * as Config from "../../config/config.ts"
import type { Variables } from "../../env/index.ts"
import type { Info, Model } from "../record.ts"

export interface Setup {
  readonly config: Config.Info
  /** The instance's environment. */
  readonly env: Variables
  /** What the user stored for the provider. */
  readonly credential: Credential.Info | undefined
  /** The instance's. */
  readonly directory: string
}

export type GetModel = (
  sdk: SDK,
  modelID: string,
  options: Options,
  model: Model,
) => LanguageModel | Promise<LanguageModel>

export interface Result {
  /** The provider enters the registry without a key, a stored credential or a configuration. */
  readonly autoload: boolean
  readonly options?: Options
  /** Without it, the SDK object's default constructor makes the model. */
  readonly getModel?: GetModel
  /** Values for the placeholders of the base address. */
  readonly vars?: (options: Options) => Readonly<Record<string, string>>
  /** Finds models that the catalogue does not know. */
  readonly discoverModels?: () => Promise<ReadonlyArray<Model>>
}

/** May change the provider in place. */
export type Loader = (provider: Info, setup: Setup) => Result

export { first } from "@zodezidez/core/provider/sdk/object"

/** A provider that lacks something says so when one of its models is used. */
export const unusable = (message: string): Result => ({
  autoload: false,
  getModel: () => {
    throw new Error(message)
  },
})

export const apiCredential = ({ credential }: Setup) => (credential?.type === "api" ? credential : undefined)

export const configured = ({ config }: Setup, id: string): Options => own(config.provider, id)?.options ?? {}
