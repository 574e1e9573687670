import { expect, it } from 'vitest';
import { CodedError } from '#shared/errors.ts';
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

it('keeps a draft whose keyring is locked, and what is typed meanwhile', async () => {
  openTestDatabase();
  let isLocked = false;
  const keyring = {
    encrypt: (text: string) => Buffer.from((isLocked ? 'file:' : 'keyring:') + text),
    decrypt(bytes: Uint8Array) {
      const [, key, text] = /^(\w+):(.*)$/s.exec(Buffer.from(bytes).toString())!;
      if (isLocked && key === 'keyring') throw new CodedError('SECRET_KEY_UNAVAILABLE');
      return text!;
    },
  };
  const texts = new KeptTexts({ secrets: keyring, log: silentLogger });
  const { chatId, subChatId } = createTestConversation();
  const draft = (text: string, files: string[] = []) => ({
    name: 'draft:a/b',
    value: JSON.stringify({ text, attachments: files }),
    subChatId,
  });
  await runWithTestIdentity(async () => {
    texts.save([draft('Dear Ann', ['offer.pdf']), { name: 'draft:new', value: '{"text":"Plan"}' }]);
    isLocked = true;
    expect(texts.list()).toEqual([]);
    texts.save([draft('Hello'), { name: 'draft:new', value: null }]);
    texts.save([draft('Hello Bob')]);
    expect(texts.list()).toMatchObject([{ value: draft('Hello Bob').value }]);
    isLocked = false;
    const both = [
      { name: 'draft:a/b', value: draft('Dear Ann\n\nHello Bob', ['offer.pdf']).value },
      { name: 'draft:new', value: '{"text":"Plan"}' },
    ];
    for (const _start of [1, 2]) {
      const found = texts.list().toSorted((a, b) => a.name.localeCompare(b.name));
      expect(found).toEqual(both);
    }
    await deleteChat(chatId);
    expect(texts.list()).toEqual(both.slice(1));
  });
});
