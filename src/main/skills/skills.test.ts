import { existsSync, mkdirSync, readdirSync, readFileSync, symlinkSync } from "node:fs"
import { writeFile } from "node:fs/promises"
import { join } from "node:path"
import { temporaryFolder, writeFiles } from "@zodezidez/core/testing/git-repository"
import { sha256 } from "@zodezidez/core/util/hash"
import { expect, it, vi } from "vitest"
import { unavailable } from "../util/unavailable.ts"
import { createSkill, installCuratedSkill } from "./add.ts"
import { listCustomSkills, readCustomSkill, removeCuratedSkill, saveCustomSkill } from "./global.ts"

vi.mock("node:fs/promises", async (original) => {
  const real = await original<typeof import("node:fs/promises")>()
  return { ...real, writeFile: vi.fn(real.writeFile) }
})

const skill = { scope: "project", name: "my-skill", description: 'a "b" \\', instructions: " Делай. " } as const

it("creates a skill once, also after a write has failed", async () => {
  const project = temporaryFolder()
  const taken = unavailable("Навык с таким именем уже существует или папка недоступна")
  vi.mocked(writeFile).mockRejectedValueOnce(new Error("ENOSPC"))
  expect(await createSkill(project, skill)).toEqual(taken)
  const path = ".zodezidez/skill/my-skill/SKILL.md"
  expect(await createSkill(project, skill)).toEqual({ status: "ready", path })
  expect(await createSkill(project, { ...skill, instructions: "Другое" })).toEqual(taken)
  expect(readFileSync(join(project, path), "utf8")).toBe(
    '---\nname: "my-skill"\ndescription: "a \\"b\\" \\\\"\n---\n\nДелай.\n',
  )
})

it.each(["../up", "A", "a--b"])("refuses the name %s", async (name) => {
  const refusal = unavailable("Имя навыка должно состоять из строчных букв, цифр и дефисов")
  expect(await createSkill(temporaryFolder(), { ...skill, name })).toEqual(refusal)
})

it("makes nothing behind a link that leaves the project", async () => {
  const [project, outside] = [temporaryFolder(), temporaryFolder()]
  symlinkSync(outside, join(project, ".zodezidez"))
  const refusal = unavailable("Папка навыков находится вне проекта")
  expect(await createSkill(project, skill)).toEqual(refusal)
  expect(await installCuratedSkill(project, { scope: "project", id: "wrangler" })).toEqual(refusal)
  expect(readdirSync(outside)).toEqual([])
})

it("treats a library skill as the user's once it differs", async () => {
  const global = join(temporaryFolder(), "new")
  const folder = join(global, "skill/wrangler")
  const request = { scope: "global", id: "wrangler" } as const
  const ready = { status: "ready", path: join(folder, "SKILL.md") }
  expect(await installCuratedSkill("", request, global)).toEqual(ready)
  expect(await listCustomSkills(global)).toEqual([])
  expect(await readCustomSkill("wrangler", global)).toEqual(unavailable("Навыки из библиотеки редактировать нельзя"))
  expect(await removeCuratedSkill(request, global)).toEqual(ready)
  expect(existsSync(folder)).toBe(false)

  await installCuratedSkill("", request, global)
  writeFiles(folder, { "notes/mine.md": "моё" })
  expect(await installCuratedSkill("", request, global)).toEqual(ready)
  expect(await listCustomSkills(global)).toEqual([{ name: "wrangler", path: ready.path }])
  expect(await removeCuratedSkill(request, global)).toEqual(
    unavailable("Навык был изменён и не может быть удалён автоматически"),
  )
  writeFiles(folder, { "SKILL.md": "моё" })
  expect(await installCuratedSkill("", request, global)).toEqual(unavailable("Папка навыка занята другим содержимым"))
})

it("neither lists nor reads a skill behind a link", async () => {
  const global = temporaryFolder({ "skill/real/SKILL.md": "a" })
  symlinkSync("real", join(global, "skill/folder"))
  mkdirSync(join(global, "skill/file"))
  symlinkSync("../real/SKILL.md", join(global, "skill/file/SKILL.md"))
  expect((await listCustomSkills(global)).map(({ name }) => name)).toEqual(["real"])
  expect(await readCustomSkill("file", global)).toEqual(unavailable("Пользовательский навык не найден"))
})

it("lets one of two saves of a revision through", async () => {
  const global = temporaryFolder({ "skill/mine/SKILL.md": "a" })
  const save = (markdown: string) => saveCustomSkill({ name: "mine", markdown, revision: sha256("a") }, global)
  const results = await Promise.all([save("b"), save("c")])
  expect(results.map(({ status }) => status).sort()).toEqual(["conflict", "ready"])
})
