/** Turns a picture of any format into JPEG attachments of a size that every model takes. */
import type { PromptAttachment } from "../../../../bridge/records/chat.ts"
import { sleep } from "../../../state/timing.ts"
import { readBytes, readDataUrl } from "./blobs.ts"
import { planTiles, type Tile, tileName } from "./image-plan.ts"
import { HEADER_BYTES, readImageSize, type Size } from "./image-size.ts"
import { SNIFF_BYTES, sniffImageType } from "./image-type.ts"
import { MIB } from "./limits.ts"

type Picture = ImageBitmap | HTMLImageElement

const MAX_SOURCE_BYTES = 50 * MIB
const MAX_PIXELS = 16 * 1024 * 1024
const JPEG = { type: "image/jpeg", quality: 0.75 }
const CHECKERBOARD = { ground: "#f0f0f0", square: "#c8c8c8", side: 16 }

export async function normalizeImageAttachment(file: Blob, name: string, tilesAllowed: boolean) {
  if (file.size > MAX_SOURCE_BYTES) throw new Error("Размер исходного изображения не должен превышать 50 МБ")
  const type = sniffImageType(await readBytes(file, SNIFF_BYTES))
  if (!type) throw new Error("Формат изображения не поддерживается")
  const declared = readImageSize(type, await readBytes(file, HEADER_BYTES))
  if (declared) checkSize(declared)

  const picture = await decode(file.slice(0, file.size, type))
  try {
    checkSize(picture)
    const tiles = planTiles(picture, tilesAllowed)
    const attachments: PromptAttachment[] = []
    for (const [index, tile] of tiles.entries()) {
      // Lets the window draw between two tiles.
      await sleep(0)
      const jpeg = await render(picture, tile)
      const dataUrl = await readDataUrl(jpeg, JPEG.type, "Не удалось прочитать JPEG")
      attachments.push({ name: tileName(name, index, tiles.length), mime: JPEG.type, dataUrl, size: jpeg.size })
    }
    return attachments
  } finally {
    if (picture instanceof ImageBitmap) picture.close()
  }
}

/** The whole picture as one attachment, however long it is. */
export async function imageFileToAttachment(file: Blob, name = "image") {
  const [attachment] = await normalizeImageAttachment(file, name, false)
  if (!attachment) throw new Error("Не удалось обработать изображение")
  return attachment
}

function checkSize({ width, height }: Size) {
  if (![width, height].every((side) => Number.isSafeInteger(side) && side > 0)) {
    throw new Error("Не удалось определить размеры изображения")
  }
  if (width * height > MAX_PIXELS) throw new Error("Изображение содержит слишком много пикселей")
}

/** The bitmap decoder refuses SVG, which an image element loads. */
const decode = (file: Blob): Promise<Picture> =>
  createImageBitmap(file, { imageOrientation: "from-image" }).catch(() => loadImageElement(file))

async function loadImageElement(file: Blob) {
  const image = new Image()
  image.src = URL.createObjectURL(file)
  try {
    await image.decode()
    return image
  } catch (cause) {
    throw new Error("Не удалось декодировать изображение", { cause })
  } finally {
    URL.revokeObjectURL(image.src)
  }
}

async function render(picture: Picture, { source, output }: Tile) {
  const canvas = new OffscreenCanvas(output.width, output.height)
  const context = canvas.getContext("2d")
  if (!context) throw new Error("Не удалось создать область обработки изображения")
  paintCheckerboard(context, output)
  // Moved and scaled as a whole: an SVG without a size of its own is cropped wrongly by a source rectangle.
  context.imageSmoothingQuality = "high"
  context.scale(output.width / source.width, output.height / source.height)
  context.drawImage(picture, -source.x, -source.y, picture.width, picture.height)
  const jpeg = await canvas.convertToBlob(JPEG)
  if (jpeg.size === 0) throw new Error("Не удалось закодировать изображение в JPEG")
  return jpeg
}

/** JPEG has no transparency; on this ground both light and dark drawings stay visible. */
function paintCheckerboard(context: OffscreenCanvasRenderingContext2D, { width, height }: Size) {
  const { ground, square, side } = CHECKERBOARD
  context.fillStyle = ground
  context.fillRect(0, 0, width, height)
  context.fillStyle = square
  for (let y = 0; y < height; y += side) {
    for (let x = y % (2 * side); x < width; x += 2 * side) context.fillRect(x, y, side, side)
  }
}
