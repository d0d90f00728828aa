// The registry of integrations as plugins edit it: each with its ways to connect, and the code behind its sign-ins.
import type { OAuth } from "@zodezidez/schema/credential"
import type {
  EnvMethod,
  ID,
  Inputs,
  KeyMethod,
  Method,
  MethodID,
  OAuthMethod,
  Ref,
} from "@zodezidez/schema/integration"
import type { Effect, Scope } from "effect"
import type { Records } from "../state/records.ts"
import type { Mutable } from "../state.ts"

type Tokens = Effect.Effect<OAuth, unknown>

/** A sign-in that has begun. It ends by itself, or with the code that the user is shown. */
export type Authorization = { readonly url: string; readonly instructions: string } & (
  | { readonly mode: "auto"; readonly callback: Tokens }
  | { readonly mode: "code"; readonly callback: (code: string) => Tokens }
)

export interface OAuthImplementation {
  readonly integrationID: ID
  readonly method: OAuthMethod
  /** What it opens in its scope is released when the attempt ends. */
  readonly authorize: (inputs: Inputs) => Effect.Effect<Authorization, unknown, Scope.Scope>
  readonly refresh?: ((value: OAuth) => Tokens) | undefined
  readonly label?: ((value: OAuth) => string | undefined) | undefined
}

export type Implementation =
  OAuthImplementation | { readonly integrationID: ID; readonly method: KeyMethod | EnvMethod }

export interface Entry {
  readonly ref: Mutable<Ref>
  methods: ReadonlyArray<Method>
  readonly implementations: Map<MethodID, OAuthImplementation>
}

export type Value = Map<ID, Entry>

export interface Draft extends Records<ID, Mutable<Ref>> {
  readonly method: {
    readonly list: (id: ID) => ReadonlyArray<Method>
    /** Takes the place of the method of the same type, for OAuth of the same id. */
    readonly update: (implementation: Implementation) => void
    readonly remove: (id: ID, method: Method) => void
  }
}

const slot = (method: Method) => (method.type === "oauth" ? `oauth:${method.id}` : method.type)

export const draft = (entries: Value): Draft => {
  const ensure = (id: ID) => {
    const entry = entries.get(id) ?? { ref: { id, name: id }, methods: [], implementations: new Map() }
    entries.set(id, entry)
    return entry
  }
  return {
    list: () => Array.from(entries.values(), ({ ref }) => ref),
    get: (id) => entries.get(id)?.ref,
    update: (id, change) => {
      const { ref } = ensure(id)
      change(ref)
      ref.id = id
    },
    remove: (id) => void entries.delete(id),
    method: {
      list: (id) => entries.get(id)?.methods ?? [],
      update: (implementation) => {
        const { integrationID, method } = implementation
        const entry = ensure(integrationID)
        const index = entry.methods.findIndex((each) => slot(each) === slot(method))
        entry.methods = index < 0 ? [...entry.methods, method] : entry.methods.toSpliced(index, 1, method)
        if ("authorize" in implementation) entry.implementations.set(implementation.method.id, implementation)
      },
      remove: (id, method) => {
        const entry = entries.get(id)
        if (!entry) return
        entry.methods = entry.methods.filter((each) => slot(each) !== slot(method))
        if (method.type === "oauth") entry.implementations.delete(method.id)
      },
    },
  }
}
