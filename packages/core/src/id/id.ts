// Prefixed identifiers of the records that people and clients name: a short prefix for the kind, an underscore, and
// the body that every identifier has.
import * as Body from "@zodezidez/schema/identifier"

const prefixes = {
  job: "job",
  event: "evt",
  session: "ses",
  message: "msg",
  permission: "per",
  question: "que",
  part: "prt",
  pty: "pty",
  tool: "tool",
  workspace: "wrk",
} as const

export type Kind = keyof typeof prefixes
export type Direction = "ascending" | "descending"

/** The operations over one maker of bodies, whose counter keeps its identifiers of one millisecond in order. */
export const make = (body: ReturnType<typeof Body.generator>) => {
  const create = (prefix: string, direction: Direction, timestamp?: number | null) =>
    `${prefix}_${body(direction === "descending", timestamp ?? undefined)}`

  /** A new identifier of a kind, or the given one when it belongs to the kind. */
  const of = (direction: Direction) => (kind: Kind, given?: string) => {
    const prefix = prefixes[kind]
    if (!given) return create(prefix, direction)
    if (!given.startsWith(prefix)) throw new Error(`ID ${given} does not start with ${prefix}`)
    return given
  }

  return { create, ascending: of("ascending"), descending: of("descending") }
}

export const { create, ascending, descending } = make(Body.create)

/** When an ascending identifier was made, in milliseconds modulo 2^36, after which the time field repeats. */
export const timestamp = (id: string) => {
  const start = id.indexOf("_") + 1
  return Math.floor(Number.parseInt(id.slice(start, start + 12), 16) / 4096)
}
