/*
 * Checks the catalogue by starting its servers and comparing the resulting command lines and
 * initialization settings. Each case prepares its surroundings first: stub programs, project
 * folders, and files under the cache, bin and home directories. The `spawn` helper then looks up
 * an entry by id, starts it in a test site and kills the process at once. The last test goes
 * through `enabledServers` instead, to see how a project's configuration changes the catalogue.
 * Order matters within a test, as later expectations build on files that earlier steps wrote.
 */
import { mkdirSync, writeFileSync } from "node:fs"
import { join } from "node:path"
import { Path } from "@zodezidez/core/global"
import { builtinServerIds } from "@zodezidez/core/v1/config/lsp"
import { expect, it } from "vitest"
import { type Files, folder, usePrograms } from "../testing/folder.ts"
import { site } from "../testing/lsp/machine.ts"
import { enabledServers } from "./enabled.ts"
import { catalogue } from "./server.ts"

/** Starts a server of the catalogue, and gives its command line and its settings. */
const spawn = async (id: string, directory = folder(), flags = {}) => {
  const { root, context, flags: all } = site(directory, flags)
  const handle = await catalogue.find((server) => server.id === id)!.spawn(root, context, all)
  if (!handle) return undefined
  // `spawnargs` begins with the program itself, so the first element is split off from the real
  // arguments.
  const [program, ...args] = handle.process.spawnargs
  // Only the command line is of interest, so the process need not live any longer or speak the
  // protocol.
  handle.process.kill()
  return { program: program!, args, initialization: handle.initialization }
}

/**
 * A script with nothing but this line exits successfully at once, which is enough to stand in for
 * a server.
 */
const script = "#!/bin/sh\n"
const executable = (path: string) => {
  mkdirSync(join(path, ".."), { recursive: true })
  // The mode counts only when the file is created. Writing to the same path again keeps the
  // executable bit, on which the oxlint test relies.
  writeFileSync(path, script, { mode: 0o755 })
  return path
}

/** Puts a package's program where an earlier installation would have left it. */
const inPackageCache = (name: string, program: string) =>
  executable(join(Path.cache, "packages", name, "node_modules", ".bin", program))

it("knows the servers that can be configured, and asks a file's servers in a fixed order", () => {
  // `sort` works in place, so the shared list of ids is copied before it is sorted.
  expect(catalogue.map(({ id }) => id).sort()).toEqual([...builtinServerIds].sort())
  const typescript = catalogue.filter(({ extensions }) => extensions.includes(".ts"))
  expect(typescript.map(({ id }) => id)).toEqual(["typescript", "oxlint", "eslint", "deno", "biome"])
})

it("starts what the user has installed", async () => {
  const directory = usePrograms({ gleam: "", terraform: "", "terraform-ls": "", "vue-language-server": "", julia: "" })
  expect(await spawn("gleam")).toEqual({ program: join(directory, "gleam"), args: ["lsp"], initialization: undefined })
  expect(await spawn("vue")).toMatchObject({ args: ["--stdio"], initialization: {} })
  expect(await spawn("terraform")).toMatchObject({
    args: ["serve"],
    initialization: { experimentalFeatures: { prefillRequiredFields: true, validateOnSave: true } },
  })
  expect((await spawn("julials"))?.args.at(-1)).toBe("using LanguageServer; runserver()")
  // The entry for rust looks for `rust-analyzer` on the path and has no package to fall back on,
  // so without that program there is no server.
  expect(await spawn("rust")).toBeUndefined()
})

it("takes an npm package's server from the cache, unless downloads are switched off", async () => {
  usePrograms({})
  const program = inPackageCache("@vue/language-server", "vue-language-server")
  expect(await spawn("vue")).toMatchObject({ program })
  // The flag rules out the package even though its program already lies in the cache.
  expect(await spawn("vue", undefined, { disableLspDownload: true })).toBeUndefined()
})

it("starts the TypeScript server that fits the project's version", async () => {
  usePrograms({})
  const program = inPackageCache("typescript-language-server", "typescript-language-server")
  const typescript = (version: string, more: Files = {}) =>
    folder({
      "node_modules/typescript/package.json": JSON.stringify({ version, bin: { tsc: "./bin/tsc" } }),
      "node_modules/typescript/bin/tsc": script,
      ...more,
    })
  // Version 5.9.0 brings a `tsserver.js`, so the separate language server is started and told
  // where that file is.
  const older = typescript("5.9.0", { "node_modules/typescript/lib/tsserver.js": "" })
  const path = join(older, "node_modules/typescript/lib/tsserver.js")
  expect(await spawn("typescript", older)).toEqual({
    program,
    args: ["--stdio"],
    initialization: { tsserver: { path } },
  })
  // Version 7.1.0 is served by the project's own `tsc`, although the other server is still in the
  // cache.
  const newer = typescript("7.1.0")
  expect(await spawn("typescript", newer)).toEqual({
    program: join(newer, "node_modules/typescript/bin/tsc"),
    args: ["--lsp", "--stdio"],
    initialization: undefined,
  })
  // This project has version 6.0.0 but no `tsserver.js`, and gets no server. Nor does a folder
  // without TypeScript, on the next line.
  expect(await spawn("typescript", typescript("6.0.0"))).toBeUndefined()
  expect(await spawn("typescript")).toBeUndefined()
})

