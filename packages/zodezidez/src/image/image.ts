// Makes the images that users attach and tools return fit for the model, within the limits of the configuration.
import * as LayerNode from "@zodezidez/core/effect/layer-node"
import { serviceUse } from "@zodezidez/core/effect/service-use"
import * as Resizer from "@zodezidez/core/image/resizer"
import { errorMessage } from "@zodezidez/core/util/error-format"
import { Context, Effect, Layer, Schema } from "effect"
import * as Config from "../config/config.ts"

/**
 * Has no fields, so the cause is found only in the log, where `normalize` writes it before
 * failing.
 */
export class ResizerUnavailableError extends Schema.TaggedError<ResizerUnavailableError>()(
  "ImageResizerUnavailableError",
  {},
) {
  override get message() {
    return "Image resizer is unavailable"
  }
}

export class InvalidDataUrlError extends Schema.TaggedError<InvalidDataUrlError>()("ImageInvalidDataUrlError", {
  url: Schema.String,
}) {
  override get message() {
    return "Image URL must be a base64 data URL"
  }
}

export class DecodeError extends Schema.TaggedError<DecodeError>()("ImageDecodeError", {}) {
  override get message() {
    return "Image could not be decoded"
  }
}

/**
 * `bytes` and `max` refer to the base64 text, which is about a third longer than the image itself.
 */
export class SizeError extends Schema.TaggedError<SizeError>()("ImageSizeError", {
  bytes: Schema.Finite,
  max: Schema.Finite,
  width: Schema.Finite,
  height: Schema.Finite,
  max_width: Schema.Finite,
  max_height: Schema.Finite,
}) {
  override get message() {
    const { bytes, max, width, height, max_width, max_height } = this
    return `Image ${width}x${height} with base64 size ${bytes} exceeds configured limits and could not be resized below ${max_width}x${max_height}/${max} bytes`
  }
}

/**
 * Callers can tell these apart by `_tag`, whose values begin with `Image`, unlike the names of the
 * classes.
 */
export type Failure = ResizerUnavailableError | InvalidDataUrlError | DecodeError | SizeError

/** An image in a file part or an attachment, as a `data:` address. */
interface Attached {
  readonly mime: string
  readonly url: string
}

export interface Interface {
  /** What fits comes back unchanged; anything else with the address and type of a smaller image. */
  readonly normalize: <A extends Attached>(part: A) => Effect.Effect<A, Failure>
}

// The core package has a service of its own for the second-generation engine, which goes by "@zodezidez/Image".
export class Service extends Context.Service<Service, Interface>()("@zodezidez/AttachmentImage") {}

/**
 * Marks where the content begins in an address, and is written back into the address of a resized
 * image.
 */
const BASE64 = ";base64,"

const dimensions = ({ width, height }: Resizer.Size) => `${width}x${height}`

const make = Effect.gen(function* () {
  const config = yield* Config.Service

  return Service.of({
    normalize: Effect.fn("Image.normalize")(function* (part) {
      const { attachment } = yield* config.get()
      // Later sources win field by field: with only `max_width: 200` configured, the height limit
      // stays at 2000 and the size limit at 5242880. The empty target keeps the shared defaults
      // from being changed.
      const limits: Resizer.Limits = Object.assign({}, Resizer.defaultLimits, attachment?.image)
      const start = part.url.indexOf(BASE64)
      // Only the beginning and the marker are checked, so parameters between them are accepted.
      // Whether the content is an image shows later, as `undecodable`.
      if (!part.url.startsWith("data:") || start < 0) return yield* new InvalidDataUrlError({ url: part.url })

      // `Effect.promise` has no typed failure: a rejection would be a defect and bypass `Failure`.
      // Expected trouble therefore has to arrive as an `outcome.type`.
      const outcome = yield* Effect.promise(() => Resizer.fit(part.url.slice(start + BASE64.length), limits))
      switch (outcome.type) {
        case "fits":
          return part
        case "resized": {
          const { mime, content, from, to } = outcome
          const sizes = { from: dimensions(from), to: dimensions(to) }
          yield* Effect.logInfo("using resized image", { from_mime: part.mime, to_mime: mime, ...sizes })
          // The spread keeps the part's other fields, such as a filename. Type and address change
          // together, since the smaller image may have another format than the original.
          return { ...part, mime, url: `data:${mime}${BASE64}${content}` }
        }
        case "undecodable":
          yield* Effect.logWarning("failed to decode image")
          return yield* new DecodeError()
        case "unavailable":
          yield* Effect.logWarning("failed to load image resizer", { error: errorMessage(outcome.cause) })
          return yield* new ResizerUnavailableError()
        // Also the outcome for an image over a limit when `auto_resize` is off, as with 300x150
        // against a `max_width` of 200.
        case "too-large": {
          const { bytes, width, height } = outcome
          // Taken from the merged limits, so the message names the values that applied, whether
          // configured or default.
          const { max_base64_bytes: max, max_width, max_height } = limits
          return yield* new SizeError({ bytes, max, width, height, max_width, max_height })
        }
      }
    }),
  })
})

export const layer = Layer.effect(Service, make)
/**
 * The resizer is called as a plain function, not as a service, so the configuration is the only
 * dependency.
 */
export const node = LayerNode.make({ service: Service, layer, deps: [Config.node] })
export const use = serviceUse(Service)
