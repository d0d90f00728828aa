// Model providers as the services of this package know them.
export * from "@zodezidez/schema/provider"
