// The servers that are downloaded, as a release or as source, when the machine has none.
import { readdir, rename, rm, symlink } from "node:fs/promises"
import { join } from "node:path"
import { Path } from "@zodezidez/core/global"
import * as Module from "@zodezidez/core/util/module"
import * as Filesystem from "../../util/filesystem.ts"
import * as Process from "../../util/process.ts"
import * as Assets from "./assets.ts"
import { fetchArchive, fetchRecord } from "./download.ts"
import { type Finder, firstOf, type LSPServer, onPath, requiring, start } from "./entry.ts"
import { assemble, existing, installing } from "./install.ts"
import * as Sources from "./sources.ts"

/**
 * `process` has the `platform` and `arch` that the functions for names need.
 */
const system: Assets.System = process
const isWindows = process.platform === "win32"
const executable = (name: string) => (isWindows ? `${name}.exe` : name)

type Locate = () => Promise<Assets.Asset | undefined>

/**
 * Returns a function, so the release is asked for when an installation needs it and not when this
 * module is loaded.
 */
const latest =
  (project: Sources.Project, choose: (release: Assets.Release) => Assets.Asset | undefined): Locate =>
  async () => {
    const release = await fetchRecord(Sources.latestRelease(project), Assets.Release)
    return release && choose(release)
  }

interface ProgramOptions {
  /** The programs without which the server is of no use. */
  readonly needs?: ReadonlyArray<string>
  readonly tarOptions?: ReadonlyArray<string>
}

/** A server that is a single program in its archive. */
const program = (name: string, locate: Locate, { needs = [], tarOptions }: ProgramOptions = {}): Finder => {
  const file = executable(name)
  const install = () =>
    assemble(name, async (workshop) => {
      const asset = await locate()
      const content = join(workshop, "content")
      // Only the path of the program is handed on, so the other files of the archive aren't kept.
      // Undefined, for want of an asset or an archive, means that there is nothing to install.
      return asset && (await fetchArchive(asset, content, tarOptions)) ? { path: join(content, file) } : undefined
    })
  // `needs` guards only the installation: a `zls` on the path is used even without `zig`.
  return firstOf(
    onPath(name),
    requiring(
      needs,
      installing(name, () => existing(file), install),
    ),
  )
}

/** A server that is the whole content of its archive. */
const folder = (name: string, file: string, locate: Locate) =>
  installing(
    name,
    () => existing(name, file),
    () =>
      assemble(name, async (workshop) => {
        const asset = await locate()
        const path = join(workshop, name)
        // Here the path is the whole folder, and `program` says which file in it is to be run,
        // because the server needs the files around it.
        return asset && (await fetchArchive(asset, path)) ? { path, program: file } : undefined
      }),
  )

export const zls = program(
  "zls",
  latest("zls", (release) => Assets.named(release, Assets.zls(system))),
  { needs: ["zig"] },
)

export const texlab = program(
  "texlab",
  latest("texlab", (release) => Assets.named(release, Assets.texlab(system))),
)

/**
 * The archive wraps its files in a folder. Without the stripping, the program would lie one level
 * below the place where `program` expects it.
 */
export const tinymist = program(
  "tinymist",
  latest("tinymist", (release) => Assets.named(release, Assets.tinymist(system))),
  { tarOptions: ["--strip-components=1"] },
)

export const terraform = program("terraform-ls", async () => {
  const release = await fetchRecord(Sources.latestTerraform(), Assets.TerraformRelease)
  return release && Assets.terraform(release, system)
})

export const lua = firstOf(
  onPath("lua-language-server"),
  folder(
    `lua-language-server-${process.arch}-${process.platform}`,
    join("bin", executable("lua-language-server")),
    latest("lua-language-server", (release) => Assets.named(release, Assets.lua(system, release.tag_name ?? ""))),
  ),
)

/**
 * The address is worked out from the name of the release and not taken from its list of files:
 * "v2.0" gives the version 2.0, which goes into both the file name and the address. Without a
 * name, or a build for this system, there is no asset.
 */
export const kotlin = folder("kotlin-ls", isWindows ? "kotlin-lsp.cmd" : "kotlin-lsp.sh", async () => {
  const release = await fetchRecord(Sources.latestRelease("kotlin-lsp"), Assets.Release)
  const version = release?.name?.replace(/^v/, "")
  const name = version && Assets.kotlin(system, version)
  return name ? { name, url: Sources.kotlinArchive(version, name) } : undefined
})

/** The folder whose `plugins` hold the server. */
export const jdtls = folder("jdtls", "plugins", async () => {
  // The address is the same for every snapshot, so no release has to be looked up first.
  const name = "jdt-language-server-latest.tar.gz"
  return { name, url: Sources.eclipseSnapshot(`/jdtls/snapshots/${name}`) }
})

