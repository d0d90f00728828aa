// Fits an image into limits on its width, its height and the length of its base64 text. What fits already stays as it
// is; anything else becomes the largest PNG or JPEG that fits.
import type { Sharp } from "sharp"

export interface Limits {
  readonly auto_resize: boolean
  readonly max_width: number
  readonly max_height: number
  readonly max_base64_bytes: number
}

export const defaultLimits: Limits = {
  auto_resize: true,
  max_width: 2000,
  max_height: 2000,
  max_base64_bytes: 5 * 1024 * 1024,
}

export interface Size {
  readonly width: number
  readonly height: number
}

export type Outcome =
  | { readonly type: "fits" }
  | {
      readonly type: "resized"
      readonly mime: "image/png" | "image/jpeg"
      /** In base64. */
      readonly content: string
      readonly from: Size
      readonly to: Size
    }
  | ({ readonly type: "too-large"; readonly bytes: number } & Size)
  | { readonly type: "undecodable" }
  | { readonly type: "unavailable"; readonly cause: unknown }

const maximumSizes = 32

/** The sizes to try, largest first, down to a single pixel. */
export const sizes = ({ width, height }: Size, limits: Pick<Limits, "max_width" | "max_height">): Array<Size> => {
  const scale = Math.min(1, limits.max_width / width, limits.max_height / height)
  const fit = (side: number) => Math.max(1, Math.round(side * scale))
  const shrink = (side: number) => Math.max(1, Math.floor(side * 0.75))
  const result = [{ width: fit(width), height: fit(height) }]
  while (result.length < maximumSizes) {
    const last = result.at(-1)!
    if (last.width === 1 && last.height === 1) break
    result.push({ width: shrink(last.width), height: shrink(last.height) })
  }
  return result
}

// Good quality first; the step to 85 is for the rare image that it makes smaller.
const qualities = [80, 85, 70, 55, 40]

const encodings = [
  { mime: "image/png" as const, encode: (image: Sharp) => image.png() },
  ...qualities.map((quality) => ({
    mime: "image/jpeg" as const,
    // What is transparent would turn black, and dark text on it vanish.
    encode: (image: Sharp) => image.flatten({ background: "white" }).jpeg({ quality }),
  })),
]

const base64Length = (bytes: number) => Math.ceil(bytes / 3) * 4

/** A small file can hold an image that takes gigabytes once it is decoded. */
const maximumPixels = 250_000_000

// The native library is loaded with the first image.
const load = () => import("sharp").then((module) => module.default)
let codec: ReturnType<typeof load> | undefined

export const fit = async (content: string, limits: Limits): Promise<Outcome> => {
  codec ??= load()
  let sharp: Awaited<typeof codec>
  try {
    sharp = await codec
  } catch (cause) {
    return { type: "unavailable", cause }
  }

  const input = Buffer.from(content, "base64")
  const open = () => sharp(input, { limitInputPixels: false, failOn: "error" }).autoOrient()
  const bytes = Buffer.byteLength(content)
  try {
    // This reads no more than the image's head.
    const from = (await open().metadata()).autoOrient
    const tooLarge = { type: "too-large", bytes, ...from } as const
    if (from.width * from.height > maximumPixels) return tooLarge
    if (from.width <= limits.max_width && from.height <= limits.max_height && bytes <= limits.max_base64_bytes) {
      // A damaged image would be refused by the model again and again.
      await open().raw().toBuffer()
      return { type: "fits" }
    }
    if (!limits.auto_resize) return tooLarge

    const candidates = sizes(from, limits)
    const resize = async (image: Sharp, size: Size) => {
      const resized = image.resize({ ...size, fit: "fill", kernel: "lanczos3" }).raw()
      const { data, info } = await resized.toBuffer({ resolveWithObject: true })
      // What else the codec tells of the pixels is how it worked, not how they are.
      const { width, height, channels } = info
      return () => sharp(data, { raw: { width, height, channels } })
    }
    // The smaller ones are made from the first, so that a large image is decoded once.
    const first = await resize(open(), candidates[0]!)
    for (const to of candidates) {
      const image = await resize(first(), to)
      for (const { mime, encode } of encodings) {
        const result = await encode(image()).toBuffer()
        if (base64Length(result.length) > limits.max_base64_bytes) continue
        return { type: "resized", mime, content: result.toString("base64"), from, to }
      }
    }
    return tooLarge
  } catch {
    return { type: "undecodable" }
  }
}
