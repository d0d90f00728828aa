/*
 * Checks which directory the finders choose for a file, on real folders made for each case. Most
 * cases are rows of a table with one shared body, which builds the worktree, takes its folder `p`
 * as the instance's directory and compares paths. Two more tests look at how a Maven module list
 * is read and at a workspace file that belongs to another user.
 */
import { chownSync } from "node:fs"
import { join } from "node:path"
import { expect, it } from "vitest"
import type { InstanceContext } from "../../effect/instance-context.ts"
import { type Files, folder } from "../../testing/folder.ts"
import { isModuleOf, javaRoot, nixRoot, rustRoot } from "./project-root.ts"
import { NearestRoot, type Root, StrictNearestRoot } from "./root.ts"

const module = (...names: ReadonlyArray<string>) =>
  `<modules>${names.map((name) => `<module>${name}</module>`).join("\n")}</modules>`

// Each row has a title, a finder, the files with their contents, the file asked about and the
// expected root. Paths are relative to the worktree: `.` is the worktree itself, and `undefined`
// means no root.
it.each<readonly [string, Root, Files, string, string | undefined]>([
  ["the nearest marker wins", NearestRoot(["a", "b"]), { "p/b": "", "p/x/a": "" }, "p/x/y/f", "p/x"],
  ["the folder that holds a marker counts", NearestRoot(["x/a"]), { "p/x/a": "" }, "p/f", "p/x"],
  ["the instance's directory replaces a marker", NearestRoot(["a"]), { a: "" }, "p/x/f", "p"],
  ["unless one is needed", StrictNearestRoot(["a"]), { a: "" }, "p/x/f", undefined],
  [
    "an excluded marker on the way rules the file out",
    NearestRoot(["a"], ["no"]),
    { "p/no": "", "p/x/a": "" },
    "p/x/f",
    undefined,
  ],
  [
    "markers are no patterns",
    StrictNearestRoot(["*.tf", ".sln"]),
    { "p/main.tf": "", "p/a.sln": "" },
    "p/f",
    undefined,
  ],
  [
    "a crate belongs to its workspace above the instance",
    rustRoot,
    { "Cargo.toml": "[workspace]", "p/x/Cargo.toml": "[package]" },
    "p/x/src/f.rs",
    ".",
  ],
  ["a crate may be alone", rustRoot, { "p/x/Cargo.toml": "[package]" }, "p/x/src/f.rs", "p/x"],
  ["without a flake of its own, Nix works on the repository", nixRoot, { "p/flake.nix": "" }, "p/x/f.nix", "."],
  [
    "a Gradle build begins at its settings",
    javaRoot,
    { "p/settings.gradle": "", "p/x/gradlew": "" },
    "p/x/F.java",
    "p",
  ],
  [
    "a Maven module belongs to the outermost project that lists it",
    javaRoot,
    { "p/pom.xml": module("other"), "p/x/pom.xml": module("./y/"), "p/x/y/pom.xml": "" },
    "p/x/y/src/F.java",
    "p/x",
  ],
  ["Java outside any build has no server", javaRoot, {}, "p/F.java", undefined],
])("%s", async (_, find, files, file, expected) => {
  // `p/.keep` gives the instance's directory a file even in rows that put nothing there.
  const worktree = folder({ "p/.keep": "", ...files })
  const context = { directory: join(worktree, "p"), worktree } as InstanceContext
  expect(await find(join(worktree, file), context)).toBe(expected && join(worktree, expected))
})

it("reads modules as Maven does", () => {
  // ` ./a/b/ ` loses its spaces, its `./` and its last slash and so equals `a/b`, which `a\b`
  // becomes too. A module in a comment or outside `<modules>` doesn't count, and an empty path
  // never matches.
  const pom = `<modules><!-- <module>old</module> -->\n<module> ./a/b/ </module></modules><module>outside</module>`
  expect(["a/b", "a\\b", "old", "outside", ""].map((path) => isModuleOf(pom, path))).toEqual([
    true,
    true,
    false,
    false,
    false,
  ])
})

// Giving a file to another user takes root's rights, hence the condition; where `getuid` doesn't
// exist, the test is skipped.
it.runIf(process.getuid?.() === 0)("passes over a workspace that another user has put above the project", async () => {
  const worktree = folder({ "Cargo.toml": "[workspace]", "p/Cargo.toml": "[package]" })
  const find = () =>
    rustRoot(join(worktree, "p/src/f.rs"), { directory: join(worktree, "p"), worktree } as InstanceContext)
  // Shows first that the workspace is found, so that the second result can be put down to the
  // change of owner.
  expect(await find()).toBe(worktree)
  chownSync(join(worktree, "Cargo.toml"), 65534, 65534)
  expect(await find()).toBe(join(worktree, "p"))
})
