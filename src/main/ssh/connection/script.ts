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
shift`

export const hostScript = (script: string) => `\\exec /bin/sh -c ${shellQuote(`${BEGIN}\n${script}`)} sh "$(($$))"`

/** Any shell runs this, and seems to announce a script by it. */
export const ANY_SHELL_SCRIPT = `echo '${String.fromCharCode(0o36)}velto:0'`

/** The id in the announcement. */
export const findAnnouncement = (output: string) => ANNOUNCEMENT.exec(output)?.[1]

/**
 * Start-up files that ask something read the script's input, and a shell that they open would run it. So a host gets
 * nothing but some empty lines before the script is announced.
 */
export const BEFORE_ANNOUNCEMENT = "\n".repeat(10)

/**
 * Runs one order after another. An order is the lines of a command, each behind a space, and then a line with a mark and
 * the size of the input that follows. The mark comes back before the command's output, after it with the exit code, and
 * again when nothing runs any longer that the command has started: each such process has descriptor 9 open. Until then
 * the shell takes no order, so no output can get into another's, and no process into another's group.
 *
 * Some programs close that descriptor for what they start, and start-up files may have left something running too. Where
 * one holds the shell's outputs, as a /proc tells, it may print at any time: the shell ends, and its last code is 1.
 *
 * So it does where a command has left something in its group, such as a server that a Git hook has started: it would be
 * ended with a later command. That is a new process whose parent is not in the group, for what start-up files have left
 * there may start others. One whose descriptor 9 is the root folder sees to its own end.
 *
 * What was there before a command is looked at only once, after the first. It is given in the order in which the pattern
 * finds it again, so that each is compared with one other: a host may have thousands.
 *
 * Start-up files may also have turned the errors away, into a file or the output, or closed them. Then only the output
 * has marks, and the code of the first is 1.
 *
 * A host that can start no more processes runs a command in part. The shell goes on only after one that has ended (e) and
 * whose input was read whole (i): the rest of that would be taken for orders.
 */
export const KEPT_SHELL = hostScript(`unset TMOUT
exec 3>&1
(exec 4>&2) || exec 2>/dev/null
velto_1=/proc/$$/fd/1 velto_2=/proc/$$/fd/2 velto_no_errors=0
if test -c $velto_2 || test -f $velto_2 || test $velto_1 -ef $velto_2; then velto_no_errors=1 velto_2=$velto_1; fi
velto_tell() {
  printf '\\036%s:%03d\\n' "$velto" "$1"
  test $velto_no_errors = 1 || printf '\\036%s:%03d\\n' "$velto" "$1" >&2
}
velto_is_member() {
  read -r velto_stat 2>/dev/null <"$1/stat" || return
  set -- \${velto_stat##*) }
  velto_parent=/proc/$2
  test "$1" != Z && test "$3" = $$
}
velto_is_alone() {
  for velto_other in /proc/[0-9]*; do
    until test "$1" = "$velto_other" || test -e "$1" || test $# = 0; do shift; done
    velto_is_new=1
    if test "$1" = "$velto_other"; then
      velto_is_new=0
      shift
      test $velto_is_first = 1 && test "$velto_other" != /proc/$$ || continue
    fi
    test "$velto_other/fd/1" -ef $velto_1 && return 1
    test "$velto_other/fd/2" -ef $velto_2 && return 1
    test $velto_is_new = 1 || continue
    test "$velto_other/fd/9" -ef / && continue
    velto_is_member "$velto_other" && ! velto_is_member "$velto_parent" && return 1
  done
  return 0
}
velto_command= velto_is_first=1
while IFS= read -r velto; do
  case $velto in
    '') continue ;;
    ' '*) velto_command="$velto_command\${velto# }
"
      continue ;;
  esac
  velto_size=\${velto#* } velto=\${velto% *}
  velto_tell $velto_no_errors
  set -- /proc/[0-9]*
  velto_end=$(
    case $velto_size in
      0) /bin/sh -c "$velto_command" </dev/null; velto_tell $? ;;
      *) { head -c "$velto_size" && printf i >&9; } | { /bin/sh -c "$velto_command"; velto_tell $?; cat >/dev/null; } ;;
    esac 9>&1 >&3 3>&-
    printf e
  )
  case $velto_size$velto_end in 0e | *ie) ;; *) exit ;; esac
  velto_is_alone "$@" || { velto_tell 1; exit; }
  velto_tell 0
  velto_command= velto_is_first=0
done`)

export function orderText(command: string, mark: string, inputSize: number) {
  const lines = command.split("\n").map((line) => ` ${line}\n`)
  return `${lines.join("")}${mark} ${inputSize}\n`
}
