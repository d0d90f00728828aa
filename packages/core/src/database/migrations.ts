// Every change that the schema has been through, oldest first. Files in use record these identifiers, so neither they
// nor what they do ever changes; a new migration goes to the end, beside the change of the table's declaration.

import type { EffectSQLiteDatabase } from "@zodezidez/sqlite-query/database"
import type { QueryError } from "@zodezidez/sqlite-query/errors"
import { Effect } from "effect"

/**
 * One entry of the list that the runner works through. The runner looks for the id in the file's
 * migration table, once before it opens a transaction and again inside it, and calls up if there
 * is no such row. An id must therefore be unique in the list: a second entry with the same one
 * would find the row of the first and be passed over without an error. Renaming an id has the
 * opposite effect. A file that recorded the old name would run the same statements again, and a
 * CREATE TABLE among them would fail because the table is there.
 */
export interface Migration {
  /** The time of its creation, as 14 digits, and a name. */
  readonly id: string
  /**
   * Receives the handle of the transaction that the runner opened for this entry, and has to send
   * its statements through it. A QueryError undoes what has run so far and leaves the id
   * unrecorded, so the next attempt starts the entry from its beginning. Statements need not bear
   * being run twice for that reason, as no half of them survives. Success means done, even if
   * nothing was written: the runner inserts the id as soon as the effect succeeds. Recording and
   * committing are the runner's part and don't belong in here.
   */
  readonly up: (transaction: EffectSQLiteDatabase) => Effect.Effect<void, QueryError>
}

/**
 * Makes an entry out of plain SQL, one statement to a text. The texts wait until the runner calls
 * up. A new file, whose schema is created in one go, has the identifiers recorded and runs none of
 * them. Lists from helpers are spread into the arguments: 20260410174513_workspace-name passes a
 * CREATE, an INSERT and the two texts that replace returns, four statements in all. A change that
 * must look into the file before it decides can't be expressed this way and is written as an
 * object with its own up, as 20260511173437_session-metadata is.
 */
const migration = (id: string, ...statements: ReadonlyArray<string>): Migration => ({
  id,
  // Runs one text after the other, since forEach is sequential unless told otherwise, and stops at
  // the first that fails. Entries depend on this order: 20260611192811_lush_chimera has to drop
  // the credential table before it can create another of that name, and
  // 20260410174513_workspace-name has to copy its rows into __new_workspace before the old table
  // goes. With discard the results are dropped, so the effect yields nothing, as the interface
  // asks. An entry without texts would succeed at once and be recorded like any other.
  up: (transaction) => Effect.forEach(statements, (text) => transaction.run(text), { discard: true }),
})

/** Puts the current table, created under a temporary name, in the old one's place. Nothing refers to a rebuilt table. */
const replace = (table: string) => [`DROP TABLE ${table}`, `ALTER TABLE __new_${table} RENAME TO ${table}`]

const resetSecondGeneration = [
  "DELETE FROM session_context_epoch",
  "DELETE FROM session_input",
  "DELETE FROM session_message",
  "DELETE FROM event",
  "DELETE FROM event_sequence",
  "UPDATE session SET workspace_id = NULL WHERE workspace_id IS NOT NULL",
  "DELETE FROM workspace",
]

/**
 * The place in the list is the order of execution, and entries build on earlier ones:
 * 20260309230000_move_org_to_state reads the selected_org_id that 20260228203230_blue_harpoon
 * created, then drops it. Ids are compared one by one, so an entry missing from the middle of a
 * file's record is applied too. A rebuilt table loses its indexes with the DROP, which is why
 * session_input gets its own after replace. With foreign keys enforced, DROP TABLE deletes the
 * rows first, so rebuilding a table that others refer to with ON DELETE CASCADE would empty those
 * as well.
 */
