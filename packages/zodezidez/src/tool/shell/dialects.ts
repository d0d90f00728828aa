// What the model is told about the kinds of shells: how each one quotes, chains, and looks at files.

/** The pieces of the tool's description that depend on the shell. */
export interface Dialect {
  /** Names what a call runs. */
  readonly runs: string
  /** What not to do where `workdir` serves. */
  readonly insteadOfWorkdir: string
  /** Peculiarities of the shell, under a heading. */
  readonly notes?: ReadonlyArray<string>
  /** How to see whether a directory exists, and an example. */
  readonly check: readonly [how: string, example: string]
  /**
   * Exactly four lines of example, or the dialect doesn't compile. Each says itself whether it is
   * correct, because the order differs: `posix` alternates right and wrong, while the others have
   * a single wrong one, in second place.
   */
  readonly quoting: readonly [string, string, string, string]
  /** Commands that only show a part of the output. */
  readonly cutting: string
  /** Commands that have a tool of their own. */
  readonly replaced: string
  /**
   * Sorted by what the command would be used for. Each value is a finished phrase with its own
   * backticks and "or", to be put into a sentence as it is. `replaced` names much the same
   * commands in one list, but neither is derived from the other, so a change to one usually needs
   * a look at the other.
   */
  readonly instead: {
    readonly search: string
    /**
     * Looks inside files, where `search` looks for the files themselves.
     */
    readonly grep: string
    readonly read: string
    readonly edit: string
    /**
     * Puts new text into a file. `echo` may stand both here and in `talk`: with a redirection it
     * writes, without one it only prints.
     */
    readonly write: string
    readonly talk: string
  }
  /** Two commands that don't need each other. */
  readonly independent: readonly [string, string]
  /** How to run commands that need each other. */
  readonly chain: string
  /** Goes on after a failure. */
  readonly separator: string
  /** Runs a program in another directory, the right way and the wrong way. */
  readonly elsewhere: { readonly directory: string; readonly command: string; readonly wrong: string }
}

/**
 * Also what `dialectOf` falls back to, so its text has to suit any shell without a dialect of its
 * own. It has no `notes`, and whoever reads that field must expect undefined.
 */
const posix: Dialect = {
  runs: "a bash command in a persistent shell session",
  insteadOfWorkdir: "Don't write `cd <directory> && <command>`: set `workdir` instead.",
  check: ["`ls`", "before `mkdir src/pages/account`, run `ls src/pages`"],
  quoting: [
    'mkdir "/home/sam/Meeting notes" (correct)',
    "mkdir /home/sam/Meeting notes (incorrect: makes two directories)",
    'python "/opt/build tools/release.py" (correct)',
    "python /opt/build tools/release.py (incorrect: there is no such script)",
  ],
  cutting: "`head` or `tail`",
  replaced: "`find`, `grep`, `cat`, `head`, `tail`, `sed`, `awk` or `echo`",
  instead: {
    search: "`find` or `ls`",
    grep: "`grep` or `rg`",
    read: "`cat`, `head` or `tail`",
    edit: "`sed` or `awk`",
    write: "`echo >` or `cat <<EOF`",
    talk: "`echo` or `printf`",
  },
  independent: ["git status", "git diff"],
  chain:
    'join them with "&&" in one call, as in `git add . && git commit -m "message" && git push`. Keep the order that they need: `mkdir` before `cp`, the write tool before Git operations, `git add` before `git commit`.',
  separator: ";",
  elsewhere: {
    directory: "/srv/shop",
    command: "pytest tests",
    wrong: "cd /srv/shop && pytest tests",
  },
}

