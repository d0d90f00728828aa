/*
 * Sends requests from test pages through the registered guard and handler table, with one mocked
 * handler whose calls show what got through. The refusals are told apart by their messages, and
 * broadcasting is checked on its own with two pages.
 */
import { expect, test, vi } from "vitest"
import { createTestShell } from "../testing/shell.ts"
import { broadcaster, registerIpc } from "./register.ts"

const setUp = () => {
  const shell = createTestShell()
  const handler = vi.fn(() => "1.2.3")
  registerIpc(shell, [{ "app:version": handler }])
  return { shell, handler }
}

test("a trusted page's arguments reach the handler as they came", async () => {
  const { shell, handler } = setUp()
  const page = shell.openPage()
  expect(await page.request("app:version", null, undefined)).toBe("1.2.3")
  // The page comes first, wrapped in a context, and the arguments follow. Even a trailing
  // undefined is kept, so a handler sees three arguments here.
  expect(handler.mock.calls).toEqual([[{ page }, null, undefined]])
})

test.for([
  { page: { url: "https://example.com/" }, untrusted: "renderer" },
  { page: { url: "data:text/html," }, untrusted: "renderer" },
  { page: { isMainFrame: false }, untrusted: "frame" },
  { page: {}, destroyed: true, untrusted: "frame" },
])("the guard stops %o", async ({ page: options, destroyed, untrusted }) => {
  const { shell, handler } = setUp()
  const page = shell.openPage(options)
  if (destroyed) page.destroy()
  // Only the first channel has a handler. The same message for both shows that the guard runs
  // before the handler is looked up.
  for (const channel of ["app:version", "git:review"]) {
    await expect(page.request(channel)).rejects.toThrow(`IPC-запрос отклонён: недоверенный ${untrusted}`)
  }
  expect(handler).not.toHaveBeenCalled()
})

// "constructor" is a name that every plain object inherits, so a lookup in an object instead of a
// Map would find something to call.
test.for(["git:review", "constructor"])("%s has no handler", async (channel) => {
  await expect(setUp().shell.openPage().request(channel)).rejects.toThrow("IPC-запрос отклонён: неизвестный канал")
})

test("two handlers for one channel stop the start", () => {
  const area = { "app:version": () => "" }
  // The same area given twice registers its channel twice, and the error has to name that channel.
  expect(() => registerIpc(createTestShell(), [area, area])).toThrow("app:version")
})

test("a broadcast reaches every page", () => {
  const shell = createTestShell()
  const pages = [shell.openPage(), shell.openPage()]
  broadcaster(shell)("app:update", { status: "idle" })
  for (const page of pages) expect(page.pushed("app:update")).toEqual([{ status: "idle" }])
})
