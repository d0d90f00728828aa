// The places from which this system takes permission rules, commands and code, and the folders of Git, which runs what
// their settings and hooks say. Who may write there may run commands, and so needs what it takes to run one.
import { access, readdir, readFile } from "node:fs/promises"
import { basename, dirname, join, relative, resolve, sep } from "node:path"
import { Flag } from "../flag/flag.ts"
import { Path } from "../global.ts"
import { ancestors, contains, expandHome } from "../util/path.ts"
import { realOrGiven } from "../util/real-path.ts"
import { type Programs, startedFiles } from "./started-files.ts"

interface Surroundings {
  /** The folder that is worked in. */
  readonly directory: string
  /** The files and folders that the configuration names as plugins. */
  readonly plugins: ReadonlyArray<string>
  /** The settings that name the programs which the server starts by itself. */
  readonly programs: ReadonlyArray<Programs>
}

/**
 * A name as the most forgiving file system reads it: some overlook letter case and invisible characters, or dots and
 * blanks at the end, and what follows a colon is no part of it.
 */
const plain = (name: string) =>
  name
    .replace(/[\u200c-\u200f\u202a-\u202e\u206a-\u206f\ufeff]|:.*/gs, "")
    .replace(/[. ]+$/, "")
    .toUpperCase()

const telling = new Set([
  ...[".GIT", ".GITCONFIG", "ZODEZIDEZ.JSON", "ZODEZIDEZ.JSONC", "SKILL.MD"],
  // Formatters and language servers are started from these, after an edit too.
  ...["NODE_MODULES", ".VENV", "VENV"],
  // It keeps the scripts beside the folder that Git knows as that of the hooks.
  ".HUSKY",
])

/** Whether a path leads to such a place by its names alone. Plans are mere texts. */
const hasTellingName = (path: string) => {
  const names = path.split(/[\\/]/).map(plain)
  const isPlan = (index: number) => names[index + 1] === "PLANS" && index + 2 < names.length
  return names.some((name, index) => telling.has(name) || (name === ".ZODEZIDEZ" && !isPlan(index)))
}

const realPaths = (paths: ReadonlyArray<string>) => Promise.all(paths.map(realOrGiven))

/** What is read in the folders of the configuration and of Git. */
const isRead = (name: string) =>
  /^(?:(?:agent|command|hook|mode|plugin|skill|tool)s?|zodezidez\.jsonc?|config)$/.test(name)

/** The links in a folder. */
const linksIn = async (folder: string, isWanted: (name: string) => boolean): Promise<ReadonlyArray<string>> => {
  const entries = await readdir(folder, { withFileTypes: true }).catch(() => [])
  const links = entries
    .filter(({ name }) => isWanted(name))
    .map((entry) => {
      const path = join(folder, entry.name)
      if (entry.isSymbolicLink()) return [path]
      return entry.isDirectory() ? linksIn(path, (name) => name !== "node_modules") : []
    })
  return (await Promise.all(links)).flat()
}

/** The files whose text a configuration takes in: it may be a rule, or a command with lines for the shell. */
const includedBy = async (file: string): Promise<ReadonlyArray<string>> => {
  const text = await readFile(file, "utf8").catch(() => "")
  return Array.from(text.matchAll(/\{file:([^}\n]+)\}/g), ([, name]) =>
    resolve(dirname(file), expandHome(name!, Path.home)),
  )
}

/**
 * What is hidden in the home folder, or will be once the files are written: the settings of the user's programs. The
 * shell reads some of them before each command of the agent. The folder that is worked in may lie there itself.
 */
const homeSettings = async (directory: string, written: ReadonlyArray<string>) => {
  const [home, own] = (await realPaths([Path.home, directory])) as [string, string]
  const names = [
    ...(await readdir(home).catch(() => [])),
    ...written.map((path) => relative(home, path).split(sep)[0]!),
  ]
  const hidden = [...new Set(names)].filter((name) => name.startsWith(".") && name !== "..")
  const paths = await realPaths(hidden.map((name) => join(home, name)))
  return paths.filter((path) => !contains(path, own))
}

/** The real places of what has no telling name, and of that which links bring in; and what is harmless in them. */
const findPlaces = async ({ directory, plugins, programs }: Surroundings, written: ReadonlyArray<string>) => {
  const above = [...ancestors(directory), Path.home]
  const inEach = (name: string) => above.map((folder) => join(folder, name))
  const given = [Flag.RODEZARUR_OZIRUZ_IDI, Flag.ZODEZIDEZ_CONFIG].filter((path) => path !== undefined)
  const settings = [Path.config, ...given, ...inEach(".zodezidez")]
  const links = await Promise.all([...settings, ...inEach(".git")].map((folder) => linksIn(folder, isRead)))
  const files = [...above, ...settings].flatMap((folder) =>
    ["zodezidez.json", "zodezidez.jsonc"].map((name) => join(folder, name)),
  )
  const included = await Promise.all([...given, ...files].map(includedBy))
  const gitSettings = join(dirname(Path.config), "git")
  const own = ["plans", "repos", "worktree"].map((name) => join(Path.data, name))
  return {
    places: await realPaths([
      ...(await homeSettings(directory, written)),
      gitSettings,
      Path.data,
      Path.state,
      Path.cache,
      ...settings,
      ...files,
      // A formatter for PHP.
      ...["bin", "laravel/pint"].flatMap((name) => inEach(join("vendor", name))),
      ...plugins,
      ...(await startedFiles(programs, directory)),
      ...links.flat(),
      ...included.flat(),
    ]),
    harmless: await realPaths([Path.tmp, ...own, ...inEach(".zodezidez").map((folder) => join(folder, "plans"))]),
  }
}

const exists = (path: string) =>
  access(path).then(
    () => true,
    () => false,
  )

/** Whether Git takes a folder above the path for one of its own, or will once the written paths are there. */
const isInGitFolder = async (path: string, written: ReadonlySet<string>) => {
  for (const folder of ancestors(dirname(path))) {
    // A checkout may lie in the folder of its repository.
    if (await exists(join(folder, ".git"))) return false
    const has = async (name: string) => written.has(join(folder, name).toUpperCase()) || exists(join(folder, name))
    if ((await has("HEAD")) && ((await has("commondir")) || ((await has("objects")) && (await has("refs")))))
      return true
  }
  return false
}

/** Whether the change of these files, all at once, needs what it takes to run a command. The paths are absolute. */
export const touchCommands = async (paths: ReadonlyArray<string>, surroundings: Surroundings): Promise<boolean> => {
  if (paths.some(hasTellingName)) return true
  // To delete a link is to change the folder that the link is in.
  const folders = await realPaths(paths.map(dirname))
  const targets = [...(await realPaths(paths)), ...paths.map((path, index) => join(folders[index]!, basename(path)))]
  if (targets.some(hasTellingName)) return true
  const { places, harmless } = await findPlaces(surroundings, targets)
  const isHarmless = (path: string, place: string) =>
    harmless.some((folder) => contains(place, folder) && contains(folder, path))
  if (targets.some((path) => places.some((place) => contains(place, path) && !isHarmless(path, place)))) return true
  const written = new Set(targets.flatMap((path) => [...ancestors(path)]).map((path) => path.toUpperCase()))
  const inside = await Promise.all(targets.map((path) => isInGitFolder(path, written)))
  return inside.includes(true)
}
