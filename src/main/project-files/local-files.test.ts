import { execFileSync } from "node:child_process"
import { chmodSync, existsSync, readdirSync, readlinkSync, statSync, symlinkSync, truncateSync } from "node:fs"
import { rename } from "node:fs/promises"
import { basename, join } from "node:path"
import { at, type Files, temporaryFolder } from "@zodezidez/core/testing/git-repository"
import { describe, expect, test, vi } from "vitest"
import { fileContent, sizeObstacle } from "./content.ts"
import { gitignoreAddition } from "./documents.ts"
import { fileLanguage } from "./language.ts"
import { localFiles } from "./local-files.ts"
import { LARGE_FILE_CONFIRMATION_SIZE, MAX_DOCUMENT_SIZE, MAX_FILE_SIZE } from "./rules.ts"

vi.mock("node:fs/promises", async (original) => {
  const actual = await original<typeof import("node:fs/promises")>()
  return { ...actual, rename: vi.fn(actual.rename) }
})

const setUp = (content: Files, links: Record<string, string> = {}) => {
  const project = at(temporaryFolder(content))
  const path = (name: string) => join(project.path, name)
  for (const [name, target] of Object.entries(links)) symlinkSync(target, path(name))
  return { project, path, files: localFiles(project.path), names: (name = "") => readdirSync(path(name)).sort() }
}

const refused = (message: string) => ({ status: "unavailable", message })
const file = (name: string, size = 1) => ({ name, bytes: new Uint8Array(size) })

test("a listing has folders first, and nothing hidden, ignored, broken or outside", async () => {
  const { files } = setUp(
    { ".env": "", ".env.example": "", build: "", "dist/a": "", "src/a.ts": "", "..dots/b": "" },
    { alias: "src", release: "src", broken: "nothing", out: temporaryFolder({ secret: "" }) },
  )
  const list = async (path: string) => (await files.listFiles(path)).map((it) => `${it.type} ${it.path}`)
  expect(await list("")).toEqual(["directory alias", "directory src", "file .env.example", "file build"])
  expect(await list("alias")).toEqual(["file alias/a.ts"])
  expect(await list("..dots")).toEqual(["file ..dots/b"])
  for (const path of ["out", "..", "build", "no"]) expect(await list(path)).toEqual([])
})

test("blanks belong to a folder's name, also to the project's", async () => {
  const parent = temporaryFolder({ "shop/a": "another project's", "shop / b/c": "its own" })
  const files = localFiles(join(parent, "shop "))
  expect(await files.listFiles("")).toMatchObject([{ path: " b" }])
  expect(await files.readFile(" b/c", false)).toMatchObject({ content: "its own" })
})

describe("reading", () => {
  test.each(
    Object.entries({
      "a/Dockerfile": "dockerfile",
      "Pipfile.lock": "json",
      "Cargo.lock": "ini",
      ".env": "ini",
      "a.d.TS": "typescript",
      "a.go/constructor": "text",
    }),
  )("%s is %s", (path, language) => expect(fileLanguage(path)).toBe(language))

  test("text, images and links", async () => {
    const { files } = setUp({ "src/a.ts": "й", "logo.PNG": "png", "i.svg": "<svg/>" }, { link: "src/a.ts" })
    const text = { status: "ready", path: "src/a.ts", content: "й", language: "typescript" }
    expect(await files.readFile("link", false)).toEqual(text)
    expect(await files.readFile("src\\a.ts", false)).toEqual(text)
    const image = { mime: "image/png", dataUrl: "data:image/png;base64,cG5n" }
    expect(await files.readFile("logo.PNG", false)).toMatchObject({ content: "", language: "image", image })
    expect(await files.readFile("i.svg", false)).toMatchObject({ content: "<svg/>", image: { mime: "image/svg+xml" } })
    expect(await files.readFile("src", false)).toEqual(refused("Файл не найден"))
  })

  test("large files", async () => {
    const { files, path } = setUp({ big: "" })
    const size = LARGE_FILE_CONFIRMATION_SIZE + 1
    truncateSync(path("big"), size)
    expect(await files.readFile("big", false)).toEqual({ status: "confirmation-required", path: "big", size })
    expect([sizeObstacle("big", size, true), sizeObstacle("big", size - 1, false)]).toEqual([undefined, undefined])
    truncateSync(path("big"), MAX_FILE_SIZE + 1)
    expect(await files.readFile("big", true)).toEqual(refused("Не удалось открыть файл: размер превышает 500 МБ"))
    expect(fileContent("a.png", Buffer.alloc(MAX_FILE_SIZE))).toEqual(refused("Не удалось прочитать файл"))
  })
})

