// Messages as they are stored, with times in epoch milliseconds. The fold works on this form: it rewrites a whole
// assistant message for each of its events, and decoding and encoding it each time would cost more than the commit.
import type * as SessionMessage from "@zodezidez/schema/session-message"
import type { DateTime } from "effect"

type Times<Time> = { readonly [K in keyof Time]: Exclude<Time[K], DateTime.Utc> | number }

type Stored<T> = T extends unknown
  ? {
      readonly [K in keyof T]: K extends "time"
        ? Times<T[K]>
        : K extends "content"
          ? ReadonlyArray<Stored<SessionMessage.AssistantContent>>
          : T[K]
    }
  : never

export type Message = Stored<SessionMessage.Message>
export type Assistant = Stored<SessionMessage.Assistant>
export type Shell = Stored<SessionMessage.Shell>
export type Item = Assistant["content"][number]
export type Tool = Extract<Item, { readonly type: "tool" }>
