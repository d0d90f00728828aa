// biome-ignore-all lint/suspicious/noTemplateCurlyInString: The shells write expansions like this.
import { mkdirSync, symlinkSync } from "node:fs"
import { homedir } from "node:os"
import { dirname, join } from "node:path"
import { it as effectIt } from "@effect/vitest"
import * as LayerNode from "@zodezidez/core/effect/layer-node"
import * as AppProcess from "@zodezidez/core/process"
import { Effect } from "effect"
import { describe, expect, it } from "vitest"
import { evaluate, fromConfig } from "../../permission/rules.ts"
import { folder } from "../../testing/folder.ts"
import type { PermissionRequest } from "../tool.ts"
import { read } from "./commands.ts"
import * as Grammar from "./grammar.ts"
import type { Kind } from "./id.ts"
import * as Scan from "./scan.ts"

/**
 * Gives the patterns to ask for and the rules to offer, each as an array in the order in which
 * they were added. The sets become arrays because the order is part of what the tables below fix.
 */
const patternsOf = async (text: string, kind: Kind) => {
  // cmd.exe lines go through the bash grammar as well, as `collect` does it for shells that aren't
  // PowerShell. `kind` still reaches `read`, which is where the differences have to be handled.
  const language = kind === "pwsh" ? "powershell" : "bash"
  const { patterns, always } = Scan.commandPatterns(
    text,
    await Grammar.parse(text, language, (root) => read(root, text, kind)),
  )
  return [[...patterns], [...always]]
}

