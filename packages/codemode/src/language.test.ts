// Node is the yardstick: a script gives the same value in the interpreter and in Node, or fails in both.
import { expect, it } from "vitest"
import { inNode, outcome, run } from "./testing/run.ts"

/**
 * Whole script bodies, so each has to return what it wants compared. One script often holds
 * several related forms whose results would differ if they were mixed up. The line with while and
 * do gives '246!': continue skips odd numbers, 2, 4 and 6 are joined, 8 leaves by break, and the
 * do body runs once. The line with closures gives [0, 1, 2, 2, 2], since let makes a binding for
 * each turn while var shares one.
 */
const statements = [
  "let a = 1, b; var c = 2; { let a = 5; c += a } return [a, b, c]",
  "const r = []; for (const n of [0, 1, 2]) if (n === 0) r.push('a'); else if (n === 1) r.push('b'); else ; return r",
  "return [1, 2, 3, 9].map((n) => { let s = ''; switch (n) { case 1: s += 'a'; default: s += 'd'; case 2: s += 'b'; break; case 3: return f(); function f() { return 'f' } } return s })",
  "let i = 0, s = ''; while (i < 9) { if (++i % 2) continue; if (i > 6) break; s += i } do s += '!'; while (false); return s",
  "const f = []; for (let i = 0; i < 3; i++) f.push(() => i); for (var j = 0; j < 2; j++) f.push(() => j); return f.map((g) => g())",
  "let n = 0; for (;;) { switch (n++) { case 0: continue } if (n > 2) break } return n",
  "const r = []; let x; for (x of 'a😀') r.push(x); for (const [k, v] of new Map([[1, 2]])) r.push(k + v); for (x of new Set([7])) r.push(x); return r",
  "const a = [1]; for (const n of a) if (n < 4) a.push(n + 1); return a",
  "const r = []; for (const k in { b: 1, a: 2, 1: 3 }) r.push(k); for (const k in [5, 6]) r.push(k); return r",
  "const r = []; try { try { throw 1 } finally { r.push('f') } } catch (e) { r.push(e) } try { nope } catch { r.push(2) } return r",
  "function f() { try { throw 1 } finally { return 2 } } function g() { try { return 3 } finally { 4 } } return [f(), g()]",
  "try { throw new TypeError('x') } catch ({ name, message }) { return [name, message] }",
  "try { const a = 1; a = 2 } catch (e) { return [e.name, e instanceof TypeError, e instanceof Error, e instanceof RangeError] }",
  "const { a = 1, b: { c }, d = 4, 'e-f': e, ...rest } = { b: { c: 2 }, d: null, 'e-f': 5, z: 6 }; return [a, c, d, e, rest]",
  "const [a, , b = 3, ...rest] = [1, 2, undefined, 4, 5]; return [a, b, rest]",
  "return f(1); function f(a, b = a + 1, ...c) { return [a, b, c, g()] } function g() { return 'g' }",
  "const f = function own(n) { return n ? n + own(n - 1) : 0 }; return [f(500), typeof own]",
  "let n = 1; const o = { get() { return n }, n, ['k' + 1]: 2, 3: 4, ...{ n: 9 }, ...null }; n = 2; return [o.get(), o.k1, o[3], o.n]",
  "const a = [1]; a[3] = 4; a[0] += 2; a['1'] ??= 7; const o = { n: '7' }; o.n++; o.m ||= 1; o.m &&= 5; return [a, o, a.length]",
  "let n = 5; const r = [n++, ++n, n--, --n]; n += 3; n -= 1; n *= 4; n /= 2; n %= 9; n **= 3; n &= 127; n |= 2; n ^= 5; n <<= 3; n >>= 1; n >>>= 1; return [r, n]",
  "const o = null; let n = 0; return [o?.a.b[n++], o?.(n++), ({}).f?.(), [[1]]?.[0]?.[0], n]",
  "const [a, b] = await Promise.all([Promise.resolve(1), 2]); return [a, b, await 3, await Promise.race([4]), await Promise.allSettled([5, Promise.reject(6)])]",
  "const a = [1, 2, 3, 4]; return [a.push(5, 6), a.pop(), a.shift(), a.unshift(0), a.unshift(7, 8), a.splice(1, 2, 'x'), a.splice(-1), a.splice(), a.splice(-2, 9, 1, 2), a.splice(99, 0, 3), a]",
  "const m = new Map([['a', 1]]).set('b', 2).set('a', 3), r = []; m.forEach((v, k) => r.push(k + v)); return [r, m.get('a'), m.has('c'), [...m.keys()], [...m.values()], [...m.entries()], m.delete('a'), m.size, m.clear(), m.size]",
  "const s = new Set('aab').add(NaN).add(NaN), r = []; s.forEach((v, k) => r.push(v === k)); return [r, s.has('a'), [...s.keys()], [...s.values()], [...s.entries()], s.delete('a'), s.size, s.clear(), s.size]",
  "const p = new URLSearchParams('?b=1&a=2&b=3'), r = []; p.append('q', 'x y'); p.set('a', 5); p.delete('b', '1'); p.sort(); p.forEach((v, k) => r.push(k + v)); return [r, p.get('z'), p.getAll('b'), p.has('a'), p.has('a', 4), [...p.keys()], [...p.values()], [...p.entries()], p.toString(), p.size]",
  "const u = new URL('../x?a=1#h', 'https://me:pw@a.example:81/p/q/r'); u.pathname += ' y'; u.port = 'abc'; u.searchParams.append('b', 2); return [u.href, u.origin, u.protocol, u.username, u.password, u.host, u.hostname, u.port, u.search, u.hash, u.toString(), u.toJSON()]",
  "const r = /(?<d>\\d)(x)?/gi; const m = r.exec('a1b2'); return [[...m], m.index, m.groups.d, r.lastIndex, r.test('a1b2'), r.test('a1b2'), r.source, r.flags, r.global, r.ignoreCase, r.multiline, r.sticky, r.unicode, r.dotAll, r.toString()]",
]

