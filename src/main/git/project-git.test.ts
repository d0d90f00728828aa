/*
 * Drives the project's Git interface against real repositories in temporary folders. A test
 * typically prepares a state with plain Git commands, calls the interface, and compares its answer
 * with literal values or with what Git itself reports afterwards. Most of the states are ones
 * where a simpler reading of Git's output, or a simpler command, would give another result: odd
 * file names, renames, conflicts, ambiguous branch names and output that is cut off.
 */
import { rmSync, symlinkSync, writeFileSync } from "node:fs"
import { join } from "node:path"
import { at, repository, temporaryFolder } from "@zodezidez/core/testing/git-repository"
import { describe, expect, test } from "vitest"
import { localGit, localMachine } from "./local-git.ts"
import { createProjectGit } from "./project-git.ts"
import { addCommits } from "./testing/history.ts"

/**
 * Given files, the repository starts with one commit, "first", that holds them. Without files it
 * has no commit yet, which several tests rely on.
 */
const setUp = (files?: Parameters<typeof repository>[0]) => {
  const repo = repository(files)
  return { repo, git: localGit(repo.path) }
}

/**
 * The remote is an empty bare repository on disk. Nothing has been pushed, so the branch starts
 * without an upstream.
 */
const withOrigin = () => {
  const { repo, git } = setUp({ a: "1\n" })
  const origin = at(temporaryFolder())
  origin.git("init", "--bare")
  repo.git("remote", "add", "origin", origin.path)
  return { repo, git, origin }
}

/**
 * Encoding the mark as the first character yields the bytes FF FE that the preview looks for.
 */
const utf16 = (text: string) => Buffer.from(`\uFEFF${text}`, "utf16le")

