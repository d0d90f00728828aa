// The server finds prompts, templates and worker scripts beside its modules, through `import.meta`. In the bundle those
// files lie in a mirror of the source folders, and each module's `import.meta` is pointed there.
import { cpSync, globSync } from "node:fs"
import { basename, dirname, join, posix, relative, sep } from "node:path"
import type { Plugin } from "rolldown"
import { isOwnFile, root } from "../paths.ts"

const packages = join(root, "packages")

const mirrored = (file: string) => ["files", ...relative(packages, file).split(sep)].join("/")

export const mirrorSourceFolders = (folder: string) => {
  const exclude = ["**/*.ts", "**/README.md", "**/testing/**"]
  const files = globSync("*/src/**/*.*", { cwd: packages, exclude }).map((file) => join(packages, file))
  for (const file of files) cpSync(file, join(folder, mirrored(file)))

  const plugin: Plugin = {
    name: "mirror-source-folders",
    transform: {
      filter: { code: "import.meta." },
      handler(code, id) {
        if (!isOwnFile(id)) return null
        const own = mirrored(id)
        return code
          .replace(/"([\w./-]+-worker\.ts)"/g, (_, path: string) => {
            const fileName = `${basename(path, ".ts")}.js`
            this.emitFile({ type: "chunk", id: join(dirname(id), path), fileName })
            return JSON.stringify(posix.relative(posix.dirname(own), fileName))
          })
          .replaceAll(
            "import.meta.dirname",
            () => `(import.meta.dirname + ${JSON.stringify(`/${posix.dirname(own)}`)})`,
          )
          .replaceAll("import.meta.url", () => `(new URL(${JSON.stringify(own)}, import.meta.url).href)`)
      },
    },
  }
  return { files, plugin }
}
