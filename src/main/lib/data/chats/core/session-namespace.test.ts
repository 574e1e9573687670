import { writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, it, onTestFinished, vi } from 'vitest';
import { migrationsFolder, openTestDatabase } from '#test/database.ts';
import { runWithTestIdentity } from '#test/identity.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { getDatabase, withDatabase, writeTransaction } from '../../db/database.ts';
import { type MetadataObserver, observeMetadataWrites } from '../../db/metadata-write.ts';
import { openApplicationDatabase } from '../../db/open-database.ts';
import { searchMessagesGlobal } from '../../messages/message-search.ts';
import { appendMessage } from '../../messages/message-writes.ts';
import { indexPendingMessages } from '../../messages/search-index.ts';
import { archiveChatsBatch } from '../archive-chats.ts';
import { createChatAggregate } from '../create-chat.ts';
import { listArchivedChats } from '../read-chats.ts';
import { chats } from '../schema.ts';
import { getCurrentSessionNamespace, withSessionNamespace } from './session-namespace.ts';

const createChat = (id: string) => createChatAggregate({ chat: { id }, subChat: { id } });

it('works on the connection that the caller names, with its own transactions and observer', () => {
  const main = openTestDatabase();
  const file = path.join(temporaryDirectory(), 'second.db');
  writeFileSync(file, '');
  const second = openApplicationDatabase(file, migrationsFolder).database;
  onTestFinished(() => void second.$client.close());
  const [mainObserver, secondObserver] = [vi.fn<MetadataObserver>(), vi.fn<MetadataObserver>()];
  observeMetadataWrites(main, mainObserver);
  observeMetadataWrites(second, secondObserver);

  runWithTestIdentity(() => {
    withDatabase(second, () => {
      createChat('kept');
      const parts = [{ type: 'text' as const, text: 'budget' }];
      appendMessage({
        chatId: 'kept',
        subChatId: 'kept',
        message: { id: 'm', role: 'user', parts },
      });
      indexPendingMessages(Infinity);
      expect(searchMessagesGlobal({ query: 'budget', limit: 1 })).toHaveLength(1);
    });
    const createAndFail = () => {
      createChat('rolled back');
      throw new Error('failed');
    };
    expect(() => withDatabase(second, () => writeTransaction(createAndFail))).toThrow('failed');
  });
  expect(getDatabase()).toBe(main);
  expect(second.select({ id: chats.id }).from(chats).all()).toEqual([{ id: 'kept' }]);
  expect(main.select().from(chats).all()).toEqual([]);
  expect(secondObserver).toHaveBeenCalled();
  expect(mainObserver).not.toHaveBeenCalled();
});

it('works in the namespace that the caller names', () => {
  const database = openTestDatabase();
  runWithTestIdentity(() => {
    withSessionNamespace('shop', () => {
      createChat('order');
      archiveChatsBatch(['order']);
      expect(listArchivedChats()).toMatchObject([{ id: 'order' }]);
    });
    expect(getCurrentSessionNamespace()).toBe('standard');
    expect(listArchivedChats()).toEqual([]);
  });
  expect(database.select().from(chats).get()?.sessionNamespace).toBe('shop');
});