it("prefers the project's own linters", async () => {
  // The `oxlint` on the path does not mention `--lsp` in its output, so `oxc_language_server` is
  // started instead, without arguments.
  usePrograms({ oxlint: "echo no server", oxc_language_server: "" })
  expect(await spawn("oxlint")).toMatchObject({ args: [] })
  const project = folder()
  const own = join(project, "node_modules", ".bin", "oxlint")
  executable(own)
  // Now the project's own `oxlint` prints `--lsp`, which marks it as able to run as a server.
  writeFileSync(own, `${script}echo " --lsp "`)
  expect(await spawn("oxlint", project)).toMatchObject({ program: own, args: ["--lsp"] })

  const cached = inPackageCache("@biomejs/biome", "biome")
  // A cached biome alone is not enough: the project must have the package, as the folder declared
  // next does.
  expect(await spawn("biome")).toBeUndefined()
  const declared = folder({ "node_modules/@biomejs/biome/package.json": "{}" })
  expect(await spawn("biome", declared)).toMatchObject({ program: cached, args: ["lsp-proxy", "--stdio"] })
  // Once the project has its own program, that one wins over the cached one.
  const local = executable(join(declared, "node_modules", ".bin", "biome"))
  expect(await spawn("biome", declared)).toMatchObject({ program: local })
})

it("tells the Python servers about the virtual environment", async () => {
  usePrograms({ "pyright-langserver": "" })
  const project = folder()
  expect(await spawn("pyright", project)).toMatchObject({ initialization: {} })
  const pythonPath = executable(join(project, ".venv", "bin", "python"))
  const ty = executable(join(project, ".venv", "bin", "ty"))
  expect(await spawn("pyright", project)).toMatchObject({ initialization: { pythonPath } })
  // The virtual environment has a `ty` program, yet it stays unused until the experimental flag is
  // set.
  expect(await spawn("ty", project)).toBeUndefined()
  expect(await spawn("ty", project, { experimentalLspTy: true })).toMatchObject({ program: ty, args: ["server"] })
})

it("installs through a language's package manager", async () => {
  // The stub plays the part of `go install`: it leaves a program in `GOBIN`. `chmod` is needed
  // because a file made by redirection is not executable.
  usePrograms({ go: 'echo "$@" > "$GOBIN/args"; printf "#!/bin/sh" > "$GOBIN/gopls"; chmod 755 "$GOBIN/gopls"' })
  // Comes first, while the stub has not yet put a `gopls` into the bin directory.
  expect(await spawn("gopls", undefined, { disableLspDownload: true })).toBeUndefined()
  expect(await spawn("gopls")).toMatchObject({ program: join(Path.bin, "gopls"), args: [] })
})

it("serves Razor pages only with the editor's extension", async () => {
  usePrograms({ "roslyn-language-server": "" })
  expect(await spawn("csharp")).toMatchObject({ args: ["--stdio", "--autoLoadProjects"] })
  expect(await spawn("razor")).toBeUndefined()
  const extension = join(Path.home, ".vscode", "extensions", "ms-dotnettools.csharp-2.0", ".razorExtension")
  // The order counts: the expected arguments below refer to the compiler, the targets file and the
  // extension by index.
  const files = [
    "Microsoft.CodeAnalysis.Razor.Compiler.dll",
    "Targets/Microsoft.NET.Sdk.Razor.DesignTime.targets",
    "Microsoft.VisualStudioCode.RazorExtension.dll",
  ].map((name) => executable(join(extension, name)))
  expect((await spawn("razor"))?.args).toEqual([
    "--stdio",
    "--autoLoadProjects",
    `--razorSourceGenerator=${files[0]}`,
    `--razorDesignTimePath=${files[1]}`,
    "--extension",
    files[2],
  ])
})

it("applies the project's changes to the catalogue", async () => {
  const flags = { experimentalLspTy: false }
  const ids = (...args: Parameters<typeof enabledServers>) => [...enabledServers(...args).keys()]
  expect([ids(undefined, flags), ids(false, flags)]).toEqual([[], []])
  // The catalogue has 38 entries, and `ty` and `pyright` exclude each other: 38 - 1 = 37. The flag
  // decides which of the two stays.
  expect(ids(true, flags)).toHaveLength(37)
  expect([ids(true, flags).includes("ty"), ids(true, { experimentalLspTy: true }).includes("pyright")]).toEqual([
    false,
    false,
  ])

  const own = { command: ["own", "a"], extensions: [".x"] }
  const servers = enabledServers({ typescript: { command: ["other"] }, deno: { disabled: true }, own }, flags)
  // An entry that is overridden keeps its place, after zls, yaml-ls and vue, and the extensions
  // that the configuration leaves out. A server of the project's own comes last.
  expect([...servers.keys()].indexOf("typescript")).toBe(3)
  expect(servers.get("typescript")!.extensions).toContain(".tsx")
  expect(servers.has("deno")).toBe(false)
  expect([...servers.values()].at(-1)).toMatchObject({ id: "own", extensions: [".x"] })

  usePrograms({ own: "" })
  const { root, context, flags: all } = site()
  const handle = await servers.get("own")!.spawn(root, context, all)
  expect(handle!.process.spawnargs).toEqual(["own", "a"])
  // This process was not started through the helper that kills, so the test waits for the script
  // to end by itself.
  await handle!.process.exited
})
