import { type HeldCommand, holdCommand } from '#test/held-command.ts';
import type { TestChat } from './test-chat.ts';

/** Makes the next turn run until `end` is called. The model then gives `answers` in order. */
export function arrangeLongTurn(
  chat: TestChat,
  answers: readonly string[],
): Pick<HeldCommand, 'begun' | 'end'> {
  const { command, ...held } = holdCommand();
  chat.account.backend.models.arrange([
    { text: 'Wait.', toolCalls: [{ name: 'Bash', input: { command } }] },
    ...answers.map((text) => ({ text })),
  ]);
  return held;
}