describe("every command is asked for", () => {
  // The columns are the text, its patterns and the rules that can be allowed for good. Commands
  // come first, then other things that act, then assignments, then the whole text, which is why
  // "PATH=./bin; git status" lists "git status" before the assignment. A pattern keeps the source,
  // such as "FOO=1 git status", while its rule is made from the words of the command alone, "git
  // status *". An empty last column means that the user can allow the text only this time.
  it.each<readonly [string, ReadonlyArray<string>, ReadonlyArray<string>]>([
    ["git status && npm run build", ["git status", "npm run build"], ["git status *", "npm run build *"]],
    ["  FOO=1 git status  ", ["FOO=1 git status"], ["git status *"]],
    ["echo $(rm -rf /tmp/x)", ["echo $(rm -rf /tmp/x)", "rm -rf /tmp/x"], ["echo *", "rm *"]],
    ["if true; then $(rm a); fi", ["true", "$(rm a)", "rm a"], ["true *", "rm *"]],
    // Redirections go with the command that they are for.
    ["echo hi > out.txt", ["echo hi > out.txt"], ["echo *"]],
    ["make && ls > all.txt", ["make", "ls > all.txt"], ["make *", "ls *"]],
    // Nothing is asked for what only changes the directory or a variable.
    ["cd sub", [], []],
    ["cd sub && FOO=1", [], []],
    ["# nothing", [], []],
    [" ", [], []],
    // What acts without a command is asked for each time.
    ["> file", ["> file"], []],
    ["echo hi; > file", ["echo hi", "> file"], ["echo *"]],
    ["cd sub > file", ["cd sub > file"], []],
    ["(cd sub; make) > file 2>&1", ["make", "(cd sub; make) > file 2>&1"], ["make *"]],
    ["(cd sub; make) 2>&1 > /dev/null", ["make"], ["make *"]],
    // The grammar takes the second line for more words of the command before it.
    [
      "(a | b | c\nd && e) > f",
      ["a", "b", "c", "d", "e", "(a | b | c\nd && e) > f"],
      ["a *", "b *", "c *", "d *", "e *"],
    ],
    // So is a text that the grammar can't read, or that holds nothing known.
    ['rm a; echo "b', ["rm a", "echo", 'rm a; echo "b', ' rm a; echo "b'], ["rm *", "echo *"]],
    // A wildcard or a variable in place of a program's name would allow everything.
    ["* a", ["* a"], []],
    ["X=rm; $X a", ["$X a"], []],
    ["X=rm; command $X cd a", ["command $X cd a"], ["command *"]],
    // The shell runs commands from values, and looks for programs where a variable says.
    ["x=$y; cd ${HOME}", ["x=$y"], []],
    ["PATH=./bin; git status", ["git status", "PATH=./bin"], ["git status *"]],
    ["PATH=./bin git status", ["PATH=./bin git status"], ["git status *"]],
    // What is exported may be a program that the next command runs.
    ["export PAGER=/x; git log", ["git log", "export PAGER=/x"], ["git log *"]],
    ["ls $(export A=/x; git log)", ["ls $(export A=/x; git log)", "git log", "export A=/x"], ["ls *", "git log *"]],
  ])("%s", async (text, patterns, always) => {
    expect(await patternsOf(text, "bash")).toEqual([patterns, always])
  })

  // The same columns with the kind of shell in front. A second copy of the text with a leading
  // blank shows that the reading was not complete: "echo 'a & del b'" would match the rule "echo
  // *", but " echo 'a & del b'" doesn't, so the hidden "del" can't slip through with it.
  it.each<readonly [Kind, string, ReadonlyArray<string>, ReadonlyArray<string>]>([
    ["pwsh", "Get-ChildItem -Force", ["Get-ChildItem -Force"], ["Get-ChildItem *"]],
    ["pwsh", "Set-Location x; if ($?) { git push }", ["git push"], ["git push *"]],
    ["pwsh", "ls; [IO.File]::Delete('a')", ["ls", "[IO.File]::Delete('a')"], ["ls *"]],
    ["pwsh", "npm run a -- --b", ["npm run a -- --b"], []],
    ["pwsh", "$env:PAGER = 'x'; git log", ["git log", "$env:PAGER = 'x'"], ["git log *"]],
    ["pwsh", "", [], []],
    ["cmd", "CD x & del y", ["del y"], ["del *"]],
    // The grammar takes the rest for a quoted text, and cmd.exe runs it.
    ["cmd", "echo 'a & del b'", ["echo 'a & del b'", " echo 'a & del b'"], ["echo *"]],
    ["cmd", "echo a # & del b", ["echo a", "echo a # & del b", " echo a # & del b"], ["echo *"]],
  ])("%s: %s", async (kind, text, patterns, always) => {
    expect(await patternsOf(text, kind)).toEqual([patterns, always])
  })

  it("as a whole where the grammar is missing", () => {
    // Without a reading there are no commands to list, so no rule can be offered. The trimmed text
    // is asked for as a whole, and once more behind a blank, because it holds more than one
    // command.
    const { patterns, always } = Scan.commandPatterns(" ls; rm a ", undefined)
    expect([[...patterns], [...always]]).toEqual([["ls; rm a", " ls; rm a"], []])
  })

  // Each text runs something, or changes where programs come from, at a place that is easy to miss
  // when reading it. The test doesn't fix how this is noticed, only that some pattern remains
  // which the rules for the plain commands don't cover.
  it.each<readonly [Kind, string]>([
    ["bash", 'echo; rm a "'],
    ["bash", "echo ${x:=`rm a`}"],
    ["bash", "echo ${x%>(rm a)}"],
    ["bash", "echo <<-X\n\t$(rm a)\n\tX"],
    ["bash", "echo <<X\n$(echo) `rm a`\nX"],
    ["bash", "echo [[ a =~ a & rm a ]]"],
    ["bash", "cd . \\ #; rm a"],
    ["bash", "cd .\r#; rm a"],
    ["bash", 'cd "$\\\n(rm a)"'],
    ["bash", "echo $'\\';rm a;#'"],
    ["bash", "echo \"${x:-'$(rm a)'}\""],
    // The shell reads these a second time.
    ["bash", "echo >&'$(rm a)'"],
    ["bash", "for x in '-v a[$(rm${IFS}a)]'; do [ $x ]; echo; done"],
    ["bash", "echo; test -v 'a[$(rm a)]'"],
    ["bash", "echo; read >f 'a[$(rm a)]'"],
    ["bash", "echo; printf -v 'a[$(rm a)]' b"],
    ["bash", "echo; declare 'a[$(rm a)]=b'"],
    // What is read may be where the next program comes from.
    ["bash", "read PATH <<< .; echo"],
    ["pwsh", "echo a `\n; rm a"],
    ["pwsh", "echo --% a | rm a"],
    ["pwsh", 'echo "a\u201D; rm a; \u201Cb"'],
  ])("even when the grammar overlooks it: %s: %s", async (kind, text) => {
    const [patterns] = await patternsOf(text, kind)
    // The commands that stand openly in the texts are allowed, so that they can't be what causes
    // the "ask". It has to come from the hidden part or from the text behind a blank. A new case
    // that starts with another command needs its name here, or it would pass without proving
    // anything.
    const allowed = ["echo", "test", "printf", "read", "declare"].map((name) => [`${name} *`, "allow"] as const)
    const rules = fromConfig({ bash: { "*": "ask", ...Object.fromEntries(allowed) } })
    // Every pattern is judged by itself, and one that is not allowed is enough. Checking only the
    // first would miss the blank-led text, which is added last.
    expect(patterns!.map((pattern) => evaluate("bash", pattern, rules).action)).toContain("ask")
  })

  // The counterpart of the table above: ordinary texts with quotes, heredocs, comments and
  // expansions have to be read completely. If one weren't, `commandPatterns` would add it again
  // behind a blank, and rules like "git commit *" would no longer be enough to let it run.
  it.each([
    "git commit -m \"$(cat <<'X'\nUse `a` and $(b)\nX\n)\"",
    "node -e 'const f = (a) => `${a}`'",
    "cat <<X\n$HOME a => (b)\nX",
    'git commit -m "Исправлен #12\n\n# $USER"',
    "git status && npm test 2>&1 | tail -n 20",
    "docker run \\\n  -v a:b \\\n  node src/{a,b}.ts # both\npython - <<'X'\nprint(1)\nX",
    'while read -r x; do test -f "$x" && printf "%s\\n" "$x" 2>&1; done < a',
    'if [ "$a" = x ]; then echo "${a%.*} ${a/x/y} $((1 + 1))"; fi',
  ])("once when the grammar can read it: %s", async (text) => {
    const [patterns] = await patternsOf(text, "bash")
    // Only the blank-led copy is looked for, so these cases stay valid when the split into
    // patterns changes.
    expect(patterns!.filter((pattern) => pattern.startsWith(" "))).toEqual([])
  })
})

