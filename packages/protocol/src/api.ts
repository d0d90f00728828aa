// The location API, put together from its groups. The middleware that provides a location's services is handed in: what
// those services are is not known down here.
import type { AnyDefinition } from "@zodezidez/schema/event"
import type { Context } from "effect"
import * as HttpApi from "effect/http-api/HttpApi"
import type * as HttpApiMiddleware from "effect/http-api/HttpApiMiddleware"
import * as OpenApi from "effect/http-api/OpenApi"
import { AgentGroup } from "./groups/agent.ts"
import { CommandGroup } from "./groups/command.ts"
import { CredentialGroup } from "./groups/credential.ts"
import { EventGroup, makeEventGroup } from "./groups/event.ts"
import { FileSystemGroup } from "./groups/fs.ts"
import { HealthGroup } from "./groups/health.ts"
import { IntegrationGroup } from "./groups/integration.ts"
import { LocationGroup } from "./groups/location.ts"
import { ModelGroup } from "./groups/model.ts"
import { ProjectCopyGroup } from "./groups/project-copy.ts"
import { ProviderGroup } from "./groups/provider.ts"
import { PtyGroup } from "./groups/pty.ts"
import { ReferenceGroup } from "./groups/reference.ts"
import { SkillGroup } from "./groups/skill.ts"
import { HttpApiAuthorization } from "./middleware/authorization.ts"
import { SchemaErrorMiddleware } from "./middleware/schema-error.ts"

interface Options<I, S> {
  readonly locationMiddleware: Context.Key<I, S>
}

/** A request meets the middleware that is added last first. */
export const makeApiFromGroup = <I extends HttpApiMiddleware.AnyId, S>(
  eventGroup: typeof EventGroup,
  locationMiddleware: Context.Key<I, S>,
) =>
  HttpApi.make("server")
    .add(HealthGroup)
    .add(LocationGroup.middleware(locationMiddleware))
    .add(AgentGroup.middleware(locationMiddleware))
    .add(ModelGroup.middleware(locationMiddleware))
    .add(ProviderGroup.middleware(locationMiddleware))
    .add(IntegrationGroup.middleware(locationMiddleware))
    .add(CredentialGroup.middleware(locationMiddleware))
    .add(FileSystemGroup.middleware(locationMiddleware))
    .add(CommandGroup.middleware(locationMiddleware))
    .add(SkillGroup.middleware(locationMiddleware))
    .add(eventGroup)
    .add(PtyGroup.middleware(locationMiddleware))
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

export const makeApi = <I extends HttpApiMiddleware.AnyId, S>(
  options: Options<I, S> & { readonly definitions: ReadonlyArray<AnyDefinition> },
) => makeApiFromGroup(makeEventGroup(options.definitions).group, options.locationMiddleware)

export const makeDefaultApi = <I extends HttpApiMiddleware.AnyId, S>({ locationMiddleware }: Options<I, S>) =>
  makeApiFromGroup(EventGroup, locationMiddleware)
