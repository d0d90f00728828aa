// The records and errors of cloud accounts.
export * from "@zodezidez/core/account/schema"
