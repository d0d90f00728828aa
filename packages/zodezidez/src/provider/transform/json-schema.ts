// JSON Schema as the rewriters read it: a tree of plain records that came from outside.
import { isPlainObject } from "@zodezidez/core/util/merge"

export type Node = Readonly<Record<string, unknown>>

export const isNode: (value: unknown) => value is Node = isPlainObject

const COMBINERS = ["anyOf", "oneOf", "allOf"]

/** The schema says what it is through others. */
export const hasCombiner = (node: Node) => COMBINERS.some((keyword) => Array.isArray(node[keyword]))
