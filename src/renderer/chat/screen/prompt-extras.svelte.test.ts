/*
 * Checks what text really reaches the desktop when notes and file contexts travel behind a prompt,
 * and what stays behind afterwards. The tests run a started app with chat "a" open, feed the
 * extras as the panels would, and compare the sent prompts with blocks made by the same writer.
 * Held and failing sends cover the time between taking the extras and knowing the outcome.
 */
import { expect, test } from "vitest"
import type { PromptAttachment } from "../../../bridge/records/chat.ts"
import { answered, shownToasts, startApp } from "../../testing/app.ts"
import { chatInfo, createDesktop, failWith } from "../../testing/desktop.ts"
import { type FileContext, writeFileContextBlocks } from "../file-context/file-context.ts"
import { PromptExtras } from "./prompt-extras.svelte.ts"

const file = (path: string, content = "x"): FileContext => ({ kind: "file", path, content, language: "ts" })
/**
 * `size` is only declared, so the limits can be tested without large data. The URL is derived from
 * the name, so two calls with one name match as the same attachment.
 */
const shot = (name: string, megabytes = 1): PromptAttachment => ({
  name,
  mime: "image/jpeg",
  dataUrl: `data:image/jpeg;base64,${btoa(name)}`,
  size: megabytes * 1024 * 1024,
})

async function start() {
  const desktop = createDesktop({ chats: [chatInfo("a")] })
  const app = await startApp(desktop, { open: "a" })
  const sent = () => desktop.calls("sendPrompt").map(([request]) => request.prompt)
  return { desktop, app, sent, extras: new PromptExtras(() => app) }
}

test("a prompt is followed by the notes of the screenshots it still has, then by each file's newest content", async () => {
  const { app, extras, sent } = await start()
  extras.attachBrowserAnnotation(shot("a"), "Убранная")
  extras.attachBrowserAnnotation(shot("b"), "Заметка")
  // A new but equal object: notes are matched by name and data URL, so the note of "b" survives
  // and that of "a" goes.
  extras.setAttachments([shot("b")])
  for (const context of [file("a.ts", "old"), file("b.ts"), file("a.ts", "new")]) extras.addFileContext(context)
  app.prompt = "Поправь"

  await extras.submit()
  // Adding "a.ts" again removes the old entry and appends the new one, which puts it after "b.ts".
  expect(sent()).toEqual([`Поправь\n\nЗаметка\n\n${writeFileContextBlocks([file("b.ts"), file("a.ts", "new")])}`])
  expect([extras.fileContexts, extras.annotationTexts.size]).toEqual([[], 0])
})

test("an annotation that would take the attachments over 20 MiB is refused", async () => {
  const { app, extras } = await start()
  // 8 + 8 + 5 = 21 MiB, so the third goes over the total although it is small enough by itself.
  for (const attachment of [shot("a", 8), shot("b", 8), shot("c", 5)]) extras.attachBrowserAnnotation(attachment, "")
  expect(app.attachments.map(({ name }) => name)).toEqual(["a", "b"])
  expect(shownToasts()).toEqual([expect.stringContaining("Размер аннотации")])
})

test("a file added during a send waits for the next prompt, and a steer carries it", async () => {
  const { desktop, app, extras, sent } = await start()
  extras.addFileContext(file("first.ts"))
  const release = desktop.hold("sendPrompt")
  const sending = extras.submit()
  // The submit has already emptied the list before its first wait, so this file starts a new one.
  extras.addFileContext(file("second.ts"))
  release()
  await sending
  expect(extras.fileContexts).toEqual([file("second.ts")])

  app.prompt = "Стой"
  await extras.steer()
  desktop.agent("a").finish()
  await expect.poll(() => sent()[1]).toBe(`Стой\n\n${writeFileContextBlocks([file("second.ts")])}`)
})

test("a refused send keeps its files", async () => {
  const { desktop, extras } = await start()
  desktop.script({ sendPrompt: failWith("Нет связи") })
  extras.addFileContext(file("a.ts"))
  expect(await extras.submit()).toBe(false)
  expect(extras.fileContexts).toEqual([file("a.ts")])
})

test("asking to explain a change leaves what was typed", async () => {
  const { app, extras, sent } = await start()
  app.prompt = "Черновик"
  await extras.explainFileContext({ kind: "diff", path: "a.ts", patch: "+x" })
  await answered()
  // The extras put the typed draft back as soon as the send has started, so the request must have
  // been read by then.
  expect(sent()).toEqual([expect.stringMatching(/^Объясни, что меняет эта правка.*\n\n<!-- velto-file-context:a\.ts/)])
  expect(app.prompt).toBe("Черновик")
})
