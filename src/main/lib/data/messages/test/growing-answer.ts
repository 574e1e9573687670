import type { MessagePart } from '#shared/messages/parts.ts';

const samples = ['budget ', '预算报告', '"quoted" \\ ', '😀', '\n\n', 'e\u0301', '\u0001'];

/** Yields the states of a long answer while it is written. The same seed gives the same states. */
export function* growingAnswer(seed: number): Generator<MessagePart[], undefined> {
  let state = seed;
  const random = (end: number): number => {
    state = (Math.imul(state, 1_103_515_245) + 12_345) & 0x7f_ff_ff_ff;
    return (state >> 8) % end;
  };
  const text = () => samples[random(samples.length)]!.repeat(random(15_000));
  // Long enough to be stored in pieces from the start.
  let parts: MessagePart[] = [{ type: 'text', text: 'The budget. '.repeat(90_000) }];
  for (let number = 0; ; number += 1) {
    const last = parts.at(-1);
    const choice = random(10);
    if (last?.type !== 'text' || choice === 0) {
      parts = [...parts, { type: 'text', id: String(number), text: text() }];
    } else if (choice === 1) {
      const call = { toolCallId: String(number), toolName: 'Bash', state: 'input-available' };
      parts = [...parts, { type: 'tool-Bash', ...call, input: { command: text() } } as MessagePart];
    } else if (choice === 2) {
      // A call ends while later text is already there.
      parts = parts.map((part) =>
        part.type === 'tool-Bash' ? ({ ...part, output: { stdout: text() } } as MessagePart) : part,
      );
    } else if (choice === 3 && random(3) === 0) {
      parts = parts.slice(-1);
    } else {
      // A stream can divide a surrogate pair.
      const half = random(4) === 0 ? '\ud83d' : '';
      const end = last.text.endsWith('\ud83d') ? '\ude00' : '';
      parts = [...parts.slice(0, -1), { ...last, text: last.text + end + text() + half }];
    }
    yield parts;
  }
}
