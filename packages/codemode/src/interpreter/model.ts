// What the interpreter's files share: the form of a piece of evaluation, the state of a run, and the values that stand
// for functions.
import type * as ES from "acorn"
import type { Effect, Scope as Lifetime, Semaphore } from "effect"
import type { CodeModeToolRuntime } from "../tool-runtime.ts"
import { OpaqueReference, type SandboxPromise } from "../values.ts"
import type { Scope } from "./scope.ts"

/**
 * A piece of evaluation, driven by `slices.ts`. It yields nothing to give way to the event loop, a `Wait` to get the
 * result of an effect, or another task to have it run one call deeper. An Effect for each node is three times slower.
 */
export interface Task<A = unknown> extends Generator<Task | Wait | undefined, A, any> {}

export class Wait {
  readonly effect: Effect.Effect<unknown, never, Lifetime.Scope>
  constructor(effect: Wait["effect"]) {
    this.effect = effect
  }
}

export function* wait<A>(effect: Effect.Effect<A, never, Lifetime.Scope>): Task<A> {
  return yield new Wait(effect)
}

/** How a statement ends when the next one is not to run. */
export type Completion = undefined | "break" | "continue" | { readonly returned: unknown }

/** One run. Statements, expressions and the library call each other through it. */
export interface Interpreter {
  readonly tools: CodeModeToolRuntime
  readonly callPermits: Semaphore.Semaphore
  /** The tool calls whose outcome nobody has asked for. */
  readonly pendingSettlements: Set<SandboxPromise>
  /** The value of the latest expression statement, which is that of a script without `return`. */
  lastValue: unknown
  readonly log: (entry: string) => void
  /** The slice is used up: the caller yields. */
  readonly isDue: () => boolean
  readonly evaluateExpression: (node: ES.AnyNode, scope: Scope) => Task
  readonly evaluateStatement: (node: ES.AnyNode, scope: Scope) => Task<Completion>
  /** To be yielded, not delegated to, so that a script's recursion takes none of the host's stack. */
  readonly invokeFunction: (callee: CodeModeFunction, args: ReadonlyArray<unknown>) => Task
}

/** Travels up an optional chain that has met null or undefined. No variable ever holds it. */
export const OptionalShortCircuit = Symbol("OptionalShortCircuit")

export class CodeModeFunction extends OpaqueReference {
  readonly parameters: ReadonlyArray<ES.Pattern>
  readonly body: ES.Function["body"]
  readonly scope: Scope
  constructor({ params, body }: ES.Function, scope: Scope) {
    super()
    this.parameters = params
    this.body = body
    this.scope = scope
  }
}

abstract class NamedReference extends OpaqueReference {
  readonly name: string
  constructor(name: string) {
    super()
    this.name = name
  }
}

// The kinds differ only in what calls and member reads make of them; the tag tells them apart for the type checker.
export class GlobalNamespace extends NamedReference {
  declare readonly tag: "namespace"
}
export class PromiseNamespace extends OpaqueReference {
  declare readonly tag: "promise"
}
export class PromiseMethodReference extends NamedReference {
  declare readonly tag: "promise method"
}
export class CoercionFunction extends NamedReference {
  declare readonly tag: "coercion"
}
export class UriFunction extends NamedReference {
  declare readonly tag: "uri"
}
export class ErrorConstructorReference extends NamedReference {
  declare readonly tag: "error"
}

export class GlobalMethodReference extends NamedReference {
  readonly namespace: string
  constructor(namespace: string, name: string) {
    super(name)
    this.namespace = namespace
  }
}

/** A method, bound to the value that it was read from. */
export class IntrinsicReference extends NamedReference {
  readonly receiver: unknown
  constructor(receiver: unknown, name: string) {
    super(name)
    this.receiver = receiver
  }
}
