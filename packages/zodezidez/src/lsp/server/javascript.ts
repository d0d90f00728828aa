// The servers that belong to a project's own packages: TypeScript, its linters and what builds on it.
import { dirname, join } from "node:path"
import * as Npm from "@zodezidez/core/npm"
import * as Module from "@zodezidez/core/util/module"
import { Predicate } from "effect"
import * as Filesystem from "../../util/filesystem.ts"
import { probe } from "../../util/probe.ts"
import { type Finder, firstOf, fromNpm, type LSPServer, onPath, start } from "./entry.ts"

const resolve = (specifier: string, directory: string) => Module.resolve(specifier, directory, Filesystem.warnForeign)

const tsserver = (directory: string) => resolve("typescript/lib/tsserver.js", directory)

/** From version 7 on, the compiler is the server. */
const compiler: Finder = async ({ context }) => {
  const path = resolve("typescript/package.json", context.directory)
  const manifest = path && (await Filesystem.readJson(path))
  if (!path || !Predicate.isObject(manifest) || !Predicate.isObject(manifest.bin)) return undefined
  const { tsc } = manifest.bin
  // `parseInt` stops at the first dot: "7.0.2" gives 7 and qualifies, "5.9.3" gives 5. Without a
  // version it gives NaN, which fails the comparison. `tsc` is relative to the package, hence the
  // join with the manifest's folder.
  return Number.parseInt(String(manifest.version), 10) >= 7 && typeof tsc === "string"
    ? join(dirname(path), tsc)
    : undefined
}

const startCompiler = start(compiler, ["--lsp", "--stdio"])

export const typescript: LSPServer["spawn"] = async (root, context, flags) => {
  const path = tsserver(context.directory)
  // No `tsserver.js` means either a compiler that is itself the server or no usable TypeScript;
  // `compiler` tells the two apart and finds nothing in the second case.
  if (!path) return startCompiler(root, context, flags)
  const find = () => Npm.which("typescript-language-server")
  return start(find, ["--stdio"], { tsserver: { path } })(root, context, flags)
}

export const astro: LSPServer["spawn"] = async (root, context, flags) => {
  const path = tsserver(context.directory)
  if (!path) return undefined
  const find = firstOf(onPath("astro-ls"), fromNpm("@astrojs/language-server"))
  return start(find, ["--stdio"], { typescript: { tsdk: dirname(path) } })(root, context, flags)
}

const script = (name: string) => join("node_modules", ".bin", name)

const biomeOfRoot: Finder = async ({ root, context }) => {
  // Start and stop are the same folder, so the search stays in the root; `ofProject` climbs as far
  // as the worktree instead.
  const [path] = await Filesystem.findUp(script("biome"), root, root, { opened: context.directory })
  return path
}

/**
 * Asks `Npm.which` only if the package resolves from the root, so a project without Biome gets no
 * server from here.
 */
const biomeOfCache: Finder = ({ root }) =>
  // The package has no module of its own to resolve.
  resolve("@biomejs/biome/package.json", root) ? Npm.which("@biomejs/biome") : undefined

export const biome = start(firstOf(biomeOfRoot, onPath("biome"), biomeOfCache), ["lsp-proxy", "--stdio"])

const ofProject =
  (name: string): Finder =>
  async ({ root, context }) => {
    // On Windows, the launchers that npm puts in `.bin` for the command shell end in `.cmd`.
    const file = process.platform === "win32" ? `${name}.cmd` : name
    const [nearest] = await Filesystem.findUp(script(file), root, context.worktree, { opened: context.directory })
    return nearest
  }

const oxlintProgram = firstOf(ofProject("oxlint"), onPath("oxlint"))

/** Only newer versions of the linter are a server too. */
const oxlintServer: Finder = async (site) => {
  const program = await oxlintProgram(site)
  // The help text has to mention `--lsp`. A linter that runs but lacks the option counts as not
  // found, which lets `oxlint` go on to the separate server.
  return program && (await probe(program, "--help")).stdout.includes("--lsp") ? program : undefined
}

const startOxlint = start(oxlintServer, ["--lsp"])
const startSeparateServer = start(firstOf(ofProject("oxc_language_server"), onPath("oxc_language_server")))

/**
 * The separate server is tried only after the first start has given nothing.
 */
export const oxlint: LSPServer["spawn"] = async (...site) =>
  (await startOxlint(...site)) ?? startSeparateServer(...site)
