// Assignment in all its forms, `++` and `--` included.
import type * as ES from "acorn"
import { coerceToNumber } from "../stdlib/value.ts"
import { isDataObject, SandboxDate } from "../values.ts"
import { failure } from "./errors.ts"
import { memberSlot, type Slot, toPropertyKey } from "./members.ts"
import type { Interpreter, Task } from "./model.ts"
import { applyBinaryOperator, needsRight } from "./operators.ts"
import type { Scope } from "./scope.ts"

function* slotOf(run: Interpreter, node: ES.AnyNode, scope: Scope, use: "Assignment" | "Update"): Task<Slot> {
  if (node.type === "Identifier") {
    return {
      read: () => scope.getIdentifierValue(node.name, node),
      write: (value) => scope.setIdentifierValue(node.name, value, node),
    }
  }
  if (node.type !== "MemberExpression") throw failure(`${use} target must be an Identifier or MemberExpression.`, node)
  const { object, property, computed } = node
  const target = yield* run.evaluateExpression(object, scope)
  const key = computed ? yield* run.evaluateExpression(property, scope) : (property as ES.Identifier).name
  return memberSlot(target, toPropertyKey(key, property), node)
}

export function* evaluateAssignment(run: Interpreter, node: ES.AssignmentExpression, scope: Scope): Task {
  const operator = node.operator.slice(0, -1)
  if (operator === "&&" || operator === "||" || operator === "??") {
    const slot = yield* slotOf(run, node.left, scope, "Assignment")
    const current = slot.read()
    return needsRight(operator, current) ? slot.write(yield* run.evaluateExpression(node.right, scope)) : current
  }
  // Unlike in JavaScript, the right side comes first.
  const value = yield* run.evaluateExpression(node.right, scope)
  const slot = yield* slotOf(run, node.left, scope, "Assignment")
  return slot.write(operator === "" ? value : applyBinaryOperator(operator, slot.read(), value, node))
}

export function* evaluateUpdate(run: Interpreter, node: ES.UpdateExpression, scope: Scope): Task {
  const slot = yield* slotOf(run, node.argument, scope, "Update")
  const current = slot.read()
  if (isDataObject(current)) throw failure("Cannot convert an object to a number.", node).as("TypeError")
  const before = current instanceof SandboxDate ? Number.NaN : coerceToNumber(current)
  const after = slot.write(node.operator === "++" ? before + 1 : before - 1)
  return node.prefix ? after : before
}
