// Brings the builds up to date, for `npm start` and for tests. Any number of processes may ask at once.
// RADAD_BUILD_DIR names another folder than `dist`. RADAD_SKIP_BUILD ("1", or targets parted by commas) takes what is
// already built, however old.
import { execFile } from "node:child_process"
import { existsSync, mkdirSync, readFileSync, rmSync, symlinkSync } from "node:fs"
import { join, sep } from "node:path"
import { promisify } from "node:util"
import { outputFolder, root, type Target, targets } from "./paths.ts"
import { openStore } from "./store.ts"

export type Built<T extends Target = Target> = Readonly<Record<T, string>>

/** In a process of its own: the bundlers' memory goes with it, and a test runner's settings don't reach them. */
const runBuilder = async (target: Target, folder: string) => {
  const list = `${folder}-inputs`
  const { VITEST: _, ...env } = process.env
  const args = [join(import.meta.dirname, "worker.ts"), target, folder, list]
  try {
    await promisify(execFile)(process.execPath, args, {
      cwd: root,
      env: { ...env, NODE_ENV: "production" },
      maxBuffer: Number.POSITIVE_INFINITY,
    })
  } catch (error) {
    const { stdout = "", stderr = "", message } = error as Error & { stdout?: string; stderr?: string }
    throw new Error(`The ${target} could not be built.\n${stdout + stderr || message}`)
  }
  const inputs: string[] = JSON.parse(readFileSync(list, "utf8"))
  rmSync(list)
  return inputs
}

/** Native packages are not bundled. Below the checkout Node finds them by itself; elsewhere it needs a link. */
const linkPackages = (output: string) => {
  const link = join(output, "node_modules")
  if (output.startsWith(root + sep) || existsSync(link)) return
  mkdirSync(output, { recursive: true })
  try {
    symlinkSync(join(root, "node_modules"), link, "junction")
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== "EEXIST") throw error
  }
}

/** The folders of fresh builds. They don't change or vanish while this process lives. */
export const ensureBuilt = async <T extends Target = Target>(
  wanted: ReadonlyArray<T> = targets as ReadonlyArray<Target> as ReadonlyArray<T>,
  onBuild?: (target: T) => void,
): Promise<Built<T>> => {
  const output = outputFolder()
  const skipped = process.env.RADAD_SKIP_BUILD?.split(",") ?? []
  linkPackages(output)
  const ensure = async (target: T) => {
    const builder = (folder: string) => {
      onBuild?.(target)
      return runBuilder(target, folder)
    }
    const anyBuild = skipped.includes("1") || skipped.includes(target)
    return [target, await openStore(output, target).ensure(builder, { anyBuild })] as const
  }
  // A failure is reported only when the other builds have ended and given their locks back.
  const builds = wanted.map(ensure)
  await Promise.allSettled(builds)
  return Object.fromEntries(await Promise.all(builds)) as Built<T>
}

/** What tells a host which builds are its own (`src/main/util/built-files.ts`). */
export const builtEnvironment = (built: Partial<Built>) => ({ RADAD_BUILT_FILES: JSON.stringify({ root, ...built }) })
