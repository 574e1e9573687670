import { expect, it } from 'vitest';
import { createTestConversation } from '#test/conversation.ts';
import { openTestDatabase } from '#test/database.ts';
import { runWithTestIdentity } from '#test/identity.ts';
import { appendMessages } from '../../messages/message-writes.ts';
import { searchChatsByContent } from './search-chats.ts';

it('finds other tasks besides the runs of a daily schedule and many tasks with the word in their names', () => {
  openTestDatabase();
  const create = (name: string, day: number, ext?: string) => {
    const at = new Date(2026, 10, day);
    return createTestConversation({ name, ext, createdAt: at, lastRoundStartedAt: at });
  };
  const named = create('Report for the board', 1);
  const other = create('Letter to the bank', 2);
  const runs = Array.from({ length: 20 }, (_, day) =>
    create('Daily report', day + 3, '{"isCronChat":true}'),
  );
  const find = () =>
    runWithTestIdentity(() => searchChatsByContent({ query: 'report', limit: 4 })).map(
      ({ id }) => id,
    );
  const parts = [{ type: 'text' as const, text: 'I attached the report.' }];
  runWithTestIdentity(() => {
    appendMessages({ ...other, messages: [{ id: 'a', role: 'assistant', parts }] });
  });
  expect(find()).toEqual([runs.at(-1)!.chatId, named.chatId, other.chatId]);
  for (let day = 3; day < 9; day += 1) create('Another report', day);
  expect(find()).toContain(other.chatId);
});
