// Finds the code of an SDK package: it comes with the server, lies in a file of the user's, or is installed on first use.
import * as Npm from "../../npm.ts"
import { BUNDLED_PROVIDERS } from "./bundled.ts"
import type { Factory } from "./object.ts"

export const GITLAB_VERSION = "6.25.1"

/** Too large to come with the server. Their later versions may make models that it can't call. */
const versions = new Map([
  ["@jerome-benoit/sap-ai-provider", "4.9.1"],
  ["gitlab-ai-provider", GITLAB_VERSION],
])

const locate = async (name: string) => {
  if (name.startsWith("file://")) return name
  const version = versions.get(name)
  const { entrypoint } = await Npm.add(version ? `${name}@${version}` : name)
  if (!entrypoint) throw new Error(`Package ${name} has no import entrypoint`)
  return entrypoint
}

/** The whole module of a package that does not come with the server. */
export const loadPackage = async <Module = Record<string, unknown>>(name: string) =>
  (await import(await locate(name))) as Module

export const loadFactory = async (name: string): Promise<Factory> => {
  const bundled = BUNDLED_PROVIDERS.get(name)
  if (bundled) return bundled()
  const create = Object.entries(await loadPackage(name)).find(([key]) => key.startsWith("create"))?.[1]
  if (typeof create !== "function") throw new Error(`Package ${name} has no provider factory export`)
  return create as Factory
}
