// The page, built by Vite with the configuration that lies beside it.
import { globSync } from "node:fs"
import { join } from "node:path"
import { build } from "vite"
import { root } from "../paths.ts"
import type { Builder } from "../store.ts"
import { collectInputs } from "./bundle.ts"

const page = join(root, "src/renderer")

export const pageProject = { root: page, configFile: join(page, "vite.config.ts"), logLevel: "warn" } as const

/** Inputs that are no modules. The folders among them change when a file is added. */
const unimported = ["*.{html,json}", "*.config.*", "**/*.css", "{assets,public}/**"]

export const buildPage: Builder = async (folder) => {
  const others = globSync(unimported, { cwd: page, exclude: ["node_modules"] })
  const inputs = new Set(others.map((file) => join(page, file)))
  await build({
    ...pageProject,
    plugins: [collectInputs(inputs, page)],
    worker: { plugins: () => [collectInputs(inputs, page)] },
    build: { outDir: folder, emptyOutDir: false, reportCompressedSize: false },
  })
  return [...inputs]
}
