// How a plugin signs its user in to a model provider, and what it may add to the provider.
import type { Model, Provider } from "./model.js"

export type Credential =
  | { readonly type: "api"; readonly key: string; readonly metadata?: Readonly<Record<string, string>> | undefined }
  | {
      readonly type: "oauth"
      readonly refresh: string
      readonly access: string
      /** Epoch milliseconds. */
      readonly expires: number
      readonly accountId?: string | undefined
      readonly enterpriseUrl?: string | undefined
    }
  | { readonly type: "wellknown"; readonly key: string; readonly token: string }

/** The prompt applies only when an earlier answer equals the value, or differs from it. */
export interface PromptCondition {
  readonly key: string
  readonly op: "eq" | "neq"
  readonly value: string
}

export interface TextPrompt {
  readonly type: "text"
  readonly key: string
  readonly message: string
  readonly placeholder?: string | undefined
  readonly when?: PromptCondition | undefined
  /** Gives what is wrong with the answer. */
  validate?(answer: string): string | undefined
}

export interface SelectPrompt {
  readonly type: "select"
  readonly key: string
  readonly message: string
  readonly options: ReadonlyArray<{
    readonly label: string
    readonly value: string
    readonly hint?: string | undefined
  }>
  readonly when?: PromptCondition | undefined
}

export type Prompt = TextPrompt | SelectPrompt

/** The answers to a method's prompts, by their keys. */
export type Answers = Readonly<Record<string, string>>

export type ApiKeyResult =
  | { readonly type: "failed" }
  | {
      readonly type: "success"
      readonly key: string
      readonly metadata?: Readonly<Record<string, string>> | undefined
      readonly provider?: string | undefined
    }

export type OAuthResult =
  | ApiKeyResult
  | {
      readonly type: "success"
      readonly refresh: string
      readonly access: string
      /** Epoch milliseconds. */
      readonly expires: number
      readonly provider?: string | undefined
      readonly accountId?: string | undefined
      readonly enterpriseUrl?: string | undefined
    }

/** A sign-in that has begun: the user goes on at `url`. */
export type Authorization = { readonly url: string; readonly instructions: string } & (
  | {
      /** Completes by itself. */
      readonly method: "auto"
      callback(): Promise<OAuthResult>
    }
  | {
      /** The user brings back a code. */
      readonly method: "code"
      callback(code: string): Promise<OAuthResult>
    }
)

interface Method {
  readonly label: string
  readonly prompts?: ReadonlyArray<Prompt> | undefined
}

export interface OAuthMethod extends Method {
  readonly type: "oauth"
  authorize(answers?: Answers): Authorization | Promise<Authorization>
}

export interface ApiKeyMethod extends Method {
  readonly type: "api"
  authorize?(answers?: Answers): ApiKeyResult | Promise<ApiKeyResult>
}

export type AuthMethod = OAuthMethod | ApiKeyMethod

export interface AuthHook {
  /** The id of the provider. Of several plugins for one provider, the methods of the last are offered. */
  readonly provider: string
  readonly methods: ReadonlyArray<AuthMethod>
  /** Gives options for the provider's SDK package. Called when a credential is stored. */
  loader?(
    getAuth: () => Promise<Credential | undefined>,
    provider: Provider,
  ): Record<string, any> | undefined | Promise<Record<string, any> | undefined>
}

export interface ProviderHook {
  readonly id: string
  /** Gives the models that take the place of the provider's own. */
  models?(
    provider: Provider,
    context: { readonly auth?: Credential | undefined },
  ): Record<string, Model> | Promise<Record<string, Model>>
}
