// How attachments are made fit for the model.
import { optional, PositiveInt } from "@zodezidez/schema/base"
import { Schema } from "effect"

/**
 * Decoding fills in none of the defaults that the descriptions name. An absent limit stays absent,
 * and whoever resizes the image has to supply the number.
 */
export const Image = Schema.Struct({
  auto_resize: optional(
    Schema.Boolean.annotate({
      description: "Resize images that exceed the limits before they are sent (default true)",
    }),
  ),
  max_width: optional(PositiveInt.annotate({ description: "Widest image in pixels (default 2000)" })),
  max_height: optional(PositiveInt.annotate({ description: "Highest image in pixels (default 2000)" })),
  max_base64_bytes: optional(
    PositiveInt.annotate({ description: "Largest base64 payload of one image in bytes (default 5242880)" }),
  ),
}).annotate({ identifier: "ImageAttachmentConfig" })
export type Image = typeof Image.Type

/**
 * Both levels are optional: `{}` and `{ image: {} }` are valid and leave the limits open.
 */
export const Info = Schema.Struct({ image: optional(Image) }).annotate({ identifier: "AttachmentConfig" })
export type Info = typeof Info.Type
