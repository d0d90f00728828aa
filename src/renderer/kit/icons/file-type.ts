/** Chooses the icon of a file from its name and language: the first rule that matches decides. */
import type logos from "./logos.json"

/**
 * Taken from the keys of the JSON, so a rule cannot name a logo that has no drawing.
 */
export type Logo = keyof typeof logos

export type Glyph =
  | "archive"
  | "audio"
  | "braces"
  | "chart"
  | "config"
  | "csv"
  | "diff"
  | "document"
  | "key"
  | "music"
  | "pdf"
  | "picture"
  | "player"
  | "spreadsheet"
  | "terminal"
  | "text"
  | "video"

export type Tint = "orange" | "green" | "red" | "blue"

/**
 * `kind` tells which set `icon` belongs to. The brand's `label?: undefined` lets callers read
 * `label` without checking `kind` first; `tint` needs that check.
 */
export type FileType =
  { kind: "brand"; icon: Logo; label?: undefined } | { kind: "stroke"; icon: Glyph; tint?: Tint; label?: string }

/** Each field lists words, separated by blanks; one match of any field is enough. */
interface Match {
  /**
   * Compared with the whole last part of the path. Words in every field must be in lower case,
   * since the name and the language are lowered before the search.
   */
  names?: string
  /**
   * Written without the dot. A name that has no dot counts as its own extension.
   */
  extensions?: string
  languages?: string
  /** Found anywhere in the name or the language. */
  contains?: string
  /**
   * Tested against the name only, never the language. It must not have the `g` flag, which would
   * make `test` remember its position between calls.
   */
  pattern?: RegExp
}

const brand = (icon: Logo): FileType => ({ kind: "brand", icon })
const stroke = (icon: Glyph, tint?: Tint, label?: string): FileType => ({ kind: "stroke", icon, tint, label })

/**
 * Order matters, so narrow rules stand before broad ones. `docker-compose.yml` meets `docker`
 * before `yaml`, `vite.config.ts` meets `vite` before `typescript` and the `config` pattern, and
 * `tsconfig.json` stops at `braces` before that pattern could take it.
 */
const RULES: readonly (readonly [FileType, Match])[] = [
  [brand("docker"), { contains: "docker" }],
  [brand("nodejs"), { names: "package.json", languages: "node nodejs" }],
  [brand("bun"), { names: "bun.lock bunfig.toml", languages: "bun" }],
  [brand("git"), { pattern: /^\.git/, extensions: "gitignore gitattributes" }],
  [brand("tailwind"), { contains: "tailwind" }],
  [brand("vite"), { contains: "vite" }],
  [brand("svelte"), { contains: "svelte" }],
  [brand("nginx"), { contains: "nginx" }],
  [brand("postgresql"), { contains: "postgres pgsql" }],
  [brand("mysql"), { contains: "mysql" }],
  [brand("sqlite"), { contains: "sqlite" }],
  [brand("typescript"), { extensions: "ts", languages: "typescript" }],
  [brand("react"), { extensions: "tsx jsx" }],
  [brand("javascript"), { extensions: "js mjs cjs", languages: "javascript" }],
  [brand("css"), { extensions: "css scss sass less", languages: "css" }],
  [brand("html"), { extensions: "html htm", languages: "html" }],
  [brand("vue"), { extensions: "vue", languages: "vue" }],
  [stroke("braces", "orange"), { extensions: "json jsonc map lock", languages: "json" }],
  [brand("yaml"), { extensions: "yml yaml", languages: "yaml" }],
  [stroke("text"), { extensions: "md mdx", languages: "markdown" }],
  [brand("python"), { extensions: "py", languages: "python" }],
  [brand("go"), { extensions: "go", languages: "go" }],
  [brand("ruby"), { extensions: "rb", languages: "ruby" }],
  [brand("php"), { extensions: "php", languages: "php" }],
  [brand("java"), { extensions: "java", languages: "java" }],
  [brand("kotlin"), { extensions: "kt kts", languages: "kotlin" }],
  [brand("swift"), { extensions: "swift", languages: "swift" }],
  [brand("c"), { extensions: "c", languages: "c" }],
  [brand("cpp"), { extensions: "cc cpp cxx hpp hxx", languages: "cpp" }],
  [stroke("diff"), { extensions: "diff patch", languages: "diff" }],
  [stroke("text"), { extensions: "txt rst log" }],
  [stroke("config"), { extensions: "toml ini conf properties", pattern: /config|rc$|(^|\.)env(\.|$)/ }],
  [stroke("terminal"), { extensions: "sh bash zsh fish bat cmd ps1", languages: "bash shell" }],
  [stroke("picture"), { extensions: "png jpg jpeg gif webp avif svg ico bmp tiff" }],
  [stroke("video"), { extensions: "mp4 mov avi mkv webm m4v" }],
  [stroke("music"), { extensions: "mp3 m4a" }],
  [stroke("audio"), { extensions: "wav flac ogg aac" }],
  [stroke("archive"), { extensions: "zip rar 7z tar gz tgz bz2 xz" }],
  [stroke("spreadsheet", "green", "Таблица Excel"), { extensions: "xls xlsx ods" }],
  [stroke("csv", "green", "CSV-таблица"), { extensions: "csv tsv" }],
  [stroke("key"), { extensions: "pem key crt cer p12 pfx" }],
  [stroke("pdf", "red", "PDF-документ"), { extensions: "pdf" }],
  [stroke("document", "blue", "Текстовый документ"), { extensions: "doc docx odt" }],
  [stroke("player"), { extensions: "mpg mpeg" }],
  [stroke("chart"), { extensions: "chart drawio" }],
]

/**
 * A missing field gives no words and so matches nothing. Words need exactly one blank between
 * them: two would yield an empty word, which every name contains.
 */
const words = (list: string | undefined): string[] => list?.split(" ") ?? []

/** `filename` may be a path or a URL. */
export function fileType(filename: string, languageName: string): FileType {
  const name = filename.split(/[?#]/)[0]!.split(/[/\\]/).at(-1)!.toLowerCase()
  // Without a dot, `lastIndexOf` gives -1 and the slice starts at 0, so `makefile` stays whole;
  // `main.` gives an empty extension.
  const extension = name.slice(name.lastIndexOf(".") + 1)
  const language = languageName.trim().toLowerCase()
  const rule = RULES.find(
    ([, match]) =>
      words(match.names).includes(name) ||
      words(match.extensions).includes(extension) ||
      words(match.languages).includes(language) ||
      words(match.contains).some((word) => name.includes(word) || language.includes(word)) ||
      match.pattern?.test(name),
  )
  // Unknown names and languages, such as the language `tsx` without a filename, end up here.
  return rule?.[0] ?? stroke("text")
}
