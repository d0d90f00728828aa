/*
 * Runs the image service on pictures made on the spot: those within the limits must come back
 * untouched, larger ones shrunk or re-encoded, and unusable ones refused with an exact message.
 * `normalize` is the common path: it writes the limits into configuration files in a temporary
 * folder, builds the service for that location and passes it the image. The last test calls the
 * list of candidate sizes directly, without the service.
 */
import { crc32 } from "node:zlib"
import { Effect } from "effect"
import sharp, { type Sharp } from "sharp"
import { describe, expect, it } from "vitest"
import * as LayerNode from "./effect/layer-node.ts"
import { type Size, sizes } from "./image/resizer.ts"
import * as Image from "./image.ts"
import { temporaryFolder } from "./testing/git-repository.ts"
import { locationAt } from "./testing/location.ts"

const plain = (width: number, height: number) =>
  sharp({ create: { width, height, channels: 4, background: { r: 200, g: 0, b: 0, alpha: 0.5 } } })

/** Does not compress, so its size follows from its area. */
const noise = (width: number, height: number) =>
  sharp({
    create: { width, height, channels: 3, background: "gray", noise: { type: "gaussian", mean: 128, sigma: 60 } },
  })

const content = (bytes: Uint8Array | string, mime = "image/png") => ({
  uri: "file:///image",
  name: "image",
  content: Buffer.from(bytes).toString("base64"),
  encoding: "base64" as const,
  mime,
})

const normalize = (image: ReturnType<typeof content>, ...documents: ReadonlyArray<object>) => {
  // The documents take these names in order, so a test can give at most two. The second overrides
  // the first, as the case with widths 1000 and 1500 shows.
  const names = ["zodezidez.json", "zodezidez.jsonc"]
  const files = documents.map((limits, index) => [names[index], JSON.stringify({ attachments: { image: limits } })])
  const location = locationAt(temporaryFolder(Object.fromEntries(files)))
  return Image.Service.use((service) => service.normalize("image.png", image)).pipe(
    Effect.provide(LayerNode.compile(Image.node, [location])),
  )
}

const sizeOf = async ({ content }: { readonly content: string }) => {
  const { width, height } = await sharp(Buffer.from(content, "base64")).metadata()
  return [width, height]
}

describe("an image that fits is left alone", () => {
  it.each(["png", "gif", "webp", "jpeg"] as const)("%s", async (format) => {
    const image = content(await plain(1200, 800).toFormat(format).toBuffer(), `image/${format}`)
    // `toBe` demands the very same object, so even a lossless re-encoding would fail.
    expect(await Effect.runPromise(normalize(image))).toBe(image)
  })
})

describe("an image that does not fit is made smaller", () => {
  // Orientation 6 means that viewers turn the picture by a quarter. Stored as 3000x1000 it is seen
  // as 1000x3000, so fitting the height to 2000 gives 667x2000.
  const turned = (image: Sharp) => image.withMetadata({ orientation: 6 }).jpeg()
  it.each([
    ["too wide", plain(4000, 1000).png(), [], "image/png", [2000, 500]],
    [
      "too large for a later document",
      plain(1600, 1600).png(),
      [{ max_width: 1000 }, { max_width: 1500 }],
      "image/png",
      [1500, 1500],
    ],
    ["a photo taken upright", turned(plain(3000, 1000)), [], "image/png", [667, 2000]],
    ["too many bytes for a PNG", noise(400, 400).png(), [{ max_base64_bytes: 150_000 }], "image/jpeg", [400, 400]],
    ["too many bytes at this size", noise(400, 400).png(), [{ max_base64_bytes: 15_000 }], "image/jpeg", [225, 225]],
  ] as const)("%s", async (_, image, documents, mime, size) => {
    const input = content(await image.toBuffer())
    const result = await Effect.runPromise(normalize(input, ...documents))
    // Only the type and the content may change; the name, the address and the encoding stay.
    expect(result).toEqual({ ...input, mime, content: expect.any(String) })
    // In the last row JPEG alone is not enough: the sides shrink by a quarter per try, from 400 to
    // 300 to 225.
    expect(await sizeOf(result)).toEqual(size)
    // The last document decides. Where it sets no byte limit this is undefined, and the default
    // below applies.
    const limit = documents.map((each: { max_base64_bytes?: number }) => each.max_base64_bytes).at(-1)
    expect(result.content.length).toBeLessThanOrEqual(limit ?? 5_242_880)
  })
})

