// Failures of any kind as text or as a record.
export * from "@zodezidez/core/util/error-format"
