// Limits of what is sent to the model beside text.
import { optional, PositiveInt } from "@zodezidez/schema/base"
import { Schema } from "effect"

/**
 * Each key may be left out. The three sizes have to be whole numbers above zero, so 0 can't be
 * written to mean no limit.
 */
export const Image = Schema.Struct({
  auto_resize: optional(Schema.Boolean),
  max_width: optional(PositiveInt),
  max_height: optional(PositiveInt),
  max_base64_bytes: optional(PositiveInt),
}).annotate({ identifier: "ConfigV2.Attachments.Image" })
export type Image = typeof Image.Type

export const Info = Schema.Struct({ image: optional(Image) }).annotate({ identifier: "ConfigV2.Attachments" })
export type Info = typeof Info.Type
