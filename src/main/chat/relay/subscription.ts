// One page's interest in one project's events, as all steps of the relay see it.
import type { RunEvent } from "../../../bridge/records/run-event.ts"
import type { WriteDiagnostic } from "../../diagnostics/record.ts"
import type { ServerHandle } from "../../server/handle.ts"
import type { ShellPage } from "../../shell/contract.ts"
import type { ApprovalModes, ProjectFolder } from "../approval/approval-mode.ts"
import type { AutoApprovePermission } from "../approval/auto-approval.ts"
import type { ChatNotifications } from "./notifications.ts"

export interface SubscriptionRequest extends ProjectFolder {
  readonly page: ShellPage
  /** Asked anew for every connection, so it may start a server. */
  resolveServer(): Promise<ServerHandle>
}

export interface RelayNeeds {
  readonly notifications: ChatNotifications
  readonly approvalModes: Pick<ApprovalModes, "get">
  readonly autoApprovePermission: AutoApprovePermission
  readonly writeDiagnostic: WriteDiagnostic
  /** After a 401 of a server. Answers whether the account service has refused the sign-in too, which ends it. */
  signOutIfRefused(): Promise<boolean>
}

export interface Subscription extends SubscriptionRequest, RelayNeeds {
  /** Cancelled by a stop and by the end of the page. Every step that resumes after a wait looks at it. */
  readonly signal: AbortSignal
  /** Pushes to the page, unless the subscription has ended. */
  send(event: RunEvent): void
}

export const send = (page: Pick<ShellPage, "push">, event: RunEvent) => page.push("agent:event", event)
