// The files of a location as its file services and their clients exchange them: entries, matches, contents, and what
// is asked for.
import { Schema } from "effect"
import { NonNegativeInt, optional, PositiveInt, RelativePath } from "./base.ts"
import * as Event from "./event.ts"

const EntryType = Schema.Literals(["file", "directory"])

export const Entry = Schema.Struct({
  /** Relative to the location's directory. Listings end a directory's path with the platform's separator. */
  path: RelativePath,
  type: EntryType,
}).annotate({ identifier: "FileSystem.Entry" })
export type Entry = typeof Entry.Type

export const Submatch = Schema.Struct({
  text: Schema.String,
  /** Byte offsets within the line. */
  start: NonNegativeInt,
  end: NonNegativeInt,
}).annotate({ identifier: "FileSystem.Submatch" })
export type Submatch = typeof Submatch.Type

/** One matching line. */
export const Match = Schema.Struct({
  entry: Entry,
  /** Counted from 1. */
  line: PositiveInt,
  /** The byte offset of the line's start within the file. */
  offset: NonNegativeInt,
  text: Schema.String,
  submatches: Schema.Array(Submatch),
}).annotate({ identifier: "FileSystem.Match" })
export type Match = typeof Match.Type

export const FindInput = Schema.Struct({
  query: Schema.String,
  type: optional(EntryType),
  limit: optional(PositiveInt),
}).annotate({ identifier: "FileSystem.FindInput" })
export type FindInput = typeof FindInput.Type

export const GlobInput = Schema.Struct({
  pattern: Schema.String,
  path: optional(RelativePath),
  limit: optional(PositiveInt),
}).annotate({ identifier: "FileSystem.GlobInput" })
export type GlobInput = typeof GlobInput.Type

export const GrepInput = Schema.Struct({
  /** A regular expression. */
  pattern: Schema.String,
  path: optional(RelativePath),
  /** A glob that selects files. */
  include: optional(Schema.String),
  limit: optional(PositiveInt),
}).annotate({ identifier: "FileSystem.GrepInput" })
export type GrepInput = typeof GrepInput.Type

/** A file's content as a value. */
export const Content = Schema.Struct({
  /** The file URL of the file's real path. */
  uri: Schema.String,
  name: optional(Schema.String),
  content: Schema.String,
  encoding: Schema.Literals(["utf8", "base64"]),
  mime: Schema.String,
}).annotate({ identifier: "FileSystem.Content" })
export type Content = typeof Content.Type

/** Published by the tools that edit files, after each write. */
export const Edited = Event.define({ type: "file.edited", schema: { file: Schema.String } })
