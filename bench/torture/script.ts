import type { ModelAnswerInput } from '#services/local-backend/models/model-answer.ts';
import type { Random } from './random.ts';
import type { StoredAnswer } from './stored-data.ts';

/** Scripts the model's answers. Every piece is numbered, which exposes gaps and duplicates. */
export class Script {
  readonly #random: Random;
  #lastAnswer = 0;

  constructor(random: Random) {
    this.#random = random;
  }

  /** Returns the answers for one turn: a few tool calls, then a closing text. */
  writeTurn(): ModelAnswerInput[] {
    const steps = Array.from({ length: this.#random.between(0, 3) }, () => this.#writeStep());
    return [...steps, this.#say(this.#random.between(20, 120))];
  }

  #writeStep(): ModelAnswerInput {
    const words = this.#say(this.#random.between(1, 10));
    const step = String(this.#lastAnswer);
    const call = `echo ${step} >> "$HOME/calls"`;
    const toolCalls = this.#random.pick([
      [bash(`${call}; echo done`)],
      [bash(`${call}; sleep 1; (sleep 2 & wait)`)],
      [bash(`${call}; sleep 600`, { run_in_background: true })],
      [bash(`${call}; sleep 0.3`), bash('cat "$HOME/calls" | tail -1')],
      [{ name: 'mcp__nk-builtin__echo__echo', input: { text: step } }],
    ]);
    return { ...words, toolCalls };
  }

  #say(count: number): ModelAnswerInput {
    const answer = ++this.#lastAnswer;
    const text = Array.from({ length: count }, (_, index) => `[${answer}:${index}]`);
    return { text: [...text, `[${answer}:end]`], pause: this.#random.between(1, 40) };
  }
}

function bash(command: string, more: object = {}) {
  return { name: 'Bash', input: { command, description: command, ...more } };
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
    if (status === 'completed' && current && place !== 'end') {
      throw new Error(`Message ${id} is complete without its last words`);
    }
  }
}
