// The location API, put together from its groups. The middleware that provides a location's services is handed in: what
// those services are is not known down here.
import type { AnyDefinition } from "@zodezidez/schema/event"
import * as HttpApi from "effect/http-api/HttpApi"
import type * as HttpApiMiddleware from "effect/http-api/HttpApiMiddleware"
import * as OpenApi from "effect/http-api/OpenApi"
import type { Gate } from "./declaration.ts"
import { AgentGroup } from "./groups/agent.ts"
import { CommandGroup } from "./groups/command.ts"
import { CredentialGroup } from "./groups/credential.ts"
import { EventGroup, makeEventGroup } from "./groups/event.ts"
import { FileSystemGroup } from "./groups/fs.ts"
import { HealthGroup } from "./groups/health.ts"
import { IntegrationGroup } from "./groups/integration.ts"
import { LocationGroup } from "./groups/location.ts"
import { MessageGroup } from "./groups/message.ts"
import { ModelGroup } from "./groups/model.ts"
import { makePermissionGroup } from "./groups/permission.ts"
import { ProjectCopyGroup } from "./groups/project-copy.ts"
import { ProviderGroup } from "./groups/provider.ts"
import { PtyGroup } from "./groups/pty.ts"
import { makeQuestionGroup } from "./groups/question.ts"
import { ReferenceGroup } from "./groups/reference.ts"
import { makeSessionGroup } from "./groups/session.ts"
import { SkillGroup } from "./groups/skill.ts"
import { HttpApiAuthorization } from "./middleware/authorization.ts"
import { SchemaErrorMiddleware } from "./middleware/schema-error.ts"

/**
 * Assembles the server's HTTP API as one value by adding the groups one after another. `makeApi`
 * builds its event group from the caller's definitions and `makeDefaultApi` takes the ready-made
 * one; both end in `makeApiFromGroup`. Two gates run through the chain: one for groups that work
 * on a location, one for groups that work on a session, while the permission and question groups
 * receive both. The health and event groups get neither. Schema errors and authorization are
 * attached after the last group, because API middleware reaches only the groups added before it.
 */
type Id = HttpApiMiddleware.AnyId

/**
 * The gates have separate type parameters, so each can have its own identifier and provide its own
 * services, and the resulting API type keeps track of both.
 */
interface Options<I extends Id, S, J extends Id, T> {
  /**
   * For routes that do not find their location through a session.
   */
  readonly locationMiddleware: Gate<I, S>
  /** For the routes that name a session. */
  readonly sessionLocationMiddleware: Gate<J, T>
}

/** A request meets the middleware that is added last first. */
export const makeApiFromGroup = <I extends Id, S, J extends Id, T>(
  eventGroup: typeof EventGroup,
  { locationMiddleware, sessionLocationMiddleware }: Options<I, S, J, T>,
) =>
  HttpApi.make("server")
    .add(HealthGroup)
    .add(LocationGroup.middleware(locationMiddleware))
    .add(AgentGroup.middleware(locationMiddleware))
    .add(makeSessionGroup(sessionLocationMiddleware))
    .add(MessageGroup.middleware(sessionLocationMiddleware))
    .add(ModelGroup.middleware(locationMiddleware))
    .add(ProviderGroup.middleware(locationMiddleware))
    .add(IntegrationGroup.middleware(locationMiddleware))
    .add(CredentialGroup.middleware(locationMiddleware))
    .add(makePermissionGroup(locationMiddleware, sessionLocationMiddleware))
    .add(FileSystemGroup.middleware(locationMiddleware))
    .add(CommandGroup.middleware(locationMiddleware))
    .add(SkillGroup.middleware(locationMiddleware))
    .add(eventGroup)
    .add(PtyGroup.middleware(locationMiddleware))
    .add(makeQuestionGroup(locationMiddleware, sessionLocationMiddleware))
    .add(ReferenceGroup.middleware(locationMiddleware))
    .add(ProjectCopyGroup.middleware(locationMiddleware))
    .annotateMerge(
      OpenApi.annotations({
        title: "zodezidez HttpApi",
        version: "0.0.1",
        description: "Experimental HttpApi surface for selected instance routes.",
      }),
    )
    .middleware(SchemaErrorMiddleware)
    .middleware(HttpApiAuthorization)

/**
 * Only the group is kept from `makeEventGroup`, so a caller that also needs the frame schema has
 * to call that function itself. Any list of definitions fits the `typeof EventGroup` parameter,
 * because the event union has the same static type whatever its members are.
 */
export const makeApi = <I extends Id, S, J extends Id, T>(
  options: Options<I, S, J, T> & { readonly definitions: ReadonlyArray<AnyDefinition> },
) => makeApiFromGroup(makeEventGroup(options.definitions).group, options)

/**
 * Reuses the group built once from `ServerDefinitions` when the event module loads.
 */
export const makeDefaultApi = <I extends Id, S, J extends Id, T>(options: Options<I, S, J, T>) =>
  makeApiFromGroup(EventGroup, options)
