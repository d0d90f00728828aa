// How a script is handed to a host. The user's login shell only starts it: whatever start-up files have done to that
// shell, with its words, options and variables, the script runs in a clean one.
import { shellQuote } from "./quote.ts"

/**
 * Before anything else a script prints its shell's id, which is that of its process group. What the start-up files have
 * printed before this line is dropped. The login shell does the arithmetic, which only a POSIX shell can, so no other
 * starts a script: fish refuses the whole text and still exits with 0.
 */
const ANNOUNCEMENT = new RegExp(`${String.fromCharCode(0o36)}velto:(\\d+)\r?\n`)

/** Exported functions and options reach another bash, and that may be the host's `sh`. */
const BEGIN = `unset IFS CDPATH
set +aCefuvx
case \${BASH_VERSION-} in ?*) command unset -f $(compgen -A function) ;; esac 2>/dev/null
printf '\\036velto:%s\\n' "$1"
printf '\\036velto:%s\\n' "$1" >&2
shift`

export const hostScript = (script: string) => `\\exec /bin/sh -c ${shellQuote(`${BEGIN}\n${script}`)} sh "$(($$))"`

/** Any shell runs this, and seems to announce a script by it. */
export const ANY_SHELL_SCRIPT = `echo '${String.fromCharCode(0o36)}velto:0'`

/** The id in the announcement, and the end of that. */
export function findAnnouncement(output: string) {
  const match = ANNOUNCEMENT.exec(output)
  return match && { group: match[1], end: match.index + match[0].length }
}

/**
 * Start-up files that ask something read the script's input, and a shell that they open would run it. So a host gets
 * nothing but some empty lines before the script is announced, and then a mark after which the input begins.
 */
export const BEFORE_ANNOUNCEMENT = "\n".repeat(10)
const INPUT_MARK = "velto:input"
export const BEFORE_INPUT = `${INPUT_MARK}\n`
/** The first line of a script that has an input. */
export const FIND_INPUT = `while IFS= read -r velto || exit; do test "$velto" != ${INPUT_MARK} || break; done`