/**
 * The text is split at spaces, so no operand may contain one, which is why [1,2] is written tight.
 * Put into a template, the list is joined with commas and becomes the elements of an array
 * literal. Objects stand beside primitives because they take another way through coerceOperand.
 */
const operands = "0 1 -2.5 '3' 'a' '' null undefined true NaN [] [1] [1,2] ({})".split(" ")
/**
 * Each of these 23 is tried on every ordered pair of the 14 operands, which makes 196 results for
 * one operator and 4508 in all. An operator added here is covered without further work.
 */
const binary = "+ - * / % ** == != === !== < <= > >= & | ^ << >> >>> && || ??".split(" ")
/**
 * One script for each operator, 28 in all. The operands come in as a and b, since -2.5 ** 2
 * written out would be a syntax error. String keeps NaN, undefined and null apart, which would all
 * turn into null as JSON. The space in 'typeof ' keeps the word from running into the operand.
 */
const operators = [
  ...binary.map((op) => `[${operands}].map((a) => [${operands}].map((b) => String(a ${op} b)))`),
  ...["+", "-", "~", "!", "typeof "].map((op) => `[${operands}].map((a) => String(${op}a))`),
]

/**
 * Makes one expression for each entry: "(255.456)" with "toFixed(1) | toFixed()" gives
 * (255.456).toFixed(1) and (255.456).toFixed(). The separator is a bar with a space on both sides,
 * so an argument may hold a bare bar, as the replace pattern does, but not a spaced one. An entry
 * can also be a plain property, such as PI.
 */
const calls = (receiver: string, list: string) => list.split(" | ").map((call) => `${receiver}.${call}`)
/**
 * Each of the eight names must exist both as get and as getUTC, because the template below makes
 * both, 16 calls together. Getters without such a pair, such as getTimezoneOffset, are written out
 * there.
 */
