// Installs servers into the global bin directory: each one whole or not at all, and once, however many roots and
// processes need it at the same time.
import { existsSync } from "node:fs"
import { chmod, mkdir, rename, rm } from "node:fs/promises"
import { basename, join } from "node:path"
import { Path } from "@zodezidez/core/global"
import * as Flock from "@zodezidez/core/util/flock"
import { which } from "@zodezidez/core/util/which"
import * as Process from "../../util/process.ts"
import { type Finder, firstOf, onPath, requiring } from "./entry.ts"

type Found = string | undefined

const running = new Map<string, Promise<Found>>()

// Building a server from source takes minutes, and whoever needs it too waits.
const patience = 30 * 60_000

/** Installs what can't be found, unless downloads are switched off, and looks again. */
export const installing =
  (name: string, find: () => Found | Promise<Found>, install: () => Promise<unknown>): Finder =>
  async ({ flags }) => {
    const found = await find()
    if (found || flags.disableLspDownload) return found
    const task =
      running.get(name) ??
      Flock.withLock(
        `lsp-install:${name}`,
        async () => {
          const installed = await find()
          if (installed) return installed
          await install()
          return find()
        },
        { timeoutMs: patience },
      ).finally(() => running.delete(name))
    running.set(name, task)
    return task
  }

interface PackageInstall {
  /** The programs that the install needs; the first one runs it. */
  readonly needs: readonly [string, ...ReadonlyArray<string>]
  readonly args: ReadonlyArray<string>
  readonly env?: Readonly<Record<string, string>>
}

/** A program of the user's, or else one that its language's package manager installs. */
export const fromPackageManager = (name: string, { needs, args, env }: PackageInstall) =>
  firstOf(
    onPath(name),
    requiring(
      needs,
      installing(
        name,
        () => which(name),
        () => Process.run([needs[0], ...args], { env }),
      ),
    ),
  )

export interface Product {
  /** The finished file or folder, under the name that it gets in the global bin directory. */
  readonly path: string
  /** The program in the folder. */
  readonly program?: string | undefined
}

export const existing = (...path: ReadonlyArray<string>): Found => {
  const file = join(Path.bin, ...path)
  return existsSync(file) ? file : undefined
}

/** Unpacks or builds a server in a workshop beside its place, and moves it there once it is complete. */
export const assemble = async (name: string, make: (workshop: string) => Promise<Product | undefined>) => {
  const workshop = join(Path.bin, `.${name}.partial`)
  // An earlier attempt may have been cut short.
  await rm(workshop, { recursive: true, force: true })
  await mkdir(workshop, { recursive: true })
  try {
    const { path, program = "" } = (await make(workshop)) ?? {}
    if (path === undefined || !existsSync(join(path, program))) return
    if (process.platform !== "win32") await chmod(join(path, program), 0o755)
    const place = join(Path.bin, basename(path))
    await rm(place, { recursive: true, force: true })
    await rename(path, place)
  } finally {
    await rm(workshop, { recursive: true, force: true })
  }
}
