// The Java server: a set of plugins that runs on the user's Java, with a folder of data for each run.
import { mkdtemp, readdir, rm } from "node:fs/promises"
import { tmpdir } from "node:os"
import { dirname, join } from "node:path"
import { which } from "@zodezidez/core/util/which"
import { probe } from "../../util/probe.ts"
import { jdtls as plugins } from "./downloads.ts"
import { type LSPServer, start } from "./entry.ts"

/**
 * Inclusive bound: `"21.0.2"` is read as 21 and passes. `"17.0.9"` gives 17 and `"1.8.0_392"`
 * matches nothing and gives 0, so both are turned away.
 */
const oldestVersion = 21

/** The major version that Java tells about itself; it counts only when given in full. */
export const majorVersion = (text: string) => Number(/"(\d+)\.\d+\.\d+"/.exec(text)?.[1] ?? 0)

const configurations: Partial<Record<NodeJS.Platform, string>> = { darwin: "config_mac", win32: "config_win" }

export const launchArguments = (launcher: string, configuration: string, data: string) => [
  "-jar",
  launcher,
  "-configuration",
  configuration,
  "-data",
  data,
  "-Declipse.application=org.eclipse.jdt.ls.core.id1",
  "-Dosgi.bundles.defaultStartLevel=4",
  "-Declipse.product=org.eclipse.jdt.ls.core.product",
  "-Dlog.level=ALL",
  "--add-modules=ALL-SYSTEM",
  "--add-opens java.base/java.util=ALL-UNNAMED",
  "--add-opens java.base/java.lang=ALL-UNNAMED",
]

export const jdtls: LSPServer["spawn"] = async (root, context, flags) => {
  const java = which("java")
  // `java -version` writes to stderr, not stdout. The check comes first, so with an unfit Java the
  // plugins are not even asked for.
  if (!java || majorVersion((await probe(java, "-version")).stderr) < oldestVersion) return undefined
  const folder = await plugins({ root, context, flags })
  if (!folder) return undefined
  const names = await readdir(folder)
  const launcher = names.find((name) => name.startsWith("org.eclipse.equinox.launcher_") && name.endsWith(".jar"))
  if (!launcher) return undefined

  // The configurations lie beside the plugin folder, not in it, hence `dirname`. A platform
  // without an entry in the table takes `config_linux`.
  const configuration = join(dirname(folder), configurations[process.platform] ?? "config_linux")
  // `mkdtemp` adds random characters to the prefix, so servers that run at the same time don't
  // share a data folder.
  const data = await mkdtemp(join(tmpdir(), "zodezidez-jdtls-data"))
  const removeData = () => rm(data, { recursive: true, force: true }).catch(() => {})
  const args = launchArguments(join(folder, launcher), configuration, data)
  const handle = await start(() => java, args)(root, context, flags)
  // Not awaited, so the handle is returned at once. The folder goes when the process has ended,
  // and a failed removal is swallowed.
  handle?.process.exited.then(removeData, removeData)
  return handle
}
