// A session record of the first-generation engine as the columns of its row.
import type * as V1 from "@zodezidez/schema/v1/session"
import type { SessionTable } from "./sql.ts"

/**
 * A field without a value leaves its column at the default when the row is inserted, and as it is when it is updated.
 * The workspace and a revert can end, so these two are cleared.
 */
export const sessionRow = (info: V1.SessionInfo): typeof SessionTable.$inferInsert => ({
  id: info.id,
  project_id: info.projectID,
  workspace_id: info.workspaceID ?? null,
  parent_id: info.parentID,
  slug: info.slug,
  directory: info.directory,
  path: info.path,
  title: info.title,
  agent: info.agent,
  model: info.model,
  version: info.version,
  metadata: info.metadata,
  summary_additions: info.summary?.additions,
  summary_deletions: info.summary?.deletions,
  summary_files: info.summary?.files,
  summary_diffs: info.summary?.diffs,
  cost: info.cost ?? 0,
  tokens_input: info.tokens?.input ?? 0,
  tokens_output: info.tokens?.output ?? 0,
  tokens_reasoning: info.tokens?.reasoning ?? 0,
  tokens_cache_read: info.tokens?.cache.read ?? 0,
  tokens_cache_write: info.tokens?.cache.write ?? 0,
  revert: info.revert ?? null,
  permission: info.permission,
  time_created: info.time.created,
  time_updated: info.time.updated,
  time_compacting: info.time.compacting,
  time_archived: info.time.archived,
})