export const migrations: ReadonlyArray<Migration> = [
  migration(
    "20260127222353_familiar_lady_ursula",
    `CREATE TABLE project (
      id text PRIMARY KEY,
      worktree text NOT NULL,
      vcs text,
      name text,
      icon_url text,
      icon_color text,
      time_created integer NOT NULL,
      time_updated integer NOT NULL,
      time_initialized integer,
      sandboxes text NOT NULL
    )`,
    `CREATE TABLE message (
      id text PRIMARY KEY,
      session_id text NOT NULL CONSTRAINT fk_message_session_id_session_id_fk REFERENCES session(id) ON DELETE CASCADE,
      time_created integer NOT NULL,
      time_updated integer NOT NULL,
      data text NOT NULL
    )`,
    `CREATE TABLE part (
      id text PRIMARY KEY,
      message_id text NOT NULL CONSTRAINT fk_part_message_id_message_id_fk REFERENCES message(id) ON DELETE CASCADE,
      session_id text NOT NULL,
      time_created integer NOT NULL,
      time_updated integer NOT NULL,
      data text NOT NULL
    )`,
    `CREATE TABLE permission (
      project_id text PRIMARY KEY CONSTRAINT fk_permission_project_id_project_id_fk REFERENCES project(id) ON DELETE CASCADE,
      time_created integer NOT NULL,
      time_updated integer NOT NULL,
      data text NOT NULL
    )`,
    `CREATE TABLE session (
      id text PRIMARY KEY,
      project_id text NOT NULL CONSTRAINT fk_session_project_id_project_id_fk REFERENCES project(id) ON DELETE CASCADE,
      parent_id text,
      slug text NOT NULL,
      directory text NOT NULL,
      title text NOT NULL,
      version text NOT NULL,
      share_url text,
      summary_additions integer,
      summary_deletions integer,
      summary_files integer,
      summary_diffs text,
      revert text,
      permission text,
      time_created integer NOT NULL,
      time_updated integer NOT NULL,
      time_compacting integer,
      time_archived integer
    )`,
    `CREATE TABLE todo (
      session_id text NOT NULL CONSTRAINT fk_todo_session_id_session_id_fk REFERENCES session(id) ON DELETE CASCADE,
      content text NOT NULL,
      status text NOT NULL,
      priority text NOT NULL,
      position integer NOT NULL,
      time_created integer NOT NULL,
      time_updated integer NOT NULL,
      CONSTRAINT todo_pk PRIMARY KEY(session_id, position)
    )`,
    `CREATE TABLE session_share (
      session_id text PRIMARY KEY CONSTRAINT fk_session_share_session_id_session_id_fk REFERENCES session(id) ON DELETE CASCADE,
      id text NOT NULL,
      secret text NOT NULL,
      url text NOT NULL,
      time_created integer NOT NULL,
      time_updated integer NOT NULL
    )`,
    "CREATE INDEX message_session_idx ON message (session_id)",
    "CREATE INDEX part_message_idx ON part (message_id)",
    "CREATE INDEX part_session_idx ON part (session_id)",
    "CREATE INDEX session_project_idx ON session (project_id)",
    "CREATE INDEX session_parent_idx ON session (parent_id)",
    "CREATE INDEX todo_session_idx ON todo (session_id)",
  ),
  migration("20260211171708_add_project_commands", "ALTER TABLE project ADD commands text"),
  migration(
    "20260213144116_wakeful_the_professor",
    `CREATE TABLE control_account (
      email text NOT NULL,
      url text NOT NULL,
      access_token text NOT NULL,
      refresh_token text NOT NULL,
      token_expiry integer,
      active integer NOT NULL,
      time_created integer NOT NULL,
      time_updated integer NOT NULL,
      CONSTRAINT control_account_pk PRIMARY KEY(email, url)
    )`,
  ),
  migration(
    "20260225215848_workspace",
    `CREATE TABLE workspace (
      id text PRIMARY KEY,
      branch text,
      project_id text NOT NULL CONSTRAINT fk_workspace_project_id_project_id_fk REFERENCES project(id) ON DELETE CASCADE,
      config text NOT NULL
    )`,
  ),
  migration(
    "20260227213759_add_session_workspace_id",
    "ALTER TABLE session ADD workspace_id text",
    "CREATE INDEX session_workspace_idx ON session (workspace_id)",
  ),
  migration(
    "20260228203230_blue_harpoon",
    `CREATE TABLE account (
      id text PRIMARY KEY,
      email text NOT NULL,
      url text NOT NULL,
      access_token text NOT NULL,
      refresh_token text NOT NULL,
      token_expiry integer,
      selected_org_id text,
      time_created integer NOT NULL,
      time_updated integer NOT NULL
    )`,
    `CREATE TABLE account_state (
      id integer PRIMARY KEY NOT NULL,
      active_account_id text CONSTRAINT fk_account_state_active_account_id_account_id_fk
        REFERENCES account(id) ON UPDATE no action ON DELETE set null
    )`,
  ),
  migration(
    "20260303231226_add_workspace_fields",
    // Existing rows need a value; the default goes when the table is rebuilt below.
    "ALTER TABLE workspace ADD type text NOT NULL DEFAULT ''",
    "ALTER TABLE workspace ADD name text",
    "ALTER TABLE workspace ADD directory text",
    "ALTER TABLE workspace ADD extra text",
    "ALTER TABLE workspace DROP COLUMN config",
  ),
  migration(
    "20260309230000_move_org_to_state",
    "ALTER TABLE account_state ADD active_org_id text",
    "UPDATE account_state SET active_org_id = (SELECT selected_org_id FROM account WHERE id = active_account_id)",
    "ALTER TABLE account DROP COLUMN selected_org_id",
  ),
  migration(
    "20260312043431_session_message_cursor",
    "DROP INDEX IF EXISTS message_session_idx",
    "DROP INDEX IF EXISTS part_message_idx",
    "CREATE INDEX message_session_time_created_id_idx ON message (session_id, time_created, id)",
    "CREATE INDEX part_message_id_id_idx ON part (message_id, id)",
  ),
  migration(
    "20260323234822_events",
    "CREATE TABLE event_sequence (aggregate_id text PRIMARY KEY, seq integer NOT NULL)",
    `CREATE TABLE event (
      id text PRIMARY KEY,
      aggregate_id text NOT NULL CONSTRAINT fk_event_aggregate_id_event_sequence_aggregate_id_fk
        REFERENCES event_sequence(aggregate_id) ON DELETE CASCADE,
      seq integer NOT NULL,
      type text NOT NULL,
      data text NOT NULL
    )`,
  ),
  migration(
    "20260410174513_workspace-name",
    `CREATE TABLE __new_workspace (
      id text PRIMARY KEY,
      type text NOT NULL,
      name text DEFAULT '' NOT NULL,
      branch text,
      directory text,
      extra text,
      project_id text NOT NULL CONSTRAINT fk_workspace_project_id_project_id_fk REFERENCES project(id) ON DELETE CASCADE
    )`,
    `INSERT INTO __new_workspace (id, type, branch, name, directory, extra, project_id)
      SELECT id, type, branch, coalesce(name, ''), directory, extra, project_id FROM workspace`,
    ...replace("workspace"),
  ),
  migration(
    "20260413175956_chief_energizer",
    `CREATE TABLE session_entry (
      id text PRIMARY KEY,
      session_id text NOT NULL CONSTRAINT fk_session_entry_session_id_session_id_fk REFERENCES session(id) ON DELETE CASCADE,
      type text NOT NULL,
      time_created integer NOT NULL,
      time_updated integer NOT NULL,
      data text NOT NULL
    )`,
    "CREATE INDEX session_entry_session_idx ON session_entry (session_id)",
    "CREATE INDEX session_entry_session_type_idx ON session_entry (session_id, type)",
    "CREATE INDEX session_entry_time_created_idx ON session_entry (time_created)",
  ),
  migration(
    "20260423070820_add_icon_url_override",
    "ALTER TABLE project ADD icon_url_override text",
    "UPDATE project SET icon_url_override = icon_url WHERE icon_url IS NOT NULL",
  ),
  migration(
    "20260427172553_slow_nightmare",
    `CREATE TABLE session_message (
      id text PRIMARY KEY,
      session_id text NOT NULL CONSTRAINT fk_session_message_session_id_session_id_fk REFERENCES session(id) ON DELETE CASCADE,
      type text NOT NULL,
      time_created integer NOT NULL,
      time_updated integer NOT NULL,
      data text NOT NULL
    )`,
    "DROP INDEX IF EXISTS session_entry_session_idx",
    "DROP INDEX IF EXISTS session_entry_session_type_idx",
    "DROP INDEX IF EXISTS session_entry_time_created_idx",
    "CREATE INDEX session_message_session_idx ON session_message (session_id)",
    "CREATE INDEX session_message_session_type_idx ON session_message (session_id, type)",
    "CREATE INDEX session_message_time_created_idx ON session_message (time_created)",
    "DROP TABLE session_entry",
  ),
  migration("20260428004200_add_session_path", "ALTER TABLE session ADD path text"),
  migration("20260501142318_next_venus", "ALTER TABLE session ADD agent text", "ALTER TABLE session ADD model text"),
  migration("20260504145000_add_sync_owner", "ALTER TABLE event_sequence ADD owner_id text"),
  migration("20260507164347_add_workspace_time", "ALTER TABLE workspace ADD time_used integer NOT NULL DEFAULT 0"),
  migration(
    "20260510033149_session_usage",
    "ALTER TABLE session ADD cost real NOT NULL DEFAULT 0",
    "ALTER TABLE session ADD tokens_input integer NOT NULL DEFAULT 0",
    "ALTER TABLE session ADD tokens_output integer NOT NULL DEFAULT 0",
    "ALTER TABLE session ADD tokens_reasoning integer NOT NULL DEFAULT 0",
    "ALTER TABLE session ADD tokens_cache_read integer NOT NULL DEFAULT 0",
    "ALTER TABLE session ADD tokens_cache_write integer NOT NULL DEFAULT 0",
    `UPDATE session SET
      (cost, tokens_input, tokens_output, tokens_reasoning, tokens_cache_read, tokens_cache_write) = (
        SELECT
          coalesce(sum(data ->> '$.cost'), 0),
          coalesce(sum(data ->> '$.tokens.input'), 0),
          coalesce(sum(data ->> '$.tokens.output'), 0),
          coalesce(sum(data ->> '$.tokens.reasoning'), 0),
          coalesce(sum(data ->> '$.tokens.cache.read'), 0),
          coalesce(sum(data ->> '$.tokens.cache.write'), 0)
        FROM message
        WHERE session_id = session.id AND data ->> '$.role' = 'assistant'
      )`,
  ),
  migration(
    "20260511000411_data_migration_state",
    "CREATE TABLE data_migration (name text PRIMARY KEY, time_completed integer NOT NULL)",
  ),
  {
    id: "20260511173437_session-metadata",
    // Some files got the column before it had a migration.
    up: (transaction) =>
      Effect.gen(function* () {
        const columns = yield* transaction.all<{ name: string }>("PRAGMA table_info(session)")
        // Returning counts as success: the runner goes on to record the id, and this entry isn't
        // run on the file again. A file that has metadata leaves here with its values untouched;
        // one that has, say, id, slug and title but no metadata goes on to the ALTER. If the
        // duplicate column were allowed to fail instead, the id would stay unrecorded and the
        // runner would stop, so the 17 migrations behind this one would not be applied, and the
        // next start would meet the same error. The name alone is compared, not the type of the
        // column.
        if (columns.some(({ name }) => name === "metadata")) return
        // The column accepts NULL and has no default, so sessions that exist already read as NULL
        // and no value has to be made up for them. SQLite would refuse a NOT NULL column here
        // unless it came with a default other than NULL. The new column stands behind the existing
        // ones, which need not be its place in a file created from the whole schema. SQL that
        // copies or inserts rows should therefore name its columns, as the copies in this list do,
        // and the test that compares both schemas sorts columns by name.
        yield* transaction.run("ALTER TABLE session ADD metadata text")
      }),
  },
  migration(
    "20260601010001_normalize_storage_paths",
    String.raw`UPDATE project SET worktree = replace(worktree, '\', '/')
      WHERE worktree GLOB '[A-Za-z]:\*' OR worktree GLOB '\\*'`,
    // A backslash in JSON text stands as two.
    String.raw`UPDATE project SET sandboxes = replace(sandboxes, '\\', '/')
      WHERE instr(sandboxes, '\') > 0 AND (worktree GLOB '[A-Za-z]:*' OR worktree GLOB '//*')`,
    String.raw`UPDATE session SET directory = replace(directory, '\', '/')
      WHERE directory GLOB '[A-Za-z]:\*' OR directory GLOB '\\*'`,
    String.raw`UPDATE session SET path = replace(path, '\', '/')
      WHERE instr(path, '\') > 0 AND (directory GLOB '[A-Za-z]:*' OR directory GLOB '//*')`,
  ),
  migration("20260601202201_amazing_prowler", "DROP TABLE permission"),
  migration(
    "20260602002951_lowly_union_jack",
    `CREATE TABLE permission (
      id text PRIMARY KEY,
      project_id text NOT NULL CONSTRAINT fk_permission_project_id_project_id_fk REFERENCES project(id) ON DELETE CASCADE,
      action text NOT NULL,
      resource text NOT NULL,
      time_created integer NOT NULL,
      time_updated integer NOT NULL
    )`,
    "CREATE UNIQUE INDEX permission_project_action_resource_idx ON permission (project_id, action, resource)",
  ),
  migration(
    "20260602182828_add_project_directories",
    `CREATE TABLE project_directory (
      project_id text NOT NULL CONSTRAINT fk_project_directory_project_id_project_id_fk REFERENCES project(id) ON DELETE CASCADE,
      directory text NOT NULL,
      type text NOT NULL,
      time_created integer NOT NULL,
      CONSTRAINT project_directory_pk PRIMARY KEY(project_id, directory)
    )`,
  ),
  migration(
    "20260603001617_session_message_projection_indexes",
    "DROP INDEX IF EXISTS session_message_session_idx",
    "DROP INDEX IF EXISTS session_message_session_type_idx",
    "CREATE INDEX event_aggregate_seq_idx ON event (aggregate_id, seq)",
    "CREATE INDEX session_message_session_time_created_id_idx ON session_message (session_id, time_created, id)",
    "CREATE INDEX session_message_session_type_time_created_id_idx ON session_message (session_id, type, time_created, id)",
  ),
  migration(
    "20260603040000_session_message_projection_order",
    "DELETE FROM session_message",
    "ALTER TABLE session_message ADD seq integer NOT NULL",
    "DROP INDEX IF EXISTS session_message_session_type_time_created_id_idx",
    "CREATE INDEX session_message_session_seq_idx ON session_message (session_id, seq)",
    "CREATE INDEX session_message_session_type_seq_idx ON session_message (session_id, type, seq)",
  ),
  migration(
    "20260603141458_session_input_inbox",
    `CREATE TABLE session_input (
      seq integer PRIMARY KEY AUTOINCREMENT,
      id text NOT NULL UNIQUE,
      session_id text NOT NULL CONSTRAINT fk_session_input_session_id_session_id_fk REFERENCES session(id) ON DELETE CASCADE,
      prompt text NOT NULL,
      delivery text NOT NULL,
      promoted_seq integer,
      time_created integer NOT NULL
    )`,
    "CREATE INDEX session_input_session_pending_seq_idx ON session_input (session_id, promoted_seq, seq)",
  ),
  migration(
    "20260603160727_jittery_ezekiel_stane",
    "DROP INDEX IF EXISTS session_input_session_pending_seq_idx",
    "CREATE INDEX IF NOT EXISTS event_aggregate_type_seq_idx ON event (aggregate_id, type, seq)",
    `CREATE INDEX IF NOT EXISTS session_input_session_pending_delivery_seq_idx
      ON session_input (session_id, promoted_seq, delivery, seq)`,
    `CREATE INDEX IF NOT EXISTS session_message_session_time_created_id_idx
      ON session_message (session_id, time_created, id)`,
  ),
  migration(
    "20260604172448_event_sourced_session_input",
    "DELETE FROM session_input",
    "DELETE FROM session_message",
    "DELETE FROM event",
    "DELETE FROM event_sequence",
    "UPDATE session SET workspace_id = NULL",
    "DELETE FROM workspace",
    "DROP INDEX IF EXISTS event_aggregate_seq_idx",
    "CREATE UNIQUE INDEX event_aggregate_seq_idx ON event (aggregate_id, seq)",
    "DROP INDEX IF EXISTS session_message_session_seq_idx",
    "CREATE UNIQUE INDEX session_message_session_seq_idx ON session_message (session_id, seq)",
    `CREATE TABLE __new_session_input (
      id text PRIMARY KEY,
      session_id text NOT NULL CONSTRAINT fk_session_input_session_id_session_id_fk REFERENCES session(id) ON DELETE CASCADE,
      prompt text NOT NULL,
      delivery text NOT NULL,
      admitted_seq integer NOT NULL,
      promoted_seq integer,
      time_created integer NOT NULL
    )`,
    ...replace("session_input"),
    `CREATE INDEX session_input_session_pending_delivery_seq_idx
      ON session_input (session_id, promoted_seq, delivery, admitted_seq)`,
    "CREATE UNIQUE INDEX session_input_session_admitted_seq_idx ON session_input (session_id, admitted_seq)",
    "CREATE UNIQUE INDEX session_input_session_promoted_seq_idx ON session_input (session_id, promoted_seq)",
  ),
  migration(
    "20260605003541_add_session_context_snapshot",
    `CREATE TABLE session_context_epoch (
      session_id text PRIMARY KEY CONSTRAINT fk_session_context_epoch_session_id_session_id_fk
        REFERENCES session(id) ON DELETE CASCADE,
      baseline text NOT NULL,
      snapshot text NOT NULL,
      baseline_seq integer NOT NULL,
      replacement_seq integer,
      revision integer NOT NULL DEFAULT 0
    )`,
  ),
  migration(
    "20260605042240_add_context_epoch_agent",
    "ALTER TABLE session_context_epoch ADD agent text NOT NULL DEFAULT 'build'",
  ),
  migration(
    "20260611035744_credential",
    `CREATE TABLE credential (
      id text PRIMARY KEY,
      connector_id text NOT NULL,
      method_id text NOT NULL,
      label text NOT NULL,
      value text NOT NULL,
      active integer NOT NULL DEFAULT false,
      time_created integer NOT NULL,
      time_updated integer NOT NULL
    )`,
    "CREATE UNIQUE INDEX credential_connector_active_idx ON credential (connector_id) WHERE active = 1",
  ),
  migration(
    "20260611192811_lush_chimera",
    "DROP INDEX IF EXISTS credential_connector_active_idx",
    "DROP TABLE credential",
    `CREATE TABLE credential (
      id text PRIMARY KEY,
      integration_id text,
      label text NOT NULL,
      value text NOT NULL,
      connector_id text,
      method_id text,
      active integer,
      time_created integer NOT NULL,
      time_updated integer NOT NULL
    )`,
  ),
  migration(
    "20260612174303_project_dir_strategy",
    "ALTER TABLE project_directory ADD strategy text",
    `CREATE TABLE __new_project_directory (
      project_id text NOT NULL CONSTRAINT fk_project_directory_project_id_project_id_fk REFERENCES project(id) ON DELETE CASCADE,
      directory text NOT NULL,
      type text,
      strategy text,
      time_created integer NOT NULL,
      CONSTRAINT project_directory_pk PRIMARY KEY(project_id, directory)
    )`,
    `INSERT INTO __new_project_directory (project_id, directory, type, time_created)
      SELECT project_id, directory, type, time_created FROM project_directory`,
    ...replace("project_directory"),
  ),
  migration(
    "20260622142730_simplify_session_context_epoch",
    "ALTER TABLE session_context_epoch DROP COLUMN agent",
    "ALTER TABLE session_context_epoch DROP COLUMN replacement_seq",
    "ALTER TABLE session_context_epoch DROP COLUMN revision",
  ),
  migration("20260622170816_reset_v2_session_state", ...resetSecondGeneration),
  migration("20260622202450_simplify_session_input", ...resetSecondGeneration),
]
