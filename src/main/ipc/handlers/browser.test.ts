/*
 * Sends requests as a page would, through the registered channels, and checks both the answer and
 * what the shell was made to do. `setUp` builds a fresh test shell for each test and registers the
 * browser handlers alone. A test puts what the shell should give back into `answers` and reads the
 * recorded effects from `seen`, so a refused request can be shown to have had no effect.
 */
import { expect, test } from "vitest"
import type { SshWorkspaceView } from "../../../bridge/records/ssh.ts"
import { createTestShell } from "../../testing/shell.ts"
import { registerIpc } from "../register.ts"
import { MAX_ATTACHMENT_SIZE_BYTES } from "../requests/chat.ts"
import { createWorkspaces } from "../workspaces.ts"
import { browserHandlers } from "./browser.ts"

const setUp = () => {
  const shell = createTestShell()
  // The stub stands in for the SSH service and knows just a remote path, which is enough for an
  // SSH workspace to resolve.
  const sshWorkspaces = { workspace: async () => ({ remotePath: "/srv" }) as SshWorkspaceView }
  const workspaces = createWorkspaces({ sshWorkspaces, writeDiagnostic() {} })
  registerIpc(shell, [browserHandlers({ shell, workspaces })])
  return { answers: shell.answers, seen: shell.seen, page: shell.openPage() }
}

test("only web addresses open in the system browser", async () => {
  const { seen, page } = setUp()
  // The array holds a valid address, and would turn into it if the value were converted to a
  // string instead of being checked.
  for (const value of ["file:///etc/passwd", "javascript:alert(1)", "--help", ["https://a.example"], undefined]) {
    expect(await page.request("browser:open-external", value)).toBe(false)
  }
  expect(await page.request("browser:open-external", " HTTPS://Example.com/a b")).toBe(true)
  // The address is opened in its normal form: trimmed, with scheme and host in lower case and the
  // space as %20. The single entry also shows that the refused values opened nothing.
  expect(seen.openedUrls).toEqual(["https://example.com/a%20b"])
})

test("only the in-app browser's own partitions are cleared", async () => {
  const { seen, page } = setUp()
  expect(await page.request("browser:clear-data", "persist:other")).toBe(false)
  expect(await page.request("browser:clear-data", "persist:durev-odirazi-a1")).toBe(true)
  expect(seen.clearedPartitions).toEqual(["persist:durev-odirazi-a1"])
})

test("a screenshot is answered only when it can be attached", async () => {
  const { answers, page } = setUp()
  const capture = (...args: unknown[]) => page.request("browser:capture-screenshot", ...args)
  answers.capture = Buffer.from("png")
  // The size counts the image's three bytes, not the four base64 characters that carry them.
  expect(await capture(1)).toEqual({ dataUrl: "data:image/png;base64,cG5n", size: 3 })
  expect(await capture("1")).toBeUndefined()
  // An area without width is refused; it does not fall back to the whole view.
  expect(await capture(1, { x: 0, y: 0, width: 0, height: 1 })).toBeUndefined()
  // One byte over the limit is the smallest image that must be refused.
  answers.capture = new Uint8Array(MAX_ATTACHMENT_SIZE_BYTES + 1)
  expect(await capture(1)).toBeUndefined()
})

test("only bytes are saved as a screenshot", async () => {
  const { seen, page } = setUp()
  const bytes = new Uint8Array([1])
  expect(await page.request("browser:save-screenshot", [1])).toBe(false)
  expect(await page.request("browser:save-screenshot", bytes)).toBe(true)
  expect(seen.saved).toEqual([{ fileName: "browser-screenshot.png", bytes }])
})

test.each([
  [undefined, "файлы SSH-проекта"],
  [{ kind: "url", url: "http://localhost:5173/", source: "verified" }, "адрес из SSH-проекта: http://localhost:5173/"],
])("of an SSH project it opens no %j, and names it", async (target, what) => {
  // A target that cannot be read is described as the project's files, while a URL target is named
  // by its address.
  const { page } = setUp()
  const message = `Встроенный браузер не открывает ${what}`
  const workspace = { kind: "ssh", workspaceID: "w" }
  expect(await page.request("browser:open-project", { workspace, target })).toEqual({ status: "unavailable", message })
})
