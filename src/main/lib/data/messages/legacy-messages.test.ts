import { once } from 'node:events';
import { Worker } from 'node:worker_threads';
import { eq } from 'drizzle-orm';
import { expect, it, onTestFinished, vi } from 'vitest';
import { type CategoryLogger, silentLogger } from '#shared/logger.ts';
import { createTestConversation } from '#test/conversation.ts';
import { openTestDatabase } from '#test/database.ts';
import { runWithTestIdentity } from '#test/identity.ts';
import { subChats } from '../chats/schema.ts';
import { startLegacyBackfill } from './legacy-backfill.ts';
import { backfillMessagesFromSubChats, migrateSubChatOnDemand } from './legacy-messages.ts';
import { getAllMessagesBySubChat } from './message-lookups.ts';
import { appendMessages, deleteMessagesAfter } from './message-writes.ts';
import { getMessageWriteVersion } from './write-versions.ts';

const text = (value: string) => [{ type: 'text' as const, text: value }];

it('migrates legacy conversations once and skips unreadable ones', async () => {
  const database = openTestDatabase();
  const store = (messages: string): string => {
    const { subChatId } = createTestConversation();
    database.update(subChats).set({ messages }).where(eq(subChats.id, subChatId)).run();
    return subChatId;
  };
  const broken = store('[{"id":');
  const good = store(
    JSON.stringify([
      { id: 'q', role: 'user', parts: text('question'), createdAt: '2024-05-01T10:00:00Z' },
      { parts: text('answer') },
      { id: 'q', role: 'user', parts: text('question') },
      { id: 'q', role: 'user', parts: text('another question') },
      { id: 'old', role: 'user', parts: [], content: 'an older form' },
    ]),
  );
  await backfillMessagesFromSubChats();

  runWithTestIdentity(() => {
    const messages = getAllMessagesBySubChat(good);
    expect(messages.map(({ id, role }) => [id, role])).toEqual([
      ['q', 'user'],
      [`legacy-${good}-1`, 'assistant'],
      ['q-2', 'user'],
      ['old', 'user'],
    ]);
    expect(messages.at(-1)?.parts).toEqual(text('an older form'));
    expect(messages[0]?.createdAt).toEqual(new Date('2024-05-01T10:00:00Z'));
    expect(getAllMessagesBySubChat(broken)).toEqual([]);
    deleteMessagesAfter(good, 0);
  });
  await backfillMessagesFromSubChats();
  expect(runWithTestIdentity(() => getAllMessagesBySubChat(good))).toHaveLength(1);
});

it('merges legacy messages with newer rows and drops only duplicate answers', async () => {
  const database = openTestDatabase();
  const conversation = createTestConversation();
  const { subChatId } = conversation;
  const opening = 'The same opening. '.repeat(40);
  const legacy = [
    { id: 'q', role: 'user', parts: text('question') },
    { id: 'a', role: 'assistant', parts: text(`${opening}One end.`) },
  ];
  database
    .update(subChats)
    .set({ messages: JSON.stringify(legacy) })
    .where(eq(subChats.id, subChatId))
    .run();
  const fromTranscript = (id: string, end: string) => ({
    id,
    role: 'assistant' as const,
    parts: text(opening + end),
    metadata: { source: 'sdk-transcript' },
  });
  const messages = [fromTranscript('copy', 'One end.'), fromTranscript('other', 'Another end.')];
  runWithTestIdentity(() => appendMessages({ ...conversation, messages }));
  await backfillMessagesFromSubChats();
  const merged = runWithTestIdentity(() => getAllMessagesBySubChat(subChatId));
  expect(merged.map(({ id }) => id)).toEqual(['q', 'a', 'other']);
});

it('migrates a conversation on demand for its owner only', () => {
  const database = openTestDatabase();
  const { subChatId } = createTestConversation();
  const messages = JSON.stringify([{ role: 'user', content: 'old' }]);
  database.update(subChats).set({ messages }).where(eq(subChats.id, subChatId)).run();
  const open = () => migrateSubChatOnDemand(subChatId);
  expect(() => runWithTestIdentity(open, 'stranger')).toThrow('IDENTITY_OWNER_MISMATCH');
  runWithTestIdentity(() => {
    expect([open(), open()]).toEqual([true, false]);
    expect(getAllMessagesBySubChat(subChatId)).toMatchObject([{ parts: text('old') }]);
  });
});

