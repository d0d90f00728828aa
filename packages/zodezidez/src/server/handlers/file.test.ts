/*
 * Checks finding, listing and reading of files over HTTP, against temporary folders served by one
 * shared server. Searches run on folders with more matches than the default limit, so that both
 * the cut and the explicit limits show. Listing and reading are checked for how paths are seen
 * from the project's root and from a folder below it, and for what counts as text.
 */
import { delimiter, dirname, join } from "node:path"
import { rgPath } from "@vscode/ripgrep"
import * as Global from "@zodezidez/core/global"
import { eventually } from "@zodezidez/core/testing/eventually"
import { repository, temporaryFolder } from "@zodezidez/core/testing/git-repository"
import { expect, it } from "vitest"
import { serve } from "../../testing/server.ts"

// Must come before `serve`, so that the server finds this ripgrep. Its folder goes first and so
// wins over another one on the machine.
process.env.PATH = [dirname(rgPath), process.env.PATH].join(delimiter)
const { client } = await serve()

const many = Object.fromEntries(Array.from({ length: 50 }, (_, index) => [`many/${index}.txt`, "needle\n"]))

it("finds text, ten matches at most", async () => {
  // The offset counts bytes, not characters: "é" takes two bytes in UTF-8 and the line break one,
  // so the second line starts at 3. The dot in the second pattern matches the space, which shows
  // that patterns are regular expressions.
  const call = client(temporaryFolder({ "sub/a.txt": "é\nxx needle needle\n", ...many }))
  expect((await call("GET", "/find?pattern=needle")).body).toHaveLength(10)
  expect((await call("GET", "/find?pattern=xx.needle")).body).toEqual([
    {
      path: { text: "sub/a.txt" },
      lines: { text: "xx needle needle\n" },
      line_number: 2,
      absolute_offset: 3,
      submatches: [{ match: { text: "xx needle" }, start: 0, end: 9 }],
    },
  ])
})

it("finds files and directories by name", async () => {
  const call = client(temporaryFolder({ "sub/many.txt": "", ...many }))
  const find = async (query: string) => (await call("GET", `/find/file?query=many${query}`)).body
  // The list of names is gathered in the background.
  await eventually(async () => expect(await find("&limit=200")).toHaveLength(52))
  // Without a limit ten come, out of 52: the fifty files, `sub/many.txt` and the directory `many`
  // itself.
  expect(await find("")).toHaveLength(10)
  // An explicit `type` wins over `dirs=false`, which by itself would leave directories out, as the
  // next line shows with 51.
  expect(await find("&type=directory&dirs=false")).toEqual([join("many", "/")])
  expect(await find("&limit=200&dirs=false")).toHaveLength(51)
  expect((await call("GET", "/find/symbol?query=many")).body).toEqual([])
})

it("lists a directory and tells what is ignored", async () => {
  const project = repository({
    ".gitignore": "out/\n",
    ".ignore": "*.log",
    "pkg/out/a": "",
    "pkg/b.log": "",
    "pkg/c": "",
  })
  const list = async (directory: string, path: string) => (await client(directory)("GET", `/file?path=${path}`)).body
  const absolute = (name: string) => join(project.path, "pkg", name)
  const files = (at: string) => [
    { name: "b.log", path: join(at, "b.log"), absolute: absolute("b.log"), type: "file", ignored: true },
    { name: "c", path: join(at, "c"), absolute: absolute("c"), type: "file", ignored: false },
  ]
  const out = { name: "out", absolute: absolute("out"), type: "directory", ignored: true }
  expect(await list(project.path, "pkg")).toEqual([{ ...out, path: join("pkg", "out", "/") }, ...files("pkg")])
  // Seen from inside `pkg`, the paths become relative to that folder, yet the ignore files in the
  // project's root still apply.
  expect(await list(absolute(""), "")).toEqual([{ ...out, path: join("out", "/") }, ...files("")])

  // The rule `out/` ends in a slash and so matches directories only. A plain file named `out`
  // stays visible.
  project.write({ "src/out": "a file that only has the name" })
  expect(await list(project.path, "src")).toMatchObject([{ name: "out", ignored: false }])
})

it("reads files inside the directory only", async () => {
  // In Latin-1 the accented letter is the single byte E9, which is not valid UTF-8 before an "s".
  // The file is therefore sent as binary in spite of its name.
  const latin = Buffer.from("caf\xe9s", "latin1")
  const call = client(temporaryFolder({ "a.txt": "\n  one\n two \n", "b.png": "a\0b", "c.txt": latin, "d/e": "" }))
  const read = async (path: string) => (await call("GET", `/file/content?path=${encodeURIComponent(path)}`)).body
  // White space is cut at both ends of the whole text, while the space before "two" stays.
  expect(await read("a.txt")).toEqual({ type: "text", content: "one\n two" })
  expect(await read("missing/x")).toEqual({ type: "text", content: "" })
  const binary = { type: "binary", encoding: "base64" }
  // The bytes would be valid UTF-8, but the zero byte among them makes the content binary.
  expect(await read("b.png")).toEqual({ ...binary, content: "YQBi", mimeType: "image/png" })
  expect(await read("c.txt")).toEqual({ ...binary, content: latin.toString("base64"), mimeType: "text/plain" })
  const outside = join(Global.Path.log, "zodezidez.log")
  // The three ways to fail are a path that climbs out, an absolute path elsewhere and a directory.
  // None may get the empty text that a missing file inside gets.
  for (const path of ["../x", outside, "d"]) {
    expect(await read(path)).toMatchObject({ name: "UnknownError", data: { ref: expect.stringMatching(/^err_/) } })
  }
})

it.each([
  "/find",
  "/find/symbol",
  "/file",
  "/file/content",
  ...["limit=0", "limit=201", "limit=2.5", "limit=ten", "dirs=yes", "type=link"].map(
    (each) => `/find/file?query=a&${each}`,
  ),
])("refuses %s", async (path) => {
  const { status, body } = await client(temporaryFolder())("GET", path)
  expect([status, body.name, body.data.kind]).toEqual([400, "BadRequest", "Query"])
})