const dateGetters = "FullYear Month Date Day Hours Minutes Seconds Milliseconds".split(" ")

/**
 * Each entry must be a single expression, as "return " is put before it. Every call gets a script
 * and a receiver of its own, so sort, reverse and fill all start from [3, 10, 2, 10] and can't
 * disturb one another. The callbacks use the index where a wrong one would show: reduce with a - n
 * * i goes from 3 to -7, -11 and -41. The sort of 12000 keys compares them as text, so it begins
 * 0, 1, 10, 100, 1000, 10000.
 */
const expressions = [
  ...operators,
  "['a' in { a: 1 }, 0 in [1], 'length' in [], 'b' in {}, 'a' in new Map([['a', 1]]), 1 ? 'y' : 'n']",
  "[[] instanceof Array, [] instanceof Object, 5 instanceof Number, new Map() instanceof Set, new Date() instanceof Date, Promise.resolve() instanceof Promise]",
  "[typeof Math, typeof Date, typeof nope, typeof parseInt, typeof (() => 1), typeof /a/, typeof ''.trim, typeof Promise.resolve(1)]",
  // biome-ignore lint/suspicious/noTemplateCurlyInString: the script's own template
  "`${1}\\n${[1, [2, null]]}${{}}${null}${/a/g}${new Map()}`",
  "[...'a😀', , ...new Set([1]), ...new URLSearchParams('a=1'), 'abc'[1], 'abc'[5], 'abc'.length, new Date(5) - new Date(2)]",
  "[Number('0x1f'), Number([7]), Number(null), String([1, null]), Boolean([]), parseInt('ff', 16), parseFloat('1.5x'), ['1', '2', '3'].map(parseInt), [0, 'a'].filter(Boolean)]",
  "[encodeURI('a b/ü'), encodeURIComponent('a b/ü'), decodeURI('%2F%20'), decodeURIComponent('%2F%20'), Error('x').message, new Error().message]",
  "[new RegExp(/a/g).flags, new RegExp(/a/g, 'i').flags, new RegExp().source, new Date(2020, 1, 30, 4).getTime(), new Date('2020-01-02').getTime(), new Date(1.7).getTime()]",
  "[{ a: 1, b: [1, 2] }, [['a', 1]], new Map([['a', 1]]), null, 5].map((init) => new URLSearchParams(init).toString())",
  "['a-b-c'.replaceAll('', '_'), ''.split(''), ''.split('a'), 'aaa'.replaceAll('aa', 'b'), 'ab'.replace(/(a)/, '$10$01$2$0$<x>')]",
  ...calls(
    "' Ab-cß-Ab é '",
    "toLowerCase() | toUpperCase() | trim() | trimStart() | trimEnd() | trimLeft() | trimRight() | toString() | split() | split('') | split('-') | split('-', 2) | split('-', 0) | split('-', -1) | split(/(-)/) | slice(-4, -1) | substring(5, 1) | substr(2, 3) | includes('Ab', 8) | startsWith('Ab', 1) | endsWith('Ab', 3) | indexOf('Ab', 2) | indexOf('z') | lastIndexOf('Ab') | lastIndexOf('Ab', 6) | lastIndexOf('') | repeat(2.9) | padStart(15) | padEnd(15, 'xy') | charAt(99) | charCodeAt(1) | codePointAt() | at(-2) | concat('x', 'y') | match(/A(b)/) | match(/A(b)/g) | match(/z/g) | match('c.').index | search('c') | localeCompare('a') | normalize('NFD').length | replace('Ab', \"[$&|$`|$'|$$]\") | replaceAll('Ab', 'x') | replace(/(?<n>A)(z)?/g, '$<n>$1$2$<no>') | replace(/(?<n>A)b/g, (m, a, i, t, g) => a + i + t.length + g.n + '$&') | replaceAll(' ', encodeURIComponent)",
  ),
  "[...'a1b2'.matchAll(/(\\w)(\\d)/g)].map((m) => [m[1], m.index])",
  ...calls("(255.456)", "toFixed(1) | toFixed() | toPrecision(4) | toPrecision() | toExponential(2) | toString(16)"),
  ...calls(
    "new Date(1700000000123)",
    `getTime() | valueOf() | toISOString() | toJSON() | getTimezoneOffset() | ${dateGetters.map((field) => `get${field}() | getUTC${field}()`).join(" | ")}`,
  ),
  ...calls(
    "[3, 10, 2, 10]",
    "map((n, i, all) => n * i + all.length) | filter((n) => n > 2) | find((n) => n > 3) | find((n) => n > 99) | findIndex((n) => n > 3) | findLast((n) => n < 9) | findLastIndex((n) => n > 3) | some((n) => n > 9) | every((n) => n > 2) | includes(3, 1) | join() | join('-') | reduce((a, n, i) => a - n * i) | reduce((a, n) => a + n, '') | reduceRight((a, n, i) => a + '' + n + i) | flatMap((n) => (n > 3 ? [n, [n]] : n)) | forEach((n) => n) | sort() | sort((a, b) => b - a) | toSorted((a, b) => (a % 2) - (b % 2)) | slice(1, -1) | concat([1, [2]], 3) | indexOf(10) | lastIndexOf(10) | lastIndexOf(10, 2) | at(-1) | reverse() | toReversed() | with(-1, 0) | fill(0, 1, 3) | copyWithin(0, 2)",
  ),
  "[[1, [2, [3]]].flat(), [1, [2, [3]]].flat(Infinity), [undefined, 2, 1].sort(), [...[5, 6].keys()], [...[5].values()], [...[5].entries()], [NaN].includes(NaN), [NaN].indexOf(NaN)]",
  "[...Array.from({ length: 12000 }).keys()].sort().slice(0, 9)",
  ...calls(
    "Object",
    "keys({ b: 1, 2: 2 }) | keys([5]) | values({ a: [1] }) | entries({ a: 1 }) | hasOwn({ a: 1 }, 'a') | assign({ a: 1 }, null, { a: 2, b: 3 }) | fromEntries([['a', 1], [2]]) | fromEntries(new Map([[1, 'x']]))",
  ),
  ...calls("Array", "isArray([]) | of(1, 2) | from('a😀') | from({ length: 2, 0: 'a' }) | from(new Set([1]))"),
  ...calls(
    "Number",
    "isInteger('5') | isFinite(1) | isNaN(NaN) | isSafeInteger(2 ** 53) | parseInt('12px') | parseFloat('1e3') | MAX_SAFE_INTEGER | MIN_SAFE_INTEGER | MAX_VALUE | MIN_VALUE | EPSILON",
  ),
  ...calls(
    "Math",
    "max(...[1, 5, 3]) | min(2, 1) | abs(-1) | floor(1.5) | ceil(1.5) | round(2.5) | trunc(-1.5) | sign(-3) | sqrt(2) | cbrt(9) | pow(2, 5) | hypot(3, 4) | log(3) | log2(3) | log10(3) | exp(1) | PI | E | LN2 | LN10 | LOG2E | LOG10E | SQRT2 | SQRT1_2",
  ),
  ...calls(
    "JSON",
    "stringify({ a: undefined, b: [undefined, NaN], d: new Date(0), m: new Map() }) | stringify({ a: [1] }, null, 20) | stringify(undefined) | parse('{\"a\":[1,null]}')",
  ),
  "[String.fromCharCode(72, 105), String.fromCodePoint(128512), Date.parse('2020-01-01'), Date.UTC(2020, 1), Date.now() > 0, URL.canParse('x'), URL.parse('x'), URL.parse('x', 'http://a/').href]",
]

