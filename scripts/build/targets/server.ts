// The agent server as one folder that runs anywhere on Node 22 or later: here as the host's child, and on SSH hosts.
// Lazy imports stay chunks; as one file the server starts twice as slowly.
import { cpSync, globSync, writeFileSync } from "node:fs"
import { createRequire } from "node:module"
import { basename, join } from "node:path"
import { root } from "../paths.ts"
import type { Builder } from "../store.ts"
import { bundle, modulePackage, modulesIn } from "./bundle.ts"
import { nativeInServer } from "./native.ts"
import { mirrorSourceFolders } from "./server-files.ts"

/** Programs around the server. Each is bundled apart from it and shares no module with it. */
const companions = [
  { sidecar: "src/main/server/sidecar.ts" },
  { "remote-server": "src/main/ssh/server/remote-server.ts" },
  { "velto-dev-server-plugin": "src/main/velto-dev-server-plugin/index.ts" },
  { "document-reader": "src/main/velto-dev-server-plugin/document-reader.ts" },
]

const { resolve } = createRequire(join(root, "packages/zodezidez/package.json"))

/** What the server looks up by package name at run time. Answers the files that it has copied. */
const copyPackages = (folder: string) => {
  const parser = resolve("web-tree-sitter/web-tree-sitter.wasm")
  cpSync(parser, join(folder, basename(parser)))
  const grammars = ["tree-sitter-bash", "tree-sitter-powershell"].map((name) => `${name}/${name}.wasm`)
  for (const file of grammars) cpSync(resolve(file), join(folder, "node_modules", file))
  const plugin = globSync("packages/plugin/*.*", { cwd: root }).map((file) => join(root, file))
  for (const file of plugin) cpSync(file, join(folder, "node_modules/@zodezidez-ai/plugin", basename(file)))
  return [parser, ...grammars.map((file) => resolve(file)), ...plugin]
}

export const buildServer: Builder = async (folder) => {
  writeFileSync(join(folder, "package.json"), modulePackage)
  const mirror = mirrorSourceFolders(folder)
  const options = { platform: "node", external: nativeInServer, output: modulesIn(folder) } as const
  const target = "node22"
  const inputs = await Promise.all([
    bundle({ ...options, input: { index: "packages/zodezidez/src/index.ts" } }, { target, plugins: [mirror.plugin] }),
    ...companions.map((input) => bundle({ ...options, input }, { target })),
  ])
  return [...inputs.flat(), ...mirror.files, ...copyPackages(folder)]
}
