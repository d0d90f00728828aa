/*
 * Runs real files through `FileIntake` and `imageFileToAttachment` in a browser, with pictures
 * drawn on a canvas and decoded again to look at single pixels. `start` supplies a draft whose
 * setters write back into it, so a later batch sees what an earlier one added. Refusals are read
 * from the toasts, and staged documents go to a scripted desktop.
 */
import { beforeEach, expect, test, vi } from "vitest"
import type { PromptAttachment, StagedDocument } from "../../../../bridge/records/chat.ts"
import type { WorkspaceTarget } from "../../../../bridge/records/workspace.ts"
import { toasts } from "../../../kit/toast/toasts.svelte.ts"
import { shownToasts } from "../../../testing/app.ts"
import { createDesktop, failWith, localWorkspace, workspace } from "../../../testing/desktop.ts"
import { FileIntake } from "./file-intake.ts"
import { MIB } from "./limits.ts"
import { imageFileToAttachment } from "./normalize-image.ts"

const TOO_LARGE =
  "Размер PDF не должен превышать 20 МБ, остальных вложений — 10 МБ, а общий размер — 20 МБ. Не добавлено файлов: 1."

// The toast list is shared by the whole module, so messages of one test would otherwise show up in
// the next.
beforeEach(() => {
  for (const { id } of toasts.items) toasts.dismiss(id)
})

function start(project: WorkspaceTarget = workspace) {
  const draft = {
    workspace: project,
    attachments: [] as PromptAttachment[],
    stagedDocuments: [] as StagedDocument[],
    setAttachments: (attachments: PromptAttachment[]) => void Object.assign(draft, { attachments }),
    setStagedDocuments: (stagedDocuments: StagedDocument[]) => void Object.assign(draft, { stagedDocuments }),
  }
  // Name and type together show both a conversion and the renaming that goes with it.
  const attached = () => draft.attachments.map(({ name, mime }) => `${name} ${mime}`)
  return { draft, attached, intake: new FileIntake(() => draft) }
}

const file = (name: string, ...parts: BlobPart[]) => new File(parts, name)
const mebibytes = (count: number) => new Uint8Array(count * MIB)

/** Transparent, with a red bottom edge. */
function png(width: number, height: number) {
  const context = new OffscreenCanvas(width, height).getContext("2d")!
  context.fillStyle = "red"
  // The rectangle starts at 90% of the height and runs past the canvas, which clips it: for 5000
  // pixels, red begins at 4500.
  context.fillRect(0, height * 0.9, width, height)
  return context.canvas.convertToBlob()
}

async function decoded({ dataUrl }: PromptAttachment) {
  const image = await createImageBitmap(await (await fetch(dataUrl)).blob())
  const context = new OffscreenCanvas(image.width, image.height).getContext("2d")!
  context.drawImage(image, 0, 0)
  // Rounded, as JPEG is not exact.
  const colour = (x: number, y: number) =>
    [...context.getImageData(x, y, 1, 1).data].slice(0, 3).map((value) => Math.round(value / 40) * 40)
  return { size: [image.width, image.height], colour }
}

test("files are told apart by content and name, and those that are nothing known are counted", async () => {
  const { draft, attached, intake } = start()
  const picture = await png(20, 20)
  // A dropped folder has a name, and fails when it is read.
  const folder = Object.assign(file("folder"), { slice: () => ({ arrayBuffer: failWith("Not found") }) })
  // Four of the eight fail: the folder, "late", the cut picture and the empty text. A PDF
  // signature is found after 900 bytes but not after 1020, and a name ending in .txt stays text
  // even with a picture inside.
  await intake.add([
    folder,
    file("photo.dat", picture),
    file("photo.txt", picture),
    file("Makefile", "все:"),
    file("scan", " ".repeat(900), "%PDF-1.7"),
    file("late", " ".repeat(1020), "%PDF-1.7"),
    file("broken.png", picture.slice(0, 40)),
    file("empty.txt"),
  ])
  expect(attached()).toEqual([
    "photo.jpg image/jpeg",
    "photo.txt text/plain",
    "Makefile text/plain",
    "scan application/pdf",
  ])
  expect(shownToasts()).toEqual(["Не удалось обработать файлов: 4."])
  for (const { dataUrl, mime, size } of draft.attachments) {
    // The decoded payload must be as long as `size` claims, also for pictures that were converted.
    expect(atob(dataUrl.replace(`data:${mime};base64,`, ""))).toHaveLength(size)
  }
})

