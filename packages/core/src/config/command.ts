// A slash command. Both generations write it alike.
import * as V1 from "../v1/config/command.ts"

export const Info = V1.Info.annotate({ identifier: "ConfigV2.Command" })
export type Info = typeof Info.Type
