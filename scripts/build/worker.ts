// Builds one target into a folder and writes down the files that it was made from: `worker.ts <target> <folder> <list>`.
import { globSync, writeFileSync } from "node:fs"
import { join, relative } from "node:path"
import { BUNDLED_PACKAGES, isOwnFile, root, type Target } from "./paths.ts"
import type { Builder } from "./store.ts"

const builders: Record<Target, () => Promise<Builder>> = {
  host: async () => (await import("./targets/host.ts")).buildHost,
  page: async () => (await import("./targets/page.ts")).buildPage,
  server: async () => (await import("./targets/server.ts")).buildServer,
}

const [target, folder, list] = process.argv.slice(2) as [Target, string, string]
const inputs = await (await builders[target]())(folder)

const packageOf = (file: string) => /^.*[\\/]node_modules[\\/](@[^\\/]+[\\/])?[^\\/]+/.exec(file)?.[0] ?? []
const packages = new Set(inputs.flatMap(packageOf).map((found) => relative(root, found)))
writeFileSync(join(folder, BUNDLED_PACKAGES), JSON.stringify([...packages].sort()))

// The lock file stands for all installed packages.
const common = globSync(["package.json", "package-lock.json", "scripts/build/targets/*.ts"], {
  cwd: root,
  exclude: ["**/*.test.ts"],
})
writeFileSync(
  list,
  JSON.stringify([...new Set([...inputs.filter(isOwnFile), ...common.map((file) => join(root, file))])]),
)
