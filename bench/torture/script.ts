import type { ModelAnswerInput } from '#services/local-backend/models/model-answer.ts';
import type { Random } from './random.ts';
import type { StoredAnswer } from './stored-data.ts';

/** The names under which each engine offers the tools. */
const tools = {
  main: { bash: 'Bash', connectors: 'mcp__nk-builtin__' },
  opencode: { bash: 'nk-builtin_Bash', connectors: 'nk-builtin_' },
};

export type Engine = keyof typeof tools;

/** Scripts the model's answers. Every piece is numbered, which exposes gaps and duplicates. */
export class Script {
  readonly #random: Random;
  #lastAnswer = 0;
  /** The tools of connectors and applications, with the input for a step. */
  readonly #offered: [name: string, createInput: (step: string) => Record<string, unknown>][] = [];

  constructor(random: Random) {
    this.#random = random;
    this.offer('echo__echo', (text) => ({ text }));
    this.offer('notes__save', (text) => ({ text }));
  }

  /** Lets the answers call one more tool. */
  offer(name: string, createInput: (step: string) => Record<string, unknown>): void {
    this.#offered.push([name, createInput]);
  }

  /** Returns the answers for one turn: a few tool calls, then a closing text. */
  writeTurn(engine: Engine = 'main'): ModelAnswerInput[] {
    const steps = Array.from({ length: this.#random.between(0, 3) }, () => this.#writeStep(engine));
    // An engine gets only answers that call its own tools. The agents of background tasks have no connectors.
    const match = `"${tools[engine].connectors}`;
    const closing = this.#say(this.#random.between(20, 120));
    closing.text = [closing.text ?? [], 'Done.'].flat();
    return [...steps, closing].map((one) => ({ ...one, match }));
  }

  #writeStep(engine: Engine): ModelAnswerInput {
    const words = this.#say(this.#random.between(1, 10));
    const step = String(this.#lastAnswer);
    const { bash: name, connectors } = tools[engine];
    const bash = (command: string, more: object = {}) => ({
      name,
      input: { command, description: command, ...more },
    });
    const call = `readlink /proc/self/ns/pid >> namespaces; echo ${step} >> calls`;
    const toolCalls = this.#random.pick([
      [bash(`${call}; echo done`)],
      [bash(`${call}; sleep 1; (sleep 2 & wait)`)],
      [bash(`${call}; sleep 600`, { run_in_background: true })],
      [bash(`${call}; sleep 0.3`), bash('tail -1 calls')],
      ...this.#offered.map(([tool, createInput]) => [
        { name: connectors + tool, input: createInput(step) },
      ]),
    ]);
    return { ...words, toolCalls };
  }

  #say(count: number): ModelAnswerInput {
    const answer = ++this.#lastAnswer;
    const text = Array.from({ length: count }, (_, index) => `[${answer}:${index}]`);
    const pause = this.#random.between(1, 40);
    return { quotesQuestion: true, text: [...text, `[${answer}:end]`], pause };
  }
}

/** Returns the questions that the answers in a text quote. */
export function listQuestions(text: string): string[] {
  return listQuotes(text).filter((quote) => !isCommandReport(quote));
}

/** Whether the text is the agent's reaction to the end of a background command, for which nobody has asked. */
export function isUnasked(text: string): boolean {
  const quotes = listQuotes(text);
  return quotes.length > 0 && quotes.every(isCommandReport);
}

function listQuotes(text: string): string[] {
  // Chat apps show a long answer in pieces, which can end between two words.
  return Array.from(text.matchAll(/“([^”]*)”\s\[/g), ([, quote = '']) =>
    quote.replaceAll('\n', ' '),
  );
}

const isCommandReport = (quote: string): boolean => quote.startsWith('Background task ');

/** Returns only the scripted words of a text. */
export function listWords(text: string): string {
  return (text.match(/\[\d+:\w+\]/g) ?? []).join('');
}

/** Throws when words are missing, reordered or duplicated. Only the end of an answer may be cut off. */
export function checkWords(answers: readonly StoredAnswer[]): void {
  const seen = new Set<string>();
  for (const { id, text, status } of answers) {
    let current = '';
    let place = '';
    for (const [, answer = '', next = ''] of text.matchAll(/\[(\d+):(\w+)\]/g)) {
      const isNew = answer !== current;
      if (isNew && seen.has(answer)) throw new Error(`Answer ${answer} is there twice`);
      const expected = isNew ? '0' : String(Number(place) + 1);
      if (next !== expected && (isNew || next !== 'end')) {
        throw new Error(`Words of answer ${answer} are missing before "${next}" in message ${id}`);
      }
      seen.add(answer);
      current = answer;
      place = next;
    }
    // Services that were killed in the middle of an answer have forgotten how it goes on.
    const isImprovised = /I am (?:the \*\*|only the )practice model/.test(text);
    if (status === 'completed' && current && place !== 'end' && !isImprovised) {
      throw new Error(`Message ${id} is complete without its last words\n${text}`);
    }
  }
}
