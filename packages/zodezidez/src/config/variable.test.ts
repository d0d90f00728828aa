import { mkdirSync, mkdtempSync, writeFileSync } from "node:fs"
import { homedir, tmpdir } from "node:os"
import { join } from "node:path"
import { expect, it } from "vitest"
import { expand, substitute } from "./variable.ts"

const dir = mkdtempSync(join(tmpdir(), "variable-"))
writeFileSync(join(dir, "prompt.txt"), '\n say "hi"\nthere \n')
mkdirSync(homedir(), { recursive: true })
writeFileSync(join(homedir(), "key.txt"), "home")
process.env.CONFIG_TEST_VALUE = 'a"b'
process.env.CONFIG_TEST_NAME = "prompt"

const virtual = (text: string, env?: Record<string, string>) =>
  ({ type: "virtual", dir, source: "label", text, env }) as const

it.each([
  ["{env:CONFIG_TEST_VALUE}|{env:CONFIG_TEST_NONE}", 'a"b|'],
  ['"{file:prompt.txt}"', '"say \\"hi\\"\\nthere"'],
  ["{file:~/key.txt}", "home"],
  ["{file:./{env:CONFIG_TEST_NAME}.txt}", 'say \\"hi\\"\\nthere'],
  ["x\n  // {file:none} {file:none}\n", "x\n  // {file:none} {file:none}\n"],
  ["1 // {file:~/key.txt}", "1 // home"],
  ['{ "a": "{env:", "b": {} }', '{ "a": "{env:", "b": {} }'],
  ['{ "a": "{file:",\n"b": {} }', '{ "a": "{file:",\n"b": {} }'],
])("expands %j", async (text, expected) => {
  expect(await substitute(virtual(text))).toBe(expected)
})

it("asks the given variables first", async () => {
  expect(await substitute(virtual("{env:CONFIG_TEST_VALUE}", { CONFIG_TEST_VALUE: "given" }))).toBe("given")
})

it("names a reference to a missing file as it is written", async () => {
  const fail = (text: string) => expect(substitute(virtual(text))).rejects
  const missing = `${join(dir, "none.txt")} does not exist`
  await fail("{file:none.txt}").toMatchObject({
    name: "ConfigInvalidError",
    data: { path: "label", message: `bad file reference: "{file:none.txt}" ${missing}` },
  })
  await fail("{file:{env:CONFIG_TEST_VALUE}}").toMatchObject({
    data: { message: expect.not.stringContaining('a"b') },
  })
})

it("knows where each part of the expanded text was written", async () => {
  const written = "1{env:CONFIG_TEST_NAME}2{file:{env:CONFIG_TEST_NAME}.txt}3{env:CONFIG_TEST_NONE}4"
  const { text, origin } = await expand(virtual(written))
  for (const mark of ["1", "2", "3", "4"]) expect(written[origin(text.indexOf(mark))]).toBe(mark)
  expect(origin(text.indexOf("hi"))).toBe(written.indexOf("{file"))
  expect(origin(text.indexOf("rompt"))).toBe(1)
  expect(origin(text.length)).toBe(written.length)
})
