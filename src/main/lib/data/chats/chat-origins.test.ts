import { expect, it } from 'vitest';
import { createTestConversation } from '#test/conversation.ts';
import { openTestDatabase } from '#test/database.ts';
import { runWithTestIdentity } from '#test/identity.ts';
import { isImDescendantChat, listAutomationExecutionChatIds } from './chat-origins.ts';

it('lists the tasks that automation rules have started', () => {
  openTestDatabase();
  const origin = { executionId: crypto.randomUUID(), ruleId: 'rule', ruleName: 'Every morning' };
  const create = (automationExecutionOrigin: unknown, more = {}) =>
    createTestConversation({ ext: JSON.stringify({ automationExecutionOrigin }), ...more }).chatId;
  const started = create(origin);
  create({ ...origin, ruleId: 7 });
  create(null);
  create(origin, { archivedAt: new Date() });
  create(origin, { owner: 'stranger' });
  createTestConversation({ ext: 'damaged' });
  runWithTestIdentity(() => {
    expect(listAutomationExecutionChatIds()).toEqual([started]);
    expect(listAutomationExecutionChatIds({ chatId: 'another' })).toEqual([]);
  });
});

it('finds a messaging channel ancestor within the depth limit and survives a cycle', () => {
  openTestDatabase();
  const { chatId: channel } = createTestConversation({ chatType: 'im' });
  const chats = [channel];
  while (chats.length < 9) {
    chats.push(createTestConversation({ sourceChatId: chats.at(-1) }).chatId);
  }
  createTestConversation({ id: 'a', sourceChatId: 'b' });
  createTestConversation({ id: 'b', sourceChatId: 'a' });
  const asked = [channel, chats[7]!, chats[8]!, 'a', 'missing'];
  const answers = runWithTestIdentity(() => asked.map(isImDescendantChat));
  expect(answers).toEqual([true, true, false, false, false]);
  expect(runWithTestIdentity(() => isImDescendantChat(channel), 'stranger')).toBe(false);
});
