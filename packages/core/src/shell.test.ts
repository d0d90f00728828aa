/*
 * Checks how a shell is chosen, listed and given its arguments, and how a process tree is killed.
 * The choice is tested on a pretended machine whose search path, files and environment are plain
 * values, so the rules for Windows and macOS can be tested on any system. The arguments are also
 * handed to real shells, and what these print is compared. Such tests write start-up files into
 * the home folder and leave them there, so their order matters: a later login shell also reads
 * what an earlier test wrote.
 */
import { execFileSync, spawn } from "node:child_process"
import { mkdtempSync, readdirSync, realpathSync, writeFileSync } from "node:fs"
import { homedir, tmpdir } from "node:os"
import { join } from "node:path"
import { describe, expect, it } from "vitest"
import * as Shell from "./shell.ts"
import { which } from "./util/which.ts"

/** A machine with these files, of which those in `programs` are on the search path. */
const machine = (
  platform: NodeJS.Platform,
  programs: Readonly<Record<string, string>>,
  options: Partial<Shell.Machine> & { readonly files?: ReadonlyArray<string> } = {},
) => {
  const files = new Set([...Object.values(programs), ...(options.files ?? [])])
  // The options come last and replace the defaults, such as the empty environment.
  return Shell.make({
    platform,
    environment: {},
    gitBash: undefined,
    which: (name) => programs[name],
    // Any size stands for a file that exists, undefined for one that doesn't.
    fileSize: (path) => (files.has(path) ? 1 : undefined),
    shellList: () => "",
    ...options,
  })
}

const pwsh = "C:\\Program Files\\PowerShell\\7\\pwsh.exe"
const git = "C:\\Program Files\\Git\\cmd\\git.exe"
const gitBash = "C:\\Program Files\\Git\\bin\\bash.exe"
const cmd = "C:\\Windows\\system32\\cmd.exe"

describe("under Windows", () => {
  const windows = machine(
    "win32",
    { pwsh, git },
    { files: [gitBash, cmd, "C:/tools/nu.exe"], environment: { COMSPEC: cmd } },
  )

  // Bash is not on this search path: it is found from where git lies, in `bin` beside `cmd`. A
  // path like /c/tools gets its drive back, and a shell that isn't there, like zsh, gives way to
  // pwsh.
  it.each([
    [undefined, pwsh],
    ["bash", gitBash],
    ["/bin/bash", gitBash],
    ["/c/tools/nu.exe", "C:/tools/nu.exe"],
    [cmd, cmd],
    ["zsh", pwsh],
  ])("prefers for %s the shell %s", (configured, shell) => {
    expect(windows.preferred(configured)).toBe(shell)
  })

  it("lists what is installed, and hands commands over in each shell's way", async () => {
    expect(await windows.list()).toEqual([
      { path: pwsh, name: "pwsh", acceptable: true },
      { path: gitBash, name: "bash", acceptable: true },
      { path: cmd, name: cmd, acceptable: true },
    ])
    expect(windows.args(cmd, "dir", "C:\\")).toEqual(["/c", "dir"])
    expect(windows.args(pwsh, "dir", "C:\\")).toEqual(["-NoProfile", "-Command", "dir"])
  })
})

describe("elsewhere", () => {
  const fish = "/usr/bin/fish"
  const bash = "/usr/bin/bash"

  it("never gives the agent a denied shell, though the user prefers it", () => {
    for (const [platform, standard] of [
      ["linux", bash],
      ["darwin", "/bin/zsh"],
    ] as const) {
      // The user's own choice is fish, which `preferred` respects and `acceptable` passes over,
      // even when asked for it by name.
      const { preferred, acceptable } = machine(platform, { bash, fish }, { environment: { SHELL: fish } })
      expect([preferred(), acceptable(), acceptable("fish")]).toEqual([fish, standard, standard])
    }
  })

  it("falls back to a shell that exists, and keeps the choice until it is reset", () => {
    // The machine keeps this very object, so the change to `SHELL` further down reaches it.
    const environment: Record<string, string> = { SHELL: "/missing/zsh" }
    const { preferred } = machine("linux", { fish }, { environment })
    expect([preferred(), preferred("zsh"), preferred("/missing")]).toEqual(["/bin/sh", "/bin/sh", "/bin/sh"])
    environment.SHELL = fish
    // Fish could be found by now, but the first choice is remembered.
    expect(preferred()).toBe("/bin/sh")
    preferred.reset()
    expect(preferred()).toBe(fish)
  })

  it("reads the system's list of shells", async () => {
    const paths = async (shellList: () => string) => {
      const { list } = machine("linux", { bash }, { files: ["/bin/bash", "/bin/sh"], shellList })
      return (await list()).map((shell) => `${shell.path} ${shell.name}`)
    }
    // Comments, blank lines, missing files and repetitions drop out. Here /bin/sh, which is not on
    // the search path, has its whole path as its name.
    expect(await paths(() => `# shells\n\n${bash}\n/missing\n/bin/sh\n${bash}\n`)).toEqual([
      `${bash} bash`,
      "/bin/sh /bin/sh",
    ])
    expect(await paths(() => "# none\n")).toEqual([])
    // A list that can't be read differs from one without entries: well-known paths that exist take
    // its place.
    const unreadable = () => {
      throw new Error("EACCES")
    }
    expect(await paths(unreadable)).toEqual(["/bin/bash bash", "/bin/sh /bin/sh"])
  })
})

