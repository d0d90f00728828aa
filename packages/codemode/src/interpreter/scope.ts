// The names that a script can see at one place: those of a block, and through its parent those around it.
import type { Node } from "acorn"
import { failure } from "./errors.ts"

interface Binding {
  readonly mutable: boolean
  /** False for a parameter that has not got its argument yet. */
  readonly initialized: boolean
  value: unknown
}

export class Scope {
  readonly #parent: Scope | undefined
  /** Most blocks declare nothing. */
  #bindings: Map<string, Binding> | undefined

  constructor(parent?: Scope) {
    this.#parent = parent
  }

  resolveBinding(name: string) {
    for (let scope: Scope | undefined = this; scope; scope = scope.#parent) {
      const binding = scope.#bindings?.get(name)
      if (binding) return binding
    }
  }

  declare(name: string, value: unknown, mutable: boolean, node?: Node) {
    this.#bindings ??= new Map()
    if (this.#bindings.get(name)?.initialized) throw failure(`Identifier '${name}' has already been declared.`, node)
    this.#bindings.set(name, { mutable, initialized: true, value })
  }

  reserve(name: string) {
    this.#bindings ??= new Map()
    this.#bindings.set(name, { mutable: true, initialized: false, value: undefined })
  }

  getIdentifierValue(name: string, node: Node) {
    const { initialized, value } = this.#require(name, node)
    if (!initialized) throw failure(`Cannot access '${name}' before initialization.`, node).as("ReferenceError")
    return value
  }

  setIdentifierValue(name: string, value: unknown, node: Node) {
    const binding = this.#require(name, node)
    if (!binding.mutable) throw failure(`Cannot assign to constant '${name}'.`, node).as("TypeError")
    binding.value = value
    return value
  }

  /** The same names and values in bindings of their own, so that closures keep those of their turn of a loop. */
  copy() {
    const copy = new Scope(this.#parent)
    for (const [name, { value, mutable }] of this.#bindings ?? []) copy.declare(name, value, mutable)
    return copy
  }

  #require(name: string, node: Node) {
    const binding = this.resolveBinding(name)
    if (!binding) throw failure(`Unknown identifier '${name}'.`, node).as("ReferenceError")
    return binding
  }
}
