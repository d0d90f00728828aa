// Runs npm's installer on a directory so that a half-finished install is never taken for a finished one.
import { existsSync } from "node:fs"
import { cp, lstat, mkdir, rm, writeFile } from "node:fs/promises"
import { join } from "node:path"
import type { Link, Node } from "@npmcli/arborist"
import * as NpmConfig from "../npm-config.ts"
import { unlessMissing } from "../util/missing.ts"

export interface Installed {
  readonly name: string
  readonly path: string
}

/** Exists while an install runs, and afterwards when its process ended before it did. */
const mark = (directory: string) => join(directory, "node_modules", ".installing")

export const isInterrupted = (directory: string) => existsSync(mark(directory))

/**
 * Adds packages to a directory's dependencies and brings `node_modules` in line with them. Gives the direct
 * dependencies. The caller holds the directory's lock, so a mark that is there belongs to nobody any more.
 */
export const reify = async (
  directory: string,
  add: ReadonlyArray<string>,
  surroundings?: NpmConfig.Surroundings,
): Promise<ReadonlyArray<Installed>> => {
  const modules = join(directory, "node_modules")
  // The installer compares versions, not contents: it would keep a package that was written halfway.
  if (isInterrupted(directory)) await rm(modules, { recursive: true, force: true })
  // A full disk makes the installer leave an empty manifest, beside which it refuses to work.
  const manifest = join(directory, "package.json")
  if ((await unlessMissing(lstat(manifest)))?.size === 0) await rm(manifest)
  const isNew = !existsSync(modules)
  await mkdir(modules, { recursive: true })
  await writeFile(mark(directory), "")
  const installed = await runInstaller(directory, add, surroundings).catch(async (error) => {
    // The installer has put back what it found.
    await rm(isNew ? modules : mark(directory), { recursive: true, force: true })
    throw error
  })
  // The installer takes a file that a full disk has cut short for a whole one. This write then fails too, and the mark
  // stays: the next install starts anew.
  await writeFile(mark(directory), Buffer.alloc(64 * 1024))
  await rm(mark(directory), { force: true })
  return installed
}

const runInstaller = async (
  directory: string,
  add: ReadonlyArray<string>,
  surroundings: NpmConfig.Surroundings | undefined,
) => {
  // Loading the installer takes a while, and most runs of the server need none.
  const { default: Arborist } = await import("@npmcli/arborist")
  const { retry, ...settings } = await NpmConfig.load(directory, surroundings)
  const options = {
    ...settings,
    // npm waits 70 seconds before it believes that there is no network, and here somebody waits for the project.
    retry: { ...(retry as object | undefined), minTimeout: 500, maxTimeout: 2000 },
    path: directory,
    binLinks: true,
    progress: false,
    savePrefix: "",
    ignoreScripts: true,
    // Nobody would read the report.
    audit: false,
  }
  const tree = await new Arborist(options).reify({ ...options, add: [...add], save: true, saveType: "prod" })
  const installed = [...tree.edgesOut.values()].flatMap(({ to }) => to ?? [])
  for (const node of installed) if (add.some((each) => each.startsWith(`${node.name}@file:`))) await copyLinked(node)
  return installed.map(({ name, path }) => ({ name, path }))
}

/** npm links to a package that is given as a folder; a copy goes on working when the folder moves or changes. */
const copyLinked = async (node: Node | Link) => {
  if (!node.isLink) return
  await rm(node.path, { force: true })
  await cp(node.realpath, node.path, { recursive: true })
}
