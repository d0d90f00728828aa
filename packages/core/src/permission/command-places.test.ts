/*
 * Builds one real repository with Git in a temporary folder and asks touchCommands which paths in
 * and around it count as places from where commands are run. The tables check single paths in both
 * directions; the later tests turn to the system's own folders, the home folder and folders of Git
 * that are only coming into being. All tests share the one project, and the last adds files to it,
 * so a new case must not rely on a folder staying incomplete.
 */
import { execFileSync } from "node:child_process"
import { mkdirSync, symlinkSync, writeFileSync } from "node:fs"
import { dirname, join } from "node:path"
import { expect, it, vi } from "vitest"
import { Path } from "../global.ts"
import { folderWith } from "../testing/tools.ts"
import { touchCommands } from "./command-places.ts"

/** What the configured programs and the filters of Git are started from. */
const started = ["server.js", "src/hook.js", "src/run.sh", "format", "clean.sh", "shared/git-settings"]

/** A repository with a submodule, a worktree, two folders of Git without its name, and links into the settings. */
const makeProject = () => {
  // The later entry for shared/git-settings replaces the empty one from the spread. The other
  // started files stay empty, as they only have to exist: a word of a command counts once it
  // resolves to a file.
  const root = folderWith({
    ...Object.fromEntries(started.map((path) => [`project/${path}`, ""])),
    "project/shared/git-settings": '[filter "own"]\n\tclean = sh ./clean.sh %f\n',
    "project/zodezidez.json": '{ "command": { "a": { "template": "{file:docs/a.md}" } } }',
    "project/src/a": "",
    "project/shared/agent/build.md": "",
    "library/a": "",
  })
  const project = join(root, "project")
  // Git refuses by default to clone a submodule from a local path, so the file protocol is allowed
  // for these calls.
  const git = (cwd: string, ...args: ReadonlyArray<string>) =>
    execFileSync("git", ["-c", "protocol.file.allow=always", ...args], { cwd, stdio: "pipe" })
  // Both need a commit, as a submodule and a worktree have to check one out. Name and address are
  // given here because the machine may have none set.
  for (const each of [join(root, "library"), project]) {
    git(each, "init", "--quiet")
    git(each, "add", ".")
    git(each, "-c", "user.name=a", "-c", "user.email=a@b", "commit", "--quiet", "-m", "a")
  }
  // Git resolves this from the folder of the config file, .git, and so reaches
  // project/shared/git-settings. Both that file and the clean.sh named in its filter must then
  // count.
  git(project, "config", "include.path", "../shared/git-settings")
  git(project, "config", "core.hooksPath", "shared/hooks")
  git(project, "submodule", "--quiet", "add", join(root, "library"), "vendor/library")
  git(project, "worktree", "add", "--quiet", join(root, "tree"))
  // Leaves only a .git file in apart, while settings holds HEAD, objects and refs under a name
  // that tells nothing.
  git(root, "init", "--quiet", "--separate-git-dir", join(root, "settings"), join(root, "apart"))
  git(root, "clone", "--quiet", "--bare", project, join(root, "bare"))
  // This checkout lies inside the bare repository: its own .git must stop the climb before bare is
  // taken for the folder around it.
  git(join(root, "bare"), "worktree", "add", "--quiet", join(root, "bare", "main"), "HEAD")
  for (const folder of [".zodezidez/plans", "scripts"]) mkdirSync(join(project, folder), { recursive: true })
  symlinkSync("../shared/agent", join(project, ".zodezidez", "agent"))
  // Nothing creates scripts/check, so this link points to a file that is yet to be written.
  symlinkSync("../../scripts/check", join(project, ".git", "hooks", "pre-commit"))
  symlinkSync("../.git", join(project, "src", "link"))
  return project
}

const project = makeProject()
/**
 * Covers the shapes a command may have: directly under its name or nested under servers, a path
 * after an equals sign, and a shell line. There "exec ./run.sh" is split into words, and with the
 * cwd "src" gives src/run.sh.
 */
const programs = {
  mcp: {
    one: { type: "local", command: ["node", "--require=./src/hook.js", "server.js"] },
    servers: { two: { command: ["sh", "-c", "exec ./run.sh"], cwd: "src" } },
  },
  formatter: { own: { command: ["./format", "$FILE"] } },
  lsp: true,
}
const surroundings = { directory: project, plugins: [join(project, "src", "plugin.ts")], programs: [programs] }
const touches = (...paths: ReadonlyArray<string>) =>
  touchCommands(
    paths.map((path) => join(project, path)),
    surroundings,
  )

