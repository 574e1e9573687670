import { CodedError } from '#shared/errors.ts';

/** One step of a condition. It receives the result of the previous step. */
export type RuleStage = (input: unknown) => unknown;

type Functions = Record<string, (...values: never[]) => unknown>;

const token = /\s+|#[^\n]*|"(?:[^"\\\n]|\\.)*"|\w+|[=(){}[\],:]/y;

/**
 * Parses a policy document, which consists of constants and `action_rule` calls. Conditions are built from the
 * given functions.
 */
export class RuleReader {
  readonly #tokens: string[];
  readonly #functions: Functions;
  readonly #constants = new Map<string, unknown>([
    ['True', true],
    ['False', false],
  ]);

  constructor(source: string, functions: Functions) {
    this.#tokens = tokenize(source);
    this.#functions = functions;
  }

  /** Throws `POLICY_LOAD_TIMEOUT` once the performance clock has passed `deadline`. */
  read(deadline: number): Record<string, unknown>[] {
    const rules: Record<string, unknown>[] = [];
    while (this.#tokens.length > 0) {
      if (performance.now() > deadline) throw new CodedError('POLICY_LOAD_TIMEOUT');
      const name = this.#next();
      if (name === 'action_rule') {
        this.#expect('(');
        rules.push(Object.fromEntries(this.#readList(')', () => this.#readPair('='))));
      } else {
        this.#expect('=');
        this.#constants.set(name, this.#readValue());
      }
    }
    return rules;
  }

  #readValue(): unknown {
    const start = this.#next();
    if (start === '[') return this.#readList(']', () => this.#readValue());
    if (start === '{') return Object.fromEntries(this.#readList('}', () => this.#readPair(':')));
    if (start.startsWith('"')) return JSON.parse(start);
    if (this.#tokens[0] === '(') return this.#call(start);
    if (!this.#constants.has(start)) throw new SyntaxError(`Unknown name in the policy: ${start}`);
    return this.#constants.get(start);
  }

  #call(name: string): unknown {
    if (!Object.hasOwn(this.#functions, name)) {
      throw new SyntaxError(`Unknown condition in the policy: ${name}`);
    }
    this.#expect('(');
    return this.#functions[name]!(...(this.#readList(')', () => this.#readValue()) as never[]));
  }

  #readPair(separator: string): [string, unknown] {
    const name = this.#next();
    this.#expect(separator);
    return [name.startsWith('"') ? JSON.parse(name) : name, this.#readValue()];
  }

  #readList<Item>(end: string, readItem: () => Item): Item[] {
    const items: Item[] = [];
    while (this.#tokens[0] !== end) {
      items.push(readItem());
      if (this.#tokens[0] !== end) this.#expect(',');
    }
    this.#next();
    return items;
  }

  #expect(wanted: string): void {
    const found = this.#next();
    if (found !== wanted) throw new SyntaxError(`Expected ${wanted} in the policy, not ${found}`);
  }

  #next(): string {
    const next = this.#tokens.shift();
    if (next === undefined) throw new SyntaxError('The policy ends too early');
    return next;
  }
}

function tokenize(source: string): string[] {
  const tokens: string[] = [];
  for (let position = 0; position < source.length; position = token.lastIndex) {
    token.lastIndex = position;
    const text = token.exec(source)?.[0];
    if (text === undefined) throw new SyntaxError(`Unreadable policy at ${position}`);
    if (!/^[\s#]/.test(text)) tokens.push(text);
  }
  return tokens;
}