it("a translucent colour stays what it was", async () => {
  // At 2400 wide the image exceeds the limit of 2000, so it really goes through the resizer.
  const result = await Effect.runPromise(normalize(content(await plain(2400, 100).png().toBuffer())))
  const pixel = await sharp(Buffer.from(result.content, "base64")).raw().toBuffer()
  // An alpha of 0.5 is about 128 of 255, and the tolerance allows for rounding. If transparency
  // were lost, the fourth byte would be the next pixel's red, 200, and fail.
  for (const [index, value] of [200, 0, 0, 128].entries()) expect(Math.abs(pixel[index]! - value)).toBeLessThan(3)
})

describe("an image is refused", () => {
  // `flip` swaps failure and success, so an image that is accepted after all makes the promise
  // reject.
  const refuse = async (bytes: Uint8Array | string, limits = {}) =>
    (await Effect.runPromise(Effect.flip(normalize(content(bytes), limits)))).message

  it("when it is none, or damaged", async () => {
    const whole = await noise(100, 100).png().toBuffer()
    // The halved file still starts as a valid PNG with its dimensions, so reading the header is
    // not enough to find the damage.
    for (const bytes of ["some text", "", whole.subarray(0, whole.length / 2)]) {
      expect(await refuse(bytes)).toBe("Image could not be decoded: image.png")
    }
  })

  it("when it may not or can't be resized", async () => {
    const image = await plain(2400, 300).png().toBuffer()
    // The limit counts the characters of the base64 text, about a third more than the image's
    // bytes.
    const bytes = content(image).content.length
    const message = (limit: number) =>
      `Image image.png is 2400x300 with base64 size ${bytes}, exceeding configured limits 2000x2000/${limit} bytes`
    // Too wide, and not allowed to shrink. In the next case shrinking is allowed, but no size
    // brings the text down to 10 characters.
    expect(await refuse(image, { auto_resize: false })).toBe(message(5_242_880))
    expect(await refuse(image, { max_base64_bytes: 10 })).toBe(message(10))
  })

  it("when decoding it would take too much memory", async () => {
    const image = await plain(1, 1).png().toBuffer()
    // A PNG's header holds the width at byte 16 and the height at byte 20. The tiny file now
    // claims 2.5 billion pixels, so the refusal has to come from the header, before decoding.
    image.writeUInt32BE(50_000, 16)
    image.writeUInt32BE(50_000, 20)
    // The header's checksum covers bytes 12 to 28 and must match the new dimensions, or the image
    // could be refused as damaged instead.
    image.writeUInt32BE(crc32(image.subarray(12, 29)), 29)
    expect(await refuse(image)).toContain("is 50000x50000")
  })
})

it("tries sizes down to a single pixel", () => {
  const limits = { max_width: 2000, max_height: 2000 }
  const sides = (size: Size) => sizes(size, limits).map(({ width, height }) => `${width}x${height}`)
  // The first size fits the limits, and each later one has three quarters of the sides before it,
  // rounded down: 750 becomes 562.
  expect(sides({ width: 3000, height: 1500 }).slice(0, 3)).toEqual(["2000x1000", "1500x750", "1125x562"])
  // From 2000 it takes 23 such steps to reach 1, which makes 24 sizes.
  expect(sides({ width: 2000, height: 2000 })).toHaveLength(24)
  // A side that has reached 1 stays there while the other goes on shrinking, so no size has a zero
  // side.
  expect(sides({ width: 2000, height: 1 }).at(-1)).toBe("1x1")
})