/**
 * Brings Node's value to the form that the interpreter returns. The array around it lets a result
 * of undefined become null, where JSON.stringify(undefined) would give nothing to parse. The
 * replacer does the same inside objects, so { a: undefined } gives { a: null } and doesn't lose
 * its key. NaN and holes in arrays become null as well, which is why the operator scripts use
 * String.
 */
const asData = (value: unknown) => JSON.parse(JSON.stringify([value], (_, item) => item ?? null))[0]

// Statements run as they stand, expressions get their return here. The %s puts the script into the
// name of the test, so a failing case can be read from the report alone.
it.each([...statements, ...expressions.map((expression) => `return ${expression}`)])("as in Node: %s", async (code) => {
  // No expected value is written down, so a new case needs only its script. Should the interpreter
  // fail, outcome gives the text of the failure, which differs from Node's value and shows in the
  // comparison.
  expect(await outcome(code)).toEqual(asData(await inNode(code)))
})

// Only the fact of failing is compared, since the wording differs between the two. Some cases fail
// later than they seem to: the loop with const i runs its body once and breaks at i++, and the
// default a = b reads a parameter that has no argument yet. Others sit just past a bound: with(1,
// 0) on an array of length 1, toFixed(101) where 100 is the most, toString(1) where 2 is the
// least.
it.each([
  "nope",
  "nope = 1",
  "null.a",
  "(1)()",
  "({}).a.b",
  "'a' in 'abc'",
  "const { a } = null",
  "const [a] = 1",
  "[...1]",
  "for (const a of {}) ;",
  "for (const i = 0; i < 2; i++) ;",
  "((a = b, b) => a)()",
  "1 instanceof Math",
  "[].reduce((a) => a)",
  "[1].with(1, 0)",
  "[1].map(1)",
  "[1].sort(1)",
  "'a'.repeat(-1)",
  "'a'.normalize('x')",
  "'a'.replaceAll(/a/, '')",
  "'a'.matchAll(/a/)",
  "'a'.match('(')",
  "(1).toFixed(101)",
  "(1).toString(1)",
  "new RegExp('a', 'gg')",
  "new Date(NaN).toISOString()",
  "new Map([1])",
  "new URL('x')",
  "new URL('http://a').origin = 'b'",
  "new URLSearchParams([['a']])",
  "new URLSearchParams().append('a')",
  "JSON.parse('{')",
  "decodeURIComponent('%')",
  "String.fromCodePoint(-1)",
  "await Promise.all([Promise.reject(1)])",
])("fails as in Node: %s", async (code) => {
  // Proves first that the script really fails in Node, or a case could sit in the wrong list
  // unnoticed. Any reason but undefined will do, so the plain 1 from Promise.reject(1) counts as
  // well.
  await expect(inNode(code)).rejects.toBeDefined()
  // run doesn't reject for a failing script but gives a result with ok set to false, so that field
  // is what is checked.
  expect(await run(code)).toMatchObject({ ok: false })
})

