// The code formatters that this system knows: which files each is for, and the command that runs it where the project
// uses it. A file's formatters run in this order.
import { join } from "node:path"
import * as Npm from "@zodezidez/core/npm"
import { which } from "@zodezidez/core/util/which"
import { Predicate } from "effect"
import type { InstanceContext } from "../effect/instance-context.ts"
import * as Filesystem from "../util/filesystem.ts"
import { probe } from "../util/probe.ts"

/** A program and its arguments, of which "$FILE" stands for the file. */
export type Command = ReadonlyArray<string>

export interface Context extends Pick<InstanceContext, "directory" | "worktree"> {
  readonly experimentalOxfmt: boolean
}

type Test = (context: Context) => Promise<Command | false>

export interface Formatter {
  readonly name: string
  readonly extensions: ReadonlyArray<string>
  /** Added to the environment that it runs in. */
  readonly environment?: Readonly<Record<string, string>> | undefined
  /** The command, when the formatter is available for the project. */
  readonly enabled: Test
}

/** A program that formats whatever it is given, wherever it is installed. */
const program =
  (name: string, ...args: ReadonlyArray<string>): Test =>
  async () => {
    const path = which(name)
    return path ? [path, ...args] : false
  }

/** The existing files of a name in the project's directory and above it, nearest first. */
const above = (name: string | ReadonlyArray<string>, { directory, worktree }: Context) =>
  Filesystem.findUp(name, directory, worktree)

const mentions = async (name: string, text: string, context: Context) => {
  const [nearest] = await above(name, context)
  return nearest !== undefined && (await Filesystem.readText(nearest)).includes(text)
}

/** Where the project's manifests list a package, nearest first. */
const listings = async function* (manifest: string, lists: ReadonlyArray<string>, name: string, context: Context) {
  for (const path of await above(manifest, context)) {
    const content = await Filesystem.readJson(path)
    const isListed = (list: string) =>
      Predicate.isObject(content) && Predicate.isObject(content[list]) && Object.hasOwn(content[list], name)
    if (lists.some(isListed)) yield path
  }
}

const patience = 10_000
const pause = 5 * 60_000
const installs = new Map<string, { readonly program: Promise<string | undefined>; readonly start: number }>()

/**
 * The program of a package in the cache. An install may take minutes, or fail each time because there is no network: a
 * write waits only so long for it, and the next ones not at all.
 */
const cachedProgram = (name: string) => {
  const now = Date.now()
  const known = installs.get(name)
  const install = known && now < known.start + pause ? known : { program: Npm.which(name), start: now }
  installs.set(name, install)
  const timeIsUp = new Promise<void>((resolve) => {
    setTimeout(resolve, install.start + patience - now).unref()
  })
  return Promise.race([install.program, timeIsUp])
}

/** The version that the project has installed formats as the project expects; any other may change whole files. */
const packageProgram = async (name: string, script: string, context: Context) => {
  const [own] = await above(join("node_modules", ".bin", script), context)
  return own ?? cachedProgram(name)
}

const dependency =
  (name: string, ...args: ReadonlyArray<string>): Test =>
  async (context) => {
    for await (const _ of listings("package.json", ["dependencies", "devDependencies"], name, context)) {
      const path = await packageProgram(name, name, context)
      if (path) return [path, ...args]
    }
    return false
  }

const ruff: Test = async (context) => {
  const command = ["ruff", "format", "$FILE"]
  if (!which("ruff")) return false
  const configurations = [
    ["pyproject.toml", "[tool.ruff]"],
    ["ruff.toml", ""],
    [".ruff.toml", ""],
    ["requirements.txt", "ruff"],
    ["pyproject.toml", "ruff"],
    ["Pipfile", "ruff"],
  ] as const
  for (const [file, text] of configurations) {
    if (await mentions(file, text, context)) return command
  }
  return false
}

const uv: Test = async (context) => {
  const path = which("uv")
  // Only newer versions can format.
  const isFormatter = path && !(await ruff(context)) && (await probe(path, "format", "--help")).succeeded
  return isFormatter ? [path, "format", "--", "$FILE"] : false
}

/** Another program has the same name. */
const air: Test = async () => {
  const path = which("air")
  const { succeeded, stdout } = path ? await probe(path, "--help") : { succeeded: false, stdout: "" }
  const [title = ""] = stdout.split("\n")
  return path && succeeded && title.includes("R language") && title.includes("formatter")
    ? [path, "format", "$FILE"]
    : false
}