// The spellings in the first group all reduce to .GIT; for instance, ".git::$INDEX_ALLOCATION"
// loses everything from the colon on. The path .zodezidez/plans counts itself, since only what
// lies below it is a plan.
it.each([
  ...[
    ".git/config",
    ".git/hooks/new",
    ".GIT/config",
    ".git. /config",
    ".g\u200cit/config",
    ".git::$INDEX_ALLOCATION/a",
  ],
  ...[
    "node_modules/.bin/prettier",
    "src/link/config",
    "vendor/library/.git",
    ".git/modules/vendor/library/config",
    "../tree/.git",
  ],
  ...["../settings/config", "../bare/hooks/update", ".gitconfig"],
  ...[
    "zodezidez.json",
    "src/deep/zodezidez.jsonc",
    "ZODEZIDEZ.JSON",
    ".zodezidez/tool/a.ts",
    "src/.zodezidez/agents/a.md",
  ],
  ...[".zodezidez/package.json", ".zodezidez/plans", ".zodezidez/plans/.git/config", ".agents/skills/a/SKILL.md"],
  // Links lead from the settings to these.
  ...["shared/agent/build.md", "scripts/check", "src/plugin.ts"],
  // The configuration takes in its text.
  "docs/a.md",
  ...["shared/hooks/pre-push", ".husky/pre-commit", "vendor/bin/pint", ".venv/bin/python"],
  ...started,
])("%s decides what runs", async (path) => expect(await touches(path)).toBe(true))

// Near misses: a git folder without the dot, or a lone HEAD or refs, is not enough.
it.each([
  ...["src/a", "AGENTS.md", "package.json", ".gitignore", ".github/a.yml", "src/git/config", "HEAD", "new/refs/a"],
  ...[".zodezidez/plans/a.md", "vendor/library/a", "../tree/a", "../apart/a", "../bare/main/src/a"],
])("%s does not", async (path) => expect(await touches(path)).toBe(false))

it("counts the system's own folders, but not what is the user's in them", async () => {
  const paths = [
    join(Path.config, "a"),
    join(Path.config, "../git/config"),
    join(Path.data, "auth.json"),
    join(Path.cache, "packages", "a.js"),
  ]
  // One call for each path, since a single hit would make a joint call true. The harmless ones can
  // go together, as one hit would fail them.
  for (const path of paths) expect(await touchCommands([path], surroundings)).toBe(true)
  const plain = [join(Path.data, "worktree", "a", "b"), join(Path.data, "plans", "a.md"), join(Path.tmp, "a")]
  expect(await touchCommands(plain, surroundings)).toBe(false)
})

it("counts what is hidden in the home folder, but not the project that lies there", async () => {
  const home = folderWith({ ".cargo/env": "", "dots/aliases": "", ".config/editor/a": "", "notes/a": "" })
  symlinkSync("dots/aliases", join(home, ".aliases"))
  vi.stubEnv("ZODEZIDEZ_TEST_HOME", home)
  const touchesFrom = (folder: string, path: string) =>
    touchCommands([join(home, path)], { ...surroundings, directory: join(home, folder) })
  // .bashrc does not exist yet and counts by its written name; dots/aliases counts because the
  // hidden link .aliases leads there.
  for (const path of [".bashrc", ".cargo/env", "dots/aliases", ".config/editor/a"])
    expect(await touchesFrom("", path)).toBe(true)
  expect(await touchesFrom("", "notes/a")).toBe(false)
  // Here .config contains the folder that is worked in, so it is no longer among the hidden
  // places.
  expect(await touchesFrom(".config/editor", ".config/editor/a")).toBe(false)
  vi.unstubAllEnvs()
})

it("sees a folder of Git come up that is written piece by piece, or at once", async () => {
  // Nothing of x is on disk: HEAD, objects and refs must all come from the paths of the same call.
  expect(await touches("x/config", "x/objects/a", "x/refs/a")).toBe(false)
  expect(await touches("x/config", "x/objects/a", "x/refs/a", "x/HEAD")).toBe(true)
  // Now objects and refs are on disk, and writing HEAD alone completes the folder.
  for (const name of ["objects/a", "refs/a"]) {
    mkdirSync(dirname(join(project, "y", name)), { recursive: true })
    writeFileSync(join(project, "y", name), "")
  }
  expect(await touches("y/HEAD")).toBe(true)
})