describe("saving", () => {
  test("keeps the mode, the link and one byte order mark, and makes no file", async () => {
    const { files, project, path, names } = setUp({ a: "\uFEFFa long text" }, { link: "a" })
    chmodSync(path("a"), 0o750)
    for (const text of ["short", "\uFEFFshort"]) {
      expect(await files.writeFile("link", text)).toEqual({ status: "ready", path: "a" })
      expect(project.text("a")).toBe("\uFEFFshort")
    }
    expect([statSync(path("a")).mode & 0o777, readlinkSync(path("link"))]).toEqual([0o750, "a"])
    expect(await files.writeFile("new", "x")).toEqual(refused("Файл не найден"))
    expect(names()).toEqual(["a", "link"])
  })

  test("a write that fails halfway puts the old content back", () => {
    const { project } = setUp({ a: "old" })
    const script = `const { writeProjectFile } = await import(process.argv[1])
      console.log((await writeProjectFile(".", "a", "x".repeat(100_000))).message)`
    const node = [process.execPath, "-e", script, join(import.meta.dirname, "read-write.ts")]
    const answer = execFileSync("sh", ["-c", 'ulimit -f 8; exec "$@"', "sh", ...node], { cwd: project.path })
    expect([String(answer).trim(), project.text("a")]).toEqual(["Не удалось сохранить файл", "old"])
  })
})

describe("entries", () => {
  test("nothing that exists is replaced", async () => {
    const { files, project, names } = setUp({ a: "a", b: "b" }, { broken: "nothing" })
    const taken = refused("Файл или папка с таким именем уже существует")
    expect(await files.importFiles([file("a"), file("c"), file("../d")])).toEqual({
      imported: ["c"],
      skipped: ["a", "../d"],
    })
    expect(await files.renameFile("b", "a")).toEqual(taken)
    expect(await files.renameFile("b", "broken")).toEqual(taken)
    expect(await files.createFile("", "a")).toEqual(taken)
    expect(await files.createDirectory("", "a")).toEqual(taken)
    expect(await files.createDirectory("", "d")).toEqual({ status: "ready", path: "d" })
    expect(await files.createFile("d", "e")).toEqual({ status: "ready", path: "d/e" })
    expect(await files.createFile("d", "..")).toEqual(refused("Укажите корректное имя файла"))
    expect(await files.renameFile("a", "d/x")).toEqual(refused("Укажите корректное имя"))
    expect([project.text("a"), names()]).toEqual(["a", ["a", "b", "broken", "c", "d"]])
  })

  test("a link is renamed and deleted itself, a folder with its content, a name with a backslash as named", async () => {
    const { files, names } = setUp({ "d/a": "", "d\\a": "" }, { link: "d" })
    expect(await files.renameFile("link", "other")).toEqual({ status: "ready", path: "other" })
    await files.deleteFile("d\\a")
    expect(names()).toEqual(["d", "other"])
    await files.deleteFile("other")
    expect(names("d")).toEqual(["a"])
    await files.deleteFile("d")
    expect(names()).toEqual([])
  })

  test("neither the project's folder nor anything outside it is touched", async () => {
    const outside = temporaryFolder({ secret: "" })
    const { files, project, path } = setUp({ a: "", "d/b": "" }, { out: outside, up: ".." })
    symlinkSync(path("a"), join(outside, "back"))
    expect(await files.deleteFile("")).toEqual(refused("Нельзя удалить корневую папку проекта"))
    expect(await files.renameFile(".", "x")).toEqual(refused("Нельзя переименовать корневую папку проекта"))
    for (const target of ["out/secret", "out/back", `up/${basename(project.path)}`, ".."]) {
      expect(await files.deleteFile(target)).toEqual(refused("Элемент находится вне проекта"))
      expect(await files.renameFile(target, "x")).toEqual(refused("Элемент находится вне проекта"))
      expect(await files.moveFiles([target], "d")).toEqual(refused("Не удалось найти все выбранные файлы"))
    }
    expect(await files.createFile("out", "x")).toEqual(refused("Папка не найдена"))
    expect(await files.moveFiles(["a"], "out")).toEqual(refused("Папка не найдена"))
    expect(readdirSync(outside)).toEqual(["back", "secret"])
  })

  test("files move all or not at all", async () => {
    const { files, names } = setUp({ "a/x": "", "a/z": "", "b/x": "", "b/y": "", "c/y": "" })
    expect(await files.moveFiles(["a/x", "b/x"], "c")).toEqual(refused("В выбранных файлах есть одинаковые имена"))
    expect(await files.moveFiles(["a/x", "b/y"], "c")).toEqual(refused("В папке уже есть файл с таким именем"))
    expect(await files.moveFiles(["a"], "c")).toEqual(refused("Не удалось найти все выбранные файлы"))

    const step = vi.mocked(rename)
    step.mockImplementationOnce(step.getMockImplementation()!).mockRejectedValueOnce(new Error("EIO"))
    expect(await files.moveFiles(["a/x", "a/z"], "c")).toEqual(refused("Не удалось переместить файлы"))
    expect(names("a")).toEqual(["x", "z"])

    const moves = [{ source: "a/x", target: "c/x" }]
    expect(await files.moveFiles(["a/x", "a/x", "c/y"], "c")).toEqual({ status: "ready", moves })
  })
})

