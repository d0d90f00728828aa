// The `layout` key, which older configuration files may still hold.
import { Schema } from "effect"

/** Deprecated: the layout is always stretched. */
export const Layout = Schema.Literals(["auto", "stretch"]).annotate({ identifier: "LayoutConfig" })
export type Layout = typeof Layout.Type
