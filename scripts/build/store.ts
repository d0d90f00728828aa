// The finished builds of one target. Each has a folder under `.builds` that never changes and stays while a process
// that asked for it lives, so a running app keeps its lazy chunks whatever is built meanwhile. A record, written last,
// names the current one; `<output>/<target>` is a copy of it for people.
import { randomBytes } from "node:crypto"
import { existsSync, mkdirSync, readdirSync, readFileSync, renameSync, rmSync, writeFileSync } from "node:fs"
import { cp } from "node:fs/promises"
import { join } from "node:path"
import { root } from "./paths.ts"
import { type Stamps, stampsHold, takeStamps } from "./stamps.ts"

/** Fills a folder and answers the files that it was made from. */
export type Builder = (folder: string) => Promise<ReadonlyArray<string>>

interface Build {
  readonly id: string
  readonly began: number
  readonly stamps: Stamps
}

const isAlive = (pid: number) => {
  try {
    return process.kill(pid, 0)
  } catch (error) {
    return (error as NodeJS.ErrnoException).code === "EPERM"
  }
}

const remove = (path: string) => rmSync(path, { recursive: true, force: true })

export const openStore = (output: string, name: string, checkout = root) => {
  const builds = join(output, ".builds")
  const home = join(builds, name)
  const record = join(builds, `${name}.json`)
  const copy = join(output, name)

  const current = (): Build | undefined => {
    if (!existsSync(record)) return undefined
    const build: Build = JSON.parse(readFileSync(record, "utf8"))
    return existsSync(join(home, build.id)) && existsSync(copy) ? build : undefined
  }

  /** The folder of the current build, if that one will do. It is kept for as long as this process lives. */
  const take = (willDo: (build: Build) => boolean) => {
    const build = current()
    if (!build || !willDo(build)) return undefined
    writeFileSync(join(home, `${build.id}.${process.pid}`), "")
    // A build that was replaced in between may have been swept before the claim was there.
    return current()?.id === build.id ? join(home, build.id) : undefined
  }

  const sweep = (keep: string) => {
    const entries = readdirSync(home).map((entry) => ({ entry, parts: entry.split(".") }))
    const claims = entries.filter(({ parts }) => parts[1] && isAlive(Number(parts[1])))
    const kept = new Set([keep, ...claims.map(({ parts }) => parts[0])])
    for (const found of entries) {
      const needed = found.parts[1] ? claims.includes(found) : kept.has(found.entry)
      if (!needed) remove(join(home, found.entry))
    }
  }

  const build = async (builder: Builder) => {
    const [id, began] = [randomBytes(5).toString("hex"), Date.now()]
    const folder = join(home, id)
    mkdirSync(folder, { recursive: true })
    try {
      const stamps = takeStamps(checkout, await builder(folder), began)
      await cp(folder, `${folder}-copy`, { recursive: true })
      writeFileSync(`${folder}-record`, JSON.stringify({ id, began, stamps } satisfies Build))
    } catch (error) {
      remove(folder)
      throw error
    }
    if (existsSync(copy)) renameSync(copy, `${folder}-old`)
    renameSync(`${folder}-copy`, copy)
    renameSync(`${folder}-record`, record)
    writeFileSync(`${folder}.${process.pid}`, "")
    sweep(id)
    return folder
  }

  /** The folder of a build of the sources as they are now. With `anyBuild`, of whatever sources. */
  const ensure = async (builder: Builder, { anyBuild = false } = {}) => {
    const asked = Date.now()
    // A build that began after the question saw all that the asker had written, even if others have edited since.
    const willDo = ({ began, stamps }: Build) => anyBuild || began > asked || stampsHold(checkout, stamps)
    const fresh = take(willDo)
    if (fresh) return fresh
    // Loaded only now: it takes longer to load than the whole check takes.
    const { withLock } = await import("@zodezidez/core/util/flock")
    const lock = { dir: join(builds, "locks"), staleMs: 15_000, maxDelayMs: 200 }
    return withLock(name, () => take(willDo) ?? build(builder), lock)
  }

  return { ensure, record }
}
