// Builds one target into a folder and writes down the files that it was made from: `worker.ts <target> <folder> <list>`.
import { globSync, writeFileSync } from "node:fs"
import { join } from "node:path"
import { root, type Target } from "./paths.ts"
import type { Builder } from "./store.ts"

const builders: Record<Target, () => Promise<Builder>> = {
  host: async () => (await import("./targets/host.ts")).buildHost,
  page: async () => (await import("./targets/page.ts")).buildPage,
  server: async () => (await import("./targets/server.ts")).buildServer,
}

const [target, folder, list] = process.argv.slice(2) as [Target, string, string]
const inputs = await (await builders[target]())(folder)

// The lock file stands for all installed packages.
const common = globSync(["package.json", "package-lock.json", "scripts/build/targets/*.ts"], {
  cwd: root,
  exclude: ["**/*.test.ts"],
})
writeFileSync(list, JSON.stringify([...new Set([...inputs, ...common.map((file) => join(root, file))])]))
