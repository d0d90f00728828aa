// Which formatters run after an edit. Both generations write it alike.
import { Schema } from "effect"
import * as V1 from "../v1/config/formatter.ts"

export const Entry = V1.Entry.annotate({ identifier: "ConfigV2.Formatter.Entry" })

export const Info = Schema.Union([Schema.Boolean, Schema.Record(Schema.String, Entry)])
export type Info = typeof Info.Type