describe("the review", () => {
  test("lists each file in its sections, also from a subfolder", async () => {
    // Unless asked for NUL-separated output, Git would quote the tab and the Cyrillic letter in
    // this name.
    const { repo } = setUp({ both: "1\n", gone: "x\n", old: "the same text\n", "sub/tab\tй": "1\n" })
    repo.write({ both: "1\n2\n", binary: new Uint8Array([0, 1]) })
    repo.git("mv", "old", "new")
    repo.git("add", "both", "binary")
    // "both" now has three versions: "1" in HEAD, "1 2" in the index and "3" on disk. Staged
    // compares the first two, +1 -0; changes compares the last two, +1 -2.
    repo.write({ both: "3\n", " fresh": "a\n", "sub/tab\tй": "2\n" })
    rmSync(join(repo.path, "gone"))

    // Opened from the subfolder, yet the paths below are counted from the root of the repository.
    const review = await localGit(join(repo.path, "sub")).review()
    const brief = (files: typeof review.staged) =>
      files.map((it) => `${it.file}|${it.status} +${it.additions} -${it.deletions}${it.untracked ? " ?" : ""}`)
    // The rename is one row under its new name, with no changed lines. The NUL byte makes "binary"
    // a file without line counts.
    expect(brief(review.staged)).toEqual(["binary|added +0 -0", "both|modified +1 -0", "new|modified +0 -0"])
    // An untracked file is listed with zero lines; its real number is known once its own diff is
    // read. The blank before "fresh" belongs to the name.
    expect(brief(review.changes)).toEqual([
      "both|modified +1 -2",
      "gone|deleted +0 -1",
      "sub/tab\tй|modified +1 -1",
      " fresh|added +0 -0 ?",
    ])
    // Without an upstream the commit counts as unpushed, but there is no branch to list it
    // against.
    expect(review).toMatchObject({ hasUnpushedCommits: true, hasMoreCommits: false, commits: [{ subject: "first" }] })
    expect(review.outgoing).toBeUndefined()
  })

  // Reading gives empty answers while changing throws. In the folder that is gone Git can't even
  // be started; the local machine turns that into a failed command, so both cases end alike.
  test.each([
    ["a plain folder", () => temporaryFolder()],
    ["a folder that is gone", () => join(temporaryFolder(), "gone")],
  ])("of %s is empty, and changes are refused", async (_, folder) => {
    const git = localGit(folder())
    expect(await git.review()).toMatchObject({ staged: [], changes: [], commits: [], hasUnpushedCommits: false })
    expect(await git.branches()).toBeUndefined()
    expect(await git.remote()).toEqual({ isRepository: false })
    await expect(git.commit("x")).rejects.toThrow("В выбранном проекте нет Git-репозитория")
    await expect(git.push()).rejects.toThrow("В выбранном проекте нет Git-репозитория")
  })

  test("fails when Git refuses the repository, or its status is cut off", async () => {
    const { repo, git } = setUp({ a: "" })
    repo.write({ first: "", second: "" })
    // Cuts off the status alone. Nine bytes can't hold both names, and half a list must fail
    // instead of passing for the whole.
    const run: typeof localMachine.run = (root, args) =>
      localMachine.run(root, args, args[0] === "status" ? { maxBytes: 9 } : {})
    await expect(createProjectGit({ ...localMachine, run }, repo.path).review()).rejects.toThrow("превышает")
    // Git fails here as it does outside a repository, but its complaint has to reach the user
    // instead of an empty review.
    repo.write({ ".git/config": "[broken" })
    await expect(git.review()).rejects.toThrow("bad config")
  })

  test("tells a patch's headers from the file's own lines", async () => {
    const { repo, git } = setUp({ "a.sql": "-- x\nkept\n" })
    // In the patch the removed "-- x" reads "--- x" and the added "++ y" reads "+++ y", just like
    // file headers. The third line imitates the header of a new file. Counted properly, that is
    // two lines added, one removed, and a modified file.
    repo.write({ "a.sql": "kept\n++ y\nnew file mode 100644\n", fresh: "1\n2\n" })
    const counts = { additions: 2, deletions: 1, status: "modified" }
    expect(await git.reviewFileDiff({ path: "a.sql", section: "changes" })).toMatchObject(counts)
    expect(await git.reviewFileDiff({ path: "a.sql", section: "staged" })).toMatchObject({ patch: "" })
    expect(await git.reviewFileDiff({ path: "fresh", section: "changes" })).toMatchObject({ additions: 2 })
    repo.git("add", ".")
    repo.git("commit", "-m", "second")
    const commitID = repo.git("rev-parse", "HEAD")
    expect(await git.commitFileDiff({ commitID, path: "a.sql" })).toMatchObject(counts)
    expect(await git.commitFileDiff({ commitID, path: "fresh" })).toMatchObject({ status: "added" })
  })

  test("previews UTF-16 from the index and from the working tree, and nothing outside", async () => {
    const { repo, git } = setUp({ gone: "x" })
    repo.write({ text: utf16("один") })
    repo.git("add", "text")
    // "text" now differs between index and disk, which shows the section that was read. "plain"
    // has no mark, and "half" is a lone surrogate behind a proper one.
    repo.write({ text: utf16("два"), plain: "ab", half: utf16("\uD800") })
    rmSync(join(repo.path, "gone"))
    // The target is valid UTF-16, so its text would be shown if the link were followed out of the
    // repository.
    symlinkSync(join(temporaryFolder({ secret: utf16("тайна") }), "secret"), join(repo.path, "link"))

    expect(await git.reviewFilePreview({ path: "text", section: "staged" })).toMatchObject({ content: "один" })
    for (const [path, answer] of Object.entries({
      text: { content: "два" },
      plain: { message: "Git не может показать текстовую версию этого файла" },
      half: { message: "Git не может показать текстовую версию этого файла" },
      gone: { message: "Удалённый файл нельзя показать" },
      link: { message: "Не удалось прочитать версию файла" },
      other: { message: "Изменение больше не доступно" },
    })) {
      expect(await git.reviewFilePreview({ path, section: "changes" }), path).toMatchObject(answer)
    }
  })
})

