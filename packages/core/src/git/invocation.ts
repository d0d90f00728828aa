// The arguments and variables with which this system runs Git, in the server and in the desktop host. They keep out what
// the surroundings and the user's settings would change about a command: which repository it works on, what its paths
// mean, and what its patches look like.

export interface InvocationOptions {
  /** Names the repository instead of looking for one from the working directory. No hooks run in it. */
  readonly repository?: { readonly gitDirectory: string; readonly worktree: string } | undefined
  readonly env?: Readonly<Record<string, string>> | undefined
  /** Further settings for this command alone, each as `name=value`. */
  readonly settings?: ReadonlyArray<string> | undefined
}

export interface Invocation {
  readonly args: ReadonlyArray<string>
  /** To be laid over the inherited variables; one without a value is taken out. */
  readonly env: Readonly<Record<string, string | undefined>>
}

// A program started from a hook, or from a shell that has these set, would work on another repository or index, read
// paths as patterns, or print other patches.
const notInherited = [
  "GIT_DIR",
  "GIT_WORK_TREE",
  "GIT_INDEX_FILE",
  "GIT_COMMON_DIR",
  "GIT_OBJECT_DIRECTORY",
  "GIT_ALTERNATE_OBJECT_DIRECTORIES",
  "GIT_QUARANTINE_PATH",
  "GIT_PREFIX",
  "GIT_NAMESPACE",
  "GIT_GRAFT_FILE",
  "GIT_SHALLOW_FILE",
  "GIT_LITERAL_PATHSPECS",
  "GIT_GLOB_PATHSPECS",
  "GIT_NOGLOB_PATHSPECS",
  "GIT_ICASE_PATHSPECS",
  "GIT_EXTERNAL_DIFF",
  "GIT_DIFF_OPTS",
]

const fixed = {
  GIT_TERMINAL_PROMPT: "0",
  // What Git writes only to save itself work later would get in the way of the user's own commands.
  GIT_OPTIONAL_LOCKS: "0",
  // Some messages tell what went wrong, so they must not be translated.
  LANGUAGE: "en",
}

// check-ignore refuses literal paths. The others take none, and the user's hooks that they run would inherit the rule.
const withoutPaths = new Set(["check-ignore", "clone", "commit", "fetch", "pull", "push", "worktree"])

const settings = ["core.quotePath=false", "core.longPaths=true", "core.fsmonitor=false"]

const patchSettings = [
  "color.ui=false",
  "color.diff=false",
  "diff.noPrefix=false",
  "diff.mnemonicPrefix=false",
  "diff.srcPrefix=a/",
  "diff.dstPrefix=b/",
  "diff.relative=false",
  "diff.submodule=short",
  "diff.context=3",
  "diff.interHunkContext=0",
  "diff.suppressBlankEmpty=false",
]
const historySettings = [...patchSettings, "log.showSignature=false"]

const settingsOf: Readonly<Record<string, ReadonlyArray<string>>> = {
  diff: patchSettings,
  show: historySettings,
  log: historySettings,
  apply: ["apply.whitespace=nowarn", "apply.ignoreWhitespace=no"],
}

const printsPatches = new Set(["diff", "show", "log"])

/** Takes a subcommand and its arguments. */
export const invocation = (
  [subcommand = "", ...args]: ReadonlyArray<string>,
  options: InvocationOptions,
): Invocation => {
  const { repository, env } = options
  const overrides = [
    ...settings,
    ...(settingsOf[subcommand] ?? []),
    ...(repository ? ["core.hooksPath=/dev/null"] : []),
    ...(options.settings ?? []),
  ]
  return {
    args: [
      ...overrides.flatMap((setting) => ["-c", setting]),
      ...(repository ? ["--git-dir", repository.gitDirectory, "--work-tree", repository.worktree] : []),
      subcommand,
      ...(printsPatches.has(subcommand) ? ["--no-ext-diff", "--no-textconv"] : []),
      ...args,
    ],
    env: {
      ...Object.fromEntries(notInherited.map((name) => [name, undefined])),
      ...fixed,
      ...(withoutPaths.has(subcommand) ? {} : { GIT_LITERAL_PATHSPECS: "1" }),
      ...env,
    },
  }
}

/** Git may warn of each file's line ends before it says why it fails. */
const afterWarnings = (text: string) => {
  const lines = text.split("\n")
  const reason = lines.findIndex((line) => !line.startsWith("warning: "))
  return lines.slice(Math.max(0, reason)).join("\n")
}

/** What Git says about a failed command. */
export const complaint = (
  { stderr, stdout }: { readonly stderr: Buffer; readonly stdout: Buffer },
  otherwise: string,
) => afterWarnings(stderr.toString().trim()) || stdout.toString().trim() || otherwise

/**
 * The items of a list that ends each with a zero byte. Names that go back to Git are read as "latin1", which keeps
 * every byte, and written with `toInput` in the same encoding.
 */
export const items = (list: Buffer, encoding: BufferEncoding = "utf8") =>
  list
    .toString(encoding)
    .split("\0")
    .filter((item) => item !== "")

export const toInput = (list: ReadonlyArray<string>, encoding: BufferEncoding = "utf8") =>
  Buffer.from(list.map((item) => `${item}\0`).join(""), encoding)

/** Cuts a list of paths into parts that fit on a command line, which is short under Windows. */
export const batches = (paths: ReadonlyArray<string>, limit = process.platform === "win32" ? 20_000 : 100_000) => {
  const result: Array<Array<string>> = []
  let room = 0
  for (const path of paths) {
    if (path.length >= room) {
      result.push([])
      room = limit
    }
    result.at(-1)?.push(path)
    room -= path.length + 3
  }
  return result
}
