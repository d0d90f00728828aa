// The handlers of every group of the location API.
import { Layer } from "effect"
import { AgentHandler } from "./handlers/agent.ts"
import { CommandHandler } from "./handlers/command.ts"
import { CredentialHandler } from "./handlers/credential.ts"
import { EventHandler } from "./handlers/event.ts"
import { FileSystemHandler } from "./handlers/fs.ts"
import { HealthHandler } from "./handlers/health.ts"
import { IntegrationHandler } from "./handlers/integration.ts"
import { LocationHandler } from "./handlers/location.ts"
import { ModelHandler } from "./handlers/model.ts"
import { ProjectCopyHandler } from "./handlers/project-copy.ts"
import { ProviderHandler } from "./handlers/provider.ts"
import { PtyHandler } from "./handlers/pty.ts"
import { ReferenceHandler } from "./handlers/reference.ts"
import { SkillHandler } from "./handlers/skill.ts"

export const handlers = Layer.mergeAll(
  HealthHandler,
  LocationHandler,
  AgentHandler,
  ModelHandler,
  ProviderHandler,
  IntegrationHandler,
  CredentialHandler,
  FileSystemHandler,
  CommandHandler,
  SkillHandler,
  EventHandler,
  PtyHandler,
  ReferenceHandler,
  ProjectCopyHandler,
)