const pint: Test = async (context) => {
  for await (const _ of listings("composer.json", ["require", "require-dev"], "laravel/pint", context)) {
    return ["./vendor/bin/pint", "$FILE"]
  }
  return false
}

const biome: Test = async (context) => {
  const [configuration] = await above(["biome.json", "biome.jsonc"], context)
  const path = configuration && (await packageProgram("@biomejs/biome", "biome", context))
  return path ? [path, "format", "--write", "$FILE"] : false
}

/** Only for projects that have a configuration file for it. */
const configured =
  (file: string, name: string, test: Test): Test =>
  async (context) =>
    which(name) && (await above(file, context)).length > 0 ? test(context) : false

const oxfmt = dependency("oxfmt", "$FILE")

const scripts = [".js", ".jsx", ".mjs", ".cjs", ".ts", ".tsx", ".mts", ".cts"]
const styles = [".css", ".scss", ".sass", ".less"]
const data = [".json", ".jsonc", ".yaml", ".yml", ".toml", ".xml"]
const web = [...scripts, ".html", ".htm", ...styles, ".vue", ".svelte", ...data, ".md", ".mdx", ".graphql", ".gql"]
const python = [".py", ".pyi"]
const ruby = [".rb", ".rake", ".gemspec", ".ru"]
const c = [".c", ".cc", ".cpp", ".cxx", ".c++", ".h", ".hh", ".hpp", ".hxx", ".h++", ".ino", ".C", ".H"]

const environment = { BUN_BE_BUN: "1" }

export const catalogue: ReadonlyArray<Formatter> = [
  { name: "zig", extensions: [".zig", ".zon"], enabled: program("zig", "fmt", "$FILE") },
  { name: "uv", extensions: python, enabled: uv },
  { name: "terraform", extensions: [".tf", ".tfvars"], enabled: program("terraform", "fmt", "$FILE") },
  { name: "standardrb", extensions: ruby, enabled: program("standardrb", "--fix", "$FILE") },
  { name: "shfmt", extensions: [".sh", ".bash"], enabled: program("shfmt", "-w", "$FILE") },
  { name: "rustfmt", extensions: [".rs"], enabled: program("rustfmt", "$FILE") },
  { name: "ruff", extensions: python, enabled: ruff },
  { name: "rubocop", extensions: ruby, enabled: program("rubocop", "--autocorrect", "$FILE") },
  { name: "air", extensions: [".R"], enabled: air },
  { name: "prettier", extensions: web, environment, enabled: dependency("prettier", "--write", "$FILE") },
  { name: "pint", extensions: [".php"], enabled: pint },
  {
    name: "oxfmt",
    extensions: scripts,
    environment,
    enabled: async (context) => context.experimentalOxfmt && oxfmt(context),
  },
  { name: "ormolu", extensions: [".hs"], enabled: program("ormolu", "-i", "$FILE") },
  {
    name: "ocamlformat",
    extensions: [".ml", ".mli"],
    enabled: configured(".ocamlformat", "ocamlformat", async () => ["ocamlformat", "-i", "$FILE"]),
  },
  { name: "nixfmt", extensions: [".nix"], enabled: program("nixfmt", "$FILE") },
  {
    name: "mix",
    extensions: [".ex", ".exs", ".eex", ".heex", ".leex", ".neex", ".sface"],
    enabled: program("mix", "format", "$FILE"),
  },
  { name: "latexindent", extensions: [".tex"], enabled: program("latexindent", "-w", "-s", "$FILE") },
  { name: "ktlint", extensions: [".kt", ".kts"], enabled: program("ktlint", "-F", "$FILE") },
  { name: "htmlbeautifier", extensions: [".erb", ".html.erb"], enabled: program("htmlbeautifier", "$FILE") },
  { name: "gofmt", extensions: [".go"], enabled: program("gofmt", "-w", "$FILE") },
  { name: "gleam", extensions: [".gleam"], enabled: program("gleam", "format", "$FILE") },
  { name: "dfmt", extensions: [".d"], enabled: program("dfmt", "-i", "$FILE") },
  { name: "dart", extensions: [".dart"], enabled: program("dart", "format", "$FILE") },
  {
    name: "cljfmt",
    extensions: [".clj", ".cljs", ".cljc", ".edn"],
    enabled: program("cljfmt", "fix", "--quiet", "$FILE"),
  },
  {
    name: "clang-format",
    extensions: c,
    enabled: configured(".clang-format", "clang-format", program("clang-format", "-i", "$FILE")),
  },
  { name: "biome", extensions: web, environment, enabled: biome },
]
