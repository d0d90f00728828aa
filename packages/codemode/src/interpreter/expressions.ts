// Evaluates expressions: the small kinds here, the others in the files that this one hands them to.
import type * as ES from "acorn"
import { boundedData } from "../data-boundary.ts"
import { constructRegExp } from "../stdlib/regexp.ts"
import { evaluateAssignment, evaluateUpdate } from "./assignment.ts"
import { evaluateCallExpression } from "./calls.ts"
import { evaluateNewExpression } from "./constructors.ts"
import { unsupportedSyntax } from "./errors.ts"
import { createFunction } from "./functions.ts"
import { evaluateItems, evaluateObjectExpression, evaluateTemplateLiteral } from "./literals.ts"
import { readMember, toPropertyKey } from "./members.ts"
import { type Interpreter, OptionalShortCircuit, type Task } from "./model.ts"
import { applyBinaryOperator, applyUnaryOperator, instanceofValue, needsRight } from "./operators.ts"
import { settle } from "./promises.ts"
import type { Scope } from "./scope.ts"

/**
 * Evaluates an expression node against a scope by handing it to the handler for its kind, which
 * calls back in for its operands. Each handler is a task, so a wait or a pause deep inside an
 * operand passes up through `yield*` to whoever drives the outermost one. Operands run from left
 * to right, and those that a short circuit or a condition rules out are not run at all. A null met
 * in an optional chain travels up as a marker until the enclosing `ChainExpression` turns it into
 * undefined.
 */
function* evaluateLeaf(node: ES.Identifier | ES.Literal, scope: Scope): Task {
  if (node.type === "Identifier") return scope.getIdentifierValue(node.name, node)
  // A regex literal goes through the same constructor as `new RegExp`, and builds a new value each
  // time that it is evaluated.
  return node.regex ? constructRegExp([node.regex.pattern, node.regex.flags]) : boundedData(node.value, "Literal")
}

function* evaluateMember(run: Interpreter, node: ES.MemberExpression, scope: Scope): Task {
  const { object, property } = node
  const target = yield* evaluateExpression(run, object, scope)
  // Leaves before a computed key is evaluated. In `a?.b.c` with `a` null, the read of `b` returns
  // the marker, the read of `c` sees it as its target and passes it on, and the chain ends as
  // undefined.
  if (target === OptionalShortCircuit || (node.optional && target == null)) return OptionalShortCircuit
  if (!node.computed) return readMember(target, (property as ES.Identifier).name, node)
  return readMember(target, toPropertyKey(yield* evaluateExpression(run, property, scope), property), node)
}

function* evaluateBinary(run: Interpreter, node: ES.BinaryExpression, scope: Scope): Task {
  // Both operands are evaluated before the operator is looked at, `instanceof` included.
  const left = yield* evaluateExpression(run, node.left, scope)
  const right = yield* evaluateExpression(run, node.right, scope)
  if (node.operator === "instanceof") return instanceofValue(left, right, node)
  return applyBinaryOperator(node.operator, left, right, node)
}

function* evaluateOther(run: Interpreter, node: ES.AnyNode, scope: Scope): Task {
  switch (node.type) {
    case "LogicalExpression": {
      const left = yield* evaluateExpression(run, node.left, scope)
      // When the left side decides the result it is returned as it is, not as a boolean, and the
      // right side has no effects.
      return needsRight(node.operator, left) ? yield* evaluateExpression(run, node.right, scope) : left
    }
    case "UnaryExpression": {
      const { operator, argument } = node
      // `typeof` of an undeclared name must give "undefined", so the binding is checked before the
      // operand is evaluated as an ordinary identifier.
      if (operator === "typeof" && argument.type === "Identifier" && !scope.resolveBinding(argument.name)) {
        return "undefined"
      }
      return applyUnaryOperator(operator, yield* evaluateExpression(run, argument, scope), node)
    }
    case "ConditionalExpression": {
      const branch = (yield* evaluateExpression(run, node.test, scope)) ? node.consequent : node.alternate
      return yield* evaluateExpression(run, branch, scope)
    }
    case "ArrowFunctionExpression":
    case "FunctionExpression":
      return createFunction(node, scope)
    case "ChainExpression": {
      const value = yield* evaluateExpression(run, node.expression, scope)
      // The marker stops here; were it let through, the script could store it in a variable.
      return value === OptionalShortCircuit ? undefined : value
    }
    case "AwaitExpression":
      return yield* settle(run, yield* evaluateExpression(run, node.argument, scope), node)
    default:
      throw unsupportedSyntax(node)
  }
}

/**
 * A plain function, not a generator: it returns the chosen handler's task directly, so no extra
 * generator sits between the caller and the handler. A kind that neither this switch nor the one
 * in `evaluateOther` lists ends in an unsupported syntax error.
 */
export const evaluateExpression = (run: Interpreter, node: ES.AnyNode, scope: Scope): Task => {
  switch (node.type) {
    case "Identifier":
    case "Literal":
      return evaluateLeaf(node, scope)
    case "MemberExpression":
      return evaluateMember(run, node, scope)
    case "BinaryExpression":
      return evaluateBinary(run, node, scope)
    case "CallExpression":
      return evaluateCallExpression(run, node, scope)
    case "AssignmentExpression":
      return evaluateAssignment(run, node, scope)
    case "UpdateExpression":
      return evaluateUpdate(run, node, scope)
    case "NewExpression":
      return evaluateNewExpression(run, node, scope)
    case "ObjectExpression":
      return evaluateObjectExpression(run, node, scope)
    case "ArrayExpression":
      return evaluateItems(run, node.elements, scope, "Array spread requires")
    case "TemplateLiteral":
      return evaluateTemplateLiteral(run, node, scope)
    default:
      return evaluateOther(run, node, scope)
  }
}
