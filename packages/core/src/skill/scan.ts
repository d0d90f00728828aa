// The skills of one folder: each Markdown file at its top, and each SKILL.md below it.
import { basename, dirname, resolve } from "node:path"
import { AbsolutePath, optional } from "@zodezidez/schema/base"
import type { Info } from "@zodezidez/schema/skill"
import { Effect, Option, Schema } from "effect"
import { type MarkdownFile, readMarkdownFiles } from "../config/files.ts"
import type * as FSUtil from "../fs-util.ts"

/**
 * One field of the wrong type, such as a text for `slash`, makes the whole result none, and the
 * file gives no skill.
 */
const decode = Schema.decodeUnknownOption(
  Schema.Struct({
    name: optional(Schema.String),
    description: optional(Schema.String),
    slash: optional(Schema.Boolean),
  }),
)

const toSkill = (directory: string, { path, text, document }: MarkdownFile): Array<Info> => {
  const fields = text && document && Option.getOrUndefined(decode(document.data))
  if (!fields) return []
  // Only a file at the top may go without a name: with `/s` as the folder, `/s/a.md` becomes `a`,
  // while `/s/b/SKILL.md` is left out. `resolve` makes the folder comparable with the `dirname` of
  // an absolute path.
  const name = fields.name ?? (dirname(path) === resolve(directory) ? basename(path, ".md") : undefined)
  // An empty `name` passes `??` and is dropped here.
  return name ? [{ ...fields, name, location: AbsolutePath.make(path), content: document.content }] : []
}

export const scan = (fs: FSUtil.Interface, directory: string) =>
  Effect.map(readMarkdownFiles(fs, directory, "{*.md,**/SKILL.md}"), (files) =>
    files.flatMap((file) => toSkill(directory, file)),
  )