describe("the history", () => {
  test("goes on behind a commit without a subject", async () => {
    const { repo, git } = setUp()
    // The commit without a subject lies in the middle, so both pages below contain it. Page 0
    // reads 101 commits, keeps 100 and lists 99, with one more to come. Page 1 skips the newest
    // and reads exactly 100: again 99 are listed, but nothing follows.
    addCommits(repo.path, 101, (index) => (index === 50 ? "" : `commit ${index}`))
    const [first, exact] = await Promise.all([git.commitPage(0), git.commitPage(1)])
    expect([first.commits.length, first.hasMore]).toEqual([99, true])
    expect([exact.commits.length, exact.hasMore]).toEqual([99, false])
  })

  test("keeps a commit whole whatever its message and its tags hold", async () => {
    const { repo, git } = setUp({ a: "" })
    const parent = repo.git("rev-parse", "HEAD")
    repo.write({ b: "", "й c": "" })
    repo.git("add", ".")
    // The body begins with the character that marks a new commit in the log. It is no new commit
    // because no object id follows, and because the body is taken as a field in its turn.
    repo.git("commit", "-m", "subject\n\n\x1ebody")
    // Refs are separated by a comma and a blank, so a comma alone must not split the tag.
    repo.git("tag", "v1,2")
    expect((await git.commitPage(0)).commits[0]).toEqual({
      id: repo.git("rev-parse", "HEAD"),
      parents: [parent],
      subject: "subject",
      body: "\x1ebody\n",
      author: "Test",
      date: expect.stringMatching(/^\d{4}-\d\d-\d\d$/),
      refs: [`HEAD -> ${repo.git("branch", "--show-current")}`, "tag: v1,2"],
      files: ["b", "й c"],
    })
  })
})

describe("changes", () => {
  test("a list is staged and unstaged literally, also before the first commit", async () => {
    const { repo, git } = setUp()
    // Each name but the last means something else to Git or to a list: a pattern, an option, two
    // lines. "other" shows whether "*" was taken as a pattern, since it would then be staged too.
    repo.write({ "*": "", "-n": "", "a\nb": "", other: "" })
    const staged = async () => (await git.review()).staged.map(({ file }) => file)
    await git.change({ action: "stage", path: ["*", "-n", "a\nb"] })
    expect(await staged()).toEqual(["*", "-n", "a\nb"])
    await git.change({ action: "unstage", path: "*" })
    await git.change({ action: "unstage", path: ["a\nb"] })
    // An empty list changes nothing. A plain "git reset" without paths would unstage everything,
    // and "-n" would be gone below.
    await git.change({ action: "unstage", path: [] })
    expect(await staged()).toEqual(["-n"])
  })

  test("a file whose name is no UTF-8 text is staged and unstaged", async () => {
    const { repo, git } = setUp()
    repo.write({ a: "" })
    // Written through a buffer because a string path would be encoded as UTF-8. The single byte E9
    // is no valid UTF-8 and is shown as U+FFFD, so the path handed back is not the name on disk
    // and still has to find the file.
    writeFileSync(Buffer.concat([Buffer.from(`${repo.path}/`), Buffer.from("é", "latin1")]), "")
    const staged = async () => (await git.review()).staged.map(({ file }) => file)
    await git.change({ action: "stage", path: ["a", "\ufffd"] })
    expect(await staged()).toEqual(["a", "\ufffd"])
    await git.change({ action: "unstage", path: "\ufffd" })
    expect(await staged()).toEqual(["a"])
  })

  test("both paths of a rename are unstaged, and its patch is against the old one", async () => {
    const { repo, git } = setUp({ old: "1\n2\n3\n4\n" })
    repo.git("mv", "old", "new")
    // Four of five lines stay the same, so Git sees a rename with one line added. Against nothing
    // it would be a new file with five.
    repo.write({ new: "1\n2\n3\n4\n5\n" })
    repo.git("add", ".")
    const counts = { additions: 1, deletions: 0, status: "modified" }
    expect((await git.review()).staged).toMatchObject([{ file: "new", ...counts }])
    expect(await git.reviewFileDiff({ path: "new", section: "staged" })).toMatchObject(counts)
    await git.change({ action: "unstage", path: ["new"] })
    // Had only "new" been unstaged, the deletion of "old" would still be in the index.
    expect(repo.git("diff", "--cached", "--name-only")).toBe("")

    repo.git("add", ".")
    repo.git("commit", "-m", "second")
    // Limited to "new", Git reports an added file; the counts are right only if the old path is
    // found and asked for as well.
    expect(await git.commitFileDiff({ commitID: repo.git("rev-parse", "HEAD"), path: "new" })).toMatchObject(counts)
  })

  test("a conflict is no staged change, shows its markers, and is not staged unseen", async () => {
    const { repo, git } = setUp({ both: "1\n", gone: "1\n" })
    repo.git("switch", "-c", "other")
    repo.write({ both: "theirs\n" })
    repo.git("rm", "gone")
    repo.git("commit", "-am", "theirs")
    repo.git("switch", "-")
    // The other branch deleted "gone" while this one changed it, so the merge can settle neither
    // file. It exits with a failure, which the helper throws.
    repo.write({ both: "ours\n", gone: "kept\n" })
    repo.git("commit", "-am", "ours")
    expect(() => repo.git("merge", "other")).toThrow()

    const { staged, changes } = await git.review()
    expect([staged, changes.map(({ file, status }) => `${file} ${status}`)]).toEqual([
      [],
      ["both modified", "gone modified"],
    ])
    const patch = async (path: string) => (await git.reviewFileDiff({ path, section: "changes" })).patch
    // Our line is context and only the markers and their line are added, so the patch is taken
    // against our version. "gone" appears as wholly added.
    expect(await patch("both")).toMatch(/\n@@ .*\n\+<<<<<<< HEAD\n ours\n\+=======\n\+theirs\n\+>>>>>>> other\n$/)
    expect(await patch("gone")).toMatch(/\n@@ .*\n\+kept\n$/)

    const stageAll = () => git.change({ action: "stage", path: ["both", "gone"] })
    await expect(stageAll()).rejects.toThrow("в файле «both» остались метки конфликта")
    // "gone" holds no markers, so solving "both" is enough for the same list to be accepted.
    repo.write({ both: "solved\n" })
    await stageAll()
    await git.commit("merged")
    expect(repo.git("status", "--short")).toBe("")
  })

  test("a failure has Git's words for it, but not the warnings before them", async () => {
    const { repo, git } = setUp({ a: "" })
    // Git prints "nothing to commit" to its standard output, so the reason can't be taken from the
    // error output alone.
    await expect(git.commit("x")).rejects.toThrow(/^Не удалось создать Git-коммит: .*nothing to commit/s)
    // With this setting Git warns about the line ends of "a" before it fails on the nested
    // repository, which has no commit. The expected text leaves no room for that warning between
    // the action and the error.
    repo.git("config", "core.autocrlf", "input")
    repo.git("init", "nested")
    repo.write({ a: "1\r\n" })
    const stageAll = git.change({ action: "stage", path: ["a", "nested/"] })
    await expect(stageAll).rejects.toThrow("Не удалось изменить Git-файл: error: 'nested/' does not have a commit")
  })
})

