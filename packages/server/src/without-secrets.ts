// Keeps keys out of the answers about providers and models. A configuration may have put them into the settings of an
// SDK package, into headers or into a body.
import type * as Model from "@zodezidez/schema/model"
import type * as Provider from "@zodezidez/schema/provider"

/** The options of a model get into its body in snake case. */
const secret = /^(?:api[-_]?key|auth_?token|authorization|x-api-key|x-goog-api-key)$/i

/** A value without a secret, which nearly all are, is not copied. */
const clean = <A>(value: A): A => {
  if (!holdsSecret(value)) return value
  if (Array.isArray(value)) return value.map(clean) as A
  const kept = Object.entries(value as object).filter(([key]) => !secret.test(key))
  return Object.fromEntries(kept.map(([key, each]) => [key, clean(each)])) as A
}

const holdsSecret = (value: unknown): boolean => {
  if (typeof value !== "object" || value === null) return false
  for (const key in value) if (secret.test(key) || holdsSecret(value[key as keyof typeof value])) return true
  return false
}

export const withoutSecrets = <A extends Provider.Info | Model.Info>(item: A): A =>
  holdsSecret(item.api.settings) || holdsSecret(item.request) || ("variants" in item && holdsSecret(item.variants))
    ? clean(item)
    : item