// The expected values are written by hand, as Node can't supply them. Several cases pin down
// copying: sort, reverse and Object.assign leave their receiver or target alone, and forEach hands
// its callback a copy, so pushing to it doesn't change a. Others pin down order and scope: in
// o[key] = value the right side runs first, and a var is gone after its block. A script without a
// return gives its last expression, here 1 + 2. Holes are filled, so a[2] = 1 on an empty array
// makes three keys.
it.each<[string, unknown]>([
  ["const a = [2, 1, 3]; a.sort(); a.reverse(); return a", [2, 1, 3]],
  ["const a = {}; return [Object.assign(a, { b: 1 }), a]", [{ b: 1 }, {}]],
  ["return (async () => 1)() + 1", 2],
  ["const r = [], o = {}; o[r.push('key')] = r.push('value'); return r", ["value", "key"]],
  ["const a = []; a[2] = 1; return Object.keys(a)", ["0", "1", "2"]],
  ["{ var a = 1 } return typeof a", "undefined"],
  ["const a = 1; { const b = a; const a2 = 2; b + a2 }", 3],
  ["const o = { a: [1] }; return Object.values(o)[0] === o.a", false],
  ["const a = [1, 2]; a.forEach((n, i, copy) => copy.push(n)); return a", [1, 2]],
  ["return [3, 1, 2].sort((a, b) => a > b)", [1, 2, 3]],
  ["return new Date(0) + 1", "1970-01-01T00:00:00.000Z1"],
  ["return [new Date(null), new Map([[1, 2]]), /a/, NaN, { a: undefined }]", [null, {}, {}, null, { a: null }]],
  ["return ['toString' in {}, typeof {}.toString, 'abc'['01']]", [false, "undefined", "b"]],
  ["const Map = 1; return new Map().size", 0],
])("on purpose unlike Node: %s", async (code, value) => {
  // Compared without asData, so the expected values must already be in JSON form: null for NaN and
  // for an invalid date, {} for a map or a regular expression.
  expect(await outcome(code)).toEqual(value)
})

