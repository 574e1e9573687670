import { type HeldCommand, holdCommand } from '#test/held-command.ts';
import type { TestChat } from './test-chat.ts';

/** Lets the next turn run until it is told to end. The model's further answers are these. */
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
