import { eq } from 'drizzle-orm';
import { expect, test } from 'vitest';
import * as z from 'zod';
import { createTestConversation } from '#test/conversation.ts';
import { openTestDatabase } from '#test/database.ts';
import { getDatabase } from '../../db/database.ts';
import { observeMetadataWrites } from '../../db/metadata-write.ts';
import { isCronChat } from './chat-fields.ts';
import { defineChatField, updateChatFields } from './define-chat-field.ts';
import { chats } from '../schema.ts';

const color = defineChatField({ name: 'color', schema: z.enum(['red', 'blue']), sync: true });
const note = defineChatField({ name: 'note', schema: z.string(), sync: false });

function readChat(chatId: string) {
  return getDatabase().select().from(chats).where(eq(chats.id, chatId)).get()!;
}

test.each([
  [null, false],
  ['damaged', false],
  ['[]', false],
  ['{"isCronChat":null}', false],
  ['{"isCronChat":false}', false],
  ['{"isCronChat":0}', false],
  ['{"isCronChat":""}', false],
  ['{"isCronChat":1}', true],
  ['{"isCronChat":true}', true],
])('queries and code agree on whether %s marks a scheduled run', (ext, isMarked) => {
  openTestDatabase();
  const { chatId } = createTestConversation({ ext });
  const ordinary = getDatabase().select().from(chats).where(isCronChat.isUnset()).all();
  expect(ordinary).toHaveLength(isMarked ? 0 : 1);
  expect(Boolean(isCronChat.read(readChat(chatId)))).toBe(isMarked);
});

test('a change reaches device sync only if the field syncs and its value is new', () => {
  openTestDatabase();
  const { chatId } = createTestConversation();
  const synced: unknown[] = [];
  observeMetadataWrites(getDatabase(), (_table, [row]) => synced.push(row?.ext));
  note.write(chatId, 'mine');
  color.write(chatId, 'red');
  color.write(chatId, 'red');
  expect(synced).toEqual(['{"note":"mine","color":"red"}']);
});

test('changing a group keeps a value that only another version can read', () => {
  openTestDatabase();
  const { chatId } = createTestConversation({ ext: '{"color":"violet","note":"old","other":1}' });
  expect(color.read(readChat(chatId))).toBeUndefined();
  updateChatFields(chatId, (fields) => fields.setAll({ color, note }, {}));
  expect(readChat(chatId).ext).toBe('{"color":"violet","other":1}');
  color.write(chatId, undefined);
  expect(readChat(chatId).ext).toBe('{"other":1}');
});
