// Services that are read from environment settings. The helper lives in core, where both generations can reach it.

export * from "@zodezidez/core/effect/config-service"
