// The values of a script that are no plain data. Each wraps what the host has, so that a script holds no host object.
import type { Fiber } from "effect"

/** Inherits nothing, so no name leads from it to the host. */
export type DataObject = Record<string, unknown>

export const dataObject = (): DataObject => Object.create(null)

export const isObject = (value: unknown): value is object => typeof value === "object" && value !== null

export const isDataObject = (value: unknown): value is DataObject =>
  isObject(value) && Object.getPrototypeOf(value) === null

/** The host's `Object.entries` and `Object.values` take seconds for a large object, and no time-out stops them. */
export const entriesOf = (object: object) =>
  Object.keys(object).map((key) => [key, (object as DataObject)[key]] as const)

export const blockedMemberNames: ReadonlySet<unknown> = new Set(["__proto__", "constructor", "prototype"])

export const isBlockedMember = (name: unknown) => blockedMemberNames.has(name)

/** Counts as data inside a script, and is converted when it leaves. */
export abstract class SandboxValue {}

/** Can be held, passed and perhaps called, but never becomes data. */
export abstract class OpaqueReference {}

export const isSandboxValue = (value: unknown): boolean => value instanceof SandboxValue

export const isRuntimeReference = (value: unknown): boolean =>
  value instanceof SandboxValue || value instanceof OpaqueReference

export class SandboxDate extends SandboxValue {
  readonly time: number
  constructor(time: number) {
    super()
    this.time = time
  }
}

export class SandboxRegExp extends SandboxValue {
  readonly regex: RegExp
  constructor(pattern: string, flags: string) {
    super()
    this.regex = new RegExp(pattern, flags)
  }
}

export class SandboxMap extends SandboxValue {
  readonly map: Map<unknown, unknown>
  constructor(entries: Iterable<readonly [unknown, unknown]> = []) {
    super()
    this.map = new Map(entries)
  }
}

export class SandboxSet extends SandboxValue {
  readonly set: Set<unknown>
  constructor(members: Iterable<unknown> = []) {
    super()
    this.set = new Set(members)
  }
}

export class SandboxURLSearchParams extends SandboxValue {
  readonly params: URLSearchParams
  constructor(params: URLSearchParams) {
    super()
    this.params = params
  }
}

export class SandboxURL extends SandboxValue {
  readonly url: URL
  readonly searchParams: SandboxURLSearchParams
  constructor(url: URL) {
    super()
    this.url = url
    this.searchParams = new SandboxURLSearchParams(url.searchParams)
  }
}

export type Outcome =
  | { readonly status: "fulfilled"; readonly value: unknown }
  | { readonly status: "failed"; readonly error: unknown }
  | { readonly status: "cancelled" }

/** Has either the fiber of a tool call, or an outcome from the start. */
export class SandboxPromise extends OpaqueReference {
  fiber: Fiber.Fiber<unknown, unknown> | undefined
  readonly immediate: Outcome | undefined
  /** It has lost a race. */
  interrupted = false
  constructor(immediate?: Outcome) {
    super()
    this.immediate = immediate
  }
}

/** `tools`, or a path below it. Whether something is there shows when it is called or listed. */
export class ToolReference extends OpaqueReference {
  readonly path: ReadonlyArray<string>
  constructor(path: ReadonlyArray<string>) {
    super()
    this.path = path
  }
}

export const isoText = (time: number) => (Number.isFinite(time) ? new Date(time).toISOString() : null)
