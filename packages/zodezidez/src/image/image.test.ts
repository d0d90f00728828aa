/*
 * Runs the image service with the real resizer and a mocked configuration, on PNG images that
 * sharp makes in memory. `normalize` puts the limits under test into that configuration and builds
 * the service anew for each call. The refusals are compared by their messages.
 */
import { it } from "@effect/vitest"
import * as LayerNode from "@zodezidez/core/effect/layer-node"
import { Effect, Layer } from "effect"
import sharp from "sharp"
import { expect } from "vitest"
import * as Config from "../config/config.ts"
import * as Image from "./image.ts"

/**
 * `image` overrides the default limits one by one; left empty, it keeps them all.
 */
const normalize = <A extends { mime: string; url: string }>(part: A, image: object = {}) =>
  Image.use
    .normalize(part)
    .pipe(
      Effect.provide(
        LayerNode.compile(Image.node, [
          [Config.node, Layer.mock(Config.Service, { get: () => Effect.succeed({ attachment: { image } }) })],
        ]),
      ),
    )

const png = async (width: number, height: number) => {
  const bytes = await sharp({ create: { width, height, channels: 3, background: "red" } })
    .png()
    .toBuffer()
  return { type: "file", filename: "a", mime: "image/png", url: `data:image/png;base64,${bytes.toString("base64")}` }
}

it.live("keeps an image that fits, and makes a larger one smaller", () =>
  Effect.gen(function* () {
    const part = yield* Effect.promise(() => png(300, 150))
    // `toBe` compares identity: an image that fits comes back as the same object, not as a copy.
    expect(yield* normalize(part)).toBe(part)
    const smaller = yield* normalize(part, { max_width: 200 })
    expect(smaller).toEqual({ ...part, url: expect.stringMatching(/^data:image\/png;base64,/) })
    const bytes = Buffer.from(smaller.url.split(",")[1]!, "base64")
    // The ratio is kept: a width of 200 instead of 300 makes the height 150 * 200 / 300 = 100.
    expect(yield* Effect.promise(() => sharp(bytes).metadata())).toMatchObject({ width: 200, height: 100 })
  }),
)

it.live("tells why an image can't be used", () =>
  Effect.gen(function* () {
    const part = yield* Effect.promise(() => png(300, 150))
    // In order: no data URL, valid base64 that is no image, and an image over the limit while
    // resizing is off.
    const refusals = [
      normalize({ ...part, url: "https://example.test/a.png" }),
      normalize({ ...part, url: "data:image/png;base64,AAAA" }),
      normalize(part, { max_width: 200, auto_resize: false }),
    ]
    const messages = yield* Effect.forEach(refusals, (refusal) =>
      Effect.map(Effect.flip(refusal), ({ message }) => message),
    )
    expect(messages).toEqual([
      "Image URL must be a base64 data URL",
      "Image could not be decoded",
      expect.stringMatching(
        /^Image 300x150 with base64 size \d+ exceeds configured limits and could not be resized below 200x2000\/5242880 bytes$/,
      ),
    ])
  }),
)
