// Which folders may be gone, or closed, once a command has run: a later "cd" there can fail, and what follows then runs
// elsewhere. What is not listed here may have removed anything.
import { relative } from "node:path"
import { contains } from "@zodezidez/core/util/path"
import { leavesFolder, touchesOnlyArguments } from "./arguments.ts"
import { type Command, words } from "./command.ts"

const KEEPERS =
  words(`awk basename cksum column curl cut date df dirname du file free hostname id jq kill less lsof mkdir nproc
  nvm pgrep ping printf ps psql rg sed seq set sha256sum sleep sort sqlite3 tac tar tee touch tree uname uniq uptime wget which whoami`)
const GIT_KEEPERS = words(`add blame branch commit config describe diff fetch grep log ls-files push remote rev-parse
  shortlog show status tag`)

const BUILDERS = words("./gradlew ./mvnw black cargo cmake ctest gradle make meson mvn mypy ninja pytest ruff tsc")
/** By the words of the command. Others with these names run any program. */
const BUILDS =
  /^(?:yarn$|(?:bun|npm|pnpm|yarn) (?:-r |workspace \S+ )?(?:add|build|ci|i|install|lint|run|t|test)|docker (?:compose )?(?:build|down|logs|ps|pull|stop|up)|dotnet (?:build|restore|test)|go (?:build|install|mod|test|vet)|npx (?:eslint|jest|nx|playwright|prettier|tsc|turbo|vite|vitest)|pip3? install|python3? -m (?:mypy|pip|pytest|unittest|venv)|uv (?:pip|sync))(?= |$)/
const BUILT =
  words(`artifacts bin build cache cjs coverage dist env esm generated htmlcov lib node_modules obj out output
  public release reports site target temp tmp vendor venv`)

/** Whether a build may have made a folder. Takes its path in the project. */
const mayBeBuilt = (path: string) =>
  path.split(/[\\/]/).some((name) => /^[._]|^cmake-|-static$/.test(name) || BUILT.has(name.toLowerCase()))

/** Tells of a folder whether it may be gone. */
export type Removal = (path: string) => boolean

/** Nothing for a command that leaves all folders alone. `paths` are those among its arguments. */
export const removalOf = (command: Command, paths: ReadonlyArray<string>, project: string): Removal | undefined => {
  const { parts, text } = command
  const [program = "", first = ""] = parts.map((part) => part.text)
  const line = parts.map((part) => part.text).join(" ")
  const isVersion = parts.length === 2 && /^(?:-[vV]|--version)$/.test(first)
  // "." and "source" stand for files that set up a shell. With any other, nobody can follow the line.
  if (leavesFolder(command) || KEEPERS.has(program) || /^(?:\.|source)$/.test(program) || isVersion) return undefined
  if (program === "git" && GIT_KEEPERS.has(first)) return undefined
  if (program === "find" && !/ -(?:delete|exec|ok)/.test(text)) return undefined
  if (BUILDERS.has(program) || BUILDS.test(line)) return (path) => mayBeBuilt(relative(project, path))
  const isLiteral = !/[*?[\]{}$`]/.test(text)
  if (touchesOnlyArguments(command) && isLiteral) return (path) => paths.some((each) => contains(each, path))
  return () => true
}
