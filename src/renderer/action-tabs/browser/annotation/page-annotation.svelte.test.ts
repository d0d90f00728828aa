import { expect, test, vi } from "vitest"
import { ANNOTATION_MESSAGES as messages } from "../../../../bridge/records/browser.ts"
import { toasts } from "../../../kit/toast/toasts.svelte.ts"
import { PageAnnotation } from "./page-annotation.svelte.ts"

const bounds = { x: 1, y: 2, width: 30, height: 40 }
const selection = { url: "http://a/", elementPath: "html > p", elementLabel: "p", bounds, cursor: { x: 5, y: 5 } }

async function picture() {
  const canvas = new OffscreenCanvas(30, 40)
  canvas.getContext("2d")
  return new Uint8Array(await (await canvas.convertToBlob()).arrayBuffer())
}

function setUp() {
  const page = { send: vi.fn(async () => {}), capture: vi.fn(picture) }
  const annotation = new PageAnnotation(page)
  const pick = () => {
    annotation.start()
    annotation.receive(messages.started, [1])
    annotation.receive(messages.selected, [selection, 1])
    annotation.comment = "Крупнее"
  }
  return { page, annotation, pick }
}

test("starts once the page's script is ready, and ignores late and malformed answers", () => {
  const { page, annotation } = setUp()
  annotation.start()
  annotation.receive(messages.ready, [])
  annotation.cancel()
  annotation.start()
  expect(page.send.mock.calls).toEqual([
    [messages.ping],
    [messages.start, 1],
    [messages.cancel, 2],
    [messages.start, 3],
  ])

  annotation.receive(messages.started, [3])
  annotation.receive(messages.cancelled, [1])
  annotation.receive(messages.selected, [selection, 1])
  for (const broken of [null, { ...selection, url: 1 }, { ...selection, bounds: { ...bounds, width: 0 } }]) {
    annotation.receive(messages.selected, [broken, 3])
  }
  expect(annotation.state).toBe("selecting")
  annotation.receive(messages.selected, [selection, 3])
  expect(annotation.state).toBe("editing")
})

test("a failed capture keeps the comment for another try", async () => {
  const { page, annotation, pick } = setUp()
  const attach = vi.fn()
  pick()
  page.capture.mockRejectedValueOnce(new Error("Браузер ещё загружается"))
  await annotation.attach(attach)
  expect(toasts.items.at(-1)?.message).toBe("Браузер ещё загружается")

  await annotation.attach(attach)
  expect(attach).toHaveBeenCalledExactlyOnceWith(
    expect.objectContaining({ name: expect.stringMatching(/^browser-annotation-[\dTZ-]+\.jpg$/) }),
    "Комментарий к элементу в браузере:\nURL: http://a/\nЭлемент: p\nПуть: html > p\nКомментарий: Крупнее",
  )
  expect(annotation.state).toBe("idle")
})

test("a page that navigates during the capture attaches nothing", async () => {
  const { annotation, pick } = setUp()
  const attach = vi.fn()
  pick()
  const attaching = annotation.attach(attach)
  annotation.leaveDocument()
  await attaching
  expect(attach).not.toHaveBeenCalled()
})
