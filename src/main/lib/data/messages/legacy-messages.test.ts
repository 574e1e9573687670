import { eq } from 'drizzle-orm';
import { expect, it, onTestFinished, vi } from 'vitest';
import { createTestConversation } from '#test/conversation.ts';
import { openTestDatabase } from '#test/database.ts';
import { eventually } from '#test/eventually.ts';
import { runWithTestIdentity } from '#test/identity.ts';
import { subChats } from '../chats/schema.ts';
import { backfillMessagesFromSubChats, migrateSubChatOnDemand } from './legacy-messages.ts';
import { getAllMessagesBySubChat } from './message-lookups.ts';
import { appendMessages, deleteMessagesAfter } from './message-writes.ts';

const text = (value: string) => [{ type: 'text' as const, text: value }];

it('gives the messages of old conversations rows, once, whatever is wrong with some', async () => {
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
    ]),
  );
  await backfillMessagesFromSubChats();

  runWithTestIdentity(() => {
    const messages = getAllMessagesBySubChat(good);
    expect(messages.map(({ id, role }) => [id, role])).toEqual([
      ['q', 'user'],
      [`legacy-${good}-1`, 'assistant'],
      ['q-2', 'user'],
    ]);
    expect(messages[0]?.createdAt).toEqual(new Date('2024-05-01T10:00:00Z'));
    expect(getAllMessagesBySubChat(broken)).toEqual([]);
    deleteMessagesAfter(good, 0);
  });
  await backfillMessagesFromSubChats();
  expect(runWithTestIdentity(() => getAllMessagesBySubChat(good))).toHaveLength(1);
});

it('merges them with newer messages and drops only true copies of an answer', async () => {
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

it('moves a conversation at once when its owner opens it', () => {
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

it('moves a long conversation step by step, whatever comes between', async () => {
  // Each look at the clock ends a step, so there is one for each message.
  let now = 0;
  const clock = vi.spyOn(performance, 'now').mockImplementation(() => (now += 1000));
  onTestFinished(() => clock.mockRestore());
  const database = openTestDatabase();
  const long = createTestConversation();
  const deleted = createTestConversation();
  const old = Array.from({ length: 12 }, (_, index) => ({ id: `m${index}`, parts: text('old') }));
  database
    .update(subChats)
    .set({ messages: JSON.stringify(old) })
    .run();

  const ids = () => getAllMessagesBySubChat(long.subChatId).map(({ id }) => id);
  const backfill = backfillMessagesFromSubChats();
  await runWithTestIdentity(async () => {
    await eventually(() => ids().length).toBeGreaterThan(0);
    appendMessages({ ...long, messages: [{ id: 'new', role: 'user', parts: text('new') }] });
    database.delete(subChats).where(eq(subChats.id, deleted.subChatId)).run();
    await backfill;
    expect(ids()).toEqual([...old.map(({ id }) => id), 'new']);
  });
});
