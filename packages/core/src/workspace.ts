// Names workspaces for the services of the second generation.
export { ID } from "@zodezidez/schema/workspace"
