import { expect, it } from 'vitest';
import { silentLogger } from '#shared/logger.ts';
import { createTestConversation } from '#test/conversation.ts';
import { openTestDatabase } from '#test/database.ts';
import { runWithTestIdentity } from '#test/identity.ts';
import { deleteChat } from '../chats/delete-chats.ts';
import { KeptTexts } from './kept-texts.ts';

/** Reverses the text, so that the file shows whether it was encrypted. */
const secrets = {
  encrypt: (text: string) => Buffer.from(text).reverse(),
  decrypt(bytes: Uint8Array) {
    const text = Buffer.from(bytes).reverse().toString();
    if (text.includes('broken')) throw new Error('Modified');
    return text;
  },
};
const openTexts = () => new KeptTexts({ secrets, log: silentLogger });

it('keeps the latest text of each identity, encrypted', () => {
  const { $client } = openTestDatabase();
  const texts = openTexts();
  runWithTestIdentity(() => {
    texts.save([
      { name: 'new', value: 'The sala' },
      { name: 'unreadable', value: 'broken' },
    ]);
    texts.save([{ name: 'new', value: 'The salaries' }]);
    expect(openTexts().list()).toEqual([{ name: 'new', value: 'The salaries' }]);
  }, 'ann');
  runWithTestIdentity(() => {
    expect(texts.list()).toEqual([]);
    texts.save([{ name: 'new', value: null }]);
  }, 'bob');
  runWithTestIdentity(() => expect(texts.list()).toHaveLength(1), 'ann');
  expect($client.serialize().includes('The salaries')).toBe(false);
});

it('deletes texts with their task, and keeps none for a deleted one', async () => {
  openTestDatabase();
  const texts = openTexts();
  const { chatId, subChatId } = createTestConversation();
  const answer = { name: 'answer', value: 'Yes', subChatId };
  await runWithTestIdentity(async () => {
    texts.save([answer, { name: 'new', value: 'Hello' }]);
    expect(texts.list()).toHaveLength(2);
    await deleteChat(chatId);
    texts.save([answer]);
    expect(texts.list()).toEqual([{ name: 'new', value: 'Hello' }]);
  });
});
