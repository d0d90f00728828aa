/*
 * Tests reading and editing settings on real files in temporary folders, through `localFileSteps`.
 * `project` makes a folder and binds the two functions under test to it, so a case reads as a
 * series of updates followed by a look at the files. Merely reading back the parsed settings would
 * miss lost comments or changed spelling, so most cases compare the stored text.
 */
import { readFileSync, symlinkSync, writeFileSync } from "node:fs"
import { join } from "node:path"
import { temporaryFolder } from "@zodezidez/core/testing/git-repository"
import { expect, it } from "vitest"
import { readZodezIdezConfig, updateZodezIdezConfig } from "./config-file.ts"
import { localFileSteps } from "./file-steps.ts"

function project(files: Record<string, string> = {}) {
  const directory = temporaryFolder(files)
  const target = { scope: "project", directory } as const
  return {
    directory,
    read: async () => (await readZodezIdezConfig(localFileSteps, target)).config,
    // Takes a single key of the top level; undefined as the value removes it.
    update: (key: string, value: unknown) => updateZodezIdezConfig(localFileSteps, target, [key], value),
    text: (name: string) => readFileSync(join(directory, name), "utf8"),
  }
}

it("creates the file, and loses neither of two edits at once", async () => {
  const { update, read, text } = project()
  await update("a", { b: 1 })
  expect(text("zodezidez.json")).toBe('{\n  "a": {\n    "b": 1\n  }\n}\n')
  // The edits share one file. Each reads it again inside `exclusive`, so a later one builds on
  // what an earlier one wrote.
  await Promise.all([update("c", 2), update("d", 3), update("a", undefined)])
  expect(await read()).toEqual({ c: 2, d: 3 })
})

it("edits the first file that exists, in all that the agent server accepts", async () => {
  // A byte order mark, a comment with quotes, a reference without quotes and a trailing comma:
  // strict JSON allows none of these in such a text.
  const before = '\uFEFF{\n  // "порт"\n  "port": {env:PORT},\n  "key": "{env:KEY}",\n  "a": 1,\n}'
  const { update, read, text } = project({ "zodezidez.jsonc": before, ".zodezidez/zodezidez.json": "{}" })
  await update("a", 3)
  await update("a", 2)
  // The only "1" in the text is the value of `a`, so this demands that nothing else changes, the
  // unquoted reference included.
  expect(text("zodezidez.jsonc")).toBe(before.replace("1", "2"))
  expect(await read()).toEqual({ port: "{env:PORT}", key: "{env:KEY}", a: 2 })
})

it("sets a key in the file that decides it, and removes it from all", async () => {
  // The .jsonc file comes later and overrides the other, so it receives the new `a`. Were `b`
  // removed only there, the 1 in the .json file would take effect. No file has `c`, so it goes to
  // the first one.
  const { update, text } = project({ "zodezidez.json": '{"a": 1, "b": 1}', "zodezidez.jsonc": '{"a": 2, "b": 2}' })
  await update("a", 3)
  await update("b", undefined)
  await update("c", 4)
  expect(JSON.parse(text("zodezidez.json"))).toEqual({ a: 1, c: 4 })
  expect(JSON.parse(text("zodezidez.jsonc"))).toEqual({ a: 3 })
})

it.each([
  ['{ "a": ', ", строка 1"],
  ['\uFEFF\n{\n  "a": {env:A}\n  "b": 2\n}', ", строка 4"],
  ["[]", ""],
])("leaves %j alone, and says where its fault is", async (content, place) => {
  const { directory, update, read, text } = project({ "zodezidez.json": content })
  const end = `${join(directory, "zodezidez.json")}${place}`
  await expect(read()).rejects.toThrow(new Error(`Файл настроек должен быть корректным JSONC-объектом: ${end}`))
  await expect(update("a", 1)).rejects.toThrow(
    new Error(`Не удалось изменить некорректный JSONC-файл настроек: ${end}`),
  )
  expect(text("zodezidez.json")).toBe(content)
})

it("leaves a file in another encoding alone", async () => {
  const { directory, update } = project()
  const file = join(directory, "zodezidez.json")
  // The lone byte E9 is not valid UTF-8. It stands in a comment, so the settings themselves would
  // parse.
  const stored = Buffer.from('{ "a": 1 } // caf\xE9', "latin1")
  writeFileSync(file, stored)
  await expect(update("a", 2)).rejects.toThrow(`Файл ${file} сохранён не в кодировке UTF-8`)
  // Compared as bytes, since decoding would hide a replaced character.
  expect(readFileSync(file)).toEqual(stored)
})

it("names a folder that stands in the file's place", async () => {
  // The nested name makes zodezidez.json a folder.
  const { directory, read } = project({ "zodezidez.json/a.txt": "" })
  await expect(read()).rejects.toThrow(`JSONC-объектом: ${join(directory, "zodezidez.json")}`)
})

it("follows no link out of the project", async () => {
  const [inside, outside] = [project(), project({ "other.json": "{}" })]
  // The link stands at the first path tried and no other file exists, so the edit has to fail
  // instead of choosing another place.
  symlinkSync(join(outside.directory, "other.json"), join(inside.directory, "zodezidez.json"))
  await expect(inside.update("a", 1)).rejects.toThrow("Файл настроек находится вне проекта")
  expect(outside.text("other.json")).toBe("{}")
})
