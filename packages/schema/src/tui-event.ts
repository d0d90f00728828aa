// What the server asks terminal clients to do.
import { Effect, Schema } from "effect"
import { optional, PositiveInt } from "./base.ts"
import { define } from "./event.ts"

export const DEFAULT_TOAST_DURATION = 5000

export const ToastShow = define({
  type: "tui.toast.show",
  schema: {
    title: optional(Schema.String),
    message: Schema.String,
    variant: Schema.Literals(["info", "success", "warning", "error"]),
    duration: PositiveInt.annotate({ description: "Duration in milliseconds" }).pipe(
      Schema.withDecodingDefaultKey(Effect.succeed(DEFAULT_TOAST_DURATION)),
    ),
  },
})
