// What a file's name tells the editor: the language of its text, or the type of its image.
import { posix } from "node:path"
import { extensionOf } from "./rules.ts"

/**
 * Each key is the language given to the editor, and its value lists extensions separated by single
 * spaces, in lower case and without dots. An extension belongs in one list only, as a later list
 * would win.
 */
const EXTENSIONS = {
  bash: "bash fish sh zsh",
  cpp: "c cc cpp cxx h hh hpp hxx",
  csharp: "cs csx",
  css: "css",
  dart: "dart",
  go: "go",
  graphql: "gql graphql",
  hcl: "tf tfvars",
  html: "htm html vue",
  ini: "conf env ini",
  java: "java",
  javascript: "cjs js jsx mjs",
  json: "json json5 jsonc",
  kotlin: "kt kts",
  less: "less",
  lua: "lua",
  markdown: "md mdown mdx",
  php: "php phtml",
  powershell: "ps1 psd1 psm1",
  protobuf: "proto",
  python: "py pyw",
  r: "r",
  ruby: "rb",
  rust: "rs",
  scss: "sass scss",
  sql: "sql",
  svelte: "svelte",
  svg: "svg",
  swift: "swift",
  toml: "toml",
  typescript: "cts mts ts tsx",
  xml: "xml xsd xsl",
  yaml: "yaml yml",
}

/**
 * Turns the lists round, so "cts mts ts tsx" yields four entries for "typescript". Lock files not
 * named below fall back to "ini", such as "Cargo.lock".
 */
const byExtension = new Map(
  Object.entries(EXTENSIONS).flatMap(([language, list]) => list.split(" ").map((it) => [it, language] as const)),
).set("lock", "ini")

/**
 * Keys must be in lower case, because the name is lowered before the lookup.
 */
const byName = new Map([
  ["dockerfile", "dockerfile"],
  ["bun.lock", "json"],
  ["composer.lock", "json"],
  ["pipfile.lock", "json"],
  ["yarn.lock", "yaml"],
])

/**
 * An extension listed here makes the file open as an image with no text; only SVG keeps its text
 * as well.
 */
const imageTypes = new Map([
  ["avif", "image/avif"],
  ["bmp", "image/bmp"],
  ["gif", "image/gif"],
  ["ico", "image/x-icon"],
  ["jpeg", "image/jpeg"],
  ["jpg", "image/jpeg"],
  ["png", "image/png"],
  ["svg", "image/svg+xml"],
  ["webp", "image/webp"],
])

/**
 * The whole name goes before the extension: "Pipfile.lock" gives "json", where "lock" alone would
 * give "ini".
 */
export const fileLanguage = (path: string) =>
  byName.get(posix.basename(path).toLowerCase()) ?? byExtension.get(extensionOf(path)) ?? "text"

export const imageMime = (path: string) => imageTypes.get(extensionOf(path))
