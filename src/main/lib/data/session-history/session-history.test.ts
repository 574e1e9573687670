import { expect, test } from 'vitest';
import { createTestConversation } from '#test/conversation.ts';
import { openTestDatabase } from '#test/database.ts';
import { runWithTestIdentity } from '#test/identity.ts';
import { observeConversation, publishConversationFact } from './conversation-facts.ts';

test('facts reach observers and are not built when there are none', () => {
  openTestDatabase();
  const { subChatId } = createTestConversation();
  const heard: string[] = [];
  const publish = (hostTurnId: string) =>
    publishConversationFact(subChatId, () => {
      heard.push(`made ${hostTurnId}`);
      return { kind: 'interaction', hostTurnId, event: { type: 'finish' } };
    });
  const observe = () =>
    observeConversation(
      subChatId,
      (fact) => void heard.push(`heard ${'hostTurnId' in fact && fact.hostTurnId}`),
    );
  expect(() => runWithTestIdentity(observe, 'stranger')).toThrow('IDENTITY_OWNER_MISMATCH');
  publish('1');
  const stop = runWithTestIdentity(observe);
  publish('2');
  stop();
  publish('3');
  expect(heard).toEqual(['made 2', 'heard 2']);
});
