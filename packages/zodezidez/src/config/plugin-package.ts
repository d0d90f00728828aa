// The package with the types that plugin files import. It comes with this server, so it is installed from its folder
// and no registry is asked for it: `npm.install(directory, { add: [PluginPackage.dependency] })`.
import { createRequire } from "node:module"
import { dirname } from "node:path"
import type { Dependency } from "@zodezidez/core/npm"

const name = "@zodezidez-ai/plugin"
const folder = dirname(createRequire(import.meta.url).resolve(`${name}/package.json`))

export const dependency: Dependency = { name, version: `file:${folder}` }
