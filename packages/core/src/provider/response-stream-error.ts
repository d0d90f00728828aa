/** A model's answer broke off. The SDK packages put an error of their own around it, so look for it in the `cause`. */
export class ResponseStreamError extends Error {
  override readonly name = "ProviderResponseStreamError"
}
