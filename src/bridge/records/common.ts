// Shapes that the records of several areas share.

/** The page may send either; the host always receives a `Uint8Array`. */
export type Bytes = ArrayBuffer | Uint8Array

/** An outcome of normal work that the user should read, as opposed to a failed request. */
export interface Unavailable {
  status: "unavailable"
  message: string
}

export type Ready<Fields> = { status: "ready" } & Fields

/** Where a setting or a skill is kept: with the project, or with the user. */
export type Scope = "project" | "global"
