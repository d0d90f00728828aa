// Which language servers run: none, the built-in ones, or those with changes and additions.
import { JsonMap, optional } from "@zodezidez/schema/base"
import { Schema } from "effect"

/**
 * Only `true` fits. `{ disabled: false }` on its own is no valid entry, because the other form of
 * `Entry` asks for a `command`.
 */
export const Disabled = Schema.Struct({ disabled: Schema.Literal(true) })

/**
 * Switching a server off needs nothing else. Changing one needs its `command`, even when the
 * server is built in.
 */
export const Entry = Schema.Union([
  Disabled,
  Schema.Struct({
    command: Schema.Array(Schema.String),
    extensions: optional(Schema.Array(Schema.String)),
    disabled: optional(Schema.Boolean),
    env: optional(Schema.Record(Schema.String, Schema.String)),
    initialization: optional(JsonMap),
  }),
])
export type Entry = typeof Entry.Type

/**
 * An entry under one of these ids may leave out `extensions`. The comparison is exact, so a
 * built-in server whose id is missing here is treated as the user's own.
 */
export const builtinServerIds = [
  "deno",
  "typescript",
  "vue",
  "eslint",
  "oxlint",
  "biome",
  "gopls",
  "ruby-lsp",
  "ty",
  "pyright",
  "elixir-ls",
  "zls",
  "csharp",
  "razor",
  "fsharp",
  "sourcekit-lsp",
  "rust",
  "clangd",
  "svelte",
  "astro",
  "jdtls",
  "kotlin-ls",
  "yaml-ls",
  "lua-ls",
  "php intelephense",
  "prisma",
  "dart",
  "ocaml-lsp",
  "bash",
  "terraform",
  "texlab",
  "dockerfile",
  "gleam",
  "clojure-lsp",
  "nixd",
  "tinymist",
  "haskell-language-server",
  "julials",
]

/** Nobody but the user knows which files a server of their own is for. */
export const requiresExtensionsForCustomServers = Schema.makeFilter(
  (value: boolean | Readonly<Record<string, Entry>>) =>
    typeof value === "boolean" ||
    Object.entries(value).every(
      ([id, entry]) =>
        entry.disabled || builtinServerIds.includes(id) || ("extensions" in entry && entry.extensions !== undefined),
    ) ||
    "For custom LSP servers, 'extensions' array is required.",
)

/**
 * The check sees the whole value, so its message points at `lsp` and not at the faulty entry. `{
 * mine: { command: ["x"] } }` fails, while the same entry with `extensions: []` passes: the list
 * must be present, but may be empty.
 */
export const Info = Schema.Union([Schema.Boolean, Schema.Record(Schema.String, Entry)]).check(
  requiresExtensionsForCustomServers,
)
export type Info = typeof Info.Type