describe("what the user was not shown", () => {
  const setUpShown = async () => {
    const { repo, git } = setUp({ a: "1\n", b: "1\n" })
    // The first branch's name depends on Git's configuration; a later message quotes it.
    repo.git("branch", "-M", "main")
    repo.write({ a: "2\n", b: "2\n", new: "1\n" })
    // Keeps the diff as the user saw it, to be sent back with a discard.
    const read = async (path: string) => ({ path, ...(await git.reviewFileDiff({ path, section: "changes" })) })
    return { repo, git, files: await Promise.all(["a", "b", "new"].map(read)) }
  }

  test("is not discarded, be it another number of lines or another line of a patch that was open", async () => {
    const { repo, git, files } = await setUpShown()
    // "a" and "new" keep their line counts, so only the patch gives them away. "b" goes from +1 -1
    // to +2 -1, which the counts alone reveal.
    repo.write({ a: "3\n", b: "2\n3\n", new: "2\n" })
    for (const { path, untracked, ...shown } of files) {
      // An empty patch stands for a row that was never opened; the comparison then falls back to
      // the counts.
      const onlyCounted = path === "b" ? { ...shown, patch: "" } : shown
      const discard = git.change({ action: "discard", path, untracked, shown: onlyCounted })
      await expect(discard, path).rejects.toThrow(/^Не удалось изменить Git-файл: в нём теперь другие изменения/)
    }
    expect([repo.text("a"), repo.text("b"), repo.text("new")]).toEqual(["3\n", "2\n3\n", "2\n"])

    // With the shown contents back in place the same records are accepted: two files are restored
    // and the untracked one is removed.
    repo.write({ a: "2\n", b: "2\n", new: "1\n" })
    for (const { path, untracked, ...shown } of files) await git.change({ action: "discard", path, untracked, shown })
    expect(repo.git("status", "--short")).toBe("")
  })

  test("is neither committed nor pushed", async () => {
    const { repo, git } = await setUpShown()
    repo.git("add", "a")
    const { basis } = await git.review()
    // Staged again after the basis was taken, so the index no longer matches what the review
    // showed.
    repo.write({ a: "3\n" })
    repo.git("add", "a")
    await expect(git.commit("x", basis)).rejects.toThrow(
      "Не удалось создать Git-коммит: в staged теперь другие изменения",
    )
    repo.git("switch", "-c", "feature")
    const otherBranch = "в проекте теперь ветка «feature», а не «main»"
    await expect(git.commit("x", basis)).rejects.toThrow(`Не удалось создать Git-коммит: ${otherBranch}`)
    // There is no remote here either. That the branch is named in the error shows that it is
    // checked first.
    for (const sync of [git.pull, git.push]) await expect(sync("main")).rejects.toThrow(otherBranch)
    expect(repo.git("log", "--all", "--format=%s")).toBe("first")

    await git.commit("second", (await git.review()).basis)
    expect(repo.git("log", "-1", "--format=%s")).toBe("second")
  })
})