describe("folders outside the project", () => {
  const services = LayerNode.compile(AppProcess.node)
  // These folders are made once and shared by all cases below. The texts are only scanned and must
  // not be run: "rm -rf src" stands in the same table as cases that need "src" to exist. The blank
  // in "my notes" is for the cases on quoting and escaping.
  const outside = folder({ "data/a": "", "my notes/b": "" })
  const project = folder({ "src/a": "", "build/a": "" })
  // A folder inside the project by its name, but outside by its real place. "cat link/a" therefore
  // has to report the "data" folder, and "cat link/../a" the parent of "data", not the project.
  symlinkSync(join(outside, "data"), join(project, "link"))
  // The real home directory is used here. `recursive` also makes it no error when the folder
  // exists already, and nothing is written into it.
  mkdirSync(join(homedir(), ".ssh"), { recursive: true })

  // Each text is scanned as if run in the project, and the second column lists the outside folders
  // in the order in which they are found. Many cases turn on whether a "cd" surely worked. After
  // "cd src || exit 1; cat ../a" the shell can only be in "src", so "../a" is the project's own
  // "a" and the list is empty. After "cd missing; cat ../a" it may still be in the project, where
  // "../a" lies in the parent, so that one is reported. When in doubt, both places have to count.
  effectIt.effect.each<readonly [string, ReadonlyArray<string>]>([
    ["rm src/a build/*.o *.log", []],
    ["rm $HOME/x", []],
    [`cat ${project}/src/a`, []],
    [`ls ${outside}`, []],
    [`cat ${outside}/data/a`, [`${outside}/data`]],
    [`cd ${outside}/data && rm missing`, [`${outside}/data`]],
    ["cat ~/.ssh/config", [`${homedir()}/.ssh`]],
    [`chmod +x ${outside}/data/a`, [`${outside}/data`]],
    ["cat link/a", [`${outside}/data`]],
    [`cat ${outside}/my\\ notes/b`, [`${outside}/my notes`]],
    [`cat "${outside}"/'my notes'/b`, [`${outside}/my notes`]],
    [`echo $(rm ${outside}/data/*)`, [`${outside}/data`]],
    ["cd; ls", [homedir()]],
    // Words may stand behind a redirection, and some programs in front.
    [`rm 2>/dev/null ${outside}/data/a`, [`${outside}/data`]],
    [`make && cat <<X 2>&1 ${outside}/data/a\nX`, [`${outside}/data`]],
    ["cd 2>/dev/null src && cat ../a", []],
    [`sudo -nu sam A=1 rm ${outside}/data/a`, [`${outside}/data`]],
    [`nohup cp a ${outside}/data/b &`, [`${outside}/data`]],
    [`exec -a b rm ${outside}/data/a`, [`${outside}/data`]],
    ["sudo cp /dev/null a; sudo make /a", []],
    // The grammar takes the next line for more words of the command before it.
    [`a 2>&1 | b | head -20\nrm ${outside}/data/a && ls`, [`${outside}/data`]],
    [`a | b | c \\\n  -d # e \\\n\n\trm ${outside}/data/a || ls`, [`${outside}/data`]],
    [`if a; then a | b | c\r\nelse\na | b | c\nrm ${outside}/data/a && ls\nfi`, [`${outside}/data`]],
    [`a | b | cd ${outside}/data\nls && ls`, [`${outside}/data`]],
    ["a | b | c\ncd src && cat ../a", []],
    [`a | b | c | d 2>/dev/null\nrm ${outside}/data/a && ls`, [`${outside}/data`]],
    [`a | b | c | d > e\n2>/dev/null rm ${outside}/data/a && ls`, [`${outside}/data`]],
    [`ls\n\\rm ${outside}/data/a && ls`, [`${outside}/data`]],
    // It loses commands where it makes errors.
    [`cat > a <<'X'; sudo cp a ${outside}/data/a\nb\nX`, [`${outside}/data`]],
    [
      `cat > a <<'X' && cat > b <<'Y'\nrm /a/b\nX\nY\nif ls; then rm "${outside}/my notes/b"; fi`,
      [`${outside}/my notes`],
    ],
    [`cat <<X && cat <<Y\nX\nY\nrm ${outside}/data/a\ncat <<X\nX`, [`${outside}/data`]],
    [`echo "\${x:-a|b}"; FOO=1 cat < a > /b ${outside}/data/a # /c`, [`${outside}/data`]],
    [`ls \\\r\nrm ${outside}/data/a`, [`${outside}/data`]],
    [`(echo == a ==; ls\nrm ${outside}/data/a)`, [`${outside}/data`]],
    [`cat > a <<'X'; echo "$(b "it's")" 'c'; cp a ${outside}/data/a; ls 'd'\nb\nX`, [`${outside}/data`]],
    ["cat > a <<'X'; node a /b ../c; cat ./a\nX", []],
    ["cat > a <<'X'; ssh a 'cd /b; rm /b/c' \"&& cat /d\" # (rm /e)\nb\nX", []],
    // What follows "cd a &&" runs there and nowhere else.
    ["cd src && make > log 2>&1 && cd .. && cat src/a", []],
    ["mkdir -p build && cd build && cmake .. && cd ..", []],
    ["set -e; . .venv/bin/activate && (cd src && cat ../a) | tee log && cat <<X > a && cd src && rm ../a\nX", []],
    // So does what follows "cd a;" when nothing can have kept the shell from going there.
    ["cd src\nnpm run build 2>&1 | tail -5\ncd ..", []],
    ["set -e; X=1\ncd src && make > log; cd ../src; (cd ..; cat a); cd ..", []],
    ["mkdir -p src; git status; cd src || exit 1; cat ../a", []],
    ["node -v; CI=1 npm ci; VERSION=1; cd src\nnpm test\ncd ..; cd src; npm run build; cd ..", []],
    ["cd missing; cat ../a", [dirname(project)]],
    ["cd missing || cat ../a", [dirname(project)]],
    ["cd src/a; cat ../a", [dirname(project)]],
    ["cd src; cd ../..; cat a", [dirname(project)]],
    ["rm -rf src; cd src; cat ../a", [dirname(project)]],
    ["./clean.sh | tail; cd src; cat ../a", [dirname(project)]],
    ["git commit -m x; chmod -w src/a; rm -r build; cd src; cat ../a", []],
    ["make clean; cd build; cat ../a", [dirname(project)]],
    ["git pull; cd src; cat ../a", [dirname(project)]],
    ["chmod -R a-x .; cd src; cat ../a", [dirname(project)]],
    ["npx rimraf src; cd src; cat ../a", [dirname(project)]],
    ["[ -f no ] && cd src; cat ../a", [dirname(project)]],
    ["([ -f no ]) && cd src; cat ../a", [dirname(project)]],
    ["cd src && [[ -f no ]] && cd ../src; cat ../../a", [dirname(project)]],
    ["unset UID && cd src; cat ../a", [dirname(project)]],
    ["readonly A=1; A=2; cd src\ncat ../a", [dirname(project)]],
    ["(cd src; cat ../a) | rm -rf src", [dirname(project)]],
    ["cd src & cat ../a", [dirname(project)]],
    ["ls || cd src; cat ../a", [dirname(project)]],
    ["if ls; then cd src; fi; cat ../a", [dirname(project)]],
    ["cd src > missing/log; cat ../a", [dirname(project)]],
    ["cd missing/../src; cat ../a", [dirname(project)]],
    ["UID=1; cd src\ncat ../a", [dirname(project)]],
    ["(cd src) && cat ../a", [dirname(project)]],
    ["cd src && cd $x && cat ../a", [dirname(project)]],
    ["cd src && popd && cat ../a", [dirname(project)]],
    ["cd src && eval 'cd ..' && cat ../a", [dirname(project)]],
    ["cd src && \\cd .. && cat ../a", [dirname(project)]],
    ["cd() { ls; }; cd src && cat ../a", [dirname(project)]],
    // Whatever stands in front or around, it is the same command.
    ["command cd .. && touch a", [dirname(project)]],
    ["\\rm ../a", [dirname(project)]],
    ["CDPATH=/; cd src && cat ../a", [dirname(project)]],
    ["for x in 1 2; do cat src/../a; cat ../a; cd src; done", [dirname(project)]],
    ["cd src && for x in 1 2; do cat ../a; cd ..; done", [dirname(project)]],
    // ".." is the real folder's.
    ["cat link/../a", [outside]],
    ["cd link && cat ../a", [`${outside}/data`, outside]],
    ["cat /dev/null > a; cp /dev/zero a", []],
    ["cat /dev/sda; rm /dev/null", ["/dev"]],
  ])("%s", ([command, directories]) =>
    Effect.gen(function* () {
      // The shell is given by path, so the cases don't depend on the one of the machine. The
      // environment is left to its default, `process.env`, which "$HOME" and "~" may draw on. The
      // worktree "/" holds every folder, and the expected lists show that this alone must not make
      // a folder count as inside.
      const scan = yield* Scan.collect(command, project, "/bin/bash", { directory: project, worktree: "/" })
      // An empty list means that `ask` sends no request for folders at all.
      expect([...scan.dirs]).toEqual(directories)
    }).pipe(Effect.provide(services)),
  )

  // Here the command starts in "src", one level down, so the same path changes sides with a "cd".
  // From "src", "../other/y" is "other/y" in the project. After "cd .." it lies beside the
  // project, outside. This is why "rm ../other/y; cd .." is false: the move comes too late to
  // matter. A "cd" in parentheses ends with them, and even forty of these must not blur where the
  // later "cd .." leads.
  effectIt.effect.each<readonly [string, boolean]>([
    ["cd .. && rm ../other/y", true],
    ["(cd a); cd ..; rm ../other/y", true],
    [`${Array.from({ length: 40 }, (_, n) => `(cd d${n})`).join("; ")}; cd ..; rm ../other/y`, true],
    ["cd && rm y", true],
    ["command cd -P 2> /dev/null; rm y", true],
    ["rm ../other/y; cd ..", false],
    ["cd .. && rm other/y", false],
  ])("from a folder of the project: %s", ([command, isOutside]) =>
    Effect.gen(function* () {
      // The first path is where the command runs, the instance tells what belongs to the project.
      // Keeping them apart is what lets a step up from "src" stay inside.
      const scan = yield* Scan.collect(command, join(project, "src"), "/bin/bash", {
        directory: project,
        worktree: "/",
      })
      // Only whether something is outside matters here, not which folder is reported.
      expect(scan.dirs.size > 0).toBe(isOutside)
    }).pipe(Effect.provide(services)),
  )

  // True where the outside folder is only read. Copying from it reads, copying into it writes. The
  // last two cases go there first: "./a" runs a program that may do anything, and "> b" creates a
  // file in the folder, although "cat" by itself only reads.
  effectIt.effect.each<readonly [string, boolean]>([
    [`cd ${outside}/data && cat a | grep b`, true],
    [`cp -r ${outside}/data/a b`, true],
    [`cp a ${outside}/data/b`, false],
    [`cd ${outside}/data && ./a`, false],
    [`cd ${outside}/data && cat a > b`, false],
  ])("are only read, or not: %s", ([command, isOnlyRead]) =>
    Effect.gen(function* () {
      const scan = yield* Scan.collect(command, project, "/bin/bash", { directory: project, worktree: "/" })
      // The folder is reported in every case. Being only read doesn't spare the request, it just
      // goes along with it as `reads`.
      expect([...scan.dirs]).toEqual([`${outside}/data`])
      expect([...scan.onlyRead]).toEqual(isOnlyRead ? [`${outside}/data`] : [])
    }).pipe(Effect.provide(services)),
  )

  // Folders come first, in one request, and the commands in a second one. `ask` stops at the first
  // refusal, so a refused folder means that the commands are never asked for.
  effectIt.effect("are asked for before the commands, that of the call itself last", () =>
    Effect.gen(function* () {
      const asked: Array<PermissionRequest> = []
      // Records each request and grants it. It has to succeed, or the second request would never
      // be made.
      const context = { ask: (request: PermissionRequest) => Effect.sync(() => void asked.push(request)) }
      const command = `cat ${outside}/data/a`
      // The command runs in `outside`, while the project is elsewhere. So two folders need
      // permission: "data", which the command names, and the working directory, which it doesn't
      // mention.
      const scan = yield* Scan.collect(command, outside, "/bin/bash", { directory: project, worktree: "/" })
      yield* Scan.ask(context, scan, command)
      const directories = [`${outside}/data`, outside]
      const globs = directories.map((directory) => `${directory}/*`)
      // Compares only the fields that are named, so `lasting`, which `ask` also passes for the
      // commands, is not checked here. `reads` holds both globs because "cat" changes nothing in
      // either folder.
      expect(asked).toMatchObject([
        {
          permission: "external_directory",
          patterns: globs,
          always: globs,
          metadata: { command, directories, patterns: globs },
          reads: globs,
        },
        { permission: "bash", patterns: [command], always: ["cat *"], metadata: { command } },
      ])
    }).pipe(Effect.provide(services)),
  )
})