describe("the arguments for bash", () => {
  // Blank, quote and `$x` would break a script that holds the path unquoted. Links are resolved
  // because the path is compared with what `pwd` prints.
  const directory = realpathSync(mkdtempSync(join(tmpdir(), "with blank ' and $x ")))
  const run = (command: string) =>
    execFileSync("bash", Shell.args("/bin/bash", command, directory), { encoding: "utf8" })

  it.each([
    ["for i in 1 2; do echo $i; done", "1\n2\n"],
    ["echo '$(echo no)' \"$(echo yes)\"", "$(echo no) yes\n"],
    ["echo 'a`b`'", "a`b`\n"],
    ["echo one\necho two", "one\ntwo\n"],
    ["printf '%s|' \"it's\" 'a\\b' \"\\\"\" !x é", "it's|a\\b|\"|!x|é|"],
    ["pwd", `${directory}\n`],
  ])("run %j as it was typed", (command, output) => {
    expect(run(command)).toBe(output)
  })

  it("find what lies on the search path, also when the login files begin it anew", () => {
    writeFileSync(join(homedir(), ".profile"), "PATH=/usr/bin:/bin\n")
    const args = Shell.args("/bin/bash", "echo $PATH $#", directory, "/project/bin:/bin::.:/own tools")
    // The given folders go before those of the login file. /bin is there already and isn't
    // repeated; the empty entry and the dot are left out. The 1 is `$#`: the command sees one
    // parameter.
    expect(execFileSync("bash", args, { encoding: "utf8" })).toBe("/project/bin:/own tools:/usr/bin:/bin 1\n")
  })

  it("know the user's aliases", () => {
    writeFileSync(join(homedir(), ".bashrc"), "alias greet='echo hello'\ncd /\n")
    // The start-up file has gone to /, so the script must enter the directory after reading it.
    expect(run("greet; pwd")).toBe(`hello\n${directory}\n`)
    // The command ends the script as one quoted word for `eval`, which is parsed only then and so
    // knows the aliases. After the script come `$0` and, as `$1`, the directory.
    expect(Shell.args("bash", 'say "hi"', "/d")).toEqual([
      "-l",
      "-c",
      expect.stringMatching(/\neval "say \\"hi\\""$/),
      "zodezidez",
      "/d",
    ])
    expect(Shell.args("/bin/dash", "ls", "/d")).toEqual(["-c", "ls"])
  })
})

