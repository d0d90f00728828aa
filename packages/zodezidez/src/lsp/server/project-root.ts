// The roots of those languages whose projects nest: the server works on the outermost project that the file is part of.
import { dirname, relative } from "node:path"
import * as Filesystem from "../../util/filesystem.ts"
import { firstRoot, NearestRoot, type Root, StrictNearestRoot } from "./root.ts"

/**
 * A file that can't be read counts as empty, so it neither declares a workspace nor lists modules.
 */
const readText = (path: string) => Filesystem.readText(path).catch(() => "")

/**
 * Only the last finder may fall back to the instance's directory; a lenient one before it would
 * keep the others from being asked.
 */
export const goRoot = firstRoot(StrictNearestRoot(["go.work"]), NearestRoot(["go.mod", "go.sum"]))

const crateRoot = NearestRoot(["Cargo.toml", "Cargo.lock"])

/** The workspace that the crate belongs to, which may begin above the instance's directory. */
export const rustRoot: Root = async (file, context) => {
  // Never undefined here: `NearestRoot` without exclusions falls back to the instance's directory.
  const crate = (await crateRoot(file, context))!
  for await (const manifest of Filesystem.up({ targets: ["Cargo.toml"], start: crate, opened: context.directory })) {
    const folder = dirname(manifest)
    // The crate itself is exempt, so its own `[workspace]` counts wherever it lies. Another
    // folder's path has to begin with the worktree's and must not be the file system's root, which
    // the first test alone would let through for a worktree of "/".
    const isOutside = folder !== crate && (!folder.startsWith(context.worktree) || dirname(folder) === folder)
    if (isOutside) break
    if ((await readText(manifest)).includes("[workspace]")) return folder
  }
  return crate
}

const flakeRoot = NearestRoot(["flake.nix"])

export const nixRoot: Root = async (file, context) => {
  const flake = await flakeRoot(file, context)
  // Equality covers both a flake in the instance's directory and the fallback where there is none.
  return flake === context.directory && context.worktree !== "/" ? context.worktree : flake
}

const gradleSettings = ["settings.gradle", "settings.gradle.kts"]
const gradleWrapper = ["gradlew", "gradlew.bat"]

export const kotlinRoot = firstRoot(
  StrictNearestRoot(gradleSettings),
  StrictNearestRoot(gradleWrapper),
  StrictNearestRoot(["build.gradle.kts", "build.gradle"]),
  NearestRoot(["pom.xml"]),
)

const asModule = (path: string) => path.replaceAll("\\", "/").replace(/\/$/, "")

const inner = (text: string, element: RegExp) => [...text.matchAll(element)].map(([, content]) => content!)

/** Whether a Maven project lists the folder of another one among its modules. */
export const isModuleOf = (pom: string, path: string) => {
  const wanted = asModule(path)
  return (
    wanted !== "" &&
    inner(pom, /<modules>(.*?)<\/modules>/gs)
      .flatMap((list) => inner(list.replace(/<!--.*?-->/gs, ""), /<module>(.*?)<\/module>/gs))
      .some((name) => asModule(name.trim()).replace(/^\.\//, "") === wanted)
  )
}

const mavenRoot: Root = async (file, { directory }) => {
  let root: string | undefined
  const search = { targets: ["pom.xml"], start: dirname(file), stop: directory, opened: directory }
  for await (const pom of Filesystem.up(search)) {
    const folder = dirname(pom)
    // The first `pom.xml` sets the root, and each one above must list the root found so far. With
    // the root `/r/a/b` and a pom in `/r`, the wanted module is `a/b`; the climb ends at the first
    // pom that doesn't list it.
    if (root !== undefined && !isModuleOf(await readText(pom), relative(folder, root))) break
    root = folder
  }
  return root
}

/**
 * The wrapper counts only if no settings file lies on the way up; if one does, the second finder
 * takes its folder.
 */
export const javaRoot = firstRoot(
  StrictNearestRoot(gradleWrapper, gradleSettings),
  StrictNearestRoot(gradleSettings),
  StrictNearestRoot(["build.gradle", "build.gradle.kts"]),
  mavenRoot,
  StrictNearestRoot([".project", ".classpath"]),
)
