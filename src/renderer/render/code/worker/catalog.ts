/** The highlighter's grammars and themes. Each is a file of its own in the build and is fetched when first needed. */
import type { LanguageInput, ThemeInput } from "shiki/core"
import type { HighlighterTheme } from "../../appearance/code-theme-presets.ts"
import type { CodeLanguage } from "../languages.ts"

/**
 * Every language except "text" must have a grammar here, so one added to supportedCodeLanguages
 * does not compile without its entry. Callers have to rule out "text" before they look a grammar
 * up. The values are functions, so an import starts only when its entry is called, and each path
 * is written out because a bundler can only split off modules whose paths it can read in the
 * source.
 */
export const GRAMMARS: Record<Exclude<CodeLanguage, "text">, LanguageInput> = {
  // Fences labelled "sh", "zsh", "shell" or "console" end up here as well, through
  // normalizeCodeLanguage.
  bash: () => import("shiki/langs/bash.mjs"),
  c: () => import("shiki/langs/c.mjs"),
  clojure: () => import("shiki/langs/clojure.mjs"),
  cpp: () => import("shiki/langs/cpp.mjs"),
  csharp: () => import("shiki/langs/csharp.mjs"),
  css: () => import("shiki/langs/css.mjs"),
  dart: () => import("shiki/langs/dart.mjs"),
  diff: () => import("shiki/langs/diff.mjs"),
  dockerfile: () => import("shiki/langs/dockerfile.mjs"),
  elixir: () => import("shiki/langs/elixir.mjs"),
  go: () => import("shiki/langs/go.mjs"),
  graphql: () => import("shiki/langs/graphql.mjs"),
  hcl: () => import("shiki/langs/hcl.mjs"),
  html: () => import("shiki/langs/html.mjs"),
  ini: () => import("shiki/langs/ini.mjs"),
  java: () => import("shiki/langs/java.mjs"),
  // Also colours "jsx", "mjs", "cjs" and "coffee", which are folded onto this name.
  javascript: () => import("shiki/langs/javascript.mjs"),
  json: () => import("shiki/langs/json.mjs"),
  kotlin: () => import("shiki/langs/kotlin.mjs"),
  less: () => import("shiki/langs/less.mjs"),
  lua: () => import("shiki/langs/lua.mjs"),
  makefile: () => import("shiki/langs/makefile.mjs"),
  markdown: () => import("shiki/langs/markdown.mjs"),
  php: () => import("shiki/langs/php.mjs"),
  powershell: () => import("shiki/langs/powershell.mjs"),
  protobuf: () => import("shiki/langs/protobuf.mjs"),
  python: () => import("shiki/langs/python.mjs"),
  r: () => import("shiki/langs/r.mjs"),
  ruby: () => import("shiki/langs/ruby.mjs"),
  rust: () => import("shiki/langs/rust.mjs"),
  scss: () => import("shiki/langs/scss.mjs"),
  sql: () => import("shiki/langs/sql.mjs"),
  svelte: () => import("shiki/langs/svelte.mjs"),
  swift: () => import("shiki/langs/swift.mjs"),
  toml: () => import("shiki/langs/toml.mjs"),
  // A "tsx" label or file is folded onto "typescript", so it is coloured with this grammar too.
  typescript: () => import("shiki/langs/typescript.mjs"),
  vue: () => import("shiki/langs/vue.mjs"),
  xml: () => import("shiki/langs/xml.mjs"),
  yaml: () => import("shiki/langs/yaml.mjs"),
  zig: () => import("shiki/langs/zig.mjs"),
}

/**
 * Checked with satisfies rather than a type annotation: a missing theme is still an error, and the
 * exact keys stay known for the return type of namedTheme.
 */
export const THEMES = {
  "one-dark-pro": () => import("shiki/themes/one-dark-pro.mjs"),
  "ayu-dark": () => import("shiki/themes/ayu-dark.mjs"),
  "catppuccin-mocha": () => import("shiki/themes/catppuccin-mocha.mjs"),
  dracula: () => import("shiki/themes/dracula.mjs"),
  "everforest-dark": () => import("shiki/themes/everforest-dark.mjs"),
  "github-dark": () => import("shiki/themes/github-dark.mjs"),
  "gruvbox-dark-medium": () => import("shiki/themes/gruvbox-dark-medium.mjs"),
  monokai: () => import("shiki/themes/monokai.mjs"),
  "night-owl": () => import("shiki/themes/night-owl.mjs"),
  nord: () => import("shiki/themes/nord.mjs"),
  "github-light": () => import("shiki/themes/github-light.mjs"),
  "rose-pine": () => import("shiki/themes/rose-pine.mjs"),
  "solarized-dark": () => import("shiki/themes/solarized-dark.mjs"),
  "tokyo-night": () => import("shiki/themes/tokyo-night.mjs"),
} satisfies Record<Exclude<HighlighterTheme, "light" | "dark">, ThemeInput>

/**
 * "light" and "dark" are no themes of their own and have no entry in THEMES, so they must pass
 * through here before a lookup: "dark" gives "one-dark-pro", while "nord" stays "nord".
 */
export function namedTheme(theme: HighlighterTheme): keyof typeof THEMES {
  if (theme === "light") return "github-light"
  return theme === "dark" ? "one-dark-pro" : theme
}
