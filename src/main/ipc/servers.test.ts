/*
 * Runs skill activation against a test host whose server answers by route. A result that isn't
 * ready passes through, a refusal by the server becomes a failure status, and a success is
 * announced to another page.
 */
import { expect, it } from "vitest"
import { startChatHost } from "../testing/chat.ts"

it("activates a skill that was written, and says so when the server does not take it up", async () => {
  const { servers, server, shell, page, workspace } = await startChatHost()
  const other = shell.openPage()
  const activate = (result: { status: string; path?: string }) =>
    servers.activateSkill({ page }, workspace, "global", result)
  const ready = { status: "ready", path: "a/SKILL.md" }

  expect(await activate({ status: "unavailable" })).toEqual({ status: "unavailable" })
  server.routes["POST /global/dispose"] = { body: false }
  expect(await activate(ready)).toEqual({
    status: "activation_failed",
    path: ready.path,
    message: "Сервер не подтвердил обновление глобального окружения",
  })
  // Neither the skipped nor the failed activation may reach other pages.
  expect(other.pushes).toEqual([])

  // Success needs both routes to answer.
  server.routes["POST /global/dispose"] = { body: true }
  server.routes["POST /api/skill/refresh"] = { body: { data: [] } }
  expect(await activate(ready)).toEqual(ready)
  expect(other.pushed("skills:changed")).toEqual([{ workspace, scope: "global" }])
})
