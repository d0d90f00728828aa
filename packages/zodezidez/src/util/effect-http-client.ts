// The retry policy for HTTP reads that may safely be sent again.
export * from "@zodezidez/core/util/effect-http-client"
