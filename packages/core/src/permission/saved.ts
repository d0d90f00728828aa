// The permissions that the user gave for good, for each project. Every one of them is a rule that allows.
import { ID, type Info } from "@zodezidez/schema/permission-saved"
import type { ProjectID } from "@zodezidez/schema/project-id"
import { eq } from "drizzle-orm"
import { Context, Effect, Layer } from "effect"
import * as Database from "../database.ts"
import { makeGlobalNode } from "../effect/app-node.ts"
import { PermissionTable as Table } from "./sql.ts"

export { ID, Info } from "@zodezidez/schema/permission-saved"

export interface ListInput {
  readonly projectID?: ProjectID | undefined
}

/**
 * One row is saved for each resource, all with the same action.
 */
export interface AddInput {
  readonly projectID: ProjectID
  readonly action: string
  readonly resources: ReadonlyArray<string>
}

export interface Interface {
  /** Of all projects, unless one is named. */
  readonly list: (input?: ListInput) => Effect.Effect<ReadonlyArray<Info>>
  /** Passes over those that are saved already. */
  readonly add: (input: AddInput) => Effect.Effect<void>
  /**
   * Succeeds as well when no row has this id.
   */
  readonly remove: (id: ID) => Effect.Effect<void>
}

export class Service extends Context.Service<Service, Interface>()("@zodezidez/v2/PermissionSaved") {}

/**
 * The methods have no error to handle in their types: orDie turns a failing query into a defect.
 */
const make = Effect.gen(function* () {
  const { db } = yield* Database.Service

  return Service.of({
    list: Effect.fn("PermissionSaved.list")(function* ({ projectID } = {}) {
      // Without a project the condition is undefined, which Drizzle leaves out, so the rows of all
      // projects come back.
      const rows = yield* db
        .select({ id: Table.id, projectID: Table.project_id, action: Table.action, resource: Table.resource })
        .from(Table)
        .where(projectID === undefined ? undefined : eq(Table.project_id, projectID))
      return rows.map((row) => ({ ...row, id: ID.make(row.id) }))
    }, Effect.orDie),
    add: Effect.fn("PermissionSaved.add")(function* ({ projectID, action, resources }) {
      const rows = resources.map((resource) => ({ id: ID.create(), project_id: projectID, action, resource }))
      // Drizzle throws on an empty list of values, and a reply other than "always" passes no
      // resources. Conflicts are met by the unique index on project, action and resource: if "a"
      // is saved and "a" and "b" are added, only "b" is inserted, and "a" keeps its old id.
      if (rows.length > 0) yield* db.insert(Table).values(rows).onConflictDoNothing()
    }, Effect.orDie),
    remove: Effect.fn("PermissionSaved.remove")(function* (id) {
      yield* db.delete(Table).where(eq(Table.id, id))
    }, Effect.orDie),
  })
})

export const layer = Layer.effect(Service, make)
export const node = makeGlobalNode({ service: Service, layer, deps: [Database.node] })
