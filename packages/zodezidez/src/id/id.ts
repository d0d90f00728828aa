// The agent server's own identifiers: those of the core package, with a counter of their own.
import * as Identifier from "@zodezidez/core/id/id"
import { generator } from "@zodezidez/schema/identifier"

export { type Direction, type Kind, timestamp } from "@zodezidez/core/id/id"
export const { create, ascending, descending } = Identifier.make(generator())
