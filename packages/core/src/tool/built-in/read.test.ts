/*
 * Calls the read tool in projects made from a map of file names to contents, and checks what it
 * returns and which permissions it requests. The table covers texts, pages and refusals for a
 * single file named "a". The later tests cover pictures, the places outside the project that an
 * agent may read without a request, and the listing of directories. Expected requests are compared
 * as whole lists, so a request too many fails a test just as a missing one does.
 */
import { symlinkSync, truncateSync } from "node:fs"
import { it } from "@effect/vitest"
import { AbsolutePath } from "@zodezidez/schema/base"
import { Context, Effect } from "effect"
import sharp from "sharp"
import { expect } from "vitest"
import * as Skill from "../../skill.ts"
import { folderWith, project, rule } from "../../testing/tools.ts"
import { given } from "../../util/rule-limits.ts"
import { MAX_LINE_SUFFIX } from "../read/page.ts"

const x = (count: number) => "x".repeat(count)
const binary = "Cannot read binary file: a"

// Each row has a title, the content, the page and what to expect: an object for a part of the
// output, a string for an error. Lines of 1000 bytes fill a page after 51 of them, since 52000
// would pass 51200, so the next is 52. After 65534 characters and a newline, the two bytes of the
// Cyrillic letter lie at 65535 and 65536, on both sides of a 64 KiB boundary. A whole text keeps
// its CRLF but loses its byte order mark, while a page joins its lines with a plain newline.
it.live.each<[string, string | Uint8Array, object, object | string]>([
  ["a short text whole", "\uFEFFa\r\nb", {}, { content: "a\r\nb", encoding: "utf8", name: "a" }],
  ["the longest whole text", x(51200), {}, { encoding: "utf8" }],
  ["a page", "a\r\nb\r\nc\r\nd", { offset: 2, limit: 2 }, { content: "b\nc", offset: 2, truncated: true, next: 4 }],
  ["the last page", "a\nb\n", { limit: 2 }, { content: "a\nb", truncated: false }],
  ["a page full of bytes", `${x(999)}\n`.repeat(60), {}, { type: "text-page", next: 52 }],
  ["long lines", `${x(2000)}\r\n${x(99999)}\nz`, {}, { content: `${x(2000)}\n${x(2000)}${MAX_LINE_SUFFIX}\nz` }],
  ["a character across two pieces", `${x(65534)}\nж`, { offset: 2 }, { content: "ж" }],
  ["no further than the page", "a\n\0", { limit: 1 }, { content: "a", next: 2 }],
  ["an empty file", "", { offset: 1 }, { content: "", truncated: false }],
  ["no page behind the end", "a\n", { offset: 2 }, "Unable to read a"],
  ["no half character", Buffer.from([0x61, 0xd0]), {}, "Unable to read a"],
  ["no zero byte", "a\0", {}, binary],
  ["no line of control characters", "text\n\x1b\x1b\n", { offset: 1 }, binary],
  ["no PDF", "%PDF-1.7", {}, binary],
  ["no broken picture", "GIF89a", {}, "Image could not be decoded: a"],
])("reads %s", ([, content, page, expected]) =>
  Effect.gen(function* () {
    const { result, output } = yield* (yield* project({ a: content })).settle("read", { path: "a", ...page })
    // An error must match entirely; of an output only the fields named in the row are compared.
    if (typeof expected === "string") expect(result).toEqual({ type: "error", value: expected })
    else expect(output?.structured).toMatchObject(expected)
  }),
)

it.live("knows a picture by its first bytes, and other binary files by their names", () =>
  Effect.gen(function* () {
    const create = { width: 2, height: 2, channels: 3, background: "red" } as const
    const png = yield* Effect.promise(() => sharp({ create }).png().toBuffer())
    // The names work against the contents: a picture with the ending of a binary file is shown,
    // while plain text is refused for its ending, even in capitals.
    const { call, path } = yield* project({ "a.bin": png, "b.DAT": "text", huge: png })
    expect(yield* call("read", { path: "./a.bin" })).toEqual([
      { type: "text", text: "Image read successfully" },
      { type: "file", uri: `data:image/png;base64,${png.toString("base64")}`, mime: "image/png", name: "./a.bin" },
    ])
    expect(yield* call("read", { path: "b.DAT" })).toBe("Cannot read binary file: b.DAT")
    // Lengthens the file to one byte above the limit of 20971520. Its first bytes are still those
    // of a PNG, so it is treated as a picture and meets the limit for media.
    truncateSync(path("huge"), 20971521)
    expect(yield* call("read", { path: "huge" })).toBe("Media exceeds 20971520 byte ingestion limit: huge")
  }),
)

it.live("reads what its agent was given, and the files of skills, unasked", () =>
  Effect.gen(function* () {
    const outside = folderWith({
      "output/x": "",
      "skill/SKILL.md": "---\nname: own\n---",
      "skill/y": "",
      "other/z": "",
    })
    const offered = given("read", [rule("allow", "external_directory", `${outside}/output/*`)])
    // The general "ask" stands last, yet reading output/x must cause no request: a given rule has
    // to hold against a later, broader one.
    const { call, context, requested } = yield* project(
      {},
      { rules: [rule("allow"), ...offered, rule("ask", "external_directory")] },
    )
    const path = AbsolutePath.make(outside)
    yield* Context.get(context, Skill.Service).transform((skills) => skills.source({ type: "directory", path }))
    for (const name of ["output/x", "skill/y", "other/z"]) yield* call("read", { path: `${outside}/${name}` })
    // What was given is for reading only, so a write to the same skill folder has to ask.
    yield* call("write", { path: `${outside}/skill/y`, content: "" })
    expect(requested()).toEqual([`external_directory ${outside}/other/*`, `external_directory ${outside}/skill/*`])
  }),
)

it.live("lists directories first, and reads only what it may", () =>
  Effect.gen(function* () {
    const { call, path, requested } = yield* project(
      { b: "", "a/x": "", "c/x": "" },
      { rules: [rule("deny", "read", "b")] },
    )
    const outside = folderWith({ x: "" })
    symlinkSync(outside, path("out"))
    // Directories come before files, so "b" follows "c/". Three entries with a limit of 2 leave
    // the third for offset 3. The link "out" shows up in neither page, while "b" is listed
    // although reading it is denied.
    const entries = ["a/", "c/"].map((path) => ({ path, type: "directory" }))
    expect(yield* call("read", { path: ".", limit: 2 })).toEqual({ entries, truncated: true, next: 3 })
    expect(yield* call("read", { path: ".", offset: 3 })).toEqual({
      entries: [{ path: "b", type: "file" }],
      truncated: false,
    })
    // A denied file, a link that leads out, a relative path that leads out and a missing file all
    // give the same message, which does not tell the reason. Together they add a single request to
    // the list below.
    for (const path of ["b", "out/x", "../x", `${outside}/missing`]) {
      expect(yield* call("read", { path })).toBe(`Unable to read ${path}`)
    }
    expect(requested()).toEqual(["read .", "read .", `external_directory ${outside}/*`])
  }),
)
