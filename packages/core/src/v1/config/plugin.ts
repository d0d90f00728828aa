// One entry of the plugin list.
import { JsonMap } from "@zodezidez/schema/base"
import { Schema } from "effect"

export const Options = JsonMap
export type Options = typeof Options.Type

/** A package, a path or a file URL, on its own or with the plugin's options. */
export const Spec = Schema.Union([Schema.String, Schema.Tuple([Schema.String, Options])])
export type Spec = typeof Spec.Type
