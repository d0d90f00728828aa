// Makes images fit for the model, within the limits that the location's settings name.
import type { Content } from "@zodezidez/schema/filesystem"
import { Context, Effect, Layer, Schema } from "effect"
import * as Config from "./config.ts"
import { makeLocationNode } from "./effect/app-node.ts"
import * as Resizer from "./image/resizer.ts"

export class ResizerUnavailableError extends Schema.TaggedError<ResizerUnavailableError>()(
  "Image.ResizerUnavailableError",
  {},
) {}

/**
 * `resource` is the name given by the caller of `normalize`. It is there for the message and is
 * not used to look anything up.
 */
export class DecodeError extends Schema.TaggedError<DecodeError>()("Image.DecodeError", { resource: Schema.String }) {
  override get message() {
    return `Image could not be decoded: ${this.resource}`
  }
}

export class SizeError extends Schema.TaggedError<SizeError>()("Image.SizeError", {
  resource: Schema.String,
  width: Schema.Finite,
  height: Schema.Finite,
  bytes: Schema.Finite,
  maxWidth: Schema.Finite,
  maxHeight: Schema.Finite,
  maxBytes: Schema.Finite,
}) {
  override get message() {
    const { resource, width, height, bytes, maxWidth, maxHeight, maxBytes } = this
    return `Image ${resource} is ${width}x${height} with base64 size ${bytes}, exceeding configured limits ${maxWidth}x${maxHeight}/${maxBytes} bytes`
  }
}

export type Failure = ResizerUnavailableError | DecodeError | SizeError

export interface Interface {
  /** `resource` names the image in messages; the content is in base64. What fits comes back unchanged. */
  readonly normalize: (resource: string, content: Content) => Effect.Effect<Content, Failure>
}

export class Service extends Context.Service<Service, Interface>()("@zodezidez/Image") {}

const make = Effect.gen(function* () {
  const config = yield* Config.Service

  return Service.of({
    normalize: Effect.fn("Image.normalize")(function* (resource, content) {
      // The settings are read on each call and not once when the layer is built, so the limits
      // follow what `config.entries` gives at that moment.
      const settings = Config.all(yield* config.entries(), "attachments")
      // Later settings win, limit by limit: with `max_width` 1000 in one entry and 800 in a later
      // one, 800 holds, and a limit that no entry names keeps its default. An entry without
      // `image` adds nothing, since Object.assign skips undefined.
      const limits: Resizer.Limits = Object.assign({}, Resizer.defaultLimits, ...settings.map(({ image }) => image))
      // A rejection would become a defect here, outside `Failure`. `fit` reports a codec that does
      // not load and an image that does not decode as outcomes, and the switch below turns those
      // into typed errors.
      const outcome = yield* Effect.promise(() => Resizer.fit(content.content, limits))
      switch (outcome.type) {
        case "fits":
          return content
        case "resized":
          // The encoding and the type must change along with the text: the result may be a JPEG
          // where the input was a PNG. The other fields of the content are kept.
          return { ...content, content: outcome.content, encoding: "base64", mime: outcome.mime }
        case "undecodable":
          return yield* new DecodeError({ resource })
        case "unavailable":
          return yield* new ResizerUnavailableError()
        case "too-large": {
          // These describe the image as it came in, not the smallest size that was tried, and with
          // its orientation applied: a photo stored as 4000x3000 with a quarter turn in its
          // metadata is reported as 3000x4000.
          const { width, height, bytes } = outcome
          const { max_width: maxWidth, max_height: maxHeight, max_base64_bytes: maxBytes } = limits
          return yield* new SizeError({ resource, width, height, bytes, maxWidth, maxHeight, maxBytes })
        }
      }
    }),
  })
})

export const layer = Layer.effect(Service, make)
export const node = makeLocationNode({ service: Service, layer, deps: [Config.node] })