const clangdProgram = join("bin", executable("clangd"))

/**
 * The version is part of the folder's name and isn't known beforehand, so any folder that begins
 * with "clangd_" and contains the program will do. A missing `Path.bin` counts as empty.
 */
const installedClangd = async () => {
  const folders = await readdir(Path.bin).catch(() => [])
  return folders
    .filter((name) => name.startsWith("clangd_"))
    .map((name) => existing(name, clangdProgram))
    .find((path) => path !== undefined)
}

const installClangd = async () => {
  await assemble("clangd", async (workshop) => {
    const release = await fetchRecord(Sources.latestRelease("clangd"), Assets.Release)
    const asset = release && Assets.clangd(release, system)
    const content = join(workshop, "content")
    if (!asset || !(await fetchArchive(asset, content))) return undefined
    // The top folder of the archive carries the tag, such as "clangd_19" for the tag 19. Handing
    // on that folder keeps its name, by which `installedClangd` finds it later.
    return { path: join(content, `clangd_${release.tag_name}`), program: clangdProgram }
  })
  // The disk is searched again, so the link leads to the installed place and not into the
  // workshop, and none is made when the installation came to nothing.
  const installed = await installedClangd()
  if (!installed) return
  // The link only helps those who look for the program by its name.
  const link = join(Path.bin, "clangd")
  // An old link has to go first, since `symlink` fails when the name is taken. Failures of either
  // step are ignored because the server can be found without the link.
  await rm(link, { force: true }).catch(() => {})
  await symlink(installed, link).catch(() => {})
}

/**
 * From the cheapest to the dearest: the path, then a program directly in `Path.bin`, then the
 * folders with versions, and a download last.
 */
export const clangd = firstOf(
  onPath("clangd"),
  () => existing(executable("clangd")),
  installing("clangd", installedClangd, installClangd),
)

/** Downloads the newest source of a project and builds it. */
const built = (
  name: string,
  file: string,
  source: { readonly project: Sources.Project; readonly branch: string },
  build: (folder: string) => Promise<unknown>,
) =>
  installing(
    name,
    () => existing(name, file),
    () =>
      assemble(name, async (workshop) => {
        const url = Sources.branchArchive(source.project, source.branch)
        const content = join(workshop, "content")
        if (!(await fetchArchive({ name: `${name}.zip`, url }, content))) return undefined
        const path = join(workshop, name)
        await rename(join(content, `${source.project}-${source.branch}`), path)
        // A failing build rejects here, before anything is returned, so a half-built server isn't
        // handed on.
        await build(path)
        return { path, program: file }
      }),
  )

const elixirLauncher = join("release", isWindows ? "language_server.bat" : "language_server.sh")

/**
 * A finished build is looked for before `elixir` is required, so only building depends on that
 * program being at hand.
 */
export const elixir = firstOf(
  onPath("elixir-ls"),
  () => existing("elixir-ls-master", elixirLauncher),
  requiring(
    ["elixir"],
    built("elixir-ls-master", elixirLauncher, { project: "elixir-ls", branch: "master" }, async (cwd) => {
      // A MIX_ENV that the user has set takes precedence over "prod".
      const env = { MIX_ENV: process.env.MIX_ENV ?? "prod" }
      await Process.run(["mix", "deps.get"], { cwd, env })
      await Process.run(["mix", "compile"], { cwd, env })
      // The output folder must agree with `elixirLauncher`, which expects the launcher under
      // "release".
      await Process.run(["mix", "elixir_ls.release2", "-o", "release"], { cwd, env })
    }),
  ),
)

const eslintServer = built(
  "vscode-eslint",
  join("server", "out", "eslintServer.js"),
  { project: "vscode-eslint", branch: "main" },
  async (cwd) => {
    // The dependencies come first because the compile script may use tools from among them; a
    // failure here stops the build.
    await Process.run(["npm", "install"], { cwd })
    await Process.run(["npm", "run", "compile"], { cwd })
  },
)

export const eslint: LSPServer["spawn"] = async (root, context, flags) => {
  // Checked before `eslintServer` runs, so a project without eslint causes neither a download nor
  // a build.
  if (!Module.resolve("eslint", context.directory, Filesystem.warnForeign)) return undefined
  const script = await eslintServer({ root, context, flags })
  // The found script is an argument and `node` the program, so the finder given to `start` has
  // nothing to search for.
  return script ? start(() => "node", [script, "--stdio"])(root, context, flags) : undefined
}
