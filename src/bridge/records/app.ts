// What the host says about the app itself.

export type Platform = "win32" | "darwin" | "linux"

/**
 * Narrow on `status` first: `version` exists only from "available" through "installing", `percent`
 * only while downloading, and "error" has just its message.
 */
export type UpdateStatus =
  | { status: "unavailable" }
  | { status: "checking" }
  | { status: "idle" }
  | { status: "available"; version: string }
  | { status: "downloading"; version: string; percent: number }
  | { status: "downloaded"; version: string }
  | { status: "installing"; version: string }
  | { status: "error"; message: string }