describe.for(["bash", "zsh"])("with a user's start-up files, %s", (shell) => {
  const run = (startUp: string, command: string, file = `.${shell}rc`) => {
    const directory = mkdtempSync(join(tmpdir(), "shell-"))
    writeFileSync(join(homedir(), file), startUp)
    const args = Shell.args(shell, command, directory)
    // Without input a question from `rm -i` meets the end of the file and counts as a no, instead
    // of hanging the test. Errors are piped, so they appear in the message of what is thrown.
    return execFileSync(shell, args, { cwd: directory, encoding: "utf8", stdio: ["ignore", "pipe"] })
  }

  // Skipped where the shell isn't installed, but not on CI, where a missing shell has to fail.
  it.skipIf(!which(shell) && process.env.CI !== "true")("asks nothing and does what the command says", () => {
    const asking = "alias rm='rm -I --preserve-root' cp='cp -pi' mv='command mv --interactive'"
    const command = "mkdir d; echo 1 >a; echo 2 >b; cp b a; cat a; echo 3 >b; mv b a; cat a; rm -r d; ls"
    // `cp` makes a 2 of the 1 in a, `mv` makes it a 3 and takes b away, and `rm` removes d, so a
    // is left. Had `cp` asked, the first line would be 1.
    expect(run(asking, command)).toBe("2\n3\na\n")
    // In zsh, `=~` now needs the PCRE module, which can't be loaded from an empty module path.
    const withoutPcre = "zmodload zsh/regex; module_path=(); setopt rematchpcre"
    expect(run(`alias rm='rm -i'; ${withoutPcre}`, "touch a; rm a && ls")).toBe("")
    expect(run("module_path=()", "echo here")).toBe("here\n")
    // What zsh reads before the script itself.
    for (const options of ["emulate sh", "setopt csh_junkie_quotes", ""]) {
      expect(run(options, "touch a; rm a && ls && echo done", ".zshenv")).toBe("done\n")
    }

    // To be left alone: other programs, a long option that merely contains an i, and an alias of
    // another name.
    const others = ["rm='trash -i'", "cp='safe-cp -i'", "mv='mv -v --no-target-directory'", "ll='ls -i'"]
    const kept = run(`alias ${others.join(" ")}`, "alias rm cp mv ll")
    // Bash prints "alias " before each definition and zsh doesn't.
    expect(kept.replaceAll(/^alias /gm, "")).toBe(`${others.join("\n")}\n`)
  })

  it.skipIf(!which(shell) && process.env.CI !== "true")("goes into the directory as the user does, silently", () => {
    // One "there" comes from the command's own `cd`; the script's way into the directory must stay
    // silent.
    expect(run('cd() { builtin cd "$@" && echo there; }', "cd /")).toBe("there\n")
    expect(run("chpwd() { echo there; }", "echo here")).toBe("here\n")
    const choosing = 'choose() { builtin cd "$1" && node=16 && echo Node $node; }'
    // The variable set on entering is still there, so the user's `cd` ran in the same shell as the
    // command.
    expect(run(`${choosing}; alias cd=choose`, "echo $node")).toBe("16\n")
    // Its login files read the others.
    writeFileSync(join(homedir(), ".bash_profile"), ". ~/.bashrc")
    // If the start-up file is read again while aliases are expanded, the `cd` inside `enter` means
    // `enter` itself and would recurse without end.
    expect(run('enter() { cd "$1" && entered=1; }; alias cd=enter', "echo $entered")).toBe("1\n")
    expect(run("cd() { builtin cd /; }", "touch a; ls")).toBe("a\n")
  })

  it.skipIf(!which(shell) && process.env.CI !== "true")("runs a command in the directory, or not at all", () => {
    writeFileSync(join(homedir(), ".bash_profile"), ". ~/.bashrc")
    for (const startUp of [
      "set --",
      "while [ $# -gt 0 ]; do shift; done",
      "set -- / 2 'touch ran'",
      "alias cd='set -- /; builtin cd'",
      "set -E; trap 'echo touch ran' ERR",
      "set -T; trap 'echo touch ran' DEBUG",
    ]) {
      // An empty argument would leave `cd` where it is, which is the right folder by chance. This
      // one goes to / instead and so reveals a lost directory.
      const goesHome = 'cd() { [[ -n "$1" ]] || set -- /; builtin cd "$1"; }'
      // The shell creates `all` before `ls` runs, so it is the one name in a new folder. A "ran"
      // beside it would mean that text from the start-up file was executed. What the traps print
      // is taken out first.
      expect(run(`${goesHome}; ${startUp}`, "ls >all; cat all").replaceAll("touch ran\n", "")).toBe("all\n")
    }

    const elsewhere = mkdtempSync(join(tmpdir(), "elsewhere-"))
    writeFileSync(join(elsewhere, "kept"), "")
    for (const startUp of ["", "cd() { return 1; }", `cd() { builtin cd ${elsewhere}; }`]) {
      // Puts a file where the directory was, so that it can't be entered any more.
      const replaced = 'rmdir "$PWD"; touch "$PWD"'
      expect(() => run(`${startUp}\n${replaced}`, "rm *")).toThrow(/not a directory/i)
      expect(() => run(`${startUp}\nrmdir "$PWD"; builtin cd ${elsewhere}`, "rm *")).toThrow(/no such file/i)
    }
    // No `rm *` ran in the folder that the start-up files had gone to.
    expect(readdirSync(elsewhere)).toEqual(["kept"])
  })
})

it("kills a process tree, by force only when it has not exited", async () => {
  const script = "trap '' TERM; echo up; while :; do sleep 1; done"
  for (const exited of [true, false]) {
    const child = spawn("sh", ["-c", script], { detached: true, stdio: ["ignore", "pipe", "ignore"] })
    // Waits for "up", which is printed once the trap is set; an earlier TERM would simply end the
    // script.
    await new Promise((resolve) => child.stdout.once("data", resolve))
    let asked = 0
    // The first question is answered with no, later ones with `exited`. When that is true,
    // `killTree` must stop after asking politely.
    await Shell.killTree(child, { exited: () => asked++ > 0 && exited })
    if (exited) {
      expect(child.signalCode).toBeNull()
      // The script has ignored TERM and still runs. As it was started detached, it leads its own
      // group, and the negative id reaches its `sleep` too.
      process.kill(-child.pid!, "SIGKILL")
    }
    await new Promise((resolve) => child.once("exit", resolve))
    expect(child.signalCode).toBe("SIGKILL")
  }
})
