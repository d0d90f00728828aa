/** The languages that are highlighted, and how fence labels and file names are folded onto them. */

// biome-ignore format: a list of words
export const supportedCodeLanguages = [
  "bash", "c", "clojure", "cpp", "csharp", "css", "dart", "diff", "dockerfile", "elixir", "go", "graphql", "hcl",
  "html", "ini", "java", "javascript", "json", "kotlin", "less", "lua", "makefile", "markdown", "php", "powershell",
  "protobuf", "python", "r", "ruby", "rust", "scss", "sql", "svelte", "swift", "text", "toml", "typescript", "vue",
  "xml", "yaml", "zig",
] as const

export type CodeLanguage = (typeof supportedCodeLanguages)[number]

type Names = Partial<Record<CodeLanguage, string[]>>

const ALIASES: Names = {
  javascript: ["cjs", "coffee", "js", "jsx", "mjs"],
  typescript: ["ts", "tsx"],
  bash: ["console", "shell", "sh", "zsh"],
  csharp: ["cs"],
  cpp: ["cxx"],
  dockerfile: ["docker"],
  graphql: ["gql"],
  kotlin: ["kt"],
  markdown: ["md"],
  ruby: ["rb"],
  python: ["py"],
  yaml: ["yml"],
}

const EXTENSIONS: Names = {
  html: ["htm", "html"],
  css: ["css"],
  scss: ["scss"],
  javascript: ["js", "jsx", "mjs", "cjs"],
  typescript: ["ts", "tsx"],
  json: ["json"],
  markdown: ["md"],
  svelte: ["svelte"],
  vue: ["vue"],
  yaml: ["yaml", "yml"],
  toml: ["toml"],
  xml: ["xml"],
}

/** A fence label counts by its first word; an unknown one is "text". */
export function normalizeCodeLanguage(name = ""): CodeLanguage {
  const [word = ""] = name.trim().toLowerCase().split(/\s/, 1)
  return supportedCodeLanguages.find((id) => id === word || ALIASES[id]?.includes(word)) ?? "text"
}

export function languageForPath(path: string): CodeLanguage | undefined {
  const [file = ""] = path.toLowerCase().split(/[?#]/, 1)
  const extension = /\.([^.]*)$/.exec(file)?.[1] ?? ""
  return supportedCodeLanguages.find((id) => EXTENSIONS[id]?.includes(extension))
}
