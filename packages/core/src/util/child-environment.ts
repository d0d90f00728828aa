// The environment that programs started for the user inherit: the user's own, without this server's secrets and
// without what npm put there when it started the server.
import { delimiter, dirname, join, resolve } from "node:path"
import { ancestors } from "./path.ts"

type Environment = Readonly<Record<string, string | undefined>>

const secrets = new Set(["ZODEZIDEZ_SERVER_PASSWORD", "ZODEZIDEZ_API_KEY", "ZODEZIDEZ_AUTH_CONTENT"])

// npm turns every setting it knows into a variable, which would override the settings of the user's own projects.
const setByNpm = /^(npm_.*|INIT_CWD|NODE|COLOR)$/

/** A search path without the folders that npm put in front of it for the package in `root`. */
const userPath = (path: string, root: string) => {
  const added = new Set([...ancestors(root)].map((folder) => join(folder, "node_modules", ".bin")))
  const isAdded = (folder: string) => added.has(folder) || /[\\/]run-script[\\/]lib[\\/]node-gyp-bin$/.test(folder)
  const folders = path.split(delimiter)
  const first = folders.findIndex((folder) => !isAdded(folder))
  return folders.slice(first === -1 ? folders.length : first).join(delimiter)
}

// The desktop's plugin brings a copy of this module into the server's process, and must withhold the same variables.
const shared = globalThis as Record<symbol, Map<string, string> | undefined>
const key = Symbol.for("zodezidez.credentials")
shared[key] ??= new Map()
const credentials = shared[key]

/** Remembers a variable that this server itself filled with a stored credential, so that children don't get it. */
export const markCredential = (name: string, value: string | undefined) => {
  if (value === undefined) credentials.delete(name)
  else credentials.set(name, value)
}

/** Whether a variable still holds the credential that this server put there. */
export const isCredential = (name: string, value: string | undefined) =>
  value !== undefined && credentials.get(name) === value

export const childEnvironment = (environment: Environment = process.env): Record<string, string> => {
  const byNpm = environment.npm_lifecycle_event !== undefined
  const root = dirname(environment.npm_package_json ?? resolve("package.json"))
  const result: Record<string, string> = {}
  for (const [name, value] of Object.entries(environment)) {
    if (value === undefined || secrets.has(name) || isCredential(name, value)) continue
    if (byNpm && setByNpm.test(name)) continue
    result[name] = byNpm && name.toUpperCase() === "PATH" ? userPath(value, root) : value
  }
  return result
}
