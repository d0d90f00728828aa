// What a host offers to scripts: tools, in a tree of namespaces.
import type { Effect, Schema } from "effect"

export type JsonSchema = Readonly<Record<string, any>>

/** A schema object checks values; a JSON Schema only describes them. */
export type ToolSchema = Schema.ConstraintDecoder<unknown> | JsonSchema

export interface Definition {
  readonly _tag: "CodeModeTool"
  /** The catalogue shows its first line. */
  readonly description: string
  readonly input: ToolSchema
  readonly output?: ToolSchema | undefined
  readonly run: (input: any) => Effect.Effect<unknown, unknown>
}

/** Can be called, but is in no catalogue and found by no search. */
export type HostFunction = (...args: Array<any>) => Effect.Effect<unknown, unknown>

export interface Tools {
  readonly [name: string]: Definition | HostFunction | Tools
}

export const make = (tool: Omit<Definition, "_tag">): Definition => ({ _tag: "CodeModeTool", ...tool })

export const isDefinition = (value: unknown): value is Definition =>
  typeof value === "object" && value !== null && (value as Definition)._tag === "CodeModeTool"