it('keeps the legacy text, reads its older forms, and never restores deleted messages', () => {
  const database = openTestDatabase();
  const { subChatId } = createTestConversation();
  const messages = JSON.stringify([
    { content: [{ type: 'text', text: 'blocks' }, { type: 'unknown' }] },
    null,
    { parts: JSON.stringify(text('json')) },
    { parts: [{ type: 'tool-Fetch', output: 'nested' }] },
  ]);
  // Such data can be parsed, but no longer be written.
  const nested = '['.repeat(20_000) + ']'.repeat(20_000);
  database
    .update(subChats)
    .set({ messages: messages.replace('"nested"', nested) })
    .run();
  runWithTestIdentity(() => {
    migrateSubChatOnDemand(subChatId);
    expect(getAllMessagesBySubChat(subChatId)).toMatchObject([
      { sequence: 0, parts: text('blocks') },
      { sequence: 2, parts: text('json') },
      { sequence: 3, parts: [{ type: 'tool-Fetch' }] },
    ]);
    deleteMessagesAfter(subChatId, -1);
    expect(migrateSubChatOnDemand(subChatId)).toBe(false);
    expect(getAllMessagesBySubChat(subChatId)).toEqual([]);
  });
});

it('migrates in a worker thread, whatever the main thread writes meanwhile', async () => {
  const database = openTestDatabase();
  const long = createTestConversation();
  const deleted = createTestConversation();
  const old = Array.from({ length: 12 }, (_, index) => ({ id: `m${index}`, parts: text('old') }));
  database
    .update(subChats)
    .set({ messages: JSON.stringify(old) })
    .run();

  const log = { ...silentLogger, info: vi.fn<CategoryLogger['info']>() };
  const worker = createSourceWorker(database.$client.name);
  onTestFinished(startLegacyBackfill({ createWorker: () => worker, log }));
  await runWithTestIdentity(async () => {
    appendMessages({ ...long, messages: [{ id: 'new', role: 'user', parts: text('new') }] });
    database.delete(subChats).where(eq(subChats.id, deleted.subChatId)).run();
    const version = getMessageWriteVersion(long.subChatId);
    await once(worker, 'exit');
    const ids = getAllMessagesBySubChat(long.subChatId).map(({ id }) => id);
    expect(ids).toEqual([...old.map(({ id }) => id), 'new']);
    expect(getMessageWriteVersion(long.subChatId)).toBeGreaterThan(version);
  });
  expect(log.info).toHaveBeenCalledWith('Legacy messages backfill completed', {
    migratedSubChats: 1,
    migratedMessages: 12,
  });
});

it('starts no worker without work for it', () => {
  openTestDatabase();
  const { chatId, subChatId } = createTestConversation();
  runWithTestIdentity(() =>
    appendMessages({
      chatId,
      subChatId,
      messages: [{ id: 'new', role: 'user', parts: text('new') }],
    }),
  );
  const createWorker = vi.fn<() => Worker>();
  startLegacyBackfill({ createWorker });
  expect(createWorker).not.toHaveBeenCalled();
});

it('stops the worker between two conversations', async () => {
  const database = openTestDatabase();
  for (let count = 0; count < 20; count += 1) createTestConversation();
  database.update(subChats).set({ messages: '[{"content":"old"}]' }).run();
  await startLegacyBackfill({ createWorker: createSourceWorker })();
  const migrated = database
    .select()
    .from(subChats)
    .all()
    .filter((row) => row.messagesMigratedAt);
  expect(migrated.length).toBeLessThan(20);
  expect(database.$client.prepare('SELECT 1 FROM messages').all()).toHaveLength(migrated.length);
});

/** Starts the worker from its TypeScript source instead of the bundle. */
function createSourceWorker(workerData: string): Worker {
  const source = JSON.stringify(new URL('legacy-backfill-worker.ts', import.meta.url));
  const script = `import('tsx/esm/api').then(({ register }) => (register(), import(${source})))`;
  return new Worker(script, { eval: true, workerData });
}
