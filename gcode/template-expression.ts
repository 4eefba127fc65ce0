// The expressions of G-code templates: a small part of JavaScript's, with its meaning.

export type TemplateValues = Readonly<Record<string, unknown>>;
/**
 * Parsing builds this function once; names are looked up on each call, so one expression serves
 * many sets of values.
 */
export type Expression = (values: TemplateValues) => unknown;

type Combine = (left: Expression, right: Expression) => Expression;

/** The operators, from the loosest to the tightest. */
const OPERATORS: Readonly<Record<string, Combine>>[] = [
  { '||': (left, right) => (values) => left(values) || right(values) },
  { '&&': (left, right) => (values) => left(values) && right(values) },
  {
    '===': (left, right) => (values) => left(values) === right(values),
    '!==': (left, right) => (values) => left(values) !== right(values),
  },
  { '>': (left, right) => (values) => Number(left(values)) > Number(right(values)) },
  { '+': (left, right) => (values) => add(left(values), right(values)) },
];

/**
 * Longer operators stand before the single characters, or `!==` would be read as `!`. A single `=`
 * matches nothing and is refused.
 */
const TOKEN = /\s*('[^']*'|\d+(?:\.\d+)?|[A-Za-z_]\w*|===|!==|&&|\|\||[!>+?:().-])\s*/y;

export function parseExpression(source: string): Expression {
  const tokens = tokenize(source);
  let at = 0;

  // Moves on only if the token matches; `++at > 0` is then true.
  const accept = (token: string) => tokens[at] === token && ++at > 0;
  const expect = (token: string) => {
    if (!accept(token)) throw new Error(`"${token}" is missing in the template expression: ${source}`);
  };

  function parseConditional(): Expression {
    const condition = parseBinary(0);
    if (!accept('?')) return condition;
    const whenTrue = parseConditional();
    expect(':');
    const whenFalse = parseConditional();
    // Only the chosen branch is evaluated, so a value missing in the other one raises no error.
    return (values) => (condition(values) ? whenTrue(values) : whenFalse(values));
  }

  // Each level reads its operands from the next tighter one, and the loop groups from the left.
  // For `a !== 0 && a + 1.5 > 2` with `a` = 1, the sum 2.5 is made first, then compared with 2,
  // and `&&` comes last.
  function parseBinary(level: number): Expression {
    const operators = OPERATORS[level];
    if (!operators) return parseUnary();
    let left = parseBinary(level + 1);
    for (let combine = operators[tokens[at]!]; combine; combine = operators[tokens[at]!]) {
      at++;
      left = combine(left, parseBinary(level + 1));
    }
    return left;
  }

  function parseUnary(): Expression {
    if (accept('!')) {
      const operand = parseUnary();
      return (values) => !operand(values);
    }
    if (accept('-')) {
      const operand = parseUnary();
      return (values) => -Number(operand(values));
    }
    return parseMember();
  }

  function parseMember(): Expression {
    let value = parsePrimary();
    while (accept('.')) {
      const record = value;
      const name = tokens[at++]!;
      // An absent name gives undefined, but reading a member of undefined or null throws.
      value = (values) => (record(values) as TemplateValues)[name];
    }
    return value;
  }

  function parsePrimary(): Expression {
    const token = tokens[at++] ?? '';
    if (token === '(') {
      const inner = parseConditional();
      expect(')');
      return inner;
    }
    if (token.startsWith("'")) return () => token.slice(1, -1);
    if (/^\d/.test(token)) return () => Number(token);
    // Own properties only: `toString` without a value is undefined, not the method that objects
    // inherit.
    if (/^\w/.test(token)) return (values) => (Object.hasOwn(values, token) ? values[token] : undefined);
    throw new Error(`unexpected "${token}" in the template expression: ${source}`);
  }

  const expression = parseConditional();
  // Catches what is left after a complete expression, such as the `b` in `a b`.
  if (at < tokens.length) throw new Error(`unexpected "${tokens[at]}" in the template expression: ${source}`);
  return expression;
}

function tokenize(source: string): string[] {
  const tokens: string[] = [];
  // The pattern is shared and keeps its position, which the previous call left at the end of its
  // source.
  TOKEN.lastIndex = 0;
  while (TOKEN.lastIndex < source.length) {
    // Kept for the error message, since a failed match sets `lastIndex` back to 0.
    const start = TOKEN.lastIndex;
    const match = TOKEN.exec(source);
    if (!match) throw new Error(`cannot read the template expression at "${source.slice(start)}"`);
    tokens.push(match[1]!);
  }
  return tokens;
}

/**
 * Two numbers are summed, anything else is joined as text. From the left, `1 + 2 + 'S'` gives
 * `3S`, but `'S' + 1 + 2` gives `S12`.
 */
function add(left: unknown, right: unknown): unknown {
  if (typeof left === 'number' && typeof right === 'number') return left + right;
  // Without its value, a command would become another one.
  if (left == null || right == null) throw new Error('A value is missing in a G-code command.');
  return valueText(left) + valueText(right);
}

/** A value as it is written into the program. */
export function valueText(value: unknown): string {
  // NaN and the infinities are refused, while null and undefined become empty text.
  if (typeof value === 'number' && !Number.isFinite(value)) {
    throw new Error('A value in a G-code command is not a number.');
  }
  return String(value ?? '');
}
