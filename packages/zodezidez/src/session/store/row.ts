// Session records as rows of their table, and back.
import type { SessionTable } from "@zodezidez/core/session/sql"
import type { Info } from "../schema.ts"

export { sessionRow as toRow } from "@zodezidez/core/session/session-row"

type Row = typeof SessionTable.$inferSelect

/** The fields that have a value; a record leaves out the others. */
const present = <T extends object>(fields: T) =>
  Object.fromEntries(Object.entries(fields).filter(([, value]) => value !== null && value !== undefined)) as {
    /**
     * Only null and undefined are dropped, so a cost of 0, an empty text or false would stay.
     */
    [K in keyof T]?: NonNullable<T[K]>
  }

/**
 * One count that is set is enough for a summary, and the missing ones become 0: additions 3 with
 * the others null gives 3, 0, 0. Diffs alone give no summary.
 */
const summaryOf = ({ summary_additions, summary_deletions, summary_files, summary_diffs }: Row) =>
  summary_additions === null && summary_deletions === null && summary_files === null
    ? undefined
    : {
        additions: summary_additions ?? 0,
        deletions: summary_deletions ?? 0,
        files: summary_files ?? 0,
        ...present({ diffs: summary_diffs }),
      }

/**
 * A null revert passes through and is dropped by the caller's `present`. An empty partID counts as
 * absent. The three fields about patches are read only where the stored value has the `patches`
 * key.
 */
const revertOf = ({ revert }: Row) =>
  revert && {
    messageID: revert.messageID,
    ...present({
      partID: revert.partID || undefined,
      snapshot: revert.snapshot,
      diff: revert.diff,
      ...("patches" in revert && {
        unrestored: revert.unrestored,
        patches: revert.patches,
        previous: revert.previous,
      }),
    }),
  }

/**
 * Null columns become absent keys, not keys holding null, so callers can test for undefined alone.
 * The cast is needed because `present` makes every field optional in the type.
 */
export const fromRow = (row: Row): Info =>
  ({
    id: row.id,
    slug: row.slug,
    projectID: row.project_id,
    directory: row.directory,
    title: row.title,
    version: row.version,
    cost: row.cost,
    tokens: {
      input: row.tokens_input,
      output: row.tokens_output,
      reasoning: row.tokens_reasoning,
      cache: { read: row.tokens_cache_read, write: row.tokens_cache_write },
    },
    time: {
      created: row.time_created,
      updated: row.time_updated,
      ...present({ compacting: row.time_compacting, archived: row.time_archived }),
    },
    ...present({
      workspaceID: row.workspace_id,
      parentID: row.parent_id,
      path: row.path,
      agent: row.agent,
      model: row.model,
      metadata: row.metadata,
      permission: row.permission,
      summary: summaryOf(row),
      revert: revertOf(row),
    }),
  }) as Info
