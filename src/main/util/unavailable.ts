// The answer of an operation that could not be done for a reason which the user should read.
import type { Unavailable } from "../../bridge/records/common.ts"

export const unavailable = (message: string): Unavailable => ({ status: "unavailable", message })
