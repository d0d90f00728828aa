/*
 * Discards changes in real temporary repositories through `localGit` and looks at the index and
 * the files afterwards. The tests cover what a discard restores or removes, and above all what it
 * must refuse to touch: work that has no copy in Git. Refusals are checked twice, by the message
 * and by the content that is still on disk.
 */
import { existsSync, rmSync, symlinkSync } from "node:fs"
import { join } from "node:path"
import { repository, temporaryFolder } from "@zodezidez/core/testing/git-repository"
import { expect, test } from "vitest"
import { localGit } from "./local-git.ts"

/**
 * `untracked` is what the caller claims about the path; the last test passes a claim that is no
 * longer true.
 */
const discard = (root: string, path: string, untracked = false) =>
  localGit(root).change({ action: "discard", path, untracked })

test("only the working tree's change goes: what is staged stays", async () => {
  const repo = repository({ edited: "1\n", gone: "1\n", link: "1\n" })
  repo.write({ edited: "staged\n", gone: "staged\n", new: "staged\n" })
  repo.git("add", ".")
  // Taken before the working tree changes, to be compared after the discards.
  const staged = repo.git("diff", "--cached")
  repo.write({ edited: "work\n", new: "work\n" })
  for (const path of ["gone", "link"]) rmSync(join(repo.path, path))
  // The staged version is a regular file, so this discard must also undo a change of type.
  symlinkSync("edited", join(repo.path, "link"))

  for (const path of ["edited", "gone", "new", "link"]) await discard(repo.path, path)
  expect(repo.git("diff", "--cached")).toBe(staged)
  expect(repo.git("diff")).toBe("")
})

test("an untracked file goes alone, and a nested repository stays", async () => {
  const repo = repository({ a: "" })
  // Read as a pattern, the name "*" would match "kept" as well.
  repo.write({ "*": "", kept: "" })
  await discard(repo.path, "*", true)
  expect(["*", "kept"].map((name) => existsSync(join(repo.path, name)))).toEqual([false, true])
  repo.git("init", "nested")
  await expect(discard(repo.path, "nested/", true)).rejects.toThrow("вложенный репозиторий")
  // Git would bring a removed submodule back as an empty folder.
  repo.git("update-index", "--add", "--cacheinfo", `160000,${repo.git("rev-parse", "HEAD")},module`)
  await expect(discard(repo.path, "module")).rejects.toThrow("вложенный репозиторий")
})

type Repo = ReturnType<typeof repository>

/**
 * Turns the tracked file "deploy" into a folder that holds unsaved work.
 */
const inPlaceOfFile = (repo: Repo, name: string) => {
  rmSync(join(repo.path, "deploy"))
  repo.write({ [`deploy/${name}`]: "work" })
}

// Each case gives its title, the path to discard, the file that must still read "work", and the
// step that sets up the conflict. The path and the file differ where restoring the one would wipe
// out the other.
test.each<[string, string, string, (repo: Repo) => void]>([
  ["a folder in the file's place", "deploy", "deploy/run.sh", (repo) => inPlaceOfFile(repo, "run.sh")],
  ["a folder of ignored files in the file's place", "deploy", "deploy/x.log", (repo) => inPlaceOfFile(repo, "x.log")],
  [
    "the data of a new repository in the file's place",
    "deploy",
    "deploy/.git/HEAD",
    (repo) => inPlaceOfFile(repo, ".git/HEAD"),
  ],
  [
    "a repository in the file's place",
    "deploy",
    "deploy/run.sh",
    (repo) => {
      inPlaceOfFile(repo, "run.sh")
      repo.git("init", "deploy")
      // With a commit, the nested repository has a HEAD that resolves, unlike the bare `.git/HEAD`
      // file of the case before.
      repo.git("-C", "deploy", "commit", "--allow-empty", "-m", "x")
    },
  ],
  [
    "a file in the folder's place",
    "dir/sub/a",
    "dir",
    (repo) => {
      rmSync(join(repo.path, "dir"), { recursive: true })
      repo.write({ dir: "work" })
    },
  ],
  [
    "a link in the folder's place",
    "dir/sub/a",
    "dir/sub/a",
    (repo) => {
      rmSync(join(repo.path, "dir"), { recursive: true })
      // Through the link, `dir/sub/a` names a file in another folder, which a restore by path
      // could overwrite.
      symlinkSync(temporaryFolder({ "sub/a": "work" }), join(repo.path, "dir"))
    },
  ],
  [
    "a file that the index only announces",
    "new",
    "new",
    (repo) => {
      repo.write({ new: "work" })
      // The index now lists the path but holds no content for it, so there is nothing to restore
      // the file from.
      repo.git("add", "--intent-to-add", "new")
    },
  ],
])("%s is kept, and the discard refused", async (_, row, kept, change) => {
  // The ignore rule hides `deploy/x.log` from an ordinary status, yet the file must survive.
  const repo = repository({ deploy: "1\n", "dir/sub/a": "1\n", ".gitignore": "*.log" })
  change(repo)
  // A lowercase Russian letter must follow the prefix, so a refusal that only passes on Git's
  // English output fails the test.
  await expect(discard(repo.path, row)).rejects.toThrow(/^Не удалось изменить Git-файл: [а-я]/)
  expect(repo.text(kept)).toBe("work")
})

test("a file comes back once the folder in its place is empty", async () => {
  const repo = repository({ deploy: "1\n" })
  rmSync(join(repo.path, "deploy"))
  repo.write({ "deploy/bin/run.sh": "work" })
  // Removes the only file below "deploy", so at most empty folders stand in the way of the next
  // discard.
  await discard(repo.path, "deploy/bin/run.sh", true)
  await discard(repo.path, "deploy")
  expect(repo.text("deploy")).toBe("1\n")
})

test("a file that was only announced to the index, and is gone again, doesn't come back empty", async () => {
  const repo = repository({ a: "" })
  repo.write({ new: "work" })
  repo.git("add", "--intent-to-add", "new")
  rmSync(join(repo.path, "new"))
  await expect(discard(repo.path, "new")).rejects.toThrow("в Git нет готовой версии файла")
  // Restoring from the index entry would have created an empty file here.
  expect(existsSync(join(repo.path, "new"))).toBe(false)
})

test("a row that is out of date removes nothing", async () => {
  const repo = repository({ a: "" })
  repo.write({ "was-a-file/b": "work", staged: "work" })
  repo.git("add", "staged")
  // Both rows claim an untracked file, but one path is now a folder and the other is staged.
  for (const path of ["was-a-file", "staged"]) {
    await expect(discard(repo.path, path, true)).rejects.toThrow("изменение больше не доступно")
  }
  expect([repo.text("was-a-file/b"), repo.text("staged")]).toEqual(["work", "work"])
})
