// The "not found" answers that the location API and the instance API have in common.
import { PermissionNotFoundError, PtyNotFoundError, QuestionNotFoundError } from "@zodezidez/protocol/errors"

export const permissionNotFound = ({ requestID }: { readonly requestID: string }) =>
  new PermissionNotFoundError({ requestID, message: `Permission request not found: ${requestID}` })

export const questionNotFound = ({ requestID }: { readonly requestID: string }) =>
  new QuestionNotFoundError({ requestID, message: `Question request not found: ${requestID}` })

export const ptyNotFound = ({ ptyID }: { readonly ptyID: string }) =>
  new PtyNotFoundError({ ptyID, message: `PTY session not found: ${ptyID}` })
