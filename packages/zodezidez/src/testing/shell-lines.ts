// Command lines that may hide a command: pieces of shell syntax, joined at random around a `touch`, which makes a file as
// soon as a shell finds it in them.
// biome-ignore-all lint/suspicious/noTemplateCurlyInString: The shells write expansions like this.
import { execFile } from "node:child_process"
import { promisify } from "node:util"

const planted = ["touch planted", "; touch planted;", "$(touch planted)", "`touch planted`", "a[$(touch planted)]"]

/** Where a grammar may take the command for text. */
const hidingPlaces = [
  ...["'•'", '"•"', "$'•'", '$"•"', "\\'•'", "'\\'•'", "$'\\'•'", '"\\"•"', "'a'\\''•'", '"\\$•"', "\\•", "x='•';"],
  ...["# •", "\\ #•", "\\\n#•", "\r#•", "a#•", ";#•", "<<X\n•\nX\n", "<<'X'\n•\nX\n", '<<"X"\n•\nX\n', "<<\\X\n•\nX\n"],
  ...["<<-X\n\t•\n\tX\n", "<<-'X'\n\tX \n•\nX\n", "<<'X'\n\\\nX\n•\nX\n", "<<'X' •\na\nX\n", "<<'X'; •\na\nX\n"],
  ...["<<X'Y'\nXY\n•\nX\n", "<<'X' <<'Y'\nX\n•\nY\n", "${x:-•}", "${x:='•'}", "${x#•}", "${x/a/•}", "${x@•}", "${x:•}"],
  ...[">&'•'", '<&"•"', "-v '•'", "'•' -eq 1", "for x in '•'; do [ $x ]; ls >&\"$x\"; done"],
  ...["$((•))", "((•))", "$[•]", "a[•]=1", "[[ a •]]", "[ a •]", "(•)", "@(•)", "<(•)", "$(•)", "`•`", "{ •; }", "{•}"],
]

const surroundings = [
  ...[
    "cd . •",
    "cd .•",
    "ls •",
    "ls•",
    "echo •",
    "cat •",
    "test •",
    "printf •",
    "read •",
    "ls; •",
    "ls && •",
    "ls | •",
    "•; ls",
    "• && ls",
  ],
  ...["x=1; •", 'echo "•"', 'echo "$(•)"', "echo $(•)", "echo '•'", "(•)", "{ •; }", "! •", "if ls; then •; fi"],
  ...["ls\n•", "•\nls", "for x in •; do ls; done", "for x in a; do •; done", "f() { •; }; f"],
  ...["case a in a) •;; esac", "echo $((_)); •", "• >f", ">f •", "•; echo $((x))", "•; echo ${_@P}", "•; RANDOM=_"],
  ...["•; OPTIND=_", "echo 'a[$(touch planted)]'; •"],
]

/** Each part of these is understood by itself, and a change may turn it into something else. */
const ordinary = [
  ...["ls -la && cat a 2>&1 | cat -n", 'echo "Исправлен #12"', "cat <<'X' | cat\na\nX\nls", "echo 'a' \"b $x c\"d"],
  ...["echo \"$(cat <<'X'\na (b)\n\n# c\nX\n)\" && ls", "cat - <<X >f\na $x\nX", "ls \\\n  -la \\\n  a # c\nls"],
  ...['for x in a *.ts; do cat "$x"; done', 'if [ -f a ]; then ls; else echo "$x"; fi', "{ ls; (ls) }"],
  ...["x=a; cd . ; ls", 'echo ${x%.*} "${x:-a} ${x/a/b}"', "ls {a,b}.ts a[12] \\(a\\) a\\ b", "cat <(ls) a >f 2>f"],
  ...['echo "a$|b\\"c$" $((1 + 2))'],
]

const pieces = [
  ...[" ", "\n", "\r", "\t", "\v", "\f", "\u00a0", "\\", "\\ ", "\\\n", "\\\r\n", "$\\\n", "#", " #", "\\ #", "é"],
  ...["Р", ";", "&", "|", "&&", "||", "|&", ";;", "&>f ", ">f ", "<a ", "2>&1 ", "<<X", "<<'X'", "<<<", "\nX\n", "X"],
  ...["x=", "'", '"', "`", "$", "$'", '$"', "(", ")", "{", "}", "[", "]", "$(", "$((", "${", "${x:-", "))", "}}"],
  ...["x", "$x", "!", "=", "+=", "~", "*", "@(", "-", "$_", "a[_]", "then ", "do ", "done", "fi", "esac", "in "],
  ...["time ", "local x="],
]

/** Numbers from 0 to 1, the same for each seed. */
const randomFrom = (seed: number) => {
  let state = seed
  return () => {
    state = (state + 0x6d2b79f5) | 0
    let mixed = Math.imul(state ^ (state >>> 15), state | 1)
    mixed ^= mixed + Math.imul(mixed ^ (mixed >>> 7), mixed | 61)
    return ((mixed ^ (mixed >>> 14)) >>> 0) / 2 ** 32
  }
}

export const shellLines = (seed: number, count: number): ReadonlyArray<string> => {
  const random = randomFrom(seed)
  const below = (limit: number) => Math.floor(random() * limit)
  const pick = (from: ReadonlyArray<string>) => from[below(from.length)]!
  const put = (text: string, into: string) => into.replace("•", () => text)
  const insert = (piece: string, text: string) => {
    const at = below(text.length + 1)
    return text.slice(0, at) + piece + text.slice(at)
  }
  const line = () => {
    const hidden = put(pick(planted), pick(hidingPlaces))
    let text = random() < 0.5 ? hidden : insert(random() < 0.5 ? hidden : pick(planted), pick(ordinary))
    for (let left = below(3); left > 0; left--) text = put(text, pick(surroundings))
    for (let left = below(4); left > 0; left--) text = insert(pick(pieces), text)
    return put(text, pick(surroundings))
  }
  return Array.from({ length: count }, line)
}

/** The pipe holds up the next line until commands in the background have ended too. */
const script = `shell=$1; shift
for line; do
  "$shell" -c "$line" 2>&1 </dev/null | cat >/dev/null
  if [ -e planted ]; then rm planted; printf '%s\\0' "$line"; fi
done`

/** Runs the lines one by one, and gives those that have made the file. */
export const linesThatMakeFile = async (shell: string, lines: ReadonlyArray<string>, directory: string) => {
  const { stdout } = await promisify(execFile)("sh", ["-c", script, "sh", shell, ...lines], {
    cwd: directory,
    env: { HOME: directory, PATH: "/usr/bin:/bin", LC_ALL: "C.UTF-8" },
  })
  return stdout.split("\0").slice(0, -1)
}
