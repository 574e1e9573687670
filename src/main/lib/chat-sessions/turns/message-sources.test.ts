import { randomUUID } from 'node:crypto';
import { expect, test } from 'vitest';
import type { MessagePart } from '#shared/messages/parts.ts';
import { findReusableUserMessage } from '../executor/reusable-user-message.ts';
import { ConversationSourceRegistry } from './conversation-source-registry.ts';

test('a source resolves only for its conversation, and only while its user is signed in', () => {
  let user = 'nora';
  const sources = new ConversationSourceRegistry({
    getCurrentUserId: () => user,
    createId: randomUUID,
  });
  const conversation = { chatId: 'c', subChatId: 's' };
  expect(sources.capture({ ...conversation, expectedUserId: 'max' })).toBeUndefined();
  const id = sources.capture({ ...conversation, expectedUserId: 'nora' });
  expect(sources.resolve(id, 'c', 'other')).toBeUndefined();
  const source = sources.resolve(id, 'c', 's');
  expect(source?.isSourceActive()).toBe(true);
  user = 'max';
  expect(source?.isSourceActive()).toBe(false);
  expect(sources.resolve(id, 'c', 's')).toBeUndefined();
});

test('the last user message is reused only for the same text and references', () => {
  const parts: MessagePart[] = [{ type: 'text', text: 'Hello' }];
  const message = { id: 'm', role: 'user' as const, parts, metadata: {} };
  expect(findReusableUserMessage([message], { parts: [], prompt: 'Hello' })).toBe(message);
  expect(findReusableUserMessage([message], { parts: [], prompt: 'Other' })).toBeUndefined();
  const withPlugin: MessagePart[] = [...parts, { type: 'plugin-runtime-reference' }];
  expect(findReusableUserMessage([message], { parts: withPlugin, prompt: '' })).toBeUndefined();
});
