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
import { MessageHandler } from "./handlers/message.ts"
import { ModelHandler } from "./handlers/model.ts"
import { PermissionHandler } from "./handlers/permission.ts"
import { ProjectCopyHandler } from "./handlers/project-copy.ts"
import { ProviderHandler } from "./handlers/provider.ts"
import { PtyHandler } from "./handlers/pty.ts"
import { QuestionHandler } from "./handlers/question.ts"
import { ReferenceHandler } from "./handlers/reference.ts"
import { SessionHandler } from "./handlers/session.ts"
import { SkillHandler } from "./handlers/skill.ts"

export const handlers = Layer.mergeAll(
  HealthHandler,
  LocationHandler,
  AgentHandler,
  SessionHandler,
  MessageHandler,
  ModelHandler,
  ProviderHandler,
  IntegrationHandler,
  CredentialHandler,
  PermissionHandler,
  FileSystemHandler,
  CommandHandler,
  SkillHandler,
  EventHandler,
  PtyHandler,
  QuestionHandler,
  ReferenceHandler,
  ProjectCopyHandler,
)