// Each script comes with a part of the message it must give. Some stop while running, others only
// when their result is copied out: return () => 1 runs to its end and is then refused. The loop
// wraps an array 33 times, one level more than the 32 allowed. A second var a fails because
// Scope.declare refuses a name that is already initialized, whatever keyword was used.
it.each([
  ["var a; var a", "ExecutionFailure: Identifier 'a' has already been declared."],
  ["'a'.includes(1)", "ExecutionFailure: String.includes expects argument 1 to be a string. (line 1, col 1)"],
  ["Math.max('3')", "Math.max expects number arguments."],
  ["Math.random()", "Math.random is not available in CodeMode."],
  ["[1].map(Math.abs)", "Array.map expects a function callback."],
  ["[1].length = 0", "Array length cannot be assigned in CodeMode."],
  ["[1][-1] = 0", "InvalidDataValue: Array assignment index must be a non-negative integer."],
  ["/a/.lastIndex = 0", "Only data fields may be assigned in CodeMode."],
  ["const o = {}; o.a = [{ o }]", "InvalidDataValue: Object assignment result contains a circular value."],
  ["const a = []; a.push(1, [a])", "InvalidDataValue: Array.push result contains a circular value."],
  ["let a; [a] = [1]", "Assignment target must be an Identifier or MemberExpression."],
  ["const o = {}; delete o.a", "Unsupported unary operator 'delete'."],
  ["tools + 1", "InvalidDataValue: Binary operators require data values in CodeMode."],
  ["({ get a() {} })", "Only init object properties are supported."],
  ["1n", "InvalidDataValue: Literal must contain data only."],
  ["return () => 1", "InvalidDataValue: Execution result must contain plain objects only."],
  ["let a = 1; for (let i = 0; i < 33; i++) a = [a]; a", "Execution result exceeds the maximum value depth of 32."],
  ["1, 2", "UnsupportedSyntax: Syntax 'SequenceExpression' is not supported"],
  ["a: for (;;) break a", "UnsupportedSyntax: Syntax 'LabeledStatement' is not supported"],
  ["function* f() {}", "UnsupportedSyntax: Generator functions are not supported"],
  ["Array.from([], (n) => n)", "UnsupportedSyntax: Array.from(...) does not support a map function"],
  ["Promise.resolve(1).then(() => 1)", "UnsupportedSyntax: Promise.prototype.then is not supported"],
  ["new RegExp('(flag')", 'new RegExp(...) received "(flag", which is not a valid regular expression pattern'],
])("refuses what Node allows, or in its own words: %s", async (code, message) => {
  // A part is enough, so a case can leave out the kind before the message or the position after
  // it. Where the kind is given, as in "UnsupportedSyntax: ", it is tested too. A script that
  // wrongly succeeds fails here, since its value doesn't contain the message.
  expect(await outcome(code)).toContain(message)
})