describe("branches and pushing", () => {
  test("a branch named like a tag is a branch, and is pushed", async () => {
    const { repo, git, origin } = withOrigin()
    repo.git("branch", "-m", "v1")
    // The short name "v1" is now ambiguous, and Git would refuse to push it. The configured remote
    // below doesn't exist, yet the push has to reach origin.
    repo.git("tag", "v1")
    repo.git("config", "branch.v1.remote", "lost")
    repo.write({ a: "2\n", "new/1": "", "new/2": "" })
    // The files in "new" count one by one: with "a" they make three, not two.
    expect(await git.branches()).toEqual({ branches: ["v1"], current: "v1", dirty: true, dirtyCount: 3 })
    expect(await git.remote()).toEqual({ isRepository: true })
    await git.push()
    // The single ref proves that the tag was not pushed along.
    expect(origin.git("for-each-ref", "--format=%(refname)")).toBe("refs/heads/v1")

    repo.git("commit", "-am", "second")
    expect((await git.review()).outgoing).toMatchObject({ upstream: "origin/v1", commits: [{ subject: "second" }] })
  })

  test("an upstream that was deleted is none, and pushing sets it again", async () => {
    const { repo, git, origin } = withOrigin()
    repo.git("switch", "-c", "topic")
    await git.push()
    origin.git("branch", "-D", "topic")
    // The fetch has to drop the tracking branch. If it stayed, it would equal HEAD and the review
    // would report nothing unpushed.
    await git.fetch()
    const review = await git.review()
    expect([review.outgoing, review.hasUnpushedCommits]).toEqual([undefined, true])
    await git.push()
    expect((await git.review()).hasUnpushedCommits).toBe(false)
  })

  test("pulling only goes forward", async () => {
    const { repo, git } = withOrigin()
    repo.git("commit", "--allow-empty", "-m", "second")
    await git.push()
    // One commit behind origin, so the pull can simply move forward. The amended commit further
    // down stands beside "second" instead of after it, and that pull must fail without merging.
    repo.git("reset", "--hard", "HEAD~")
    await git.pull()
    expect(repo.git("log", "-1", "--format=%s")).toBe("second")
    repo.git("commit", "--amend", "--allow-empty", "-m", "other")
    await expect(git.pull()).rejects.toThrow("Не удалось получить изменения из удалённого Git-репозитория: ")
  })

  test("there is nothing to push to without a remote or a branch", async () => {
    // Before the first commit there is no branch to name.
    expect(await setUp().git.branches()).toBeUndefined()
    const { repo, git } = setUp({ a: "" })
    await expect(git.push()).rejects.toThrow("Настройте удалённый Git-репозиторий")
    repo.git("checkout", "--detach")
    // The remote is still missing, but the detached HEAD is reported first.
    await expect(git.push()).rejects.toThrow("Нельзя отправить detached HEAD")
    expect(await git.branches()).toMatchObject({ current: repo.git("rev-parse", "--short", "HEAD"), detached: true })
  })
})