/** PowerShell 7 can chain commands as POSIX shells do; the one that comes with Windows can't. */
const powershell = (display: string, chains: boolean, platform: string): Dialect => {
  // Follows the `platform` that was passed in, not the system that this code runs on. It only puts
  // separators between the names: `path("src", "pages")` is `src\pages` for "win32" and
  // `src/pages` for anything else.
  const path = (...names: ReadonlyArray<string>) => names.join(platform === "win32" ? "\\" : "/")
  // The drive has no backslash of its own, since `path` adds one: "C:", "work" and "shop" become
  // `C:\work\shop`. With one here, it would be doubled.
  const root = platform === "win32" ? "C:" : ""
  // Shared by the right and the wrong example in `elsewhere`, so that both speak of the same
  // folder.
  const directory = path(root, "work", "shop")
  // Only the start of the wrong example. What follows depends on `chains`: `&& npm test`, or `; if
  // ($?) { npm test }` where "&&" is not supported.
  const enter = `Set-Location -LiteralPath "${directory}"`
  return {
    runs: `a ${display} command`,
    insteadOfWorkdir: "Don't change directories inside the command: set `workdir` instead.",
    notes: [
      `# ${display}`,
      chains
        ? '- The pipeline chain operators "&&" and "||" are supported.'
        : "- Chain commands that depend on each other with a semicolon and a test: `first; if ($?) { second }`.",
      "- Double quotes fill in variables; single quotes keep the text as it is.",
      "- Prefer the full names of cmdlets to their aliases.",
      "- Use `$(...)` for subexpressions and `@(...)` for arrays.",
      '- Start a native program whose path has spaces with the call operator: `& "path with spaces"`.',
      "- The backtick escapes special characters.",
    ],
    check: [
      "`Test-Path -LiteralPath <parent>`",
      `before you create \`${path("src", "pages", "account")}\`, run \`Test-Path -LiteralPath "${path("src", "pages")}"\``,
    ],
    quoting: [
      `Remove-Item -LiteralPath "${path(root, "work", "Old notes.txt")}" (correct)`,
      `Remove-Item -LiteralPath ${path(root, "work", "Old notes.txt")} (incorrect: the path ends at the space)`,
      `New-Item -ItemType Directory -Path "${path(root, "work", "Meeting notes")}" (correct)`,
      `& "${path(root, "build tools", "release.ps1")}" (correct: a script path with spaces needs the call operator)`,
    ],
    cutting: "`Select-Object -First` or `Select-Object -Last`",
    replaced:
      "`Get-ChildItem`, `Select-String`, `Get-Content`, `Set-Content`, `Out-File`, `Write-Output` or `Write-Host`",
    instead: {
      search: "`Get-ChildItem -Recurse`",
      grep: "`Select-String`",
      read: "`Get-Content`",
      edit: "`Set-Content`",
      write: "`Out-File` or here-strings",
      talk: "`Write-Output` or `Write-Host`",
    },
    independent: ["git status", "git diff"],
    chain: chains
      ? 'join them with "&&" in one call, as in `git add . && git commit -m "message" && git push`. Keep the order that they need: `New-Item` before `Copy-Item`, the write tool before Git operations, `git add` before `git commit`.'
      : 'don\'t use "&&", which this shell does not support. Where a command needs the one before it to succeed, write `first; if ($?) { second }`.',
    separator: ";",
    elsewhere: {
      directory,
      command: "npm test",
      wrong: chains ? `${enter} && npm test` : `${enter}; if ($?) { npm test }`,
    },
  }
}

/**
 * The paths are written with doubled backslashes, of which the text keeps one. The separator is
 * "&", because ";" doesn't separate commands in cmd.exe. In the wrong example, `cd` needs `/d` to
 * change the drive along with the folder.
 */
const cmd: Dialect = {
  runs: "a cmd.exe command",
  insteadOfWorkdir: "Don't change directories inside the command: set `workdir` instead.",
  notes: [
    "# cmd.exe",
    "- Use double quotes for paths with spaces.",
    "- Read environment variables as %VAR%.",
    "- Use `if exist` to see whether something is there.",
    "- Use `call` to run a batch file from another batch-style command.",
  ],
  check: ["`if exist`", "before `mkdir src\\pages\\account`, run `if exist src\\pages\\ echo found`"],
  quoting: [
    'del "C:\\work\\Old notes.txt" (correct)',
    "del C:\\work\\Old notes.txt (incorrect: deletes two other files)",
    'mkdir "C:\\work\\Meeting notes" (correct)',
    'call "C:\\build tools\\release.cmd" (correct)',
  ],
  cutting: "`more`",
  replaced: "`dir /s`, `findstr`, `type`, `copy` or `echo`",
  instead: {
    search: "`dir /s`",
    grep: "`findstr`",
    read: "`type`",
    edit: "`copy`",
    write: "`echo text > file`",
    talk: "`echo`",
  },
  independent: ["dir src", "where node"],
  chain: 'join them with "&&" in one call, as in `mkdir dist && dir dist`.',
  separator: "&",
  elsewhere: {
    directory: "C:\\work\\shop",
    command: "npm test",
    wrong: "cd /d C:\\work\\shop && npm test",
  },
}

/**
 * Names are compared exactly, in small letters and without an extension: "pwsh.exe" would get the
 * POSIX text. `platform` matters to the PowerShell dialects alone.
 */
export const dialectOf = (shell: string, platform: string): Dialect => {
  if (shell === "cmd") return cmd
  // This one runs on other systems too, so the paths in its examples depend on `platform`: "linux"
  // gives `/work/shop`.
  if (shell === "pwsh") return powershell("PowerShell (7+)", true, platform)
  // False for `chains` changes three texts together: the note on chaining, `chain`, and the wrong
  // example in `elsewhere`.
  if (shell === "powershell") return powershell("Windows PowerShell (5.1)", false, platform)
  // An unknown name is no error. A new shell with other rules needs its own case above this line.
  return posix
}
