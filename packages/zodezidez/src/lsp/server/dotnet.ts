// The C# server, and what it needs from the editor extension of its maker to understand Razor pages.
import { existsSync } from "node:fs"
import { readdir, stat } from "node:fs/promises"
import { join } from "node:path"
import { Path } from "@zodezidez/core/global"
import { which } from "@zodezidez/core/util/which"
import * as Process from "../../util/process.ts"
import { type LSPServer, requiring, start } from "./entry.ts"
import { installing } from "./install.ts"

const server = "roslyn-language-server"

/**
 * Looks on the path first, then in the folder of dotnet's global tools, which need not be on the
 * path even after a successful installation.
 */
const findRoslyn = () => {
  const found = which(server)
  if (found) return found
  const file = process.platform === "win32" ? `${server}.cmd` : server
  // With `||`, an empty DOTNET_CLI_HOME falls back to the home folder just as an unset one does.
  const tool = join(process.env.DOTNET_CLI_HOME || Path.home, ".dotnet", "tools", file)
  return existsSync(tool) ? tool : undefined
}

const installRoslyn = requiring(
  ["dotnet"],
  installing(server, findRoslyn, () => Process.run(["dotnet", "tool", "install", "--global", server, "--prerelease"])),
)

/**
 * The search comes before `installRoslyn`, so a server that is already there is used even when
 * `dotnet` itself can't be found.
 */
const roslyn = (site: Parameters<typeof installRoslyn>[0]) => findRoslyn() ?? installRoslyn(site)

const roslynArguments = ["--stdio", "--autoLoadProjects"]

export const csharp = start(roslyn, roslynArguments)

const extensionFolders = () => {
  const editors = [".vscode", ".vscode-insiders", ".vscode-server", ".vscode-server-insiders"]
  const known = editors.map((editor) => join(Path.home, editor, "extensions"))
  // A set keeps the order of insertion and drops duplicates. The folder from the environment is
  // therefore searched first, and only once if it is also one of the known ones.
  return new Set([...(process.env.VSCODE_EXTENSIONS ? [process.env.VSCODE_EXTENSIONS] : []), ...known])
}

/**
 * A path that can't be examined gets the time 0 and so sorts last, instead of making the whole
 * search fail.
 */
const modified = async (path: string) => (await stat(path).catch(() => undefined))?.mtimeMs ?? 0

/** The folder's versions of the extension, newest first. */
const versions = async (folder: string) => {
  // An editor that isn't installed has no such folder, which counts as one without extensions.
  const names = await readdir(folder).catch(() => [])
  const paths = names.filter((name) => name.startsWith("ms-dotnettools.csharp-")).map((name) => join(folder, name))
  // The times are collected beforehand because the comparison in `sort` can't wait for a promise.
  const dated = await Promise.all(paths.map(async (path) => ({ path, time: await modified(path) })))
  return dated.sort((a, b) => b.time - a.time).map(({ path }) => path)
}

/** The files with which the C# server understands Razor, where a usable version of the extension is installed. */
const findExtension = async () => {
  for (const folder of extensionFolders()) {
    for (const version of await versions(folder)) {
      const razor = join(version, ".razorExtension")
      const files = {
        compiler: join(razor, "Microsoft.CodeAnalysis.Razor.Compiler.dll"),
        targets: join(razor, "Targets", "Microsoft.NET.Sdk.Razor.DesignTime.targets"),
        extension: join(razor, "Microsoft.VisualStudioCode.RazorExtension.dll"),
      }
      // All three files must exist. Otherwise the next older version is tried, then the next
      // folder, so the order of the folders counts for more than the age of a version in another
      // one.
      if (Object.values(files).every((file) => existsSync(file))) return files
    }
  }
  return undefined
}

export const razor: LSPServer["spawn"] = async (...site) => {
  const files = await findExtension()
  // The extension is looked for before the server, so nothing is installed for Razor when these
  // files are missing.
  if (!files) return undefined
  const args = [
    ...roslynArguments,
    `--razorSourceGenerator=${files.compiler}`,
    `--razorDesignTimePath=${files.targets}`,
    "--extension",
    files.extension,
  ]
  return start(roslyn, args)(...site)
}
