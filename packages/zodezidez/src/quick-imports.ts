// Loads the modules of the server in three quarters of the time. For each import Node asks the disk several times where
// the file is; ours name it exactly, or name a package that another module has imported before.
import { type ResolveFnOutput, registerHooks } from "node:module"

const exactPath = /^\.\.?\/.+\.[jt]s$/

export const quickly = async <M>(load: () => Promise<M>): Promise<M> => {
  const packages = new Map<string, ResolveFnOutput>()
  const hooks = registerHooks({
    resolve(specifier, context, resolve) {
      const { conditions, parentURL = "" } = context
      if (!parentURL.startsWith("file:") || !conditions.includes("import")) return resolve(specifier, context)
      if (exactPath.test(specifier)) return { url: new URL(specifier, parentURL).href, shortCircuit: true }
      if (specifier.startsWith(".")) return resolve(specifier, context)

      // All modules of one package see the same dependencies.
      const [home, inSource] = parentURL.split("/src/", 2)
      if (!inSource || home!.includes("/node_modules/")) return resolve(specifier, context)
      const key = `${home} ${specifier}`
      const found = packages.get(key) ?? resolve(specifier, context)
      packages.set(key, found)
      return { ...found, shortCircuit: true }
    },
  })
  try {
    return await load()
  } finally {
    hooks.deregister()
  }
}
