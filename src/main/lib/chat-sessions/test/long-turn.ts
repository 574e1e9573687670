import { existsSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { eventually } from '#test/eventually.ts';
import type { TestChat } from './test-chat.ts';

interface LongTurn {
  /** Settles when the agent is at work on it. */
  begun: () => Promise<void>;
  end: () => void;
}

/** Lets the next turn run until it is told to end. The model's further answers are these. */
export function arrangeLongTurn(chat: TestChat, answers: readonly string[]): LongTurn {
  const begunFile = path.join(chat.directory, 'begun');
  const endFile = path.join(chat.directory, 'end');
  const command = `touch ${begunFile}; until test -e ${endFile}; do sleep 0.02; done`;
  chat.account.backend.models.arrange([
    { text: 'Wait.', toolCalls: [{ name: 'Bash', input: { command } }] },
    ...answers.map((text) => ({ text })),
  ]);
  return {
    begun: () => eventually(() => existsSync(begunFile)).toBe(true),
    end: () => writeFileSync(endFile, ''),
  };
}