test("a long picture is cut into tiles over a checkerboard, and the last one reaches its end", async () => {
  const { draft, intake } = start()
  await intake.add([file("page.png", await png(400, 5000))])
  // Scaled to a width of 256, the picture is 3200 high. Two tiles of 1110 would cover 2220, so a
  // third is needed.
  expect(draft.attachments.map(({ name }) => name)).toEqual(["page-1.jpg", "page-2.jpg", "page-3.jpg"])
  const [first, , last] = await Promise.all(draft.attachments.map(decoded))
  expect(first!.size).toEqual([256, 1110])
  // The checkerboard has squares of 16 pixels: (8, 8) is grey, while its neighbours to the right
  // and below are white.
  expect([first!.colour(8, 8)[0], first!.colour(24, 8)[0], first!.colour(8, 24)[0]]).toEqual([200, 240, 240])
  // This reads the green channel, which is 0 in red. The red edge must be missing from the first
  // tile and present near the bottom of the last.
  expect([first!.colour(8, 1100)[1], last!.colour(8, 1100)[1]]).toEqual([200, 0])
})

// The black rectangle fills the bottom right quarter, so a cropped drawing would lose it. Both
// forms must give 100 / 40 = 2.5, even when only the `viewBox` tells the size.
test.each([`width="100" height="40"`, `viewBox="0 0 100 40"`])("an SVG with %s is drawn whole", async (size) => {
  const svg = `<svg xmlns="http://www.w3.org/2000/svg" ${size}><rect x="50" y="20" width="50" height="20"/></svg>`
  const { size: sides, colour } = await decoded(await imageFileToAttachment(file("logo", svg)))
  const [width, height] = sides as [number, number]
  expect(width / height).toBeCloseTo(2.5, 1)
  expect([colour(width - 4, height - 4)[0], colour(4, 4)[0]]).toEqual([0, 200])
})

test("a picture of too many pixels is refused by its header", async () => {
  // Width and height follow the signature directly, and no image data comes after them. The 25
  // million pixels can therefore be known from the header alone.
  const gif = file("huge.gif", "GIF89a", Uint16Array.of(5000, 5000))
  await expect(imageFileToAttachment(gif)).rejects.toThrow("Изображение содержит слишком много пикселей")
})

test("a text over its limit is refused unread, and two quick batches share one total", async () => {
  const { attached, intake } = start()
  const read = vi.spyOn(FileReader.prototype, "readAsDataURL")
  // 11 MiB is over the 10 allowed for a text, and the size is known without reading.
  await intake.add([file("log.txt", mebibytes(11))])
  expect(read).not.toHaveBeenCalled()
  expect(shownToasts()).toEqual([TOO_LARGE])

  // Not awaited, so the second batch is queued while this one is under way. 15 + 8 MiB passes the
  // total of 20, which refuses b.txt; the small c.txt after it still fits.
  void intake.add([file("scan", "%PDF-", mebibytes(15))])
  await intake.add([file("b.txt", mebibytes(8)), file("c.txt", "мало")])
  expect(attached()).toEqual(["scan application/pdf", "c.txt text/plain"])
  expect(shownToasts().at(-1)).toBe(TOO_LARGE)
})

test("documents are staged in one call without the unreadable, and a failed batch does not stop the next", async () => {
  const staged = { name: "a.CSV", path: ".zodezidez/documents/1-a.CSV" }
  const desktop = createDesktop({}, { stageProjectDocuments: () => ({ imported: [staged], skipped: ["b.docx"] }) })
  const { draft, attached, intake } = start()
  const closed = Object.assign(file("closed.xlsx"), { arrayBuffer: async () => failWith("Not readable")() })
  // Each file takes another way: unreadable, staged, skipped by the desktop, too large, and a
  // plain text that is attached rather than staged.
  await intake.add([closed, file("a.CSV", "1,2"), file("b.docx"), file("big.pdf", mebibytes(21)), file("a.txt", "x")])
  expect(desktop.calls("stageProjectDocuments").map(([{ files }]) => files.map(({ name }) => name))).toEqual([
    ["a.CSV", "b.docx"],
  ])
  expect([draft.stagedDocuments, attached()]).toEqual([[staged], ["a.txt text/plain"]])

  desktop.script({ stageProjectDocuments: failWith("Диск полон") })
  // The failed staging ends its whole batch, so lost.txt is never attached, while next.txt in the
  // following batch is.
  void intake.add([file("c.xlsx"), file("lost.txt", "x")])
  await intake.add([file("next.txt", "x")])
  expect(attached()).toEqual(["a.txt text/plain", "next.txt text/plain"])
  expect(shownToasts()).toEqual([
    "Размер документа не должен превышать 20 МБ. Не добавлено файлов: 1.",
    "Не удалось прочитать файл: closed.xlsx",
    "Не удалось добавить документов: 1.",
    "Диск полон",
  ])
})

test("without a project a document is refused and the other files are still read", async () => {
  const { attached, intake } = start(localWorkspace(""))
  // The refusal returns without throwing, which is why b.txt in the same batch still gets its
  // turn.
  await intake.add([file("a.pdf"), file("b.txt", "x")])
  expect(shownToasts()).toEqual(["Выберите проект, чтобы прикрепить документ"])
  expect(attached()).toEqual(["b.txt text/plain"])
})
