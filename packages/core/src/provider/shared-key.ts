// Some SDK packages take their key from the environment of the process only. A stored key is put there for them, unless
// the user has set the variable. It is marked, so that it gives way to a later key and no other program inherits it.
import { isCredential, markCredential } from "../util/child-environment.ts"

/** The key that counts. Without a stored key, one that was shared earlier is taken back. */
export const shareKey = (variable: string, stored: string | undefined): string | undefined => {
  const current = process.env[variable]
  if (current && !isCredential(variable, current)) return current
  markCredential(variable, stored)
  if (stored) process.env[variable] = stored
  else delete process.env[variable]
  return stored
}

/** The same for a caller that knows only its own key: without one, what others have shared stays. */
export const offerKey = (variable: string, key: string | undefined) =>
  key ? shareKey(variable, key) : process.env[variable] || undefined
