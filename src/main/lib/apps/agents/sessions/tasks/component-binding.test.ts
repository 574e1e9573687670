import { expect, test } from 'vitest';
import { deskComponentBinding } from '#main/lib/data/chats/managed-conversations.ts';
import { getChatRow } from '#main/lib/data/chats/read-chats.ts';
import { createTestConversation } from '#test/conversation.ts';
import { openTestDatabase } from '#test/database.ts';
import { runWithTestIdentity } from '#test/identity.ts';
import {
  normalizeDeskComponentConversationBinding,
  resolveDeskComponentParentForSubChat,
  writeChatActiveVadavorId,
} from './component-binding.ts';

const binding = { schemaVersion: 1, appId: 'crm', viewId: 'main' } as const;

const contribution = { schemaVersion: 1, appId: 'crm', contributionId: 'list' };

test.each<[string, unknown, object | null]>([
  ['a view', { ...binding, appId: ' crm ' }, binding],
  ['a contribution', contribution, contribution],
  ['a view with a blank contribution', { ...binding, contributionId: ' ' }, binding],
  ['neither', { schemaVersion: 1, appId: 'crm' }, null],
  ['a blank view', { ...contribution, viewId: ' ' }, null],
  ['a blank application', { ...binding, appId: ' ' }, null],
  ['another version', { ...binding, schemaVersion: 2 }, null],
  ['a list', [binding], null],
])('a binding with %s', (_what, value, expected) => {
  expect(normalizeDeskComponentConversationBinding(value)).toEqual(expected);
});

/** Returns a task that belongs to a view, and one that does not. */
function createTasks() {
  openTestDatabase();
  const [bound, free] = [createTestConversation(), createTestConversation()];
  deskComponentBinding.write(bound.chatId, binding);
  return { bound, free };
}

test('a task of an application has no workbench package', () => {
  const { bound, free } = createTasks();
  runWithTestIdentity(() => {
    const choose = ({ chatId }: typeof bound, vadavorId: string | null) => {
      writeChatActiveVadavorId({ chatId, vadavorId });
      return getChatRow(chatId)?.ext;
    };
    expect([choose(free, 'slides'), choose(free, null)]).toEqual([
      '{"activeVadavorId":"slides"}',
      null,
    ]);
    expect(() => choose(bound, 'slides')).toThrow('cannot activate');
    expect(choose(bound, null)).toContain('deskComponentBinding');
    expect(() => choose({ ...free, chatId: 'none' }, null)).toThrow('Chat not found');
    const typeOf = (subChatId: string) => resolveDeskComponentParentForSubChat(subChatId).type;
    expect([bound.subChatId, free.subChatId, 'none'].map(typeOf)).toEqual([
      'active',
      'inactive',
      'not-found',
    ]);
  });
});
