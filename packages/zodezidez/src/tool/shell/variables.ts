// What it means for commands when a variable is set: it may name the programs that they run, or the places that they
// change. Those that do neither are listed, and a command with them in front is still the same command.
import type { Assignment } from "./command.ts"

/** The variables that a command is started with. */
export type Environment = Readonly<Record<string, string | undefined>>

const harmless: ReadonlyArray<readonly [names: string, value: RegExp]> = [
  // "production" would be another database.
  ["APP_ENV BABEL_ENV FLASK_ENV MIX_ENV NODE_ENV RACK_ENV RAILS_ENV", /^(?:ci|dev|development|test)$/],
  [
    "CI CGO_ENABLED DO_NOT_TRACK DOCKER_BUILDKIT GIT_OPTIONAL_LOCKS GIT_TERMINAL_PROMPT NEXT_TELEMETRY_DISABLED PORT PYTHONDONTWRITEBYTECODE PYTHONHASHSEED PYTHONUNBUFFERED PYTHONUTF8 RUST_BACKTRACE VERBOSE",
    /^\w*$/,
  ],
  ["CARGO_TERM_COLOR CLICOLOR CLICOLOR_FORCE COLORTERM COLUMNS FORCE_COLOR LINES NO_COLOR TERM", /^[\w-]*$/],
  ["DEBUG GOARCH GOARM GOOS LOG_LEVEL RUST_LOG", /^[\w.,:=*-]*$/],
  ["LANG LANGUAGE LC_ALL LC_COLLATE LC_CTYPE", /^\w*(?:\.[\w-]+)?$/],
  ["TZ", /^\w*(?:\/\w+)?$/],
  ["EDITOR GIT_EDITOR GIT_PAGER GIT_SEQUENCE_EDITOR PAGER", /^(?:cat|true|:)?$/],
  ["IFS", /^[ ,:;|/]*$/],
  ["NODE_OPTIONS", /^--(?:max-old-space-size=\d+|enable-source-maps|no-warnings)$/],
  ["PGPASSWORD", /^[\w.-]*$/],
]

const values = new Map(harmless.flatMap(([names, value]) => names.split(" ").map((name) => [name, value] as const)))

/** Whether commands stay what they are with this in front. */
export const isHarmless = ({ name, text }: Assignment) => {
  const value = text.slice(name.length + 1)
  return text.startsWith(`${name}=`) && (values.get(name)?.test(/^(["']?)(.*)\1$/s.exec(value)![2]!) ?? false)
}

/**
 * The shells act on these though they have not inherited them: they look for programs there, or compute their values. A
 * value that is computed may run what an earlier command left in a variable.
 */
const shellVariables = new RegExp(
  `^(?:${[
    ...["(?:BASH|HIST|LC_|MAIL|PROMPT|READLINE_|TRY_BLOCK_|ZLE_|ZSH)\\w*", "[RS]?PS\\d", "OPT(?:ARG|ERR|IND)"],
    ...["(?:CD|F|MAN|MODULE_)?PATH", "(?:cd|f|man|mail|module_)?path", "ENV", "IFS", "LANG", "EXEC(?:IGNORE|SHELL)"],
    ...["(?:READ)?NULLCMD", "S?RANDOM", "SECONDS", "LINENO", "COLUMNS", "LINES", "TMOUT", "FUNCNEST", "GLOBIGNORE"],
    ...["SAVEHIST", "KEYTIMEOUT", "LISTMAX", "LOGCHECK", "DIRSTACKSIZE", "REPORT(?:MEMORY|TIME)", "E?[GU]ID", "SHLVL"],
  ].join("|")})$`,
)

/** Whether an assignment for all that follows can make the shell run something, or change what a later command does. */
export const acts = (assignment: Assignment, environment: Environment) => {
  const { name, text } = assignment
  if (shellVariables.test(name) || /[$`[]/.test(text)) return true
  return Object.hasOwn(environment, name) && !isHarmless(assignment)
}