describe("documents", () => {
  test("are stored under names of their own, where Git does not see them", async () => {
    const { project, path } = setUp({ "[app]/a": "" })
    project.git("init")
    const sent = [file("A.PDF"), file("a.txt"), file("A.PDF"), file("big.csv", MAX_DOCUMENT_SIZE + 1), file("x/a.csv")]
    const { imported, skipped } = await localFiles(path("[app]")).stageDocuments(sent)
    expect(skipped).toEqual(["a.txt", "big.csv", "x/a.csv"])
    const stored = { name: "A.PDF", path: expect.stringMatching(/^\.zodezidez\/documents\/[\da-f-]{36}-A\.PDF$/) }
    expect(imported).toEqual([stored, stored])
    expect(imported.map((it) => existsSync(path(`[app]/${it.path}`)))).toEqual([true, true])
    expect(project.git("status", "--porcelain", "-uall")).toBe("?? .gitignore\n?? [app]/a")
  })

  test("make nothing when none is acceptable, or through a link", async () => {
    const plain = setUp({ ".git/HEAD": "" })
    expect(await plain.files.stageDocuments([file("a.txt")])).toEqual({ imported: [], skipped: ["a.txt"] })
    expect(plain.names()).toEqual([".git"])

    const outside = temporaryFolder({ rules: "" })
    const leaving = setUp({}, { ".zodezidez": outside })
    expect((await leaving.files.stageDocuments([file("a.csv")])).skipped).toEqual(["a.csv"])
    const linkedRules = setUp({ ".git/HEAD": "" }, { ".gitignore": join(outside, "rules") })
    expect((await linkedRules.files.stageDocuments([file("a.csv")])).skipped).toEqual([])
    expect([readdirSync(outside), at(outside).text("rules")]).toEqual([["rules"], ""])
  })

  test.each([
    ["", "/.zodezidez/\n"],
    ["dist", "\n/.zodezidez/\n"],
    ["#.zodezidez\r\n!.zodezidez\r\n.zodezidez/*\r\n", "/.zodezidez/\r\n"],
    ["a\r\n .zodezidez/ \r\n", ""],
  ])("to the rules %j, %j is added", (text, added) => expect(gitignoreAddition(text, "/.zodezidez/")).toBe(added))
})
