// Asks a repository which files it ignores. Names have one character for each byte, so that any name can be asked about.
import { Effect } from "effect"
import { complaint, type Git, items, toInput } from "./runner.ts"
import { OperationError, type Repository } from "./schema.ts"

// A colon at the start would be read as a rule for the rest of the name.
const question = (name: string) => (name.startsWith(":") ? `./${name}` : name)
const answered = (name: string) => (name.startsWith("./:") ? name.slice(2) : name)

/** Tracked files are ignored too when the rules say so. */
export const ignoredNames = (
  git: Git,
  repository: Repository,
  names: ReadonlyArray<string>,
): Effect.Effect<Array<string>, OperationError> =>
  Effect.gen(function* () {
    if (names.length === 0) return []
    const { worktree: directory } = repository
    const failed = (message: string, cause?: unknown) =>
      new OperationError({ operation: "list_files", directory, message, cause })
    const result = yield* git(["check-ignore", "--no-index", "--stdin", "-z"], {
      repository,
      stdin: toInput(names.map(question), "latin1"),
    }).pipe(Effect.mapError((cause) => failed(cause.message, cause)))
    if (result.exitCode <= 1) return items(result.stdout, "latin1").map(answered)
    // One name that leads through a link or into a submodule ends the whole answer; it is not ignored itself.
    const message = complaint(result, "Failed to check ignored paths")
    if (!/beyond a symbolic link|is in submodule/.test(message)) return yield* failed(message)
    if (names.length === 1) return []
    const middle = names.length >> 1
    const halves = [names.slice(0, middle), names.slice(middle)]
    return (yield* Effect.forEach(halves, (half) => ignoredNames(git, repository, half))).flat()
  })
