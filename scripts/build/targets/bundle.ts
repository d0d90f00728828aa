// What all bundles share: the version, the packages that stay outside, and the list of files that went in.
import { normalize, resolve } from "node:path"
import { type BuildOptions, build, type Plugin } from "rolldown"
import { isOwnFile, root, version } from "../paths.ts"

/** Adds to `inputs` every file of the checkout that the bundle was made from, and the files of packages that it holds. */
export const collectInputs = (inputs: Set<string>, project = root) =>
  ({
    name: "collect-inputs",
    buildEnd() {
      for (const id of this.getModuleIds()) if (isOwnFile(id)) inputs.add(normalize(id.replace(/\?.*/, "")))
    },
    generateBundle(_, files) {
      for (const file of Object.values(files)) {
        const sources = file.type === "chunk" ? file.moduleIds : file.originalFileNames
        for (const id of sources) {
          // A plugin's own modules begin with a zero. An asset is named relative to the project.
          if (id.includes("node_modules") && !id.startsWith("\0")) inputs.add(resolve(project, id))
        }
      }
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
