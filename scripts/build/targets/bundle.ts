// What all bundles share: the version, the packages that stay outside, and the list of files that went in.
import { readFileSync } from "node:fs"
import { isAbsolute, join, normalize } from "node:path"
import { type BuildOptions, build, type Plugin } from "rolldown"
import { root } from "../paths.ts"

const { version } = JSON.parse(readFileSync(join(root, "package.json"), "utf8"))

export const isOwnFile = (id: string) => isAbsolute(id) && !/[\\/]node_modules[\\/]/.test(id)

/** Adds to `inputs` every file of the checkout that the bundle was made from. */
export const collectInputs = (inputs: Set<string>) =>
  ({
    name: "collect-inputs",
    buildEnd() {
      for (const id of this.getModuleIds()) if (isOwnFile(id)) inputs.add(normalize(id.replace(/\?.*/, "")))
    },
  }) satisfies Plugin

/** Writes one bundle and answers its inputs. */
export const bundle = async (options: BuildOptions, { target = "es2024", plugins = [] as Plugin[] } = {}) => {
  const inputs = new Set<string>()
  await build({
    cwd: root,
    tsconfig: false,
    transform: { target, define: { ZODEZIDEZ_VERSION: JSON.stringify(version) } },
    // Its main file is UMD, whose `require` calls no bundler can follow.
    resolve: { alias: { "jsonc-parser": "jsonc-parser/lib/esm/main.js" } },
    plugins: [...plugins, collectInputs(inputs)],
    onLog: (level, log, print) => {
      const missing = log.code === "UNRESOLVED_IMPORT" && isOwnFile(log.id ?? "")
      print(missing ? "error" : level, log)
    },
    ...options,
  })
  return [...inputs]
}

/** Chunks lie flat beside the entries, so `import.meta.dirname` is the same folder in all of them. */
export const modulesIn = (dir: string) =>
  ({ dir, format: "esm", chunkFileNames: "[name]-[hash].js", comments: { jsdoc: false, annotation: false } }) as const

export const modulePackage = JSON.stringify({ type: "module", version })
