export * from "@zodezidez/core/effect/config-service"
