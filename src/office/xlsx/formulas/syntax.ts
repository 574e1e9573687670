import { removeFunctionPrefixes, type Token, tokenize } from './tokens.ts';
import { type Scalar, toError, Uncalculable } from './values.ts';

export type Expression =
  | { kind: 'constant'; value: Scalar }
  | { kind: 'reference'; sheet?: string; area: string }
  | { kind: 'name'; name: string }
  | { kind: 'array'; rows: Expression[][] }
  /** Operators are calls too, named by their symbol. */
  | { kind: 'call'; name: string; args: Expression[] };

/** Binary operators, from the loosest to the tightest. */
const precedence = [['=', '<>', '<', '>', '<=', '>='], ['&'], ['+', '-'], ['*', '/'], ['^']];

const constant = (value: Scalar): Expression => ({ kind: 'constant', value });
const call = (name: string, ...args: Expression[]): Expression => ({ kind: 'call', name, args });

/** Parses a formula without its "=". Throws `Uncalculable` for syntax that is wrong or not supported. */
export function parseFormula(formula: string): Expression {
  return new Parser(tokenize(formula).filter(({ text }) => text.trim())).parse();
}

class Parser {
  readonly #tokens: Token[];

  constructor(tokens: Token[]) {
    this.#tokens = tokens;
  }

  parse(): Expression {
    const expression = this.#binary();
    if (this.#tokens.length > 0) throw unexpected(this.#tokens[0]);
    return expression;
  }

  #sees(...symbols: string[]): boolean {
    return symbols.includes(this.#tokens[0]?.text ?? '');
  }

  #take(...symbols: string[]): string | undefined {
    return this.#sees(...symbols) ? this.#tokens.shift()!.text : undefined;
  }

  #close<Result>(result: Result, symbol: string): Result {
    if (!this.#take(symbol)) throw unexpected(this.#tokens[0]);
    return result;
  }

  #binary(level = 0): Expression {
    const operators = precedence[level];
    if (!operators) return this.#unary();
    let left = this.#binary(level + 1);
    while (this.#sees(...operators))
      left = call(this.#take(...operators)!, left, this.#binary(level + 1));
    return left;
  }

  #unary(): Expression {
    if (this.#take('+')) return this.#unary();
    if (this.#take('-')) return call('-', constant(0), this.#unary());
    const operand = this.#operand();
    return this.#take('%') ? call('/', operand, constant(100)) : operand;
  }

  #list(): Expression[] {
    const items = [];
    do items.push(this.#sees(',', ')') ? constant(null) : this.#binary());
    while (this.#take(','));
    return items;
  }

  #operand(): Expression {
    if (this.#take('(')) return this.#close(this.#binary(), ')');
    if (this.#take('{')) {
      const rows = [this.#list()];
      while (this.#take(';')) rows.push(this.#list());
      return this.#close({ kind: 'array', rows }, '}');
    }
    const token = this.#tokens.shift();
    if (!token) throw unexpected(token);
    const { kind, text, sheet, area } = token;
    if (area) return { kind: 'reference', sheet, area };
    if (kind === 'number') return constant(Number(text));
    if (kind === 'text') return constant(text.slice(1, -1).replaceAll('""', '"'));
    if (kind === 'error') return constant(toError(text));
    if (kind === 'name') {
      return /^(?:true|false)$/i.test(text) ? constant(/^t/i.test(text)) : { kind, name: text };
    }
    if (kind !== 'call') throw unexpected(token);
    const name = removeFunctionPrefixes(text.slice(0, -1)).toUpperCase();
    return this.#close(call(name, ...(this.#sees(')') ? [] : this.#list())), ')');
  }
}

function unexpected(token: Token | undefined): Uncalculable {
  return new Uncalculable(
    token ? `"${token.text}" is not understood here` : 'the formula ends too early',
  );
}
